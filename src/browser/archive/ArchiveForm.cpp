/*
 * Shows and controls two kinds of archive runs, to discs and to an online archive, with a third
 * page for their messages. StartDisc and StartOnline copy the settings into a task and hand it to
 * Begin, which lets the worker do it. Progress and the end come back through the main thread,
 * where End frees the window for the next run. m_running permits one run at a time, and m_stop
 * carries the wish to end it. Closing during a run waits until it has ended.
 */
#include "browser/archive/ArchiveForm.h"

#include "browser/BrowserTexts.h"
#include "browser/archive/ArchiveRuns.h"
#include "database/archive/ArchiveErrors.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/identity/PersonName.h"
#include "foundation/log/DBGWindow.h"
#include "foundation/log/LogAdapter.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Messages.h"
#include "foundation/services/PluginServices.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/config/folders/ArchiveConfig.h"
#include "frame/gui/PushButton.h"
#include "frame/gui/SingleWindow.h"
#include "frame/link/MediaWriter.h"
#include "frame/pages/PageRow.h"
#include "platform/Drive.h"
#include "platform/MainThread.h"

#include <QComboBox>
#include <QDir>
#include <QFormLayout>
#include <QLabel>
#include <QPointer>
#include <QProgressBar>
#include <QRadioButton>
#include <QTabWidget>

namespace {

constexpr int kMargin = 16;

QLabel* MakeValue()
{
    auto* label = new QLabel;
    // Labels, folders and patients' names are shown as they are, even if they contain something
    // that looks like markup.
    label->setTextFormat(Qt::PlainText);
    label->setTextInteractionFlags(Qt::TextSelectableByMouse);
    label->setWordWrap(true); // a long one would move the stop button away from under the mouse
    return label;
}

// A form above, the buttons for the settings and for start and stop below.
QWidget* MakePage(QFormLayout* form, QProgressBar* progress, QPushButton* settings, QPushButton* start)
{
    auto* page = new QWidget;
    auto* layout = new QVBoxLayout(page);
    layout->setContentsMargins(kMargin, kMargin, kMargin, kMargin);
    form->setHorizontalSpacing(kMargin);
    form->setVerticalSpacing(10);
    layout->addLayout(form);
    layout->addStretch();
    layout->addWidget(progress);
    auto* buttons = new QHBoxLayout;
    buttons->addWidget(settings);
    buttons->addStretch();
    buttons->addWidget(start);
    layout->addLayout(buttons);
    progress->setTextVisible(false);
    QSizePolicy policy = progress->sizePolicy();
    // The hidden bar keeps its place, so the page doesn't jump when UpdateButtons shows it at the
    // start of a run.
    policy.setRetainSizeWhenHidden(true);
    progress->setSizePolicy(policy);
    progress->hide();
    // In a dialog Qt lets Enter press such buttons by default. This keeps a stray Enter from
    // starting or stopping an archive.
    settings->setAutoDefault(false);
    start->setAutoDefault(false);
    return page;
}

}

// Hands on what the run tells, not more often than somebody can see.
class TArchiveForm::Progress : public IArchiveProgress
{
public:
    explicit Progress(TArchiveForm* form)
        : m_form(form)
    {
    }

    void JobStarted(const ArchiveJob& job) override
    {
        // The job is copied, because the change is made later in the main thread, when the run may
        // have gone on.
        Show([job](TArchiveForm& form) {
            form.m_label->setText(job.label);
            form.m_folder->setText(job.settings.archiveDir);
        });
    }
    void ShowStatus(const QString& text) override
    {
        // A text without " - " is shown at once, others at most every 100 ms. IsDue is asked
        // first, so a text of either kind that finds the interval over starts it anew.
        if (IsDue(m_lastStatus) || !text.contains(QLatin1String(" - ")))
            Show([text](TArchiveForm& form) { form.m_status->setText(text); });
    }
    void ShowProgress(qint64 position, qint64 maximum) override
    {
        // Thousandths fit an int for sizes beyond its range: 650 of 1300 gives 500. A maximum of 0
        // counts as 1, which avoids a division by zero.
        if (IsDue(m_lastProgress))
            Show([permille = static_cast<int>(position * 1000 / std::max<qint64>(maximum, 1))](
                     TArchiveForm& form) { form.m_discProgress->setValue(permille); });
    }

private:
    using Clock = std::chrono::steady_clock;

