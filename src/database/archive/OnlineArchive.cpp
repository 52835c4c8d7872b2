#include "database/archive/OnlineArchive.h"

#include "database/archive/ArchiveErrors.h"
#include "database/archive/OnlineArchiveTextLog.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/connection/SqlQuery.h"
#include "database/store/DeletedFiles.h"
#include "database/store/KnownImage.h"
#include "database/store/PictureFolder.h"
#include "database/store/StoreAccess.h"
#include "database/store/StoredFile.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/files/CommitFile.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/services/Log.h"
#include "foundation/texts/DisplayText.h"
#include "frame/config/folders/Paths.h"
#include "interfaces/DataBase.h"
#include "interfaces/ImageNames.h"
#include "platform/DataFolder.h"
#include "platform/Drive.h"

#include <QDir>
#include <QFileInfo>
#include <QSaveFile>
#include <QSet>

#include <filesystem>

namespace {

constexpr std::int64_t kLeastSpace = 200 << 20;
constexpr int kMostReported = 10;
constexpr int kBatch = 64;

// Images that went to a disc have no file any more.
const QString kToArchive =
    QStringLiteral("(inst.archived IS NULL OR inst.archived = 'F') AND COALESCE(inst.archivestatus, 0) < 80");

void Report(const QString& text, LogLevel level = LogLevel::Information)
{
    LogMessage({}, QStringLiteral("OnlineArchive"), text, level);
}

// An image on its way into the archive.
struct Transfer
{
    OldImage image;
    QString source = {}; // empty: only the archive has the image
    qint64 size = 0;
    QDateTime changed = {};
    QString copy = {};
    bool isNew = false;     // this run made the copy
    bool isForeign = false; // the archive has a file of another database under the name
    QString error = {};
};

// The files that this database has begun to copy into archives, as a list in its picture folder. A killed run
// leaves it to the next. Other files there may belong to the database of another workstation, which deletes
// them with its own images, however equal they are.
class BegunCopies
{
public:
    explicit BegunCopies(const QString& pictures)
        : m_list(pictures + QStringLiteral("Archiving.txt"))
    {
        if (QFile list(m_list); list.open(QFile::ReadOnly))
            for (const QByteArray& line : list.readAll().split('\n'))
                if (!line.isEmpty())
                    m_files.insert(QString::fromUtf8(line));
    }

    bool Contain(const QString& file) const { return m_files.contains(file); }
    void Add(const QStringList& files)
    {
        m_files.unite(QSet<QString>(files.begin(), files.end()));
        Save();
    }
    void Remove(const QStringList& files)
    {
        m_files.subtract(QSet<QString>(files.begin(), files.end()));
        if (!m_files.isEmpty())
            Save();
        else
            QFile::remove(m_list);
    }

private:
    // A full disk has no room for the list. The run goes on all the same, as it makes room.
    void Save() const
    {
        constexpr std::int64_t kRoom = 1 << 20;
        QSaveFile list(m_list);
        const QByteArray text = QStringList(m_files.values()).join(u'\n').toUtf8();
        const bool isSaved = list.open(QFile::WriteOnly) && WriteWhole(list, text) && CommitFile(list);
        if (!isSaved && FreeSpace(QFileInfo(m_list).path()).value_or(kRoom + 1) > kRoom)
            throw EArchiveException(QStringLiteral("The folder can't be written. \"%1\"").arg(m_list));
    }

    const QString m_list;
    QSet<QString> m_files;
};

// A correction changes the header alone. A file that lacks something of the copy's picture may be damaged,
// and the copy all that is left.
void RequireSamePicture(const QString& file, const Transfer& transfer)
{
    TDicomObject copy;
    copy.LoadFromFile(transfer.copy);
    if (CompareWithStored(copy, file) != KnownImage::Same)
        throw EArchiveException(QStringLiteral("The image differs from its copy in the archive - %1, %2")
                                    .arg(transfer.source, transfer.copy));
}

class OnlineArchiveRun
{
public:
    OnlineArchiveRun(const OnlineArchiveTask& task, const std::stop_token& stop)
        : m_task(task)
        , m_stop(stop)
        , m_folder(ArchiveFolderOf(task.archive, task.database.pictures))
        , m_begun(task.database.pictures)
    {
    }

