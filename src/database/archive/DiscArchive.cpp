/*
 * Takes one disc job through four steps: copy old studies into the folder of the job, write that
 * folder to a disc, read the disc back, and remove the originals. The status in the database
 * chooses the step, and each step commits its new status last, so a later run can enter at the
 * point where an earlier one ended. Image states move along in the same transactions. Copies and
 * rows have to agree, so failures before the disc is checked reset the job, while later ones leave
 * it for another run.
 */
#include "database/archive/DiscArchive.h"

#include "data/codecs/FrameCodec.h"
#include "data/codecs/TransferSyntaxConverter.h"
#include "database/DatabaseTexts.h"
#include "database/archive/ArchiveContent.h"
#include "database/archive/ArchiveErrors.h"
#include "database/connection/Firebird.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/connection/Schema.h"
#include "database/store/DBStore.h"
#include "database/store/SendJobs.h"
#include "database/store/StoreAccess.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/config/folders/Paths.h"
#include "frame/link/MediaWriter.h"
#include "interfaces/ImageNames.h"
#include "platform/Drive.h"

#include <QCryptographicHash>
#include <QDir>
#include <QDirIterator>
#include <QFileInfo>
#include <QStandardPaths>

#include <set>

namespace {

// Images that are prepared side by side, and also those whose originals go in one transaction. A
// stop request is noticed at the latest between two batches.
constexpr int kBatch = 64;
// Bytes that an image needs on the disc beside its file: rows in the archive database, entries in the disc's
// directories.
constexpr qint64 kImageOverhead = 6 << 10;
constexpr qint64 kDiscOverhead = 12 << 20;

// Older programs left states of unfinished work to images without a job.
const QString kToDisc = QStringLiteral("inst.archivejobid IS NULL AND COALESCE(inst.archivestatus, 0) < 80");

// The day itself counts towards the age: 7 gives the date six days ago, 1 gives today.
QDate BeforeDay(int minAgeInDays)
{
    return QDate::currentDate().addDays(1 - minAgeInDays);
}

// Reads the file to its end, to tell a bad source from a bad target after a failed copy.
bool IsReadable(const QString& path)
{
    constexpr qint64 kBlock = 1 << 20;
    QFile file(path);
    if (!file.open(QFile::ReadOnly | QFile::Unbuffered))
        return false;
    // An empty block means the end of the file as well as a read error. Only the comparison with
    // the file size tells the two apart; an empty file counts as readable.
    qint64 read = 0;
    for (QByteArray block = file.read(kBlock); !block.isEmpty(); block = file.read(kBlock))
        read += block.size();
    return read == file.size();
}

// Raises EAbort on a mismatch, since BuildDatabase takes just that type as the refusal of a single
// image and goes on with the rest.
void CheckContent(const QString& file, const QString& sopInstanceUID)
{
    TDicomObject image;
    image.LoadFromFile(file);
    if (image.Data().GetString(tag::SOPInstanceUID) != sopInstanceUID)
        throw EAbort(QStringLiteral("The stored file holds another image. (%1)").arg(file));
}

// An image as it will lie on the disc.
struct Prepared
{
    OldImage image;
    qint64 sourceSize = 0;
    qint64 size = 0; // on the disc; 0 when the file wasn't found or can't be read

    // A file of 500,000 bytes takes 506,144 on the disc. An image without a copy takes nothing, so
    // it never makes a disc full.
    qint64 Space() const { return size > 0 ? size + kImageOverhead : 0; }
};

class DiscRun
{
public:
    DiscRun(const DiscArchiveTask& task, IArchiveProgress& progress, const std::stop_token& stop)
        : m_task(task)
        , m_progress(progress)
        , m_stop(stop)
    {
    }

    void Run();

private:
    // A step runs only when the job has exactly the status `from`, and has to advance the status
    // when it succeeds, else the steps behind it are skipped.
    struct Step
    {
        ArchiveJobStatus from;
        void (DiscRun::*run)();
    };
    static const Step kSteps[];

    void Fill();
    void Write();
    void Verify();
    void RemoveOriginals();

    void CleanUp() const;
    void StartJob();
    void GiveUp();
    void CheckStop() const;
    void Report(const QString& text, LogLevel level = LogLevel::Information) const;
    void ShowStep(text::Number text) const;
    void ShowEnd() const;
    QString NothingToDo() const;
    // Changes the two counters of studies left out, so asking twice about a study counts it twice.
    bool IsInUse(const QString& studyInstanceUID, const QSet<QString>& waiting);
    void Advance(ImageState from, ImageState to, ArchiveJobStatus status);
    void ReleaseAndRemove(const std::vector<OldImage>& images);

