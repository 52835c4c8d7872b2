/*
 * Searches a folder for files by mask and date, then imports the files found into the database or
 * sends them to a station. One job does the searching and the import or sending, while a timer
 * takes its state ten times a second to fill the log and set the controls. Scan remembers the
 * folder it searched, and Start works on that one. The flag m_isScanning tells a search, during
 * which the inputs stay open, from an import or sending, which locks them. Closing the form, or a
 * window that would take it along, asks first while the inputs are locked.
 */
#include "browser/import/DirImportForm.h"

#include "browser/BrowserTexts.h"
#include "database/records/Stations.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/config/exchange/ImportSettings.h"
#include "frame/gui/SingleWindow.h"
#include "frame/gui/WindowSize.h"
#include "frame/services/ServiceAccessors.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDateEdit>
#include <QDir>
#include <QFileDialog>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPointer>
#include <QProgressBar>
#include <QPushButton>
#include <QRadioButton>
#include <QTimer>

namespace {

// The order matters: the index of the chosen mask is stored in the settings, and Start tells the
// job whether it is the first one.
constexpr const char* kMasks[] = {
    "Korvu Image Files (I0*.*)", "Korvu PatientCD Files (I0*)", "Dicom Files (*.dcm)", "All Files (*.*)"};

// Returns what stands between the parentheses: in "Dicom Files (*.dcm)" the text begins at 13 and
// ends before 18, which gives "*.dcm". A text without parentheses comes back whole, as begin is 0
// and the length -1.
QString MaskOf(const QString& text)
{
    const qsizetype begin = text.indexOf(u'(') + 1;
    return text.mid(begin, text.indexOf(u')', begin) - begin);
}

QPushButton* MakeButton(const QString& text, QWidget* parent)
{
    auto* button = new QPushButton(text, parent);
    button->setAutoDefault(false);
    return button;
}

}

TDirImportForm::TDirImportForm(QWidget* parent)
    : QDialog(parent)
    , m_count(new QLabel(this))
    , m_log(new QPlainTextEdit(this))
    , m_progress(new QProgressBar(this))
    , m_speed(new QLabel(this))
    , m_file(new QLabel(this))
    , m_inputs(new QWidget(this))
{
    setWindowTitle(Text(text::ImportAFolder));
    auto* inputs = new QVBoxLayout(m_inputs);
    inputs->setContentsMargins(0, 0, 0, 0);
    inputs->addLayout(MakeSource());
    inputs->addLayout(MakeTarget());
    m_log->setReadOnly(true);
    m_log->setLineWrapMode(QPlainTextEdit::NoWrap);
    // File names are shown literally, even if they look like rich text.
    m_file->setTextFormat(Qt::PlainText);
    // The label takes the width it is given, so a long file name can't widen the window.
    // UpdateControls shortens the name to fit.
    m_file->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);

    auto* layout = new QVBoxLayout(this);
    layout->addWidget(m_inputs);
    layout->addWidget(m_log, 1);
    layout->addLayout(MakeFooter());
    ResizeToTexts(*this, {820, 600});

    // Follows the windows whose end is this one's, too: its own window takes this one along, the first one
    // the whole program.
    parent->window()->installEventFilter(this);
    // If this is the same window as above, Qt moves the filter instead of adding a second one, so
    // a close is not asked about twice there.
    if (const auto windows = GetViewerWindows(); windows->GetCount() > 0)
        windows->GetWindow(0)->GetWidget()->installEventFilter(this);

    auto* timer = new QTimer(this);
    connect(timer, &QTimer::timeout, this, [this] { Guarded([this] { ShowState(); }); });
    timer->start(100);
    // Comes last, as it reads the inputs and updates the footer, which the three Make methods must
    // have created.
    Scan();
}

TDirImportForm::~TDirImportForm() = default;

