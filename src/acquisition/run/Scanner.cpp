/*
 * Leads images from the folder of a scanner to the patient for whom they were ordered. Clearing
 * and importing are queued to one worker and so happen in the order of the calls, while the run
 * and the flags are changed in the main thread, where the jobs report back. A scan first has the
 * folder cleared, then starts the program, and fetches images on a message or when the program
 * ends. Steps and fetches carry the stop token of their scan, so that reports of a cancelled one
 * are dropped. While the user is asked or a change of patient is pending, messages are only noted.
 */
#include "acquisition/run/Scanner.h"

#include "acquisition/AcquisitionTexts.h"
#include "acquisition/images/FormerFiles.h"
#include "data/items/UnsavedScans.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "platform/ProgramLock.h"

#include <QDir>
#include <QScopedValueRollback>

namespace {

const ScannerDriver& RequireDriver(int type)
{
    const ScannerDriver* const driver = FindScannerDriver(type);
    if (!driver)
        throw Exception(QStringLiteral("There is no driver for scanners of type %1.").arg(type));
    return *driver;
}

QString NothingFound(const ScannerDriver& driver, const QString& folder)
{
    return QStringLiteral("No Input Files found at ") + QDir(folder).filePath(driver.masks.first());
}

bool MayUseFolder(QLockFile& lock)
{
    if (IsOurTurn(lock))
        return true;
    qint64 process = 0;
    QString computer;
    QString program;
    lock.getLockInfo(&process, &computer, &program);
    return AskOkCancel(Text(text::OthersScanIntoFolder).arg(computer));
}

// Leaves only files that are older than the newest scan, whose images were written in quick succession, and
// those that wait already.
void KeepOlder(QStringList& files)
{
    const auto time = [](const QString& file) { return QFileInfo(file).lastModified(); };
    // The newest path is copied into the lambda, since removeIf moves the elements under the
    // iterator. An empty list has no newest and stays as it is.
    if (const auto newest = std::ranges::max_element(files, {}, time); newest != files.end())
        files.removeIf([newest = *newest](const QString& file) {
            return !IsMuchOlder(file, newest) && !GetWaitingImages().Contain(file);
        });
}

void LetWait(const QStringList& files)
{
    for (const QString& file : files)
        GetWaitingImages().Add(file);
}

std::pair<QString, int> StudyOf(const ScanOrder& order)
{
    return {order.database.file, order.study.id};
}

// Animals of one name are told apart.
QString NameOf(const TDBPatient& patient)
{
    return PatientToDisplayText(patient.GetIdentity(), patient.birthDate);
}

// Shows a message without waiting for the user, as the next images may come meanwhile.
void Tell(const QString& text)
{
    RunInMainThread([text] { ShowMessage(text, MessageKind::Error); });
}

}

TScanner::TScanner(Show show)
    : m_show(std::move(show))
{
}

TScanner::~TScanner()
{
    Finalize();
}

void TScanner::Finalize()
{
    // The stop is requested first, so that an import at work can break off. The worker has to be
    // at its end before its last calls are served, or more could follow.
    Cancel();
    m_worker.Stop();
    ServeSynchronizedCalls(); // the last calls still find the objects that they use
    m_jobs = 0;               // jobs that hadn't begun were dropped
    LeaveUnsavedScans();
}

bool TScanner::MayEnd()
{
    return (!GetOrder() && m_jobs == 0) || AskOkCancel(Text(text::ScanIsRunning));
}

void TScanner::Enqueue(std::function<void()> job)
{
    ++m_jobs;
    m_worker.Enqueue([this, job = std::move(job)] {
        // Counted down even when the job throws, and in the main thread, as it was counted up.
        const auto end = qScopeGuard([this] {
            RunInMainThread([this] {
                --m_jobs;
                Q_EMIT BusyChanged();
            });
        });
        job();
    });
    Q_EMIT BusyChanged();
}

