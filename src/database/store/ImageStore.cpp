/*
 * Gives the workstation access to its image databases: it opens stores for new images, finds those
 * that are there, lists their files and changes study states and series comments. Initialize sets
 * the database account, makes a missing database of the workstation's own and starts the tidying
 * in a thread. Lookups by keys get their conditions from SelectByKeys; the rows found name files,
 * which the paths or a TImageLocator then look for. The media requestor may be set and read from
 * several threads and is guarded by a mutex, and m_archives remembers the archives known so far,
 * so that new ones can be told from old.
 */
#include "database/store/ImageStore.h"

#include "database/DatabaseTexts.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/connection/Schema.h"
#include "database/correct/FileExchange.h"
#include "database/records/CriticalImages.h"
#include "database/store/DBStore.h"
#include "database/store/DataBaseFind.h"
#include "database/store/DataBaseRetrieval.h"
#include "database/store/DeletedFiles.h"
#include "database/store/FoundImages.h"
#include "database/store/ImageDelete.h"
#include "database/store/KnownImage.h"
#include "database/store/PictureFolder.h"
#include "database/store/SendJobs.h"
#include "database/store/StoredFile.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/files/DirectoryHelper.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/identity/IDService.h"
#include "foundation/services/Log.h"
#include "foundation/texts/Texts.h"
#include "frame/config/folders/DatabaseName.h"
#include "frame/config/folders/DatabasePreferences.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "frame/config/folders/OnlineArchiveConfig.h"
#include "frame/config/folders/Paths.h"
#include "frame/services/ServiceAccessors.h"

#include <QDir>

namespace {

// The other file is the same, or goes on where the first one was cut off.
bool IsContainedIn(const QString& one, const QString& other)
{
    // Compares only as many bytes as the first file has, in blocks of 1 MiB. With 2.5 MiB against
    // 4 MiB these are blocks of 1, 1 and 0.5 MiB, and the rest of the second file isn't looked at.
    // An empty first file is contained in any file that can be opened.
    QFile first(one);
    QFile second(other);
    if (!first.open(QFile::ReadOnly) || !second.open(QFile::ReadOnly) || first.size() > second.size())
        return false;
    // An empty block before the end means that reading failed. Without that check the loop might
    // not end.
    while (!first.atEnd())
        if (const QByteArray block = first.read(1 << 20);
            block.isEmpty() || block != second.read(block.size()))
            return false;
    return true;
}

// Goes from cheap to costly: the same file, then the same bytes, and only then are both files
// parsed to compare their data. The order of the arguments matters, as a stored file that is
// shorter doesn't pass the comparison of bytes.
bool IsStoredIn(const QString& fileName, const QString& stored)
{
    if (IsSameFile(fileName, stored) || IsContainedIn(fileName, stored))
        return true;
    try {
        TDicomObject image;
        TDicomObject other;
        image.LoadFromFile(fileName);
        other.LoadFromFile(stored);
        return HasContentOf(other.Data(), image.Data());
    } catch (const Exception&) {
        return false; // one of them can't be read
    }
}

// Whether the file lies, or lay, in the picture folder of the database or its part of an online archive.
bool IsKeptBy(const QString& fileName, const ImageDatabase& database)
{
    // Judges by the folder in the name, so the file needn't exist. FindStored relies on this for
    // files that are gone.
    const QString folder = QFileInfo(fileName).path();
    return IsInside(folder, database.pictures)
        || std::ranges::any_of(OnlineArchiveConfig().Archives.Get(), [&](const TOnlineArchive& archive) {
               return IsInside(folder, ArchiveFolderOf(archive, database.pictures));
           });
}

// The current one, and the one that keeps the file.
std::vector<ImageDatabase> DatabasesFor(const QString& fileName)
{
    // The current database comes first, so FindStored searches it before the others. One with the
    // same picture folder is left out, or the current database would be searched twice.
    std::vector<ImageDatabase> databases{GetCurrentDatabase()};
    for (const TDatabaseItem& item : MultiDatabaseConfig().GetAllDatabases())
        if (const ImageDatabase other = FoldersOf(item);
            other.pictures != databases.front().pictures && IsKeptBy(fileName, other))
            databases.push_back(other);
    return databases;
}

// Makes only the workstation's own database: another one that is missing may be on a drive that isn't there
// yet. Answers a warning when the workstation had a database before.
QString CreateOwnDatabase()
{
    const DatabaseName current = ParseDatabaseName(GetApplication()->GetDatabaseFile());
    // Nothing to do when the current database isn't the workstation's own or its file is there.
    if (current != ParseDatabaseName(DataPath(kDatabaseFile)) || QFile::exists(current.path))
        return {};
    CreateImageDatabase(current.path);
    const QString pictures = QDir::cleanPath(GetApplication()->GetPicDir());
    QStringList archives;
    for (const TOnlineArchive& archive : OnlineArchiveConfig().Archives.Get())
        archives << QDir::cleanPath(ArchiveFolderOf(archive, GetApplication()->GetPicDir()));
    // Stored images without a database show that there was one before. An empty picture folder is
    // a first start and gives no warning. Archives alone don't cause one either; they only add a
    // line to it.
    if (!HoldsStoredImages(pictures)) // an archive may be another workstation's
        return {};
    QString warning = Text(text::DatabaseWasMissing).arg(current.path, pictures, Text(text::ImportAFolder));
    if (!archives.isEmpty())
        warning += u'\n' + Text(text::ArchivesHaveImages).arg(archives.join(QStringLiteral(", ")));
    return warning;
}

}