    QString PathOnDisc(const OldImage& image) const
    {
        return m_job.settings.archiveDir + ImageSubFolder(image.name) + image.name;
    }
    QString DatabaseOfDisc() const { return m_job.settings.archiveDir + QStringLiteral("Archive.gdb"); }
    // 650 MB give 681,574,400 - 12,582,912 = 668,991,488 bytes. The size is widened before the
    // shift, as an int would overflow from 2048 MB on.
    qint64 Capacity() const { return (qint64{m_job.settings.mediaSizeInMB} << 20) - kDiscOverhead; }

    // Fill
    void TakeUpFill();
    bool AddStudy(const OldStudy& study);
    std::vector<Prepared> Prepare(const std::vector<OldImage>& images);
    Prepared PrepareImage(const OldImage& image) const;
    void Include(const std::vector<Prepared>& images);

    // Write
    void ReleaseMissing();
    void BuildDatabase();
    void Burn();
    TMediaWriterExe& Writer(); // no other program gets the drive until the disc is read back

    void RemoveBatch(std::span<const OldImage> images);
    bool RemoveOriginal(const QString& path);

    // These three refer to what the caller passed in, which has to outlive the run.
    const DiscArchiveTask& m_task;
    IArchiveProgress& m_progress;
    const std::stop_token& m_stop;
    ArchiveJob m_job;
    // Made on first use and kept from writing to reading back. A job that is resumed after the
    // writing gets its writer only in Verify.
    std::optional<TMediaWriterExe> m_writer;
    // Includes the overhead of each image. It isn't stored: TakeUpFill works it out again from the
    // copies in the folder.
    qint64 m_used = 0; // bytes of the disc that are taken
    bool m_isResumed = false;
    QStringList m_remaining;  // originals that can't be removed
    int m_openStudies = 0;    // left out, as their images are loaded
    int m_waitingStudies = 0; // left out, as they are still to be sent
    int m_removed = 0;
    bool m_hasFilledTrash = false;
    int m_kept = 0; // images that stay, as somebody opened or changed them since
};

// Each begins with what the one before it left, also when that was a killed program.
const DiscRun::Step DiscRun::kSteps[] = {
    {ArchiveJobStatus::Stored, &DiscRun::Fill},
    {ArchiveJobStatus::Filled, &DiscRun::Write},
    {ArchiveJobStatus::Burned, &DiscRun::Verify},
    {ArchiveJobStatus::Verified, &DiscRun::RemoveOriginals},
};

void DiscRun::Run()
{
    // Taken before the first cleaning and held to the end, so that folders are removed and the job
    // is chosen under the same lock.
    const TArchiveLock lock(m_task.archiveMainDir);
    CleanUp();
    StartJob();
    try {
        // Each step changes the status that the next comparison sees, so one pass is enough. A job
        // resumed as Burned skips Fill and Write, then runs Verify and RemoveOriginals.
        for (const Step& step : kSteps)
            if (m_job.status == step.from)
                (this->*step.run)();
    } catch (const EArchiveCanceled&) {
        // The order of the enum values counts here. Before Burned nothing is known to be on a
        // disc, so a canceled job frees its images.
        if (m_job.status < ArchiveJobStatus::Burned)
            GiveUp();
        throw; // once the disc is written, the next run goes on with the job
    } catch (const Exception& error) {
        Report(error.Message(), LogLevel::Error);
        // The limit is one step later than for a cancel: a disc that fails its check is worthless,
        // and its images have to be free for another job. From Verified on the job stays, so that
        // the removal can be continued.
        if (m_job.status < ArchiveJobStatus::Verified)
            GiveUp();
        throw;
    }
    CleanUp();
}

// Folders of jobs that are done, or were given up.
void DiscRun::CleanUp() const
{
    // An empty label has to be skipped: the path would then be the main folder itself, and all
    // jobs would be deleted with it.
    for (const QString& label : FindFinishedLabels(m_task.database.file))
        if (const QString folder = m_task.archiveMainDir + label; !label.isEmpty() && QDir(folder).exists()) {
            // A pooled connection may still hold the database open, which can keep the folder from
            // being deleted.
            GetConnectionPool().DropIdleConnections(folder + QStringLiteral("/Archive.gdb"));
            QDir(folder).removeRecursively();
        }
}

void DiscRun::StartJob()
{
    // An unfinished job goes first and keeps its own stored settings; compression, disc size and
    // age of the current task are ignored for it.
    if (const auto unfinished = FindUnfinishedJob(m_task.database.file)) {
        m_job = *unfinished;
        m_isResumed = true;
        Report(QStringLiteral("The job is taken up again."));
    } else {
        const QSet<QString> waiting = FindWaitingStudies(GetConnection(m_task.database.file));
        const std::vector<OldStudy> studies =
            FindOldStudies(m_task.database.file, BeforeDay(m_task.minAgeInDays), kToDisc);
        // True for an empty list too. The search ends at the first study that is free, so the
        // counters are complete just when NothingToDo needs them for its message.
        if (std::ranges::all_of(
                studies, [&](const OldStudy& study) { return IsInUse(study.studyInstanceUID, waiting); }))
            throw EArchiveEmpty(NothingToDo()); // a job without images would use up the number of a disc
        // Fill asks about the same studies again, and the ones counted here would appear twice.
        m_openStudies = m_waitingStudies = 0;
        m_job.settings.useCompression = m_task.useCompression;
        m_job.settings.mediaSizeInMB = m_task.mediaSizeInMB;
        m_job.settings.minContentAge = m_task.minAgeInDays;
        StoreJob(m_job, m_task.database, m_task.archiveMainDir);
    }
    m_progress.JobStarted(m_job);
}

void DiscRun::GiveUp()
{
    // Errors are swallowed here because Run is already handling one and rethrows that one
    // afterwards. The folder goes only after the rows are reset; if the reset fails, the copies
    // stay for the job.
    try {
        const int images = ResetJob(m_job, m_task.database.file);
        Report(QStringLiteral("%1 Instances reset to INSTANCESTATUS_NONE.").arg(images));
        CleanUp();
    } catch (const Exception& error) { // the next run takes the job up
        Report(QStringLiteral("Cleanup failed.. ") + error.Message(), LogLevel::Error);
    }
}

// Also called from the background threads of Prepare, so it may only read.
void DiscRun::CheckStop() const
{
    if (m_stop.stop_requested())
        throw EArchiveCanceled(Text(text::Cancelled));
}

void DiscRun::Report(const QString& text, LogLevel level) const
{
    LogMessage(m_job.label, QStringLiteral("Archive"), text, level);
}

void DiscRun::ShowStep(text::Number text) const
{
    m_progress.ShowStatus(Text(text));
    Report(Text(text));
}

void DiscRun::ShowEnd() const
{
    QStringList lines;
    // With 0 removed and 5 kept, only the line about the kept images appears. With nothing kept,
    // the removal is reported even if there was no image left to remove.
    if (m_removed > 0 || m_kept == 0)
        lines << Text(text::ArchivedImagesRemoved);
    if (m_hasFilledTrash)
        lines << Text(text::ArchivedImagesInTrash);
    if (m_kept > 0)
        lines << Text(text::ImagesKept).arg(m_kept);
    m_progress.ShowStatus(lines.join(u'\n'));
    Report(lines.join(u' '));
}

QString DiscRun::NothingToDo() const
{
    QStringList lines{Text(text::NothingToArchive)};
    if (m_openStudies > 0)
        lines << Text(text::OpenStudiesKept).arg(m_openStudies);
    if (m_waitingStudies > 0)
        lines << Text(text::StudiesWaitToBeSent).arg(m_waitingStudies);
    // The hint about the age is given only if no open or waiting study explains the empty result.
    if (lines.size() == 1)
        lines << Text(text::OnlyOldStudies).arg(m_task.minAgeInDays);
    return lines.join(u'\n');
}

// The files of such a study have to stay: it is left out and counted.
bool DiscRun::IsInUse(const QString& studyInstanceUID, const QSet<QString>& waiting)
{
    const bool isLoaded = IsStudyLoaded(studyInstanceUID);
    // A study that is both loaded and waiting counts as loaded only, so the two counters never
    // overlap.
    const bool isWaiting = !isLoaded && waiting.contains(studyInstanceUID);
    m_openStudies += isLoaded;
    m_waitingStudies += isWaiting;
    return isLoaded || isWaiting;
}

void DiscRun::Advance(ImageState from, ImageState to, ArchiveJobStatus status)
{
    // The new status goes into a copy, and m_job takes it over only after the transaction. If that
    // raises, m_job still has the old status, by which Run decides whether to give the job up.
    ArchiveJob advanced = m_job;
    advanced.status = status;
    // Images and job change together, so a killed program can't leave them in different stages.
    // With `from` equal to `to` the images keep their state and just the job moves on.
    ChangeImages(m_task.database.file, [&](const IConnection& connection, TSqlTransaction& transaction) {
        MoveOn(m_job, from, to, connection);
        UpdateJob(advanced, connection);
        transaction.Commit();
    });
    m_job = advanced;
}

void DiscRun::ReleaseAndRemove(const std::vector<OldImage>& images)
{
    if (images.empty())
        return;
    std::vector<int> ids;
    // Copies go before the rows. If the program is killed in between, the images still belong to
    // the job, and TakeUpFill finds them as Assigned or as Included without a file.
    for (const OldImage& image : images) {
        QFile::remove(PathOnDisc(image));
        ids.push_back(image.id);
    }
    ChangeImages(m_task.database.file, [&](const IConnection& connection, TSqlTransaction& transaction) {
        Release(m_job, ids, connection);
        transaction.Commit();
    });
}

void DiscRun::Fill()
{
    ShowStep(text::LookingForStudies);
    // Has to come before the search: the images it releases belong to no job again, and the search
    // can then find them for this same disc.
    TakeUpFill();
    const QDate before = BeforeDay(m_job.settings.minContentAge);
    const QSet<QString> waiting = FindWaitingStudies(GetConnection(m_task.database.file));
    bool isFull = false;
    for (const OldStudy& study : FindOldStudies(m_task.database.file, before, kToDisc)) {
        CheckStop();
        if (IsInUse(study.studyInstanceUID, waiting))
            continue;
        // False can also mean that a part of the study was added, namely when it is larger than a
        // whole disc.
        isFull = !AddStudy(study);
        if (isFull)
            break;
    }
    // Reached when no image could be copied, or each was too large. The status is still Stored, so
    // Run gives the job up.
    if (m_used == 0)
        throw EArchiveEmpty(NothingToDo());
    // Rounded down: 300,000,000 bytes of 668,991,488 give 44, which is below the default level of
    // 60 and leads to the question.
    const int percent = static_cast<int>(m_used * 100 / Capacity());
    const QString question =
        Text(text::MediumNotFull).replace(QLatin1String("%s"), QStringLiteral("%1%").arg(percent));
    // A full disc is never asked about, however low its percentage: with 40 percent used and a
    // next study of 70 percent, the disc is closed at 40.
    if (!isFull && percent < m_task.confirmLevel && !AskYesNo(question))
        throw EArchivePartiallyFilled(Text(text::MediumPartlyFilled));
    Advance(ImageState::Included, ImageState::Included, ArchiveJobStatus::Filled);
}

// Images that a killed program had only begun to prepare leave the job.
void DiscRun::TakeUpFill()
{
    ReleaseAndRemove(FindJobImages(m_task.database.file, m_job, ImageState::Assigned));
    std::vector<OldImage> lost;
    // Rebuilds m_used by the same sum as Prepared::Space. An image whose copy is gone can't be
    // written, so it leaves the job and may be chosen again.
    for (const OldImage& image : FindJobImages(m_task.database.file, m_job, ImageState::Included)) {
        const QFileInfo file(PathOnDisc(image));
        if (file.exists())
            m_used += file.size() + kImageOverhead;
        else
            lost.push_back(image);
    }
    ReleaseAndRemove(lost);
}

// False when the disc is full. A study stays together unless it is larger than a disc.
bool DiscRun::AddStudy(const OldStudy& study)
{
    // The images are assigned and committed before the first copy is made. Thus a killed run
    // leaves no copy in the folder that its job doesn't know of.
    ChangeImages(m_task.database.file, [&](const IConnection& connection, TSqlTransaction& transaction) {
        TSqlQuery(connection,
            QStringLiteral("UPDATE dicinstance inst SET archivestatus = :assigned, archivejobid = :job "
                           "WHERE inst.dicstudid = :study AND %1")
                .arg(kToDisc))
            .Bind("assigned", static_cast<int>(ImageState::Assigned))
            .Bind("job", m_job.id)
            .Bind("study", study.id)
            .Exec();
        transaction.Commit();
    });
    // Gives just the images of this study, as TakeUpFill and the end of each call leave none in
    // the state Assigned.
    const std::vector<OldImage> images = FindJobImages(m_task.database.file, m_job, ImageState::Assigned);
    const std::vector<Prepared> prepared = Prepare(images);

    qint64 total = 0;
    for (const Prepared& image : prepared)
        total += image.Space();
    // The study would fit on an empty disc but not on the rest of this one, so it waits as a whole
    // for the next. With 638 MB of capacity and 500 used, a study of 200 waits, while one of 900
    // is split and fills the rest.
    if (m_used + total > Capacity() && total <= Capacity() && prepared.size() == images.size()) {
        ReleaseAndRemove(images);
        return false;
    }
    std::vector<Prepared> included;
    bool isFull = false;
    for (const Prepared& image : prepared) {
        // Such an image fits on no disc of this size. It stays Assigned here and is released
        // below, without ending the disc for the others.
        if (image.Space() > Capacity()) {
            Report(QStringLiteral("%1 is larger than the disc.").arg(image.image.name), LogLevel::Warning);
            continue;
        }
        // Stops at the first image that doesn't fit instead of looking for smaller ones behind it.
        isFull = m_used + image.Space() > Capacity();
        if (isFull)
            break;
        m_used += image.Space();
        included.push_back(image);
    }
    // Has to come before the release, which takes all images that are still Assigned and would
    // delete the copies just made.
    Include(included);
    ReleaseAndRemove(FindJobImages(m_task.database.file, m_job, ImageState::Assigned));
    return !isFull;
}

// Ends early when the images are more than a disc holds.
std::vector<Prepared> DiscRun::Prepare(const std::vector<OldImage>& images)
{
    std::vector<Prepared> prepared;
    qint64 total = 0;
    // Compares with the whole capacity and not with what is left, because AddStudy needs to know
    // whether the study would fit on an empty disc.
    for (std::size_t begin = 0; begin < images.size() && total <= Capacity(); begin += kBatch) {
        const std::size_t count = std::min<std::size_t>(kBatch, images.size() - begin);
        // Sized beforehand, so that each background call writes only its own element and needs no
        // lock.
        std::vector<Prepared> batch(count);
        ForEachInBackground(static_cast<int>(count), [&](int i) {
            CheckStop();
            batch[i] = PrepareImage(images[begin + i]);
        });
        for (const Prepared& image : batch)
            total += image.Space();
        prepared.insert(prepared.end(), batch.begin(), batch.end());
        m_progress.ShowProgress(std::min(m_used + total, Capacity()), Capacity());
    }
    return prepared;
}

Prepared DiscRun::PrepareImage(const OldImage& image) const
{
    const QString source = GetPaths()
                               .FindFullPath(m_task.database.FileOf(image.name, image.sopInstanceUID), false)
                               ->GetFullImagePath();
    if (source.isEmpty()) {
        Report(QStringLiteral("Skipped file \"%1\" because File was not found in PicDir, Onlinearchives or "
                              "Searchpaths.")
                   .arg(image.name),
            LogLevel::Warning);
        return {image};
    }
    QFile opened(source); // copied as it is now, even if a correction replaces it meanwhile
    const QString original = opened.open(QFile::ReadOnly) ? PathOfOpenFile(opened) : source;
    // Read before copying: if the original changes during the copy, its time differs from the one
    // given to the copy, and RemoveBatch keeps it.
    const QDateTime changed = QFileInfo(original).lastModified();
    const QString target = PathOnDisc(image);
    QDir().mkpath(QFileInfo(target).path());
    bool isCompressed = false;
    if (m_job.settings.useCompression) {
        m_progress.ShowStatus(Text(text::Compressing) + QStringLiteral(" - ") + image.name);
        try {
            ConvertPrivateCompression(original, target, QLatin1String(syntax::PrivateBzip), m_stop);
            isCompressed = true;
        } catch (const Exception&) { // it is compressed already, or no image with pixels
            // The conversion gets the stop token as well, so its exception may come from a cancel.
            // Without this check a canceled run would go on with a plain copy.
            CheckStop();
        }
    }
    // When this fails, the source is examined first. An unreadable source costs one image;
    // otherwise the target is to blame, which would hit the other images too, so the job ends.
    if (!isCompressed && !CopyFileOver(original, target)) {
        if (!IsReadable(source)) { // the other images go on without this one
            Report(QStringLiteral("Skipped file \"%1\" because it can't be read.").arg(source),
                LogLevel::Warning);
            return {image};
        }
        CheckStop();
        // Free space that can't be determined counts as 0 and is reported as too little.
        if (FreeSpace(m_job.settings.archiveDir).value_or(0) < QFileInfo(source).size())
            throw EArchiveException(
                Text(text::TooLittleArchiveSpace) + QStringLiteral(" - ") + m_job.settings.archiveDir);
        throw EArchiveException(
            QStringLiteral("Failed to move file from PicDir or Temp to Archive Directory. "
                           "Archive Directory = ")
            + target);
    }
    // RemoveBatch compares this time, so that an original that was changed since stays.
    SetFileDateTime(target, changed);
    return {image, QFileInfo(original).size(), QFileInfo(target).size()};
}

void DiscRun::Include(const std::vector<Prepared>& images)
{
    // Summed in a copy and outside the transaction, which may run several times and would add the
    // sizes again.
    ArchiveJob job = m_job;
    for (const Prepared& image : images) {
        job.settings.uncompressedSize += image.sourceSize;
        job.settings.compressedSize += image.size;
    }
    // Images without a copy are marked SourceFileNotFound and stay in the job until
    // ReleaseMissing. The job condition leaves alone a row that no longer belongs to this job.
    ChangeImages(m_task.database.file, [&](const IConnection& connection, TSqlTransaction& transaction) {
        TSqlQuery update(connection,
            "UPDATE dicinstance SET archivestatus = :state WHERE id = :id AND archivejobid = :job");
        for (const Prepared& image : images)
            update
                .Bind("state",
                    static_cast<int>(image.size > 0 ? ImageState::Included : ImageState::SourceFileNotFound))
                .Bind("id", image.image.id)
                .Bind("job", job.id)
                .Exec();
        UpdateJob(job, connection);
        transaction.Commit();
    });
    m_job = job;
}

void DiscRun::Write()
{
    ShowStep(text::ChoosingStudies);
    ReleaseMissing();
    BuildDatabase();
    ShowStep(text::WritingTheMedium);
    Burn();
    // Committed only after the writing. A program killed between the two leaves the job Filled,
    // and the next run writes a disc again.
    Advance(ImageState::Included, ImageState::Burned, ArchiveJobStatus::Burned);
    ShowStep(text::TheMediumWasWritten);
}

void DiscRun::ReleaseMissing()
{
    const std::vector<OldImage> missing =
        FindJobImages(m_task.database.file, m_job, ImageState::SourceFileNotFound);
    if (missing.empty())
        return;
    Report(QStringLiteral("%1 images not burned to media because the source file could not be found.")
               .arg(missing.size()),
        LogLevel::Warning);
    ReleaseAndRemove(missing);
}

void DiscRun::BuildDatabase()
{
    const QString file = DatabaseOfDisc();
    // A run that was killed while the job was Filled may have left a database, so it is built anew
    // from the included images.
    GetConnectionPool().DropIdleConnections(file);
    QFile::remove(file);
    CreateDatabaseFile(file);
    EnsureSchema(GetConnection(file));

    const std::vector<OldImage> images = FindJobImages(m_task.database.file, m_job, ImageState::Included);
    std::vector<OldImage> refused;
    TDBStore store(file);
    for (std::size_t i = 0; i < images.size(); ++i) {
        CheckStop();
        // Only EAbort concerns a single image. Other exceptions leave the loop, and Run gives the
        // job up.
        try {
            CheckContent(PathOnDisc(images[i]), images[i].sopInstanceUID);
            store.StoreForArchive(PathOnDisc(images[i]));
        } catch (const EAbort& error) {
            // The file holds another image, or a part of one: it stays in the picture folder.
            Report(QStringLiteral("Failed to add instance to ArchiveDB - ") + error.Message(),
                LogLevel::Warning);
            refused.push_back(images[i]);
        }
        m_progress.ShowProgress(static_cast<qint64>(i + 1), static_cast<qint64>(images.size()));
    }
    // Deletes the refused copies before the folder is written, so the disc holds no image that its
    // database lacks.
    ReleaseAndRemove(refused);
    // Also true when both are 0, as after ReleaseMissing has taken the last image.
    if (refused.size() == images.size())
        throw EArchiveEmpty(Text(text::NothingToArchive));

    WriteArchiveContent(file, m_job.settings.archiveDir + QStringLiteral("Content.txt"),
        QStringLiteral("Content of Archivemedia: ") + m_job.label);
    // The content list is written while the database can still be used; then the pooled
    // connections have to go before the file is finished. After this method the folder must stay
    // unchanged, as Verify compares its files with the disc.
    GetConnectionPool().DropIdleConnections(file);
    FinishDatabaseFile(file);
    SetDatabaseReadOnly(file); // else nobody could open it on the disc
}

TMediaWriterExe& DiscRun::Writer()
{
    if (!m_writer)
        m_writer.emplace(m_stop, [this] { ShowStep(text::OtherDiscIsWritten); });
    return *m_writer;
}

void DiscRun::Burn()
{
    // Repeats with the same writer until it succeeds or the user declines. Declining raises while
    // the job is still Filled, so its images become free again.
    for (;;) {
        CheckStop();
        try {
            Writer().Execute(m_job.settings.archiveDir, m_job.label);
            return;
        } catch (const EMediaWriter& error) {
            Report(QStringLiteral("Failed to burn Archivejob. ") + error.Message(), LogLevel::Error);
            if (!AskYesNo(Text(text::MediumNotWritten) + u'\n' + Text(text::TryAgain), Answer::Yes))
                throw EArchiveBurnFailed(
                    Text(text::MediumNotWritten) + QStringLiteral(" - ") + error.Message());
        } catch (const EAbort&) {
            throw EArchiveCanceled(Text(text::Cancelled));
        }
    }
}

// The sums that the disc was found to agree with must be those of the files that were to be written.
void DiscRun::Verify()
{
    ShowStep(text::CheckingTheMedium);
    // From the path on the disc, with a leading slash, to the MD5 sum in hex digits.
    std::map<QString, QByteArray> disc;
    try {
        disc = Writer().ReadBack(m_job.label);
        // Frees the drive before the local files are summed, which can take long.
        m_writer.reset();
    } catch (const EMediaWriter& error) {
        throw EArchiveVerifyFailed(Text(text::MediumUnreadable) + QStringLiteral(" - ") + error.Message());
    } catch (const EAbort&) {
        throw EArchiveCanceled(Text(text::Cancelled));
    }
    const QDir folder(m_job.settings.archiveDir);
    std::size_t files = 0;
    QDirIterator walk(folder.path(), QDir::Files, QDirIterator::Subdirectories);
    // Walks the folder and not the map, so that a file missing on the disc is noticed: the lookup
    // then gives an empty sum, which no file has. A Content.txt directly in the folder is looked
    // up as "/Content.txt".
    while (walk.hasNext()) {
        CheckStop();
        QFile file(walk.next());
        QCryptographicHash sum(QCryptographicHash::Md5);
        const QString name = u'/' + folder.relativeFilePath(file.fileName());
        if (!file.open(QFile::ReadOnly) || !sum.addData(&file) || disc[name] != sum.result().toHex())
            throw EArchiveVerifyFailed(Text(text::MediumUnreadable) + QStringLiteral(" - ") + name);
        m_progress.ShowProgress(static_cast<qint64>(++files), static_cast<qint64>(disc.size()));
    }
    // The walk can't notice a copy that is gone from the folder. Only both checks together show
    // that each image of the job is on the disc.
    for (const OldImage& image : FindJobImages(m_task.database.file, m_job, ImageState::Burned))
        if (!QFile::exists(PathOnDisc(image)))
            throw EArchiveVerifyFailed(Text(text::MediumUnreadable) + QStringLiteral(" - ") + image.name);
    Advance(ImageState::Burned, ImageState::Verified, ArchiveJobStatus::Verified);
    ShowStep(text::TheMediumWasChecked);
}

void DiscRun::RemoveOriginals()
{
    ShowStep(text::RemovingArchivedImages);
    // A resumed job finds only the images that are still to be removed; finished ones already have
    // the state Removed.
    const std::vector<OldImage> images = FindJobImages(m_task.database.file, m_job, ImageState::Verified);
    for (std::size_t begin = 0; begin < images.size(); begin += kBatch) {
        CheckStop();
        RemoveBatch(std::span(images).subspan(begin, std::min<std::size_t>(kBatch, images.size() - begin)));
        m_progress.ShowProgress(static_cast<qint64>(begin), static_cast<qint64>(images.size()));
    }
    // Originals that can't be removed are tried once more by the next run. Then the job ends without them,
    // else no other disc would ever be made.
    if (m_remaining.isEmpty() || m_isResumed) {
        // The images have their state already, so only the job is completed. Those whose originals
        // remain keep the state Verified.
        Advance(ImageState::Removed, ImageState::Removed, ArchiveJobStatus::Completed);
        TryToUpdateStatistics(m_task.database.file); // the old ones may know of hardly any archived image
    }
    // Raised even when the job has just been completed, so that the user learns of the files. Run
    // doesn't give the job up then, as its status is at least Verified.
    if (!m_remaining.isEmpty())
        throw EArchiveRemoveFailed(
            Text(text::ArchivedImagesNotRemoved) + QStringLiteral(" - ") + m_remaining.join(u'\n'));
    ShowEnd();
}

bool DiscRun::RemoveOriginal(const QString& path)
{
    constexpr int kMostNamed = 10;
    try {
        // Comes before the removal: if it raises, the original is still there. The old companions
        // go only once the original has gone.
        KeepCompanions(path, m_task.database);
        // A new user has no folder for the trash yet: then Qt would take the working folder for it.
        const bool hasTrash =
            QDir().mkpath(QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation));
        const bool isInTrash = hasTrash && QFile::moveToTrash(path);
        m_hasFilledTrash |= isInTrash;
        if (isInTrash || QFile::remove(path)) { // many shares have no trash
            RemoveOldCompanions(path, m_task.database);
            return true;
        }
    } catch (const EInOutError& error) {
        Report(error.Message(), LogLevel::Warning);
    }
    // Ten names are enough for the message. A repeated transaction may bring the same path again,
    // hence the second condition.
    if (m_remaining.size() < kMostNamed && !m_remaining.contains(path))
        m_remaining << path;
    return false;
}

