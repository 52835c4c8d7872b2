/*
 * Runs a correction in a thread of its own while the dialog shows the progress. A derived dialog
 * sets its content and calls Run from Save; Run closes the images concerned, starts the thread and
 * hands the work its callbacks. The thread touches widgets only by way of the main thread, and its
 * last step there is End, which closes the dialog or reports the problem. Whether the progress bar
 * is hidden tells reject if a run is going on.
 */
#include "browser/correct/CorrectionForm.h"

#include "browser/BrowserTexts.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/gui/Progress.h"
#include "platform/MainThread.h"
#include "platform/Worker.h"
#include "viewer/studies/UnsavedImages.h"

#include <QCoreApplication>
#include <QLabel>
#include <QPointer>
#include <QProgressBar>
#include <QPushButton>
#include <QTimer>
#include <QVBoxLayout>

TCorrectionForm::TCorrectionForm(IViewerWindow& window, QWidget* parent)
    : QDialog(parent)
    , m_window(window)
    , m_database(GetCurrentDatabase())
{
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(16, 16, 16, 16);
    layout->setSpacing(12);
    m_hint = new QLabel;
    m_progress = new QProgressBar;
    m_progress->hide();
    m_save = new QPushButton(Text(text::Save));
    m_save->setDefault(true);
    // Exceptions must not pass through Qt's event loop, so Save runs inside Guarded.
    connect(m_save, &QPushButton::clicked, this, [this] { Guarded([this] { Save(); }); });
    m_cancel = new QPushButton(Text(text::Cancel));
    m_cancel->setAutoDefault(false);
    connect(m_cancel, &QPushButton::clicked, this, &QDialog::reject);

    auto* foot = new QHBoxLayout;
    foot->addWidget(m_hint, 1);
    foot->addWidget(m_progress, 1);
    foot->addWidget(m_save);
    foot->addWidget(m_cancel);
    layout->addLayout(foot);
}

TCorrectionForm::~TCorrectionForm() = default;

void TCorrectionForm::SetContent(QWidget* content, const QString& hint)
{
    m_content = content;
    m_hint->setText(hint);
    // Index 0 puts the content above the row of buttons that the constructor has added already;
    // the stretch of 1 gives it the spare height.
    static_cast<QVBoxLayout*>(layout())->insertWidget(0, content, 1);
}

void TCorrectionForm::EnableSave(bool isEnabled)
{
    m_save->setEnabled(isEnabled);
}

void TCorrectionForm::Run(
    std::function<void(const TCorrection&)> work, StoredFiles files, const TSqlFilter& stored)
{
    if (files == StoredFiles::Correct) {
        if (!WaitForImport(this))
            return;
        TOpenImages open(stored);
        // Up to here nothing has changed, so a refusal leaves both the images and the dialog as
        // they were.
        if (!open.MayGo(this))
            return;
        open.Close();
        // Kept for End, which calls it after success and failure alike, since the images are
        // closed in both cases.
        m_reopen = [this, open] { open.Reopen(m_window); };
    }
    ShowRunning(true);
    // The dialog may be gone when a posted call gets its turn, so each one checks this pointer in
    // the main thread before using it.
    const QPointer<TCorrectionForm> self(this);
    // Assigning over the thread of an earlier try asks that one to stop and joins it.
    m_thread = std::jthread(
        [self, work = std::move(work), database = m_database, files, stored](std::stop_token stop) {
            PrepareWorkerThread(QStringLiteral("correction"), WorkerPriority::Normal);
            QString problem;
            QStringList news;
            try {
                if (files == StoredFiles::Correct)
                    if (const int onDiscs = CountOnDiscs(stored, database); onDiscs > 0)
                        news << Text(text::ImagesOnDiscs).arg(onDiscs);
                TProgress progress;
                int last = -1;
                const auto showProgress = [&](int percent) {
                    // Posts a percentage only when it differs from the last: 40, 40, 41 gives two
                    // calls. Starting at -1 lets 0 through as well.
                    if (std::exchange(last, percent) == percent)
                        return;
                    progress.SetPercent(percent);
                    RunInMainThread([self, percent] {
                        if (!self)
                            return;
                        self->m_progress->setValue(percent);
                        self->m_cancel->setEnabled(true); // also when somebody else kept it from being saved
                    });
                };
                QStringList stations;
                const auto beginToSave = [&] {
                    if (files == StoredFiles::Correct) // jobs may have ended while the files were prepared
                        stations = FindReceivers(stored, database);
                    // Cancel stays off until another percentage is reported or ShowRunning
                    // switches it on at the end.
                    RunInMainThread([self] {
                        if (self)
                            self->m_cancel->setEnabled(false);
                    });
                };
                work({database, files, stop, showProgress, beginToSave});
                // Reached only when the work hasn't thrown, so the stations are named only after a
                // correction that went through.
                if (!stations.isEmpty())
                    news << Text(text::FormerDataElsewhere).arg(stations.join(QStringLiteral(", ")));
            } catch (const ECorrectionStopped&) {
                problem = Text(text::Cancelled);
            } catch (const EDataBaseError& error) {
                // Nobody can tell yet whether the rows were changed: that turns out when the server is back.
                problem = error.IsConnectionLost() ? Text(text::CorrectionInterrupted) : error.Message();
            } catch (const Exception& error) {
                problem = error.Message();
            } catch (const std::exception& error) {
                problem = QString::fromUtf8(error.what());
            }
            RunInMainThread([self, problem, news] {
                if (self)
                    Guarded([&] { self->End(problem, news); });
            });
        });
}

void TCorrectionForm::End(const QString& problem, const QStringList& news)
{
    ShowRunning(false);
    if (problem.isEmpty())
        accept();
    // The exchange empties m_reopen, so that a later run that closes no images doesn't load these
    // again.
    if (const auto reopen = std::exchange(m_reopen, nullptr))
        reopen();
    // The text itself marks a lost connection. It is shown without the heading that says the
    // correction failed, because the outcome is open.
    if (problem == Text(text::CorrectionInterrupted))
        ShowMessage(problem, MessageKind::Error);
    else if (!problem.isEmpty())
        ShowMessage(Text(text::CorrectionFailed) + QStringLiteral("\n\n") + problem, MessageKind::Error);
    else if (!news.isEmpty()) // later, since the lists have to follow the correction first
        QTimer::singleShot(0, qApp,
            [text = news.join(QStringLiteral("\n\n"))] { ShowMessage(text, MessageKind::Information); });
}

void TCorrectionForm::ShowRunning(bool isRunning)
{
    m_content->setEnabled(!isRunning);
    m_save->setEnabled(!isRunning);
    m_cancel->setEnabled(true);
    m_hint->setHidden(isRunning);
    m_progress->setVisible(isRunning);
    m_progress->setValue(0);
}

void TCorrectionForm::reject()
{
    // During a run the dialog only asks the thread to stop and stays open; End then reports the
    // cancelling and makes the dialog usable again.
    if (m_progress->isHidden())
        QDialog::reject();
    else
        m_thread.request_stop();
}