QLayout* TDirImportForm::MakeSource()
{
    const TImportSettings& settings = ImportSettings();
    m_folder = new QLineEdit(settings.LastDirectory, m_inputs);
    m_mask = new QComboBox(m_inputs);
    for (const char* mask : kMasks)
        m_mask->addItem(QLatin1String(mask));
    // A stored index outside the list is moved to its nearest end: 7 becomes 3 and -1 becomes 0.
    m_mask->setCurrentIndex(std::clamp<int>(settings.IndexOfFileMask, 0, m_mask->count() - 1));
    m_withSubfolders = new QCheckBox(Text(text::WithSubfolders), m_inputs);
    m_withSubfolders->setChecked(settings.IncludeSubfolders);
    m_onlySince = new QCheckBox(Text(text::OnlyFilesSince), m_inputs);
    m_since = new QDateEdit(QDate::currentDate().addDays(-1), m_inputs);
    m_since->setCalendarPopup(true);
    m_since->setEnabled(false);
    auto* choose = MakeButton(QStringLiteral("..."), m_inputs);
    choose->setToolTip(Text(text::ChooseAFolder));
    auto* standard = MakeButton(Text(text::StandardFolder), m_inputs);
    standard->setToolTip(DataPath(kImportFolder));
    auto* rescan = MakeButton(Text(text::SearchAgain), m_inputs);

    // The signals are connected after the stored values are set, so filling the controls starts no
    // search.
    const auto scan = [this] { Guarded([this] { Scan(); }); };
    connect(choose, &QPushButton::clicked, this, [this] { Guarded([this] { ChooseFolder(); }); });
    connect(standard, &QPushButton::clicked, this,
        [this] { Guarded([this] { SetFolder(DataPath(kImportFolder)); }); });
    connect(rescan, &QPushButton::clicked, this, scan);
    connect(m_folder, &QLineEdit::returnPressed, this, scan);
    // Enter emits returnPressed before editingFinished. The first has then searched the folder
    // already, so the comparison keeps the second from searching it again. Leaving the field
    // unchanged starts no search either.
    connect(m_folder, &QLineEdit::editingFinished, this,
        [this] { Guarded([this] { m_folder->text() == m_scannedFolder ? SaveSettings() : Scan(); }); });
    // This signal comes from the user's choice alone, not from setting the index in code.
    connect(m_mask, &QComboBox::activated, this, scan);
    connect(m_withSubfolders, &QCheckBox::toggled, this, scan);
    connect(m_onlySince, &QCheckBox::toggled, m_since, &QWidget::setEnabled);
    connect(m_onlySince, &QCheckBox::toggled, this, scan);
    connect(m_since, &QDateEdit::editingFinished, this, scan);

    auto* layout = new QGridLayout;
    layout->addWidget(m_folder, 0, 0, 1, 3);
    layout->addWidget(choose, 0, 3);
    layout->addWidget(standard, 0, 4);
    layout->addWidget(m_mask, 1, 0);
    layout->addWidget(m_withSubfolders, 1, 1);
    auto* since = new QHBoxLayout;
    since->addWidget(m_onlySince);
    since->addWidget(m_since);
    since->addStretch();
    layout->addLayout(since, 1, 2, 1, 2);
    layout->addWidget(rescan, 1, 4);
    layout->setColumnStretch(2, 1);
    return layout;
}

QLayout* TDirImportForm::MakeTarget()
{
    m_toDatabase = new QRadioButton(Text(text::StoreInTheDatabase), m_inputs);
    m_toStation = new QRadioButton(Text(text::SendToAStation), m_inputs);
    m_toDatabase->setChecked(true);
    m_stations = new QComboBox(m_inputs);
    m_stations->addItems(GetStationList(QStringLiteral("ALL")));
    m_stations->setPlaceholderText(Text(text::NoStationsHint));
    m_stations->setEnabled(false);
    m_writesLog = new QCheckBox(Text(text::WriteALogFile), m_inputs);
    connect(m_toStation, &QRadioButton::toggled, m_stations, &QWidget::setEnabled);
    // The job learns of the choice at once, not at the start of the import.
    connect(m_writesLog, &QCheckBox::toggled, this, [this](bool writes) { m_job.SetWritesLog(writes); });

    auto* layout = new QHBoxLayout;
    layout->addWidget(m_toDatabase);
    layout->addWidget(m_toStation);
    layout->addWidget(m_stations, 1);
    layout->addWidget(m_writesLog);
    return layout;
}

QLayout* TDirImportForm::MakeFooter()
{
    m_start = MakeButton(Text(text::StartImport), this);
    m_cancel = MakeButton(Text(text::CancelQuestion), this);
    connect(m_start, &QPushButton::clicked, this, [this] { Guarded([this] { Start(); }); });
    // Only asks the job to stop. The controls change when a later state says that it no longer
    // runs.
    connect(m_cancel, &QPushButton::clicked, this, [this] { m_job.Cancel(); });

    auto* actions = new QHBoxLayout;
    actions->addWidget(m_count);
    actions->addWidget(m_progress, 1);
    actions->addStretch();
    actions->addWidget(m_start);
    actions->addWidget(m_cancel);
    auto* state = new QHBoxLayout;
    state->addWidget(m_speed);
    state->addWidget(m_file, 1);
    auto* layout = new QVBoxLayout;
    layout->addLayout(actions);
    layout->addLayout(state);
    return layout;
}

void TDirImportForm::ChooseFolder()
{
    const QString folder =
        QFileDialog::getExistingDirectory(this, Text(text::ChooseAFolder), m_folder->text());
    if (!folder.isEmpty())
        SetFolder(folder);
}

void TDirImportForm::SetFolder(const QString& folder)
{
    m_folder->setText(QDir::toNativeSeparators(folder));
    SaveSettings();
    // Setting the text in code doesn't emit editingFinished, so the search has to be started here.
    Scan();
}