// An original that is open here, waits to be sent or was changed since the disc was filled stays and leaves
// the job.
void DiscRun::RemoveBatch(std::span<const OldImage> images)
{
    // Asked anew for each batch, since a study may have been opened or queued while earlier
    // batches were removed.
    const QSet<QString> waiting = FindWaitingStudies(GetConnection(m_task.database.file));
    std::map<QString, bool> isInUse;
    for (const OldImage& image : images)
        if (!isInUse.contains(image.studyInstanceUID))
            isInUse[image.studyInstanceUID] = IsInUse(image.studyInstanceUID, waiting);

    std::set<int> kept; // a set: the transaction may run several times
    ChangeImages(m_task.database.file, [&](const IConnection& connection, TSqlTransaction& transaction) {
        TSqlQuery update(connection,
            "UPDATE dicinstance SET archivestatus = :state WHERE id = :id AND archivejobid = :job");
        for (const OldImage& image : images) {
            const QString path =
                GetPaths()
                    .FindFullPath(m_task.database.FileOf(image.name, image.sopInstanceUID), false)
                    ->GetFullImagePath();
            // False if the file is missing or was found outside the picture folder. The image is
            // then marked Removed and no file is touched, which also covers a run killed after
            // deleting but before its commit.
            const bool isThere = path.startsWith(m_task.database.pictures);
            const QFileInfo written(PathOnDisc(image));
            // Without a copy there is no time to compare with, so the original stays then too.
            if (isThere
                && (isInUse[image.studyInstanceUID] || !written.exists()
                    || written.lastModified() != QFileInfo(path).lastModified())) {
                Release(m_job, {image.id}, connection);
                kept.insert(image.id);
                continue;
            }
            // True only if the row still exists and belongs to this job.
            const auto mark = [&](ImageState state) {
                return update.Bind("state", static_cast<int>(state))
                           .Bind("id", image.id)
                           .Bind("job", m_job.id)
                           .Exec()
                    == 1;
            };
            // The row is marked first, and the file goes only if that succeeded, so an image that
            // has left the job keeps its file. If the file can't be removed, the state goes back
            // to Verified for another try.
            if (mark(ImageState::Removed) && isThere && !RemoveOriginal(path))
                mark(ImageState::Verified);
        }
        transaction.Commit();
    });
    m_kept += static_cast<int>(kept.size());
    m_removed += static_cast<int>(images.size() - kept.size());
}

}

void RunDiscArchive(const DiscArchiveTask& task, IArchiveProgress& progress, const std::stop_token& stop)
{
    // The object lasts for this one call, so each run starts with fresh counters, and the drive is
    // released even when an exception leaves.
    DiscRun(task, progress, stop).Run();
}