    void Show(std::function<void(TArchiveForm&)> change) const
    {
        // The form is tested inside the main thread, where it is also destroyed, so it can't
        // vanish between the test and the change. If it is gone, the report is dropped.
        RunInMainThread([form = m_form, change = std::move(change)] {
            if (form)
                change(*form);
        });
    }
    static bool IsDue(std::atomic<Clock::time_point>& last)
    {
        // The caller passes the time to compare with, so status and progress have an interval each
        // and don't swallow one another's reports.
        constexpr std::chrono::milliseconds kInterval(100);
        const Clock::time_point now = Clock::now();
        if (now - last.load() < kInterval)
            return false;
        last = now;
        return true;
    }

    const QPointer<TArchiveForm> m_form;
    // Starting at the clock's zero lets the first report through.
    std::atomic<Clock::time_point> m_lastStatus = Clock::time_point();
    std::atomic<Clock::time_point> m_lastProgress = Clock::time_point();
};

void ShowArchive(QWidget* parent)
{
    // Becomes null by itself when the closed window is deleted, and the next call makes a new one.
    // Until then the same window is shown again, along with a run that goes on in it.
    static QPointer<TArchiveForm> form;
    if (!form) {
        form = new TArchiveForm(parent);
        form->setAttribute(Qt::WA_DeleteOnClose);
    }
    ShowFor(parent, *form);
}

TArchiveForm::TArchiveForm(QWidget* parent)
    : QDialog(parent, Qt::Window)
    , m_pages(new QTabWidget)
{
    setWindowTitle(Text(text::Archive));
    // The pages come before the Prepare methods, which fill the widgets made here, and
    // UpdateButtons needs the start buttons of both.
    m_pages->addTab(MakeDiscPage(), Text(text::Discs));
    m_pages->addTab(MakeOnlinePage(), Text(text::OnlineArchive));
    m_pages->addTab(MakeLogPage(), Text(text::Messages));
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(m_pages);
    resize(620, 440);
    PrepareDiscPage();
    PrepareOnlinePage();
    UpdateButtons();
}

TArchiveForm::~TArchiveForm()
{
    // The stop is requested before the worker is ended, so a run that watches its token can finish
    // early.
    m_stop.request_stop();
    m_worker.Stop();
}

QWidget* TArchiveForm::MakeDiscPage()
{
    m_label = MakeValue();
    m_folder = MakeValue();
    m_status = MakeValue();
    m_compressed = new QRadioButton(Text(text::CompressionOn));
    m_uncompressed = new QRadioButton(Text(text::CompressionOff));
    auto* compression = new QHBoxLayout;
    compression->addWidget(m_compressed);
    compression->addWidget(m_uncompressed);
    compression->addStretch();
    m_size = new QComboBox;
    m_discProgress = new QProgressBar;
    // ShowProgress delivers thousandths.
    m_discProgress->setMaximum(1000);
    m_discStart = MakeStartButton(text::StartArchive, [this] { StartDisc(); });

    auto* form = new QFormLayout;
    form->addRow(Text(text::LabelOfTheDisc), m_label);
    form->addRow(Text(text::ArchiveFolder), m_folder);
    form->addRow(Text(text::MediumSize), m_size);
    form->addRow(Text(text::Compression), compression);
    form->addRow(Text(text::ArchiveStatus), m_status);
    auto* settings = new QPushButton(Text(text::ArchiveSettings));
    connect(settings, &QPushButton::clicked, this, [this] {
        Guarded([this] { ShowPage(QStringLiteral("ArchiveConfigForm"), this); });
        // During a disc run the page shows the label and folder of the running job, which must not
        // be replaced by those of the next one.
        if (m_running != Kind::Disc)
            PrepareDiscPage();
    });
    return MakePage(form, m_discProgress, settings, m_discStart);
}

