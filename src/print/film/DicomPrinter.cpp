#include "print/film/DicomPrinter.h"

#include "foundation/identity/ImagedPatient.h"
#include "foundation/identity/PersonName.h"
#include "foundation/ini/Serializer.h"
#include "foundation/services/Log.h"
#include "foundation/texts/Texts.h"
#include "frame/config/exchange/DicomserviceConfig.h"
#include "platform/DataFolder.h"
#include "platform/ProgramLock.h"
#include "platform/Worker.h"
#include "print/PrintTexts.h"
#include "print/film/PrintAssociation.h"
#include "print/film/PrinterFile.h"

#include <QDir>

#include <ranges>

using namespace std::chrono_literals;

namespace {

constexpr auto kListenTime = 300ms;  // a new job waits for that long at most
constexpr auto kLookTime = 1s;       // between two looks at the jobs of another program
constexpr auto kFarewellTime = 2min; // so long new films wait for those at the former address

// A film whose images the printer has changed stays in the list, so that the user learns of it. Some printers
// change the images of every film: so only the newest films stay, and only some of them keep the images, with
// which they can be sent again.
constexpr int kChangedFilms = 100;
constexpr int kChangedFilmsWithImages = 10;

const QString kLock = QStringLiteral("lock");
const QString kInterrupted = QStringLiteral("Interrupted");
const QString kCancelled = QStringLiteral("Cancelled");

constexpr std::initializer_list<PrintJobState> kUnderWay = {
    PrintJobState::Sending, PrintJobState::Pending, PrintJobState::Printing};

// Removes from the record what an earlier attempt has left there.
void Forget(PrintJobRecord& record)
{
    record.printJobID.clear();
    record.printJobUID.clear();
    record.executionStatusInfo.clear();
}

// Answers false, and changes nothing, when the job isn't in one of those states any more.
bool Fail(TPrintJob& job, std::initializer_list<PrintJobState> from, const QString& reason)
{
    return job.Change(from, [&](PrintJobRecord& record) {
        record.state = PrintJobState::Failed;
        record.executionStatusInfo = reason;
    });
}

// Others may have the same name, and parts of the same studies. Images that write the name in several ways
// leave the record without one.
bool IsFilmOf(const TPrintJob& job, const PatientIdentity& patient, const QStringList& studies)
{
    const PrintJobRecord record = job.GetRecord();
    const PatientIdentity printed{record.patientID, record.patientName};
    const bool isHis = IsSamePatient({printed, {}}, {patient, {}});
    if (job.GetStudies().isEmpty())
        return isHis && record.state == PrintJobState::Queued;
    return (isHis || printed == PatientIdentity())
        && std::ranges::any_of(studies, [&](const QString& uid) { return job.GetStudies().contains(uid); });
}

}

TPrintJob::TPrintJob(const QString& fileName)
    : m_fileName(fileName)
{
    const PrintJobContent content = ReadPrintJob(fileName);
    m_record = content.record;
    m_hasImages = content.HasImages();
    m_priority = content.session->GetString(tag::PrintPriority);
    m_studies = content.studies;
    m_pageCount = static_cast<int>(content.films.size())
        * std::max<int>(1, static_cast<int>(content.session->GetInt(tag::NumberOfCopies, 1)));
}

PrintJobRecord TPrintJob::GetRecord() const
{
    const std::lock_guard lock(m_mutex);
    return m_record;
}

bool TPrintJob::HasImages() const
{
    const std::lock_guard lock(m_mutex);
    return m_hasImages;
}

bool TPrintJob::Change(
    std::initializer_list<PrintJobState> from, const std::function<void(PrintJobRecord&)>& change)
{
    const std::lock_guard lock(m_mutex);
    if (std::ranges::find(from, m_record.state) == from.end())
        return false;
    const PrintJobRecord before = m_record;
    change(m_record);
    if (m_record == before)
        return true;
    try {
        WritePrintJobRecord(m_fileName, m_record);
    } catch (const Exception& error) {
        LogWarning(QStringLiteral("Printers"), error.Message());
    }
    return true;
}

