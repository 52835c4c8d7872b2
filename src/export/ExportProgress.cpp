/*
 * Runs an export behind a modal dialog that follows the signals of the run. The dialog connects
 * first, then the run starts, and exec keeps events flowing until Ended closes the dialog.
 * Cancelling just sets a flag in the run, so the dialog still waits for the end.
 */
#include "export/ExportProgress.h"

#include "export/ExportRun.h"
#include "export/ExportTexts.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"

#include <QProgressBar>
#include <QPushButton>
#include <QVBoxLayout>

TExportProgress::TExportProgress(TExportRun& run, int count, QWidget* parent)
    : QDialog(parent)
    , m_run(run)
{
    setWindowTitle(Text(text::ExportingImages));
    auto* progress = new QProgressBar;
    progress->setRange(0, count);
    progress->setMinimumWidth(360);
    auto* cancel = new QPushButton(Text(text::CancelQuestion));
    cancel->setAutoDefault(false); // the user may have pressed Enter twice
    connect(cancel, &QPushButton::clicked, this, &QDialog::reject);

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(16, 16, 16, 16);
    layout->setSpacing(16);
    layout->setSizeConstraint(QLayout::SetFixedSize);
    layout->addWidget(progress);
    layout->addWidget(cancel, 0, Qt::AlignRight);
    connect(&run, &TExportRun::Progressed, progress, &QProgressBar::setValue);
    connect(&run, &TExportRun::StepBegan, this, [this, progress](const QString& step) {
        setWindowTitle(step);
        progress->setRange(0, 0);
    });
    connect(&run, &TExportRun::Ended, this, &QDialog::accept);
}

// The image that is being written ends first.
void TExportProgress::reject()
{
    // The base class isn't called, so neither the button nor Escape closes the dialog while the
    // work goes on.
    m_run.Cancel();
    setEnabled(false);
}

bool RunExport(TExportRun& run, int count, std::function<void()> work, QWidget* parent)
{
    TExportProgress progress(run, count, parent);
    // A run that ends at once is no problem: its signal comes from another thread and waits in the
    // queue until exec handles it.
    run.Start(count, std::move(work));
    progress.exec();
    if (const QString problems = run.DescribeProblems(); !problems.isEmpty())
        ShowMessage(problems, MessageKind::Warning);
    return run.IsComplete();
}