void TScanner::Scan(const ScanOrder& order)
{
    // Comes before the check for a running scan, so that only a repeated order for the same study,
    // or a driver without messages, is refused there.
    if (CanTurnTo(order))
        return TurnTo(order);
    if (m_run)
        throw Exception(QStringLiteral("A scan runs already."));
    const ScannerDriver& driver = RequireDriver(order.scanner.type);
    if (order.scanner.imageFolder.isEmpty() && !driver.otherFolder)
        throw Exception(QStringLiteral("The image folder of the scanner isn't set up."));
    // A new source: jobs of an earlier cancelled scan keep their own token and stay stopped, and
    // new ones aren't.
    m_stop = {};
    m_hasImages = false;
    if (!order.scanner.program.isEmpty())
        m_untold = 0;
    m_run = std::make_unique<TScanRun>(driver, order);
    connect(m_run.get(), &TScanRun::Done, this, [this] { Guarded([this] { ProgramEnded(); }); });
    connect(m_run.get(), &TScanRun::Failed, this, [this](const QString& text) {
        EndRun();
        ShowMessage(text, MessageKind::Error);
    });
    connect(
        m_run.get(), &TScanRun::Delayed, this, [] { ShowMessage(Text(text::ScannerIsSlow)); },
        Qt::QueuedConnection); // the run may end while the user reads
    const QString& folder = order.scanner.imageFolder;
    if (!folder.isEmpty())
        m_folderLock =
            std::make_shared<QLockFile>(QDir(folder).filePath(QStringLiteral(".Workstation.lock")));
    m_isAsking = true;
    EnqueueStep(
        [this, &driver, order, lock = m_folderLock] {
            // Has to come before the lock is tried, as a lock file can't be made in a folder that
            // doesn't exist.
            if (lock && !order.scanner.program.isEmpty())
                QDir().mkpath(order.scanner.imageFolder); // not all programs make it
            return (!lock || MayUseFolder(*lock)) && ClearFolder(driver, order);
        },
        [this](bool isClear) {
            if (!isClear)
                return Cancel();
            m_isAsking = false;
            // What lies there by now is this patient's: the user has said so. A program that stays open tells
            // only of the next image.
            const bool staysOpen =
                *m_run->GetDriver().message && !m_run->GetOrder().scanner.program.isEmpty();
            if (std::exchange(m_isAnnounced, false) || staysOpen)
                FetchImages(false, FoundImages::Doubtful);
            try {
                m_run->Start();
            } catch (...) {
                // Without this the run would stay, and the next Scan would be told that one runs
                // already.
                Cancel();
                throw;
            }
        });
    Q_EMIT BusyChanged();
}

bool TScanner::CanTurnTo(const ScanOrder& order) const
{
    // A driver with an empty message can't tell of images while its program stays open; such a run
    // has to end before the next patient.
    if (!m_run || !*m_run->GetDriver().message)
        return false;
    const ScanOrder& present = m_run->GetOrder();
    return m_run->IsReleased() || present.scanner.type != order.scanner.type
        || present.study.studyInstanceUID != order.study.studyInstanceUID
        || present.patient.GetIdentity() != order.patient.GetIdentity();
}