void TPrintJob::RemoveImages()
{
    const std::lock_guard lock(m_mutex);
    if (!m_hasImages || (m_record.state != PrintJobState::Done && m_record.state != PrintJobState::Failed))
        return;
    RemoveJobImages(m_fileName);
    m_hasImages = false;
}

void TPrintJob::Reload()
{
    const std::lock_guard lock(m_mutex);
    const PrintJobContent content = ReadPrintJob(m_fileName);
    m_record = content.record;
    m_hasImages = content.HasImages();
}

TDicomPrinter::TDicomPrinter(TPrintParam params)
    : m_name(params.name)
    , m_folder(DataPath(kSpoolFolder + m_name))
    , m_params(std::move(params))
{
}

TDicomPrinter::~TDicomPrinter()
{
    Stop();
}

TPrintParam TDicomPrinter::GetParams() const
{
    const std::lock_guard lock(m_mutex);
    return m_params;
}

void TDicomPrinter::SetParams(TPrintParam params)
{
    params.name = m_name;
    {
        const std::lock_guard lock(m_mutex);
        m_params = std::move(params);
    }
    Wake(); // the printer may have an address now that answers
}

void TDicomPrinter::Start(TraceEvent onTrace, const PrinterPauses& pauses)
{
    m_onTrace = std::move(onTrace);
    m_pauses = pauses;
    m_thread = std::jthread([this](const std::stop_token& stop) { Run(stop); });
}

void TDicomPrinter::Stop()
{
    m_thread = {};
}

void TDicomPrinter::RemoveQueue()
{
    Stop();
    RemoveUnfinishedJobs(m_folder);
    // The lock of another program stays: without it both programs would print the jobs of the next printer
    // that gets this name. So does the film that another program still prepares, which then hears why it
    // can't be printed.
    const QDir folder(m_folder);
    for (const QString& name : folder.entryList(QDir::Files | QDir::Hidden))
        if (name != kLock && !name.endsWith(kUnfinishedJobExtension))
            QFile::remove(folder.filePath(name));
    QDir().rmdir(m_folder);
}

PrinterStatus TDicomPrinter::GetStatus() const
{
    const std::lock_guard lock(m_mutex);
    return m_status;
}

std::vector<PrintJobPtr> TDicomPrinter::GetJobs() const
{
    const std::lock_guard lock(m_mutex);
    return m_jobs;
}

std::unique_ptr<TFilmSessionWriter> TDicomPrinter::NewJob() const
{
    if (IsDeleted())
        throw Exception(Text(text::PrinterDeleted).arg(m_name));
    return std::make_unique<TFilmSessionWriter>(m_folder);
}

void TDicomPrinter::SubmitJob(std::unique_ptr<TFilmSessionWriter> job)
{
    {
        const std::lock_guard files(m_files); // so the thread doesn't find the film before it may be printed
        const QString fileName = job->Finish();
        // Who deletes the printer after this look finds the film, and deletes it, too.
        if (IsDeleted()) {
            QFile::remove(fileName);
            throw Exception(Text(text::PrinterDeleted).arg(m_name));
        }
    }
    FindJobs();
    Wake();
}

void TDicomPrinter::DropJobs()
{
    std::vector<PrintJobPtr> jobs;
    {
        const std::lock_guard lock(m_mutex);
        jobs.swap(m_jobs);
    }
    for (const PrintJobPtr& job : jobs) {
        ReportLoss(*job);
        QFile::remove(job->GetFileName());
    }
}

// Without a readable file of printers nobody has deleted it.
bool TDicomPrinter::IsDeleted() const
{
    return !IsPrinterStored(m_name).value_or(true);
}

void TDicomPrinter::Cancel(TPrintJob& job)
{
    Fail(job, {PrintJobState::Queued}, kCancelled);
}

void TDicomPrinter::Resend(TPrintJob& job)
{
    const std::lock_guard files(m_files); // the thread may be removing the images
    if (!job.HasImages())
        return;
    const bool waits = job.Change({PrintJobState::Failed, PrintJobState::Done}, [](PrintJobRecord& record) {
        Forget(record);
        record.state = PrintJobState::Queued;
    });
    if (waits)
        Wake();
}