void TImageStore::Initialize()
{
    // Also leaves out the archives and the thread below, so m_archives stays empty.
    if (!CanOpenDatabases())
        return;
    SetDatabaseAccount({DBPreferences().Username, DBPreferences().Password});
    // Without a database the workstation still shows images.
    try {
        m_warning = CreateOwnDatabase();
        TStoredFile::RemoveLeftovers(GetApplication()->GetPicDir());
        TFileExchange::Recover(OriginalsFolder());
    } catch (const Exception& error) {
        // A step that fails skips those after it in the block, but the archives are still attached
        // and the tidying still starts.
        LogError(QStringLiteral("Database"), error.Message());
    }
    // Taken before attaching, so that ConfigurationChanged has a list to compare with from its
    // first call.
    m_archives = OnlineArchiveConfig().Archives;
    m_archiveSettings = OnlineArchiveConfig().Attach(this);
    // The thread gets its own copy of the current database, so a change to another one doesn't
    // redirect the removal of files. Destroying the jthread requests a stop and waits for the
    // thread; the token hands that request on to RemoveDeletedFiles.
    m_tidying = std::jthread([database = GetCurrentDatabase()](const std::stop_token& stop) {
        try {
            for (const TOnlineArchive& archive : OnlineArchiveConfig().FindAllArchives())
                MarkArchive(archive, false);
            RemoveDeletedFiles(database, stop);
        } catch (const std::exception& error) {
            // An exception that left the thread's function would end the whole program.
            LogWarning(QStringLiteral("Database"), QString::fromUtf8(error.what()));
        }
    });
}

void TImageStore::ConfigurationChanged(TConfigBase& /*sender*/, const QString& /*key*/)
{
    // Archives are told apart by path alone. If A and B become B and C, only C is marked; an
    // archive whose path was changed counts as new, one with other settings changed does not.
    const std::vector<TOnlineArchive> before = std::exchange(m_archives, OnlineArchiveConfig().Archives);
    for (const TOnlineArchive& archive : m_archives)
        if (std::ranges::find(before, archive.path, &TOnlineArchive::path) == before.end())
            MarkArchive(archive, true);
}