void TDirImportForm::Scan()
{
    SaveSettings();
    // Keeps the text as typed, to compare it with the field later, while the job gets a trimmed
    // and cleaned path: " D:/in/ " is searched as "D:/in".
    m_scannedFolder = m_folder->text();
    // The date counts from the beginning of its day. Without the date filter a null QDateTime is
    // passed.
    m_job.Scan({.folder = QDir::cleanPath(m_scannedFolder.trimmed()),
        .options = {.isRecursive = m_withSubfolders->isChecked(),
            .mask = MaskOf(m_mask->currentText()),
            .exclude = QStringLiteral("*.txt"),
            .since = m_onlySince->isChecked() ? m_since->date().startOfDay() : QDateTime()},
        .maskText = m_mask->currentText(),
        .needsDiskSpace = m_toDatabase->isChecked()});
    m_isScanning = true;
    ShowState();
}

void TDirImportForm::Start()
{
    // Must be reset before ShowState, or UpdateControls would take the import for a search and
    // leave the inputs open.
    m_isScanning = false;
    if (m_toDatabase->isChecked())
        m_job.Import(m_scannedFolder, m_mask->currentIndex() == 0);
    else
        m_job.Send(m_scannedFolder, m_stations->currentText());
    ShowState();
}

void TDirImportForm::ShowState()
{
    // The lines of a state are added below the earlier ones, so the log keeps those of all jobs
    // since the form was opened.
    const DirectoryJobState state = m_job.TakeState();
    if (!state.lines.isEmpty())
        m_log->appendPlainText(state.lines.join(u'\n'));
    UpdateControls(state);
}

void TDirImportForm::UpdateControls(const DirectoryJobState& state)
{
    // The flag stays true after a search has ended; isRunning is false by then, so the form still
    // doesn't count as busy.
    const bool isBusy = state.isRunning && !m_isScanning; // a new scan takes the place of a running one
    m_inputs->setEnabled(!isBusy);
    // While m_inputs is disabled the list stays disabled with it, whatever is set here.
    m_stations->setEnabled(m_toStation->isChecked());
    // Needs a finished search with at least one file and, for sending, at least one station to
    // choose.
    m_start->setEnabled(!state.isRunning && state.found && !state.found->files.empty()
        && (m_toDatabase->isChecked() || m_stations->count() > 0));
    m_cancel->setEnabled(state.isRunning);
    m_progress->setVisible(state.isRunning);
    // A count of 0 gives the range 0 to 0, which Qt shows as a busy bar without a percentage.
    m_progress->setRange(0, state.count);
    m_progress->setValue(state.done);
    m_speed->setText(state.speed);
    m_file->setText(m_file->fontMetrics().elidedText(state.file, Qt::ElideMiddle, m_file->width()));
    const QString text = Text(m_toDatabase->isChecked() ? text::FilesWillBeImported : text::FilesWillBeSent);
    m_count->setText(state.found
            ? QString(text).replace(QLatin1String("%d"), QString::number(state.found->files.size()))
            : QString());
}

// The date filter and the target aren't stored: a new form starts without a date and with the
// database.
void TDirImportForm::SaveSettings() const
{
    TImportSettings& settings = ImportSettings();
    settings.LastDirectory = m_folder->text();
    settings.IncludeSubfolders = m_withSubfolders->isChecked();
    settings.IndexOfFileMask = m_mask->currentIndex();
    settings.SaveToDefaultFile();
}

bool TDirImportForm::MayEnd() const
{
    // Goes by what UpdateControls set last. A running search leaves the inputs enabled and is
    // therefore given up without a question.
    const bool isBusy = !m_inputs->isEnabled();
    return !isBusy || AskYesNo(m_toDatabase->isChecked() ? Text(text::StopImport) : Text(text::StopSending));
}

bool TDirImportForm::eventFilter(QObject* watched, QEvent* event)
{
    // The question is asked for close events alone, since MayEnd is not called for others.
    if (event->type() != QEvent::Close || MayEnd())
        return QDialog::eventFilter(watched, event);
    // Ignoring the event tells Qt that the window stays open, and returning true keeps the event
    // from the window's own handler.
    event->ignore();
    return true;
}

// Escape and the close button of the window both arrive here, as QDialog turns a close into a
// reject.
void TDirImportForm::reject()
{
    if (!MayEnd())
        return;
    SaveSettings();
    QDialog::reject();
}

void ShowDirImport(QWidget* parent)
{
    static QPointer<TDirImportForm> form;
    if (!form) {
        form = new TDirImportForm(parent);
        // Closing deletes the form together with its job and empties the pointer, so the next call
        // makes a new form, which searches again. While the form is open, further calls show the
        // same one and its parent stays the first.
        form->setAttribute(Qt::WA_DeleteOnClose);
    }
    ShowFor(parent, *form);
}