void TDicomPrinter::Delete(const PrintJobPtr& job)
{
    // From then on the thread doesn't take the job any more.
    if (!job->Change(
            {PrintJobState::Queued, PrintJobState::Pending, PrintJobState::Failed, PrintJobState::Done},
            [](PrintJobRecord& record) { record.state = PrintJobState::Done; }))
        return;
    const std::lock_guard files(m_files);
    QFile::remove(job->GetFileName());
    const std::lock_guard lock(m_mutex);
    std::erase(m_jobs, job);
}

void TDicomPrinter::GiveUpFilmsOf(const PatientIdentity& former, const QStringList& studies)
{
    FindJobs(); // another program may have gone on with them
    const QString reason = Text(text::PatientOfFilmCorrected);
    for (const PrintJobPtr& job : GetJobs()) {
        if (!job->HasImages() || !IsFilmOf(*job, former, studies))
            continue;
        if (Fail(*job, {PrintJobState::Queued}, reason))
            ReportFailure(*job);
        else
            Fail(*job, {PrintJobState::Failed}, reason);
        RemoveImages(*job);
    }
}

void TDicomPrinter::Run(const std::stop_token& stop)
{
    PrepareWorkerThread(QStringLiteral("FilmPrinter"), WorkerPriority::Low);
    QDir().mkpath(m_folder);
    QLockFile lock(m_folder + u'/' + kLock);
    for (m_hasQueue = false; !stop.stop_requested();) {
        m_isElsewhere = !IsOurTurn(lock);
        m_hasQueue = m_hasQueue && !m_isElsewhere;
        FindJobs();
        if (m_isElsewhere) {
            Pause(stop, kLookTime);
            continue;
        }
        if (!m_hasQueue)
            TakeOver();
        RemoveFinished();
        try {
            Work(stop);
        } catch (const std::exception& error) {
            if (stop.stop_requested())
                break; // the program that takes over tells of the jobs that are under way
            Disconnect(QString::fromUtf8(error.what()));
            Pause(stop, m_pauses.reconnect);
        }
    }
    m_association.reset();
}

// Jobs fail that the former program was working on when it ended.
void TDicomPrinter::TakeOver()
{
    RemoveUnfinishedJobs(m_folder);
    for (const PrintJobPtr& job : GetJobs())
        if (Fail(*job, {PrintJobState::Sending}, kInterrupted))
            ReportFailure(*job);
        else
            Fail(*job, kUnderWay, kInterrupted); // not reported: the film may well have come out
    m_hasQueue = true;
}

void TDicomPrinter::FindJobs()
{
    const std::vector<PrintJobPtr> gone = CompareWithFolder();
    // Who deletes the printer in another program is asked there; whose films go with it hears of it here.
    if (!gone.empty() && IsDeleted())
        for (const PrintJobPtr& job : gone)
            ReportLoss(*job);
}

// Answers the jobs whose files have gone.
std::vector<PrintJobPtr> TDicomPrinter::CompareWithFolder()
{
    const std::lock_guard files(m_files);
    const QStringList names = QDir(m_folder).entryList({u'*' + kPrintJobExtension}, QDir::Files);
    std::vector<PrintJobPtr> jobs = GetJobs();
    const auto gone = std::ranges::stable_partition(jobs,
        [&](const PrintJobPtr& job) { return names.contains(QFileInfo(job->GetFileName()).fileName()); });
    const std::vector<PrintJobPtr> goneJobs(gone.begin(), gone.end());
    jobs.erase(gone.begin(), gone.end());
    for (const QString& name : names) {
        const QString path = m_folder + u'/' + name;
        const auto known = std::ranges::find(jobs, path, &TPrintJob::GetFileName);
        try {
            if (known == jobs.end() && !m_damaged.contains(name))
                jobs.push_back(std::make_shared<TPrintJob>(path));
            else if (known != jobs.end() && !m_hasQueue)
                (*known)->Reload();
        } catch (const Exception& error) {
            m_damaged.insert(name);
            LogWarning(m_name, error.Message());
        }
    }
    // Jobs of one moment are ordered by their names, which count up.
    std::ranges::sort(jobs, std::greater(),
        [](const PrintJobPtr& job) { return std::pair(job->GetRecord().created, job->GetFileName()); });
    const std::lock_guard lock(m_mutex);
    m_jobs = std::move(jobs);
    return goneJobs;
}