// Where the images go is settled now: the user may change to another database before the last one is stored.
std::unique_ptr<IDBStore> TImageStore::OpenStore(const QString& databaseFile)
{
    // The configured databases are asked first, then the current one, which needn't be among them.
    // Any other name gets a store without picture folders.
    const DatabaseName name = ParseDatabaseName(databaseFile);
    for (const TDatabaseItem& item : MultiDatabaseConfig().GetAllDatabases())
        if (name == ParseDatabaseName(item.databaseFilepath))
            return OpenStoreOn(&item);

    const auto application = GetApplication();
    if (name == ParseDatabaseName(application->GetDatabaseFile()))
        return std::make_unique<TDBStore>(
            databaseFile, application->GetPicDir(), application->GetSmallPicDir());
    return std::make_unique<TDBStore>(databaseFile); // of an archive medium
}

std::unique_ptr<IDBStore> TImageStore::OpenStoreOn(const TDatabaseItem* item)
{
    // Throws instead of answering null, so callers can use the store without a check.
    if (!item)
        throw Exception(QStringLiteral("No database to store in."));
    return std::make_unique<TDBStore>(item->databaseFilepath, PicturesOf(*item), SmallPicsOf(*item));
}

// Nobody has chosen where it goes: the user may only look into another database. The file is only taken away
// when it isn't itself one that a database or an archive keeps.
TUIDSet TImageStore::ImportFile(const QString& fileName)
{
    const bool isKept = GetPaths().Contain(fileName);
    // Used on each way out by an exception, so that a file that couldn't be stored isn't lost. A
    // kept file stays where it is.
    const auto putAside = [&] {
        if (!isKept)
            MoveToCriticalImages(fileName);
    };
    const TDatabaseItem standard = MultiDatabaseConfig().GetStandardDatabase();
    const auto store = OpenStoreOn(&standard);
    try {
        store->Store(fileName);
    } catch (const EDBStoreSOPInstanceAlreadyExists&) {
        // An image that was sent twice may go. Another one under the same UID has to be looked at.
        if (!IsContainedIn(fileName, store->GetResult().storagePath)) {
            // For example, a file of 3 MB isn't contained in a stored one of 2 MB, even if it
            // begins with the same bytes: it may hold more than the stored one.
            putAside();
            throw;
        }
    } catch (...) {
        // Doesn't catch what the handler above throws again, so the file is put aside only once.
        putAside();
        throw;
    }
    // Reached after storing, and also for a duplicate whose bytes are all in the stored file. The
    // caller gets the store's result in both cases.
    if (!isKept)
        QFile::remove(fileName);
    return store->GetResult();
}

std::unique_ptr<IDataBaseFind> TImageStore::CreateFind(std::function<void()> onLimitReached)
{
    return std::make_unique<TDataBaseFind>(std::move(onLimitReached));
}

std::unique_ptr<IDataBaseRetrieval> TImageStore::CreateRetrieval()
{
    // Takes the requestor that is set at this moment.
    return std::make_unique<TDataBaseRetrieval>(GetMediaRequestor());
}

void TImageStore::SetMediaRequestor(MediaRequestor requestor)
{
    const std::lock_guard lock(m_mutex);
    m_mediaRequestor = std::move(requestor);
}

MediaRequestor TImageStore::GetMediaRequestor() const
{
    // Answers a copy made under the lock. The caller uses it after the lock is released, so a
    // requestor that takes long doesn't block SetMediaRequestor.
    const std::lock_guard lock(m_mutex);
    return m_mediaRequestor;
}

bool TImageStore::StudyExists(const TImageKeys& keys)
{
    const TSqlFilter filter = SelectByKeys(keys, ImageLevel::Study);
    // One row is enough to answer the question. Keys with neither a study UID nor lastStudy select
    // nothing and give false.
    TSqlQuery query(GetConnection(),
        QStringLiteral("SELECT FIRST 1 stud.id") + JoinedTables(ImageLevel::Study) + filter.Where());
    return filter.BindTo(query).ExecFirst();
}