// What the program has left by now belongs to the patient before, even if it hasn't told yet. What it tells
// until that has come whole is the next one's.
void TScanner::TurnTo(const ScanOrder& order)
{
    if (!m_next && m_run->IsReleased())
        return TakeOver(order);
    // The step that the first press has queued reads m_next only when it reports, so the latest
    // order wins: after presses for B and then C, only C follows.
    if (std::exchange(m_next, order))
        return; // the user has pressed again
    // Now, and not after the last images: a side file that comes meanwhile may belong to the next one's
    // image.
    Enqueue([&driver = m_run->GetDriver(), folder = m_run->GetOrder().scanner.imageFolder] {
        PassOverSideFiles(driver, folder);
    });
    FetchImages(false, FoundImages::Doubtful);
    // Does nothing itself, but stands behind the fetch in the queue, so that m_hasImages covers
    // the former patient's last images when the answer comes.
    const auto afterImages = [] { return true; };
    EnqueueStep(afterImages, [this](bool) {
        if (!m_next)
            return; // it was cancelled, and another run has begun
        const ScanOrder order = *std::exchange(m_next, std::nullopt);
        // Runs on each way out. A message noted during the change is served for whoever has the
        // run now, unless Scan is asking again and does it itself.
        const auto takeAnnounced = qScopeGuard([this] {
            if (!m_isAsking && std::exchange(m_isAnnounced, false) && GetOrder())
                FetchImages(false, FoundImages::Doubtful);
        });
        const auto isAtWork = [this] { return m_run && !m_run->IsOver(); };
        // Who enters a new study for a patient after his old one was taken means it for the coming image.
        const auto isOldOneLeft = [&] {
            // When a patient with a study of 3 May gets a new one of 5 May, there is no question,
            // although the old one has no images.
            const QDate day = m_run->GetOrder().study.studyDate;
            return day.isValid() && day < order.study.studyDate && IsOfSamePatient(m_run->GetOrder(), order);
        };
        if (isAtWork() && !m_hasImages && !isOldOneLeft()
            && !AskYesNo(Text(text::NoScanYet).arg(NameOf(m_run->GetOrder().patient))))
            return Q_EMIT TurnRefused();
        if (isAtWork() && m_run->GetOrder().scanner.type == order.scanner.type) {
            ScanOrder next = order;
            // The open program still works with the setup with which it was started, so this is
            // kept rather than the one in the new order.
            next.scanner = m_run->GetOrder().scanner;
            m_run->TurnTo(next);
            m_hasImages = false;
            Q_EMIT BusyChanged();
            return;
        }
        if (isAtWork())
            EndRun(); // the program of the other scanner may stay open
        Scan(order);
    });
}

// What the program has left since the former study was closed may be anybody's.
void TScanner::TakeOver(ScanOrder order)
{
    if (m_run->GetOrder().scanner.type != order.scanner.type) {
        EndRun(); // the program of the other scanner may stay open
        return Scan(order);
    }
    order.scanner = m_run->GetOrder().scanner;
    m_run->TurnTo(order);
    m_hasImages = false;
    m_isAsking = true;
    EnqueueStep([this, &driver = m_run->GetDriver(), order] { return ClearFolder(driver, order); },
        [this](bool isClear) {
            if (!m_run)
                return;
            m_isAsking = m_isAnnounced = false;
            // ProgramEnded did nothing then, so its part is done here: the last fetch, or the end
            // of the run.
            const bool hasEnded = m_run->IsOver(); // while the user was asked
            if (isClear)
                return FetchImages(hasEnded);
            if (hasEnded)
                return EndRun();
            m_run->Release();
            Q_EMIT BusyChanged();
        });
    Q_EMIT BusyChanged();
}

void TScanner::Release(const ScanOrder& closed)
{
    if (m_known == StudyOf(closed))
        m_known = {};
    if (!m_run || !*m_run->GetDriver().message || StudyOf(m_run->GetOrder()) != StudyOf(closed))
        return;
    m_run->Release();
    Q_EMIT BusyChanged();
}

bool TScanner::IsKnownFor(const ScanOrder& order) const
{
    return m_known == StudyOf(order);
}

void TScanner::ProgramEnded()
{
    if (m_isAsking)
        return; // the user's answer decides what becomes of the images
    if (!m_run->IsReleased())
        return FetchImages(true);
    const ScannerDriver& driver = m_run->GetDriver();
    // Copied before EndRun, which lets go of the run and its order. The driver is only referred to
    // by the run and stays.
    const ScannerSetup scanner = m_run->GetOrder().scanner;
    EndRun();
    EnqueueStep(
        [&driver, scanner] { return !FindScans(driver, scanner, scanner.imageFolder).files.isEmpty(); },
        [this](bool hasLeftImages) {
            if (hasLeftImages && !GetOrder())
                Announce();
        });
}

void TScanner::EnqueueStep(const std::function<bool()>& job, const std::function<void(bool)>& then)
{
    // The token is taken when the step is queued and looked at just before the answer is used. The
    // job itself isn't held back by a stop.
    Enqueue([job, then, stop = m_stop.get_token()] {
        const bool result = job();
        RunInMainThread([=] {
            if (!stop.stop_requested())
                Guarded([&] { then(result); });
        });
    });
}