void TDicomPrinter::RemoveFinished()
{
    int changedFilms = 0;
    for (const PrintJobPtr& job : GetJobs()) {
        const PrintJobRecord record = job->GetRecord();
        const bool isDone = record.state == PrintJobState::Done;
        if (isDone && record.executionStatusInfo.isEmpty()) {
            if (!m_finished.try_emplace(job, m_pauses.finished).first->second.hasExpired())
                continue;
            Delete(job);
        } else if (isDone && ++changedFilms > kChangedFilms)
            Delete(job);
        else if (isDone && changedFilms > kChangedFilmsWithImages)
            RemoveImages(*job);
        m_finished.erase(job);
    }
}

void TDicomPrinter::RemoveImages(TPrintJob& job)
{
    const std::lock_guard files(m_files); // the user may delete it just now
    try {
        job.RemoveImages();
    } catch (const Exception&) { // nobody can write the file now: the next round tries again
    }
}

void TDicomPrinter::Work(const std::stop_token& stop)
{
    // A job that comes after the address was looked up waits for the next round.
    std::vector<PrintJobPtr> waiting = GetJobs();
    std::erase_if(
        waiting, [](const PrintJobPtr& job) { return job->GetRecord().state != PrintJobState::Queued; });
    if (!m_association && waiting.empty() && !m_statusDue.hasExpired()) {
        if (Pause(stop, kListenTime))
            m_statusDue = QDeadlineTimer(0);
        return;
    }
    const PrinterLink link = LinkOf(FindParams(), DicomserviceConfig().ServerAeTitle);
    const bool hasMoved = m_association && m_association->GetLink() != link;
    if (!hasMoved)
        m_farewell = QDeadlineTimer(kFarewellTime);
    // Only the printer at the former address tells how the films get on that it has taken.
    const bool isLeaving = hasMoved && HasJobs({PrintJobState::Pending, PrintJobState::Printing})
        && !(m_farewell.hasExpired() && HasJobs({PrintJobState::Queued}));
    if (hasMoved && !isLeaving)
        Disconnect(QStringLiteral("The printer has another address."));
    if (!m_association) {
        if (link.node.callingAETitle.isEmpty())
            throw EAbort(QStringLiteral("The workstation has no AE title."));
        m_association = std::make_unique<TPrintAssociation>(link, stop, [this](const QString& line) {
            if (m_onTrace)
                m_onTrace(m_name, line);
        });
        m_statusDue = QDeadlineTimer(0);
    }
    if (m_statusDue.hasExpired()) {
        SetStatus(m_association->QueryStatus());
        m_statusDue = QDeadlineTimer(m_pauses.status);
    }
    if (const PrintJobPtr job = isLeaving ? nullptr : TakeNext(waiting))
        Send(*job, stop);
    else if (HasJobs(kUnderWay))
        m_association->Listen(kListenTime);
    FollowJobs();
    // Many printers talk to one workstation at a time.
    if (!HasJobs(kUnderWay) && !HasJobs({PrintJobState::Queued}))
        m_association.reset();
}

// Answers the parameters with the address that is in the file now, since another program may have changed it.
// The file is read only when the address matters.
TPrintParam TDicomPrinter::FindParams()
{
    TPrintParam params = GetParams();
    const bool hasNews = [this] {
        const std::lock_guard lock(m_mutex);
        return std::exchange(m_hasNews, false);
    }();
    if (hasNews || !m_association || m_statusDue.hasExpired() || HasJobs({PrintJobState::Queued})) {
        try {
            TDataSerializer file(DataPath(kPrintDefIni));
            const ReadPass pass(file.GetReader());
            params.LoadAddress(file.GetReader());
        } catch (const Exception&) { // there is no file, or nobody can read it now
        }
        m_address = {params.aeTitle, params.host, params.port};
    }
    std::tie(params.aeTitle, params.host, params.port) = m_address;
    return params;
}

bool TDicomPrinter::HasJobs(std::initializer_list<PrintJobState> states) const
{
    return std::ranges::any_of(GetJobs(), [&](const PrintJobPtr& job) {
        return std::ranges::find(states, job->GetRecord().state) != states.end();
    });
}