QWidget* TArchiveForm::MakeOnlinePage()
{
    m_archive = MakeValue();
    m_age = MakeValue();
    m_schedule = MakeValue();
    m_study = MakeValue();
    m_free = MakeValue();
    m_onlineProgress = new QProgressBar;
    m_onlineStart = MakeStartButton(text::StartArchive, [this] { StartOnline(); });

    auto* form = new QFormLayout;
    form->addRow(Text(text::ArchiveHeading), m_archive);
    form->addRow(Text(text::OlderThan), m_age);
    form->addRow(Text(text::ArchiveEveryNight), m_schedule);
    form->addRow(Text(text::FreeSpace), m_free);
    form->addRow(Text(text::ArchiveStatus), m_study);
    auto* settings = new QPushButton(Text(text::ArchiveSettings));
    connect(settings, &QPushButton::clicked, this, [this] {
        Guarded([this] { ShowPage(QStringLiteral("OnlineArchiveConfigForm"), this); });
        // Allowed even during a run, as it leaves the line with the current study alone. The
        // buttons follow because the settings may have chosen another archive or none.
        PrepareOnlinePage();
        UpdateButtons();
    });
    return MakePage(form, m_onlineProgress, settings, m_onlineStart);
}

QWidget* TArchiveForm::MakeLogPage()
{
    // If the log service is missing or of another class, the cast gives null and the view is made
    // without channels.
    const auto log = std::dynamic_pointer_cast<TLogAdapter>(FindService<ILogMessage>());
    auto* view = new TDBGWindow(nullptr, log ? log->Channels() : nullptr);
    auto* channels = new QComboBox;
    channels->addItems({QStringLiteral("Archive"), QStringLiteral("OnlineArchive"), kErrorChannel});
    connect(channels, &QComboBox::currentTextChanged, view, &TDBGWindow::SetObservedItem);
    // Set by hand, because the first entry was selected before the signal was connected.
    view->SetObservedItem(channels->currentText());
    auto* page = new QWidget;
    auto* layout = new QVBoxLayout(page);
    layout->addWidget(channels, 0, Qt::AlignLeft);
    layout->addWidget(view);
    return page;
}

void TArchiveForm::PrepareDiscPage()
{
    const TArchiveConfig& config = ArchiveConfig();
    m_label->setText(GetNextMediumLabel(GetCurrentDatabase()));
    // Nothing is put between the two parts, so the configured folder must bring its own separator:
    // "/archive/" and "0012" give "/archive/0012/".
    m_folder->setText(config.ArchiveMainDir.Get() + m_label->text() + u'/');
    (config.UseCompression ? m_compressed : m_uncompressed)->setChecked(true);
    m_status->clear();
    m_size->clear();
    for (const ArchiveChoice& size : config.MediaSizes.Get())
        m_size->addItem(size.name, size.value);
    // A configured size that the list lacks is put at its top, for instance as "700MB", so the
    // selection below finds it in either case.
    if (m_size->findData(config.MediaSizeInMB.Get()) < 0)
        m_size->insertItem(0, QStringLiteral("%1MB").arg(config.MediaSizeInMB), config.MediaSizeInMB.Get());
    m_size->setCurrentIndex(m_size->findData(config.MediaSizeInMB.Get()));
}

void TArchiveForm::PrepareOnlinePage()
{
    const TOnlineArchiveConfig& config = OnlineArchiveConfig();
    const auto archive = config.GetActiveArchive();
    m_archive->setText(
        archive ? archive->name + QStringLiteral(" - ") + archive->path : Text(text::NoArchive));
    m_age->setText(QStringLiteral("%1 %2").arg(config.MinAgeInDays).arg(Text(text::Days)));
    // The text for compression that is off also serves for a nightly run that is off.
    m_schedule->setText(config.Active ? TimeToDisplayText(config.ScheduledStart) + QStringLiteral(" - ")
                + TimeToDisplayText(config.ScheduledEnd)
                                      : Text(text::CompressionOff));
    // Free space that can't be determined is shown as 0.
    const QString pictures = FormatFileSize(FreeSpace(GetCurrentDatabase().pictures).value_or(0));
    m_free->setText(archive
            ? Text(text::ArchiveSpace).arg(pictures, FormatFileSize(FreeSpace(archive->path).value_or(0)))
            : pictures);
}