std::shared_ptr<IFullPath> TImageStore::FindStored(const QString& fileName, const QString& sopInstanceUID)
{
    // Decides how a match is proved. A file that exists must agree in content with the stored one;
    // for one that is gone the UID has to do, but only in a database whose folders it lay in.
    const bool isGone = !QFileInfo::exists(fileName);
    for (const ImageDatabase& database : DatabasesFor(fileName)) {
        // The file of an image gets another name when two parts of its study are joined. Another database may
        // have an anonymous copy under the same UID.
        const bool isRenamed = isGone && IsKeptBy(fileName, database);
        // There is nothing to compare, and the name doesn't point to this database either.
        if (isGone && !isRenamed)
            continue;
        for (const FoundImage& image :
            FindImages(SelectByKeys({.sopInstanceUID = sopInstanceUID}, ImageLevel::Image), database)) {
            auto path = GetPaths().FindFullPath(image.file, false);
            const QString stored = path->GetFullImagePath();
            // An empty path means that the stored file wasn't found, so the next image with that
            // UID is tried.
            if (!stored.isEmpty() && (isRenamed || IsStoredIn(fileName, stored)))
                return path;
        }
    }
    return nullptr;
}

// This and the next three methods differ only in the level they pass on. It comes from the method
// called, not from the most specific key as with LevelOf.
int TImageStore::DeletePatient(const TImageKeys& keys, bool manually)
{
    return DeleteImages(keys, ImageLevel::Patient, manually);
}

int TImageStore::DeleteStudy(const TImageKeys& keys, bool manually)
{
    return DeleteImages(keys, ImageLevel::Study, manually);
}

int TImageStore::DeleteSeries(const TImageKeys& keys, bool manually)
{
    return DeleteImages(keys, ImageLevel::Series, manually);
}

int TImageStore::DeleteInstance(const TImageKeys& keys, bool manually)
{
    return DeleteImages(keys, ImageLevel::Image, manually);
}

// Answers -1 when no study is found, otherwise the state of the last one handled. With
// onlyFromNew, a study in state 3 that should get 2 isn't updated, and the answer is 3; a study
// whose state is 0 or NULL gets 2, and the answer is 2.
int TImageStore::UpdateStudyState(const TImageKeys& keys, int state, bool onlyFromNew)
{
    const IConnection connection = GetConnection();
    const TSqlFilter filter = SelectByKeys(keys, ImageLevel::Study);
    TSqlQuery studies(connection,
        QStringLiteral("SELECT stud.id, COALESCE(stud.tag79270100, 0)") + JoinedTables(ImageLevel::Study)
            + filter.Where());
    // The rows are read to the end before the first update, so no result set is open on a table
    // that is being changed.
    filter.BindTo(studies).Exec();
    std::vector<std::pair<int, int>> found;
    while (studies.Next())
        found.emplace_back(studies.GetInt(0), studies.GetInt(1));

    int result = -1;
    for (const auto& [id, current] : found) {
        // The condition stands in the UPDATE itself rather than relying on the state read above,
        // so a state that someone else has set in the meantime isn't overwritten.
        TSqlQuery update(connection,
            QStringLiteral("UPDATE dicstud SET tag79270100 = :state WHERE id = :id")
                + (onlyFromNew ? QStringLiteral(" AND COALESCE(tag79270100, 0) = 0") : QString()));
        result = update.Bind("state", state).Bind("id", id).Exec() > 0 ? state : current;
    }
    return result;
}