PrintJobPtr TDicomPrinter::TakeNext(const std::vector<PrintJobPtr>& jobs)
{
    for (const PrintJobPtr& job : jobs | std::views::reverse)
        if (job->Change({PrintJobState::Queued}, [](PrintJobRecord& record) {
                Forget(record);
                record.state = PrintJobState::Sending;
            }))
            return job;
    return nullptr;
}

void TDicomPrinter::Send(TPrintJob& job, const std::stop_token& stop)
{
    try {
        const PrintJobContent content = ReadPrintJob(job.GetFileName());
        if (job.HasImages() && !content.HasImages()) // another program has given it up
            throw Exception(Text(text::PatientOfFilmCorrected));
        const SentPrintJob sent = m_association->Print(job.GetFileName(), content);
        job.Change({PrintJobState::Sending}, [&](PrintJobRecord& record) {
            record.printJobID = sent.id;
            record.printJobUID = sent.uid;
            record.executionStatusInfo = sent.warning;
            record.state = sent.uid.isEmpty() ? PrintJobState::Done : PrintJobState::Pending;
        });
    } catch (const std::exception& error) {
        if (stop.stop_requested()) {
            // No film can come out yet, so the next program may send the job.
            if (!m_association->HasAskedToPrint())
                job.Change({PrintJobState::Sending},
                    [](PrintJobRecord& record) { record.state = PrintJobState::Queued; });
            throw;
        }
        const bool isThere = QFile::exists(job.GetFileName());
        Fail(job, kUnderWay, isThere ? QString::fromUtf8(error.what()) : Text(text::DeletedBeforePrinted));
        ReportFailure(job);
        if (m_association->IsBroken())
            throw;
    }
}

// Takes over what the printer has told of its jobs. It may have told that before it was known which job it
// means.
void TDicomPrinter::FollowJobs()
{
    auto progress = std::exchange(m_association->Progress(), {});
    for (const PrintJobPtr& job : GetJobs()) {
        const auto news = progress.find(job->GetRecord().printJobUID);
        if (news == progress.end())
            continue;
        job->Change({PrintJobState::Pending, PrintJobState::Printing}, [&](PrintJobRecord& record) {
            record.state = news->second.state;
            if (news->second.state == PrintJobState::Failed)
                record.executionStatusInfo = news->second.info;
        });
        if (news->second.state == PrintJobState::Failed)
            ReportFailure(*job);
    }
}

void TDicomPrinter::ReportFailure(const TPrintJob& job) const
{
    const PrintJobRecord record = job.GetRecord();
    LogError(m_name, Text(text::FilmNotPrinted).arg(record.label, m_name, record.executionStatusInfo));
}

// No list shows the job any more, so the patient is named.
void TDicomPrinter::ReportLoss(const TPrintJob& job) const
{
    const PrintJobRecord record = job.GetRecord();
    if (record.state != PrintJobState::Queued && record.state != PrintJobState::Sending)
        return;
    const QString film = record.label + u' ' + PersonNameToDisplayText(record.patientName);
    LogError(
        m_name, Text(text::FilmNotPrinted).arg(film.trimmed(), m_name, Text(text::DeletedBeforePrinted)));
}

// Jobs that the printer has taken fail, since nobody will tell how they go on.
void TDicomPrinter::Disconnect(const QString& reason)
{
    m_association.reset();
    SetStatus({.info = reason});
    for (const PrintJobPtr& job : GetJobs())
        if (Fail(*job, kUnderWay, reason))
            ReportFailure(*job);
}

void TDicomPrinter::SetStatus(const PrinterStatus& status)
{
    const std::lock_guard lock(m_mutex);
    m_status = status;
}

bool TDicomPrinter::Pause(const std::stop_token& stop, std::chrono::milliseconds time)
{
    std::unique_lock lock(m_mutex);
    m_wake.wait_for(lock, stop, time, [this] { return m_hasNews; });
    return std::exchange(m_hasNews, false);
}

void TDicomPrinter::Wake()
{
    const std::lock_guard lock(m_mutex);
    m_hasNews = true;
    m_wake.notify_one();
}
