#include "database/store/DeletedFiles.h"

#include "database/connection/FixedConnectionPool.h"
#include "database/store/PictureFolder.h"
#include "database/store/SeriesThumbnails.h"
#include "database/store/StoreAccess.h"
#include "foundation/services/Log.h"
#include "interfaces/ImageNames.h"

#include <QDir>

#include <mutex>
#include <ranges>
#include <set>
#include <thread>

namespace {

// Lines beside those of the images. Older versions pass over what they don't know.
const QLatin1String kWaits("waits for an archive");
const QLatin1String kArchived("has images of an archive");

struct NotedImages
{
    std::vector<DeletedImage> images;
    bool wait = false;        // the files were nowhere to be seen while an archive was missing
    bool areArchived = false; // at least some of the images are in an archive
};

// Packed: on a full disk, a deletion is to make room and not to need it.
QByteArray PackImages(const NotedImages& noted)
{
    QStringList lines;
    if (noted.wait)
        lines << kWaits;
    if (noted.areArchived)
        lines << kArchived;
    for (const DeletedImage& image : noted.images)
        lines << QStringLiteral("%1 %2 %3").arg(image.stem).arg(image.number).arg(image.sopInstanceUID);
    return qCompress(lines.join(u'\n').toUtf8()).toBase64();
}

NotedImages UnpackImages(const QString& text)
{
    NotedImages noted;
    for (const QByteArray& line : qUncompress(QByteArray::fromBase64(text.toLatin1())).split('\n')) {
        const QList<QByteArray> parts = line.split(' ');
        if (parts.size() == 3 && parts[0].size() == 8)
            noted.images.push_back(
                {QString::fromUtf8(parts[0]), parts[1].toInt(), QString::fromUtf8(parts[2])});
        noted.wait |= line == kWaits;
        noted.areArchived |= line == kArchived;
    }
    return noted;
}

void RemoveFile(const QString& path)
{
    if (!QFile::remove(path) && QFile::exists(path))
        LogMessage(QString(), QStringLiteral("Database"),
            QStringLiteral("Can't delete the file %1.").arg(path), LogLevel::Warning);
}

// False when its file is nowhere to be seen.
bool RemoveFilesOf(const DeletedImage& image, const ImageDatabase& database)
{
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
    return found->IsResolved();
}

// A series that is left may have shown one of the deleted images.
void RemoveOrRenewThumbnail(const QString& stem, const ImageDatabase& database)
{
    int series = -1;
    {
        TSqlQuery left(GetConnection(database.file), "SELECT id FROM dicseries WHERE seriesfilename = :stem");
        if (left.Bind("stem", stem).ExecFirst())
            series = left.GetInt(0);
    }
    if (series >= 0)
        return RenewThumbnail(database, series, stem);
    const QDir folder(database.smallPics + ImageSubFolder(stem));
    for (const QString& name :
        folder.entryList({CompanionFileName(stem, Companion::Thumbnail) + QStringLiteral(".*")}))
        RemoveFile(folder.filePath(name));
}

std::set<int> FindNumbers(const QString& stem, const IConnection& connection)
{
    TSqlQuery rows(connection,
        "SELECT inst.fileext FROM dicinstance inst JOIN dicseries ser ON ser.id = inst.dicserid "
        "WHERE ser.seriesfilename = :stem");
    std::set<int> numbers;
    for (rows.Bind("stem", stem).Exec(); rows.Next();)
        numbers.insert(rows.GetInt(0));
    return numbers;
}

// Takes the first images off the list, and answers those whose files are nowhere to be seen. The user may
// bring others back, by importing the folder in which they still lie: that must not happen between the look
// at the rows and the removal. Other programs can't store meanwhile, and a share may be slow: so it ends
// soon.
std::vector<DeletedImage> RemoveSome(std::span<const DeletedImage>& images, const ImageDatabase& database)
{
    const TStoreAccess access(database.file);
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(50);
    std::map<QString, std::set<int>> stored; // file numbers that rows still use, by series
    std::vector<DeletedImage> unseen;
    do {
        const DeletedImage& image = images.front();
        images = images.subspan(1);
        const auto [series, isNew] = stored.try_emplace(image.stem);
        if (isNew)
            series->second = FindNumbers(image.stem, access.GetConnection());
        if (!series->second.contains(image.number) && !RemoveFilesOf(image, database))
            unseen.push_back(image);
    } while (!images.empty() && std::chrono::steady_clock::now() < end);
    return unseen;
}

// With the archives that this workstation knows, files are looked for once: nobody may know theirs any more.
class FinishedLooks
{
public:
    bool Contain(const QStringList& look) const
    {
        const std::lock_guard lock(m_mutex);
        return m_looks.contains(look);
    }
    void Add(const QStringList& look)
    {
        const std::lock_guard lock(m_mutex);
        m_looks.insert(look);
    }

private:
    mutable std::mutex m_mutex;
    std::set<QStringList> m_looks;
};

std::map<int, NotedImages> FindNoted(const QString& databaseFile)
{
    std::map<int, NotedImages> noted;
    TSqlQuery query(GetConnection(databaseFile), "SELECT id, files FROM deletion");
    query.Exec();
    while (query.Next())
        noted.emplace(query.GetInt(0), UnpackImages(query.GetText(1)));
    return noted;
}

}