void TArchiveForm::Begin(
    Kind kind, std::function<void(const std::stop_token&)> run, std::function<void(QString)> ended)
{
    m_running = kind;
    // A stop request can't be taken back, so each run needs a new source. It must be in place
    // before the token for the worker is drawn from it below.
    m_stop = {};
    UpdateButtons();
    // run works in the worker's thread and must not touch widgets; ended is called in the main
    // thread and may. The pointer to the form is tested there before it is used.
    m_worker.Enqueue([this, self = QPointer(this), run = std::move(run), ended = std::move(ended),
                         stop = m_stop.get_token()] {
        QString error;
        try {
            run(stop);
        } catch (const Exception& failure) {
            // An empty error means success to the functions that receive it, so a failure without
            // a message gets a general one.
            error = failure.Message().isEmpty() ? Text(text::TheArchiveFailed) : failure.Message();
        }
        RunInMainThread([this, self, ended, error] {
            if (self)
                m_end.Take([this, ended, error] { End(ended, error); });
        });
    });
}

void TArchiveForm::End(const std::function<void(QString)>& ended, const QString& error)
{
    // Reset before ended is called, because that may call reject, which would otherwise take the
    // run for unfinished and not close.
    m_running = Kind::None;
    UpdateButtons();
    // Whoever has closed the window meanwhile isn't asked or told about the result any more.
    if (m_closesAfterRun)
        reject();
    else
        Guarded([&] { ended(error); });
}

void TArchiveForm::StopRun()
{
    // This is just a request. The run stays entered in m_running until End, and UpdateButtons
    // greys its button so it isn't asked twice.
    m_stop.request_stop();
    UpdateButtons();
}

void TArchiveForm::UpdateButtons()
{
    const std::tuple<Kind, QPushButton*, QProgressBar*> pages[] = {
        {Kind::Disc, m_discStart, m_discProgress}, {Kind::Online, m_onlineStart, m_onlineProgress}};
    for (const auto& [kind, button, progress] : pages) {
        const bool isRunning = m_running == kind;
        button->setText(Text(isRunning ? text::StopArchive : text::StartArchive));
        // The page that runs offers to stop until this has been requested, and the other page
        // can't start meanwhile.
        button->setEnabled(isRunning ? !m_stop.stop_requested() : m_running == Kind::None);
        progress->setVisible(isRunning);
    }
    // Comes after the loop, which would otherwise enable the button again.
    if (!OnlineArchiveConfig().GetActiveArchive())
        m_onlineStart->setEnabled(false);
    // Their values were copied into the task at the start, so a change during a disc run would
    // have no effect on it.
    for (QWidget* choice : {static_cast<QWidget*>(m_size), static_cast<QWidget*>(m_compressed),
             static_cast<QWidget*>(m_uncompressed)})
        choice->setEnabled(m_running != Kind::Disc);
}