void TImageStore::ForEachImage(const TImageKeys& keys, const TImageCallback& callback)
{
    TImageLocator locator(GetMediaRequestor());
    const ImageDatabase database = GetCurrentDatabase();
    // Has to come before FindImages, which reads the rows that the loop works on.
    TFileExchange::UndoBeforeReading(database.file);
    // The most specific identifier decides how much is visited: with a series UID but no SOP
    // Instance UID it is the whole series.
    for (FoundImage& image : FindImages(SelectByKeys(keys, LevelOf(keys)), database)) {
        const QString found = locator.Find(image)->GetFullImagePath();
        // Where the row lacks the SOP class, the file's header supplies it together with the
        // transfer syntax. Only the copy in memory is filled in, not the row. If the file isn't
        // found either, the callback gets an empty class.
        if (image.record.sopClassUID.isEmpty() && !found.isEmpty()) {
            TDicomObject header;
            header.LoadFromFile(found);
            image.record.sopClassUID = header.Data().GetString(tag::SOPClassUID);
            image.transferSyntaxUID = header.GetTransferSyntax();
        }
        // A missing file is named too: who exports must not believe that all is there.
        callback(found.isEmpty() ? ExpectedPath(image.file) : found, image.record.sopClassUID,
            image.record.sopInstanceUID, image.transferSyntaxUID);
    }
}

void TImageStore::ListStoredFiles(
    int patientDBID, int studyDBID, const std::function<void(const QString&)>& callback, bool reportMissing)
{
    // A negative id means that it isn't asked for: 7 and -1 list all studies of patient 7, 7 and
    // 12 only study 12 if it is his.
    TSqlFilter filter;
    if (patientDBID >= 0)
        filter.Add(QStringLiteral("pat.id = %1"), patientDBID);
    if (studyDBID >= 0)
        filter.Add(QStringLiteral("stud.id = %1"), studyDBID);
    // Without any condition, the files of every patient would be listed.
    if (filter.IsEmpty())
        return;
    for (const FoundImage& image : FindImages(filter)) {
        const QString found = GetPaths().FindFullPath(image.file, false)->GetFullImagePath();
        if (!found.isEmpty())
            callback(found);
        else if (reportMissing)
            callback(ExpectedPath(image.file));
    }
}

// The file only counts when the answer is true. Without any rows it keeps the caller's value; when
// no image has a path it ends up empty.
bool TImageStore::GetFirstSeriesFile(const TImageKeys& series, QString& file)
{
    for (const FoundImage& image : FindImages(SelectByKeys(series, ImageLevel::Series))) {
        file = GetPaths().FindFullPath(image.file, true)->GetFullImagePath();
        if (!file.isEmpty())
            return true;
    }
    return false;
}

QString TImageStore::GetSeriesComment(const TImageKeys& series)
{
    const TSqlFilter filter = SelectByKeys(series, ImageLevel::Series);
    TSqlQuery query(GetConnection(),
        QStringLiteral("SELECT ser.seriescomment") + JoinedTables(ImageLevel::Series) + filter.Where());
    // An empty text may mean an empty comment or a series that isn't there.
    return filter.BindTo(query).ExecFirst() ? query.GetText(0) : QString();
}

void TImageStore::SetSeriesComment(const TImageKeys& series, const QString& comment)
{
    const IConnection connection = GetConnection();
    const TSqlFilter filter = SelectByKeys(series, ImageLevel::Series);
    TSqlQuery query(
        connection, QStringLiteral("SELECT ser.id") + JoinedTables(ImageLevel::Series) + filter.Where());
    filter.BindTo(query).Exec();
    // The ids are collected first, so that the updates don't run while the query is still being
    // read.
    std::vector<int> found;
    while (query.Next())
        found.push_back(query.GetInt(0));

    int changed = 0;
    TSqlQuery update(connection, "UPDATE dicseries SET seriescomment = :comment WHERE id = :id");
    // Bound once for all rows, while the loop binds only the id anew. A comment longer than 4000
    // is cut without an error.
    update.Bind("comment", CutText(comment, 4000));
    for (const int id : found)
        changed += update.Bind("id", id).Exec();
    // Either the keys selected no series, or its row went between the query and the update. The
    // caller must learn that the comment wasn't saved.
    if (changed == 0)
        throw Exception(
            QStringLiteral("The series is not in the database. (%1)").arg(series.seriesInstanceUID));
}

void TImageStore::AddSendJob(const TSendJobRequest& request)
{
    AddSendJobRow(request, GetConnection());
}