// What an earlier scan has left would come to this patient.
bool TScanner::ClearFolder(const ScannerDriver& driver, const ScanOrder& order) const
{
    const bool isStarted = !order.scanner.program.isEmpty();
    const auto passOver = qScopeGuard([&] {
        if (isStarted)
            PassOverSideFiles(driver, order.scanner.imageFolder);
    });
    // Each round looks again, until nothing doubtful is left. Files that couldn't be moved aren't
    // found any more, or the loop would ask about them forever.
    for (;;) {
        QStringList files = FindScans(driver, order.scanner, order.scanner.imageFolder).files;
        if (!isStarted && order.found == FoundImages::NewestWanted)
            KeepOlder(files);
        if (files.isEmpty())
            return true;
        const QString question = Text(text::ScansLeftInFolder).arg(NameOf(order.patient));
        const Answer answer = AskYesNoCancel(question + QStringLiteral("\n\n") + JoinFirst(files));
        if (answer == Answer::Cancel)
            LetWait(FindScans(driver, order.scanner, order.scanner.imageFolder).files); // also the newest
        // Yes gives the found images to this patient, and the scan goes on; Cancel stops it and
        // leaves them waiting. Only No gets past here, to move them away under an empty order, as
        // they aren't this patient's.
        if (answer != Answer::No)
            return answer != Answer::Cancel;
        QStringList stuck;
        MoveAway(driver, files, ScanOrder(), stuck);
        if (!stuck.isEmpty())
            Tell(stuck.join(u'\n'));
        if (order.found == FoundImages::Doubtful)
            return false; // nothing is left for this patient
    }                     // more may have come while the user was asked
}

void TScanner::Cancel()
{
    if (!m_run)
        return;
    m_stop.request_stop();
    m_next.reset();
    m_run->Cancel();
    EndRun();
}

void TScanner::EndRun()
{
    m_isAsking = m_isAnnounced = false;
    m_folderLock.reset();
    // Signals of a run that is about to be deleted mustn't reach the scanner, which may have a new
    // one by then.
    m_run->disconnect(this);
    m_run.release()->deleteLater(); // the run itself may be the caller
    Q_EMIT BusyChanged();
}

void TScanner::FetchImages(bool isLast, FoundImages found)
{
    const TScanRun& run = *m_run;
    ScanOrder order = run.GetOrder();
    order.found = found;
    // Order, words and token are copied now, as the run may be gone or turned to another patient
    // when the job begins.
    Enqueue([this, isLast, &driver = run.GetDriver(), order, words = run.GetLastWords(),
                stop = m_stop.get_token()] {
        const int images = Import(driver, order, order.scanner.imageFolder, stop);
        RunInMainThread([=, this, &driver] {
            if (stop.stop_requested())
                return;
            const bool isStarted = !order.scanner.program.isEmpty();
            // Images fetched from a started program are counted in m_untold, and fetches without a
            // program count down. After a fetch of 2 images, the next two without a program are
            // taken for late news of these and may find nothing without a message; a third one may
            // not.
            const bool isLateNews = !isStarted && m_untold > 0;
            m_untold += isStarted ? images : -1;
            m_hasImages |= images > 0;
            if (images > 0)
                m_known = StudyOf(order);
            if (!isLast)
                return;
            EndRun();
            if (!m_hasImages && !isLateNews)
                ShowMessage((NothingFound(driver, order.scanner.imageFolder) + QStringLiteral("\n\n") + words)
                                .trimmed(),
                    MessageKind::Error);
        });
    });
}

bool TScanner::TakeMessage(const QString& message, qint64 word, qint64 number)
{
    const ScannerDriver* const driver =
        m_run ? &m_run->GetDriver() : FindScannerDriver(GetScannerSetup().type);
    if (!driver || message != QLatin1String(driver->message))
        return false;
    const bool areThere =
        !driver->understand || driver->understand(word, number) == ScannerMessage::ImagesAreThere;
    // One flag is enough for several messages, as one fetch takes whatever lies in the folder.
    if (areThere && (m_isAsking || m_next))
        m_isAnnounced = true;
    else if (areThere)
        GetOrder() ? FetchImages(false) : Announce();
    return true;
}