void TArchiveForm::StartDisc()
{
    if (m_running == Kind::Disc)
        return StopRun();

    const TArchiveConfig& config = ArchiveConfig();
    // Everything is read from settings and widgets here in the main thread, so the worker has its
    // own copy.
    const DiscArchiveTask task{.database = GetCurrentDatabase(),
        .archiveMainDir = config.ArchiveMainDir,
        .useCompression = m_compressed->isChecked(),
        .mediaSizeInMB = m_size->currentData().toInt(),
        .minAgeInDays = config.MinimumAgeInDays,
        .confirmLevel = config.ConfirmLevel};
    // The folder needs twice the size of the medium: shifting by 21 multiplies by 2 MiB, so 700
    // demands 1468006400 bytes. The widening to 64 bits comes first, as 4700 would overflow an
    // int. Unknown free space counts as 0 and prevents the start.
    if (const qint64 free = FreeSpace(task.archiveMainDir).value_or(0);
        free < (qint64{task.mediaSizeInMB} << 21)) {
        ShowMessage(QStringLiteral("%1\nPath: %2\nFree: %3")
                        .arg(Text(text::TooLittleArchiveSpace), task.archiveMainDir, FormatFileSize(free)),
            MessageKind::Error);
        return;
    }
    m_discProgress->setValue(0);
    // Begin passes on no more than a text, so this flag tells the end that there was nothing to
    // archive. Both functions share it, and the worker writes it before the end is called.
    const auto isEmpty = std::make_shared<bool>(false);
    Begin(
        Kind::Disc,
        [task, isEmpty, progress = std::make_shared<Progress>(this)](const std::stop_token& stop) {
            try {
                RunDiscArchive(task, *progress, stop);
            } catch (const EArchiveEmpty&) {
                *isEmpty = true;
                // Thrown on, so Begin still takes the message from it.
                throw;
            }
        },
        [this, isEmpty](const QString& error) {
            if (!*isEmpty)
                return DiscEnded(error);
            // Nothing to archive is told as a plain message, and the window closes without asking
            // for another job.
            ShowMessage(error);
            reject();
        });
}

void TArchiveForm::DiscEnded(const QString& error)
{
    QStringList result{Text(error.isEmpty() ? text::TheArchiveIsFinished : text::TheArchiveFailed)};
    if (!error.isEmpty())
        result << error;
    else if (const QString image = TMediaWriterExe::FindImage(m_label->text()); !image.isEmpty())
        result << Text(text::DiscImageWasWritten).arg(m_label->text()) << image;
    result << QString() << Text(text::StartAnotherArchiveJob);
    // Asked before PrepareDiscPage, which replaces the label by that of the next medium. The
    // search for the image above still needs the label of the finished one.
    const bool goesOn = AskYesNo(result.join(u'\n'));
    PrepareDiscPage();
    if (!goesOn)
        reject();
}

void TArchiveForm::StartOnline()
{
    if (m_running == Kind::Online)
        return StopRun();

    OnlineArchiveTask task = MakeOnlineArchiveTask(GetCurrentDatabase());
    task.onStudy = [self = QPointer(this)](const OldStudy& study, int index, int count) {
        // The lambda copies the study, since the reference ends with this call, while the main
        // thread shows it later.
        RunInMainThread([=] {
            if (self)
                self->ShowStudy(study, index, count);
        });
    };
    m_onlineProgress->setValue(0);
    // Stays at its initial values if the run throws, so the page then shows these and the error
    // comes as a message.
    const auto result = std::make_shared<OnlineArchiveResult>();
    Begin(
        Kind::Online, [task, result](const std::stop_token& stop) { *result = RunOnlineArchive(task, stop); },
        [this, result](const QString& error) {
            // Reads the free space again, which the run has changed if it moved studies.
            PrepareOnlinePage();
            QStringList lines{Text(text::ArchiveResult).arg(result->moved).arg(result->failed)};
            if (result->openStudies > 0)
                lines << Text(text::OpenStudiesKept).arg(result->openStudies);
            if (result->isFull)
                lines << Text(text::TooLittleArchiveSpace);
            if (result->isShared)
                lines << Text(text::ArchiveIsForOneDatabase);
            m_study->setText(lines.join(u'\n'));
            if (!error.isEmpty())
                ShowMessage(error, MessageKind::Error);
        });
}

void TArchiveForm::ShowStudy(const OldStudy& study, int index, int count)
{
    // The maximum comes first, because QProgressBar ignores a value outside its range.
    m_onlineProgress->setMaximum(count);
    m_onlineProgress->setValue(index);
    m_study->setText(QStringList{
        PersonNameToDisplayText(study.patientName), study.description, DateToDisplayText(study.date)}
                         .join(QStringLiteral(", ")));
}

void TArchiveForm::reject()
{
    // Esc and the window's close button arrive here too. During a run the window stays open, the
    // wish is noted, and End calls this again once m_running is None.
    if (m_running == Kind::None)
        return QDialog::reject();
    m_closesAfterRun = true;
    StopRun();
}
