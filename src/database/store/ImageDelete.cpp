#include "database/store/ImageDelete.h"

#include "database/store/SeriesThumbnails.h"
#include "database/store/StoreAccess.h"
#include "foundation/identity/IDService.h"
#include "foundation/services/Log.h"
#include "interfaces/ImageNames.h"
#include "platform/UserName.h"

#include <QDir>
#include <QSysInfo>

namespace {

struct StoredImage
{
    int id;
    int number;
    int series;
    QString stem;
    QString sopInstanceUID;
};

// The images found in the database, and the stems of the series that are gone with them.
struct DeletedFiles
{
    std::vector<StoredImage> images;
    QSet<QString> series;
};

std::vector<StoredImage> FindStoredImages(const IConnection& connection, const TSqlFilter& filter)
{
    TSqlQuery query(connection,
        QStringLiteral("SELECT inst.id, inst.fileext, ser.id, ser.seriesfilename, inst.tag00080018")
            + JoinedTables(ImageLevel::Image) + filter.Where());
    filter.BindTo(query).Exec();
    std::vector<StoredImage> images;
    while (query.Next())
        images.push_back(
            {query.GetInt(0), query.GetInt(1), query.GetInt(2), query.GetText(3), query.GetText(4)});
    return images;
}

std::vector<int> FindIds(
    const IConnection& connection, const char* alias, ImageLevel level, const TSqlFilter& filter)
{
    TSqlQuery query(connection,
        QStringLiteral("SELECT %1.id").arg(QLatin1String(alias)) + JoinedTables(level) + filter.Where());
    filter.BindTo(query).Exec();
    std::vector<int> ids;
    while (query.Next())
        ids.push_back(query.GetInt(0));
    return ids;
}

int RunFor(const IConnection& connection, const char* statement, int id)
{
    return TSqlQuery(connection, QLatin1String(statement)).Bind("id", id).Exec();
}

// The number of a deleted image is never given again: copies and companions may still have its name.
int RemoveImage(const IConnection& connection, const StoredImage& image, QSet<QString>& emptiedSeries)
{
    TSqlQuery(connection,
        "UPDATE dicseries SET tag30080048 = MAXVALUE(COALESCE(tag30080048, 0), :number) WHERE id = :id")
        .Bind("number", image.number)
        .Bind("id", image.series)
        .Exec();
    const int images = RunFor(connection, "DELETE FROM dicinstance WHERE id = :id", image.id);
    const int series = RunFor(connection,
        "DELETE FROM dicseries WHERE id = :id AND NOT EXISTS (SELECT id FROM dicinstance WHERE dicserid = "
        "dicseries.id)",
        image.series);
    if (series > 0)
        emptiedSeries.insert(image.stem);
    return images + series;
}

int RemoveRows(const IConnection& connection, const TSqlFilter& filter, ImageLevel level, DeletedFiles& files)
{
    int rows = 0;
    if (level == ImageLevel::Image) {
        for (const StoredImage& image : files.images)
            rows += RemoveImage(connection, image, files.series);
        return rows;
    }

    const bool withStudies = level <= ImageLevel::Study;
    const auto patients = withStudies ? FindIds(connection, "pat", level, filter) : std::vector<int>();
    const auto studies =
        withStudies ? FindIds(connection, "stud", ImageLevel::Study, filter) : std::vector<int>();
    for (const int series : FindIds(connection, "ser", ImageLevel::Series, filter)) {
        rows += RunFor(connection, "DELETE FROM dicinstance WHERE dicserid = :id", series);
        rows += RunFor(connection, "DELETE FROM dicseries WHERE id = :id", series);
    }
    for (const int study : studies)
        rows += RunFor(connection, "DELETE FROM dicstud WHERE id = :id", study);
    for (const int patient : patients)
        rows += RunFor(connection,
            "DELETE FROM dicpat WHERE id = :id AND NOT EXISTS (SELECT id FROM dicstud WHERE dicpatid = "
            "dicpat.id)",
            patient);
    for (const StoredImage& image : files.images)
        files.series.insert(image.stem);
    return rows;
}

void AddToLog(const IConnection& connection, const TImageKeys& keys, const TSqlFilter& filter,
    ImageLevel level, int instances, bool manually)
{
    // Name and ID as they stand in the database, and the study where there is one.
    const bool withStudy = level != ImageLevel::Patient;
    TSqlQuery found(connection,
        QStringLiteral("SELECT FIRST 1 pat.tag00100010, pat.tag00100020")
            + (withStudy ? QStringLiteral(", stud.tag00081030, stud.tag00080020, stud.tag0020000D")
                         : QString())
            + JoinedTables(level) + filter.Where());
    if (!filter.BindTo(found).ExecFirst())
        return;
    QStringList info;
    if (withStudy)
        info << found.GetText(2) << found.GetDateTime(3).date().toString(Qt::ISODate);
    info.removeAll(QString());

    TSqlQuery(connection,
        "INSERT INTO deletelog (patientname, patientid, studyinstanceuid, seriesinstanceuid, sopinstanceuid, "
        "manuallydeleted, instancecount, info, machinename, username) "
        "VALUES (:name, :patient, :study, :series, :image, :manually, :instances, :info, :machine, :user)")
        .Bind("name", found.GetText(0))
        .Bind("patient", found.GetText(1))
        .Bind("study", withStudy ? found.GetText(4) : QString())
        .Bind("series",
            level >= ImageLevel::Series ? StripSeriesUIDSuffix(keys.seriesInstanceUID.trimmed()) : QString())
        .Bind("image", level == ImageLevel::Image ? keys.sopInstanceUID.trimmed() : QString())
        .Bind("manually", manually ? "T" : "F")
        .Bind("instances", instances)
        .Bind("info", info.join(QStringLiteral(", ")))
        .Bind("machine", CutText(QSysInfo::machineHostName(), 64))
        .Bind("user", CutText(SystemUserName(), 64))
        .Exec();
}

void RemoveFile(const QString& path)
{
    if (!QFile::remove(path) && QFile::exists(path))
        LogMessage(QString(), QStringLiteral("Database"),
            QStringLiteral("Can't delete the file %1.").arg(path), LogLevel::Warning);
}

void RemoveFiles(const DeletedFiles& files, const ImageDatabase& database)
{
    for (const StoredImage& image : files.images) {
        const QString name = InstanceFileName(image.stem, image.number);
        const auto found = GetPaths().FindFullPath(database.FileOf(name, image.sopInstanceUID), false);
        // The user's own folders and discs are not the store's.
        const bool isOurs = found->IsResolved() && found->GetSearchPath()->GetFlag();
        if (isOurs)
            RemoveFile(found->GetFullImagePath());
        QSet<QString> folders = {database.pictures + ImageSubFolder(name)};
        if (isOurs)
            folders << QFileInfo(found->GetFullImagePath()).path() + u'/';
        for (const QString& folder : folders)
            for (const Companion companion : {Companion::ViewSettings, Companion::Measurements})
                RemoveFile(folder + CompanionFileName(name, companion));
    }
    for (const QString& stem : files.series) {
        const QDir folder(database.smallPics + ImageSubFolder(stem));
        for (const QString& name :
            folder.entryList({CompanionFileName(stem, Companion::Thumbnail) + QStringLiteral(".*")}))
            RemoveFile(folder.filePath(name));
    }
    std::map<int, QString> remaining; // stems by the id of their series
    for (const StoredImage& image : files.images)
        if (!files.series.contains(image.stem))
            remaining.emplace(image.series, image.stem);
    for (const auto& [series, stem] : remaining)
        RenewThumbnail(database, series, stem);
}

}

int DeleteImages(const TImageKeys& keys, ImageLevel level, bool manually)
{
    const TSqlFilter filter = SelectByKeys(keys, level);
    const ImageDatabase database = GetCurrentDatabase();
    DeletedFiles files;
    int rows = 0;
    ChangeImages(database.file, [&](const IConnection& connection, TSqlTransaction& transaction) {
        files = {FindStoredImages(connection, filter), {}};
        AddToLog(connection, keys, filter, level, static_cast<int>(files.images.size()), manually);
        rows = RemoveRows(connection, filter, level, files);
        transaction.Commit();
    });
    RemoveFiles(files, database);
    return rows;
}