void TScanner::Announce()
{
    if (m_isAnnouncing)
        return; // the user is being asked about the first ones, and these lie beside them
    {
        const QScopedValueRollback announcing(m_isAnnouncing, true);
        // A receiver may start a scan before this returns; then its own steps deal with the
        // images, and nothing has to wait.
        Q_EMIT ImagesAnnounced();
    }
    if (GetOrder())
        return;
    const ScannerSetup scanner = GetScannerSetup();
    // Files marked as waiting stay in the question of the next scan even if they are the newest,
    // see KeepOlder.
    if (const ScannerDriver* const driver = FindScannerDriver(scanner.type))
        Enqueue([=] { LetWait(FindScans(*driver, scanner, scanner.imageFolder).files); });
    TellOfWaitingImages();
}

// Once, however many images are announced while the user is away.
void TScanner::TellOfWaitingImages()
{
    if (std::exchange(m_isTelling, true))
        return;
    const auto end = qScopeGuard([this] { m_isTelling = false; });
    ShowMessage(Text(text::ScansWaitForPatient));
}

void TScanner::BringBackUnsaved()
{
    std::vector<std::pair<PatientIdentity, QStringList>> patients;
    for (const QString& file : TakeOverUnsavedScans()) {
        TDicomObject image;
        try {
            image.LoadFromFile(file);
        } catch (const Exception& error) {
            LogError(QStringLiteral("Scanner"), error.Message());
            continue;
        }
        const PatientIdentity patient{
            .id = image.Data().GetString(tag::PatientID), .name = image.Data().GetString(tag::PatientName)};
        // Patients keep the order in which they first appear: files of A, B and A give A with 2
        // files and B with 1.
        auto found = std::ranges::find(patients, patient, [](const auto& entry) { return entry.first; });
        if (found == patients.end())
            found = patients.insert(found, {patient, {}});
        found->second += file;
    }
    QStringList names;
    for (const auto& [patient, files] : patients)
        names += QStringLiteral("%1: %2").arg(PatientToDisplayText(patient)).arg(files.size());
    if (patients.empty()
        || !AskYesNo(Text(text::ScansWereNotStored) + QStringLiteral("\n\n") + JoinFirst(names), Answer::Yes))
        return; // the next start asks again
    for (const auto& [patient, files] : patients) {
        ScanOrder order;
        order.patient.patientID = patient.id;
        order.patient.patientName = patient.name;
        // Through the worker, where Import calls m_show too. Its answer isn't used here, and no
        // file is deleted after it.
        Enqueue([this, order, files] { m_show(files, order); });
    }
}

void TScanner::ImportBackup(const ScanOrder& order, const ScanBackup& backup)
{
    // The driver is looked up before queuing, so that an unknown type throws to the caller and not
    // in the worker.
    Enqueue([this, &driver = RequireDriver(order.scanner.type), order, backup] {
        const auto present = ReadBackup(backup.folder);
        // The folder may have been written anew since this backup was chosen, and would bring
        // other images. When nothing can be read about it, the import is still tried.
        if (present && present->written != backup.written)
            Tell(Text(text::BackupIsReplaced));
        else if (!Import(driver, order, backup.folder, {}))
            Tell(NothingFound(driver, backup.folder));
    });
}

int TScanner::Import(const ScannerDriver& driver, const ScanOrder& given, const QString& folder,
    const std::stop_token& stop) const
{
    ImportedScans images;
    try {
        // Read at the last moment, as the job may have waited while the user corrected patient or
        // study.
        const ScanOrder order = AsStoredNow(given);
        images = ImportScans(driver, order, folder, stop);
        // Only images that were taken keep their files, and only then are the backups marked;
        // refused ones can still be imported from there.
        const bool isTaken = !images.files.isEmpty() && m_show(images.files, order);
        for (const QString& file : isTaken ? QStringList() : images.files)
            QFile::remove(file); // the backup still has it
        for (const QString& backup : isTaken ? images.backups : QStringList())
            MarkAsTaken(backup);
    } catch (const std::exception& error) {
        images.problems += QString::fromUtf8(error.what());
    }
    if (!images.problems.isEmpty())
        Tell(JoinFirst(images.problems));
    // Problems count like images: 0 files and 1 problem give 1, so the callers don't add that
    // nothing was found.
    return int(images.files.size() + images.problems.size());
}