void NoteDeletedFiles(const IConnection& connection, const std::vector<DeletedImage>& images)
{
    if (!images.empty())
        TSqlQuery(connection, "INSERT INTO deletion (files) VALUES (:files)")
            .Bind("files",
                QString::fromLatin1(PackImages({.images = images,
                    .areArchived = std::ranges::any_of(images, &DeletedImage::isArchived)})))
            .Exec();
}

void RemoveDeletedFiles(const ImageDatabase& database, const std::stop_token& stop)
try {
    const auto noted = FindNoted(database.file);
    if (noted.empty() || IsPictureFolderMissing(database.pictures))
        return;
    const bool isArchiveMissing = IsArchiveMissing();
    static FinishedLooks finished;
    QStringList places{database.file};
    for (const TOnlineArchive& archive : OnlineArchiveConfig().FindAllArchives())
        places << archive.path;
    for (const auto& [id, deletion] : noted) {
        const QStringList look = places + QStringList(QString::number(id));
        if ((deletion.wait && isArchiveMissing) || finished.Contain(look))
            continue;
        std::vector<DeletedImage> left;
        for (std::span rest(deletion.images); !rest.empty();) {
            if (stop.stop_requested())
                return;
            std::ranges::move(RemoveSome(rest, database), std::back_inserter(left));
            std::this_thread::sleep_for(std::chrono::milliseconds(1)); // lets other programs have their turn
        }
        std::set<QString> series;
        for (const DeletedImage& image : deletion.images)
            series.insert(image.stem);
        for (const QString& stem : series)
            RemoveOrRenewThumbnail(stem, database);
        // Files that went to an archive may lie in one that only another workstation knows.
        if (left.empty() || (!isArchiveMissing && !deletion.areArchived)) {
            TSqlQuery(GetConnection(database.file), "DELETE FROM deletion WHERE id = :id")
                .Bind("id", id)
                .Exec();
        } else {
            TSqlQuery(GetConnection(database.file), "UPDATE deletion SET files = :files WHERE id = :id")
                .Bind(
                    "files", QString::fromLatin1(PackImages({left, isArchiveMissing, deletion.areArchived})))
                .Bind("id", id)
                .Exec();
            if (!isArchiveMissing)
                finished.Add(look);
        }
    }
} catch (const Exception& error) {
    // The rows are gone all the same. The next deletion removes these files, too, and so does the next start.
    LogMessage(QString(), QStringLiteral("Database"), error.Message(), LogLevel::Information);
}

bool DoArchivedFilesWait(const ImageDatabase& database)
{
    return std::ranges::any_of(FindNoted(database.file) | std::views::values,
        [](const NotedImages& noted) { return noted.wait && noted.areArchived; });
}