    OnlineArchiveResult Run();

private:
    void CheckFolder() const;
    void RequireDisk() const;
    static bool IsAnotherMissing(const QString& root);
    bool AreImagesOutOfSight() const;
    bool HasSpace() const;
    bool MayGoOn();
    void KeepOpenStudy();
    void MoveStudy(const OldStudy& study);
    QString CopyOf(const OldImage& image) const { return m_folder + ImageSubFolder(image.name) + image.name; }
    Transfer Copy(const OldImage& image) const;
    void CopyFile(Transfer& transfer, const QString& source) const;
    bool RemoveSource(Transfer& transfer) const; // false with an error
    void Finish(std::vector<Transfer>& transfers) const;
    void Count(const std::vector<Transfer>& transfers);

    const OnlineArchiveTask& m_task;
    const std::stop_token& m_stop;
    const QString m_folder;
    BegunCopies m_begun;
    OnlineArchiveResult m_result;
    std::optional<TOnlineArchiveTextLog> m_log;
};

// Raises when the disk of the archive is away, on which all databases of the workstation have their images.
void OnlineArchiveRun::RequireDisk() const
{
    const QString root = ArchiveFolderOf(m_task.archive, {});
    try {
        RequirePictureFolder(root, [&] { return IsAnotherMissing(root) || !AreImagesOutOfSight(); });
    } catch (const EDBStoreUnavailable& error) {
        throw EArchiveException(error.Message());
    }
}

// A marked archive that can't be seen now may hold images.
bool OnlineArchiveRun::IsAnotherMissing(const QString& root)
{
    return std::ranges::any_of(OnlineArchiveConfig().FindAllArchives(), [&](const TOnlineArchive& archive) {
        const QString other = ArchiveFolderOf(archive, {});
        return other != root && IsPictureFolderMissing(other);
    });
}

// Whoever archived with an older version has no mark in the folder yet. Studies go there as a whole, so one
// image tells of its series.
bool OnlineArchiveRun::AreImagesOutOfSight() const
{
    RemoveDeletedFiles(m_task.database, m_stop); // a disk that was missing may be back
    if (DoArchivedFilesWait(m_task.database))
        return true;
    TSqlQuery rows(GetConnection(m_task.database.file),
        "SELECT ser.seriesfilename, inst.fileext, inst.tag00080018 FROM "
        "(SELECT MIN(id) AS id FROM dicinstance WHERE archived = 'T' AND COALESCE(archivestatus, 0) < 80 "
        "GROUP BY dicserid) one JOIN dicinstance inst ON inst.id = one.id "
        "JOIN dicseries ser ON ser.id = inst.dicserid");
    rows.Exec();
    std::vector<ImageFile> files;
    while (rows.Next())
        files.push_back(
            m_task.database.FileOf(InstanceFileName(rows.GetText(0), rows.GetInt(1)), rows.GetText(2)));
    return std::ranges::any_of(
        files, [](const ImageFile& file) { return !GetPaths().FindFullPath(file, false)->IsResolved(); });
}

// The archive must not be the picture folder under another name: "copy, then delete" would destroy the image.
void OnlineArchiveRun::CheckFolder() const
{
    const QString probeName = QStringLiteral("ArchiveWriteAccessTest.file");
    QString error;
    QFile probe(m_folder + probeName);
    if (QDir::isAbsolutePath(m_folder))
        RequireDisk();
    if (!QDir::isAbsolutePath(m_folder) || !QDir().mkpath(m_folder))
        error = QStringLiteral("Failed to create directory.");
    else if (!probe.open(QFile::WriteOnly))
        error = QStringLiteral("Failed to create file.");
    else if (QFile::exists(m_task.database.pictures + probeName))
        error = QStringLiteral("The archive is the folder of the images itself.");
    probe.remove();
    if (!error.isEmpty())
        throw EArchiveException(QStringLiteral("Failed to write access the Online Archive directory.\n"
                                               "Name: \"%1\"\nLocation: \"%2\"\nError: \"%3\"\n"
                                               "Please verify if the archive directory is write accessible.")
                                    .arg(m_task.archive.name, m_folder, error));
}

OnlineArchiveResult OnlineArchiveRun::Run()
{
    if (m_task.archive.path.isEmpty())
        throw EArchiveException(
            QStringLiteral("No Path specified for Online Archive \"%1\".").arg(m_task.archive.name));
    CheckFolder();
    const TArchiveLock lock(m_folder);
    TStoredFile::RemoveLeftovers(m_folder);

    const QDate before = QDate::currentDate().addDays(-m_task.minAgeInDays);
    const std::vector<OldStudy> studies = FindOldStudies(m_task.database.file, before, kToArchive);
    Report(QStringLiteral("%1 Studies with unarchived data before %2 (older than %3 day(s)) found.")
               .arg(studies.empty() ? QStringLiteral("No") : QString::number(studies.size()),
                   DateToDisplayText(before))
               .arg(m_task.minAgeInDays));
    m_log.emplace(DataPath(kLogFolder) + QStringLiteral("/OnlineArchive/"));
    m_log->WriteJobHeader(m_task.isScheduled, m_task.database.pictures,
        QStringLiteral("Archive oldest Studies first."),
        m_task.archive.name + QStringLiteral("/ ") + m_folder);

    int patient = -1;
    for (int i = 0; i < static_cast<int>(studies.size()) && MayGoOn(); ++i) {
        const OldStudy& study = studies[i];
        if (m_task.onStudy)
            m_task.onStudy(study, i, static_cast<int>(studies.size()));
        if (std::exchange(patient, study.patientDBID) != study.patientDBID)
            m_log->WritePatientHeader(study.patientName, study.patientID);
        m_log->WriteStudyLine(study.description, study.date);
        if (IsStudyLoaded(study.studyInstanceUID))
            KeepOpenStudy();
        else
            MoveStudy(study);
    }
    const QString summary =
        QStringLiteral("%1 images moved, %2 failed").arg(m_result.moved).arg(m_result.failed);
    m_log->WriteLine(summary);
    Report(summary, m_result.failed > 0 ? LogLevel::Warning : LogLevel::Information);
    return m_result;
}

void OnlineArchiveRun::KeepOpenStudy()
{
    ++m_result.openStudies;
    m_log->WriteLine(QStringLiteral("    The study is open and stays where it is."));
}

bool OnlineArchiveRun::HasSpace() const
{
    return FreeSpace(m_folder).value_or(kLeastSpace) >= kLeastSpace;
}

bool OnlineArchiveRun::MayGoOn()
{
    if (m_stop.stop_requested())
        return false;
    if (!m_result.isFull && !HasSpace()) {
        m_result.isFull = true;
        m_log->WriteLine(QStringLiteral("Low on DiskSpace! (< 200 MB)"));
        Report(QStringLiteral("Low on DiskSpace! (< 200 MB)"), LogLevel::Warning);
    }
    return !m_result.isFull;
}

void OnlineArchiveRun::MoveStudy(const OldStudy& study)
{
    const std::vector<OldImage> images = FindImagesOf(m_task.database.file, study, kToArchive);
    for (std::size_t begin = 0; begin < images.size() && MayGoOn(); begin += kBatch) {
        const std::size_t count = std::min<std::size_t>(kBatch, images.size() - begin);
        QStringList begun;
        for (const OldImage& image : std::span(images).subspan(begin, count))
            if (!QFile::exists(CopyOf(image)))
                begun << CopyOf(image);
        m_begun.Add(begun);
        std::vector<Transfer> transfers(count);
        ForEachInBackground(static_cast<int>(count), [&](int i) {
            if (!m_stop.stop_requested() && HasSpace()) // asked before each image, as one can be large
                transfers[i] = Copy(images[begin + i]);
        });
        std::erase_if(transfers, [](const Transfer& transfer) { return transfer.image.id < 0; });
        if (transfers.size() < count)
            MayGoOn(); // notes why the run ends, even if no images follow
        // Somebody may have opened the study meanwhile.
        if (IsStudyLoaded(study.studyInstanceUID)) {
            for (const Transfer& transfer : transfers)
                if (transfer.isNew)
                    QFile::remove(transfer.copy);
            m_begun.Remove(begun);
            KeepOpenStudy();
            return;
        }
        Finish(transfers);
        for (const Transfer& transfer : transfers)
            if (transfer.error.isEmpty())
                begun << transfer.copy;
        m_begun.Remove(begun);
        Count(transfers);
    }
}

Transfer OnlineArchiveRun::Copy(const OldImage& image) const
{
    Transfer transfer{.image = image};
    try {
        const auto found =
            GetPaths().FindFullPath(m_task.database.FileOf(image.name, image.sopInstanceUID), false);
        const QString path = found->GetFullImagePath();
        if (path.startsWith(m_task.database.pictures)) {
            QFile opened(path); // copied as it is now, even if a correction replaces it meanwhile
            if (!opened.open(QFile::ReadOnly | QFile::Unbuffered))
                throw EArchiveException(QStringLiteral("%1: %2").arg(path, opened.errorString()));
            const QFileInfo file(PathOfOpenFile(opened));
            transfer.source = path;
            transfer.size = file.size();
            transfer.changed = file.lastModified();
            transfer.copy = CopyOf(image);
            CopyFile(transfer, file.filePath());
        } else if (found->IsResolved() && found->GetSearchPath()->GetFlag()) {
            transfer.copy = path; // a run that was killed has copied it into an archive
        } else {
            transfer.error = QStringLiteral("File not found - ") + image.name;
        }
    } catch (const Exception& error) {
        transfer.error = error.Message();
    }
    return transfer;
}

void OnlineArchiveRun::CopyFile(Transfer& transfer, const QString& source) const
{
    const QString name = ImageSubFolder(transfer.image.name) + transfer.image.name;
    // A killed run may have copied the image before it was corrected.
    const bool isOutdated = m_begun.Contain(transfer.copy) && !IsSameFile(transfer.source, transfer.copy)
        && HoldsImage(transfer.copy, transfer.image.sopInstanceUID) && !IsSameOnDisk(source, transfer.copy);
    if (isOutdated)
        RequireSamePicture(source, transfer);
    if (isOutdated || !QFile::exists(transfer.copy)) {
        TStoredFile copy(source, m_folder, FileOwner::User);
        if (!IsSameOnDisk(source, copy.GetPath()))
            throw EArchiveException(
                QStringLiteral("Filecopy failed - from %1 to %2").arg(transfer.source, transfer.copy));
        if (isOutdated)
            copy.Replace(name);
        if (isOutdated || copy.MoveTo(name)) {
            copy.Flush();
            copy.Keep();
            transfer.isNew = !isOutdated; // else it stays one that was begun, until the image has gone
            return;
        }
    }
    // The file may be the only copy of another database's image.
    if (!m_begun.Contain(transfer.copy) || IsSameFile(transfer.source, transfer.copy)
        || !IsSameOnDisk(source, transfer.copy)) {
        transfer.isForeign = true;
        throw EArchiveException(
            QStringLiteral("The archive has another file of that name - ") + transfer.copy);
    }
}

bool OnlineArchiveRun::RemoveSource(Transfer& transfer) const
{
    try {
        KeepCompanions(transfer.source, m_task.database);
    } catch (const Exception& error) {
        transfer.error = error.Message();
        return false;
    }
    if (!QFile::remove(transfer.source)) {
        transfer.error = QStringLiteral("The file can't be removed - ") + transfer.source;
        return false;
    }
    RemoveOldCompanions(transfer.source, m_task.database);
    return true;
}

// The rows are committed after the files went. A program that is killed in between leaves images that only
// the archive has, and the next run marks them.
void OnlineArchiveRun::Finish(std::vector<Transfer>& transfers) const
{
    ChangeImages(m_task.database.file, [&](const IConnection& connection, TSqlTransaction& transaction) {
        TSqlQuery mark(connection, "UPDATE dicinstance SET archived = :archived WHERE id = :id");
        for (Transfer& transfer : transfers) {
            if (!transfer.error.isEmpty())
                continue;
            const QFileInfo source(transfer.source);
            const bool isThere = !transfer.source.isEmpty() && source.exists();
            if (isThere && (source.size() != transfer.size || source.lastModified() != transfer.changed))
                transfer.error = QStringLiteral("The image was changed meanwhile - ") + transfer.source;
            else if (mark.Bind("archived", "T").Bind("id", transfer.image.id).Exec() != 1)
                transfer.error = QStringLiteral("The image was deleted meanwhile - ") + transfer.image.name;
            else if (isThere && !RemoveSource(transfer))
                mark.Bind("archived", "F").Exec();
            if (!transfer.error.isEmpty() && transfer.isNew)
                QFile::remove(transfer.copy);
        }
        transaction.Commit();
    });
}

void OnlineArchiveRun::Count(const std::vector<Transfer>& transfers)
{
    for (const Transfer& transfer : transfers) {
        if (transfer.error.isEmpty()) {
            ++m_result.moved;
            continue;
        }
        m_result.isShared |= transfer.isForeign;
        const QString text = QStringLiteral("    Failed: ") + transfer.error;
        m_log->WriteLine(text);
        if (++m_result.failed <= kMostReported)
            Report(text, LogLevel::Error);
        else if (m_result.failed == kMostReported + 1)
            Report(QStringLiteral("More than 10 times failed to copy file to Online Archive Folder."),
                LogLevel::Error);
    }
}

}

OnlineArchiveResult RunOnlineArchive(const OnlineArchiveTask& task, const std::stop_token& stop)
{
    return OnlineArchiveRun(task, stop).Run();
}
