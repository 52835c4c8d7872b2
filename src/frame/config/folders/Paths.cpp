/*
 * Finds the file that holds an image, although databases reuse the same file names and images move
 * to archives, discs and shares. A search turns folders into places and each place into up to
 * three candidate paths, and lets Choose decide between the file, its copy in the offline cache
 * and nothing. FindFullPath asks one group of places after another and stops at the first hit;
 * FindMoved builds on it for a path that was valid once. Outside the picture folder a hit must
 * hold the wanted SOP instance UID, if one is given.
 */
#include "frame/config/folders/Paths.h"

#include "foundation/dicom/DicomObject.h"
#include "foundation/files/DirectoryHelper.h"
#include "foundation/services/Log.h"
#include "foundation/services/PluginServices.h"
#include "frame/config/ConfigLists.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "frame/config/folders/OfflineCache.h"
#include "frame/config/folders/OnlineArchiveConfig.h"
#include "frame/link/DiscLabel.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/ImageNames.h"
#include "platform/DataFolder.h"
#include "platform/Drive.h"

#include <QBuffer>
#include <QDir>
#include <QFileInfo>
#include <QStorageInfo>

namespace {

// An entry needs both a folder and a description. The flag isn't stored and comes back as false,
// which sets search paths apart from the picture folder and the archives.
std::optional<TSearchPath> ReadPath(const IDataReader& file, const QString& key)
{
    const QString folder = file.ReadString(key + QStringLiteral(".SearchPath"), {});
    const QString name = file.ReadString(key + QStringLiteral(".Description"), {});
    if (folder.isEmpty() || name.isEmpty())
        return {};
    return TSearchPath(folder, false, file.ReadColor(key + QStringLiteral(".FocusColor"), Qt::blue), name);
}

void WritePath(IDataWriter& file, const QString& key, const TSearchPath& path)
{
    file.WriteString(key + QStringLiteral(".SearchPath"), path.GetPath());
    file.WriteString(key + QStringLiteral(".Description"), path.GetName());
    file.WriteColor(key + QStringLiteral(".FocusColor"), path.GetFocusColor());
}

bool IsRemote(const QString& folder)
{
    return folder.contains(QLatin1String("\\\\")) || GetDriveKind(folder) == DriveKind::Remote;
}

// Whether the folder is on a share or a medium, which may be gone tomorrow.
bool IsTransient(const QString& folder)
{
    return IsRemote(folder) || GetDriveKind(folder) != DriveKind::Fixed;
}

bool IsFile(const QString& path)
{
    return QFileInfo(path).isFile();
}

// The oldest folders are named after the first digits that count: I0412345 lies in 4/1.
QString FirstDigitsFolder(const QString& fileName)
{
    QString digits = fileName.mid(1);
    // I0012345 becomes 12345 and so 1/2/. The loop stops at two characters, as each of the two
    // levels needs one.
    while (digits.size() > 2 && digits.startsWith(u'0'))
        digits.remove(0, 1);
    return digits.left(1) + u'/' + digits.mid(1, 1) + u'/';
}

// A path where a file may lie, and that of its thumbnail.
struct Candidate
{
    QString image;
    QString smallPic;
};

QString LocalFolder(const QString& folder)
{
    return folder.contains(u'\\') ? ResolvePath(folder) : folder;
}

std::vector<Candidate> CandidatesIn(const QString& folder, const QString& fileName, const QString& smallRoot)
{
    const QString root = LocalFolder(folder);
    const QString name = fileName.contains(u'.') ? fileName : fileName + QStringLiteral(".001");
    // For other names there is one candidate, directly in the folder, and just the folder in place
    // of a thumbnail.
    if (!IsImageFileName(fileName))
        return {{root + name, root}};

    const QString smallName = CompanionFileName(name, Companion::Thumbnail);
    // The order goes from the newest layout to the oldest, because the first hit wins: the
    // subfolder, the bare folder, then the first digits. Only in the bare layout does the
    // thumbnail lie beside the image; the other two look for it below smallRoot.
    const QString newer = ImageSubFolder(fileName);
    const QString oldest = FirstDigitsFolder(fileName);
    return {{root + newer + name, smallRoot + newer + smallName}, {root + name, root + smallName},
        {root + oldest + name, smallRoot + oldest + smallName}};
}

// A folder to search. Choose takes a file in the picture folder by its name, but compares the UID
// for one anywhere else, online archives included.
struct Place
{
    TSearchPath path;
    bool isOwn = false; // the picture folder of the database

    // Whether copies are read more quickly than the place itself. Only to be asked of a place that answers.
    bool IsSlow() const { return isOwn ? IsRemote(path.GetPath()) : IsTransient(path.GetPath()); }
};

void AddArchive(std::vector<Place>& places, const TOnlineArchive& archive, const QString& pictures)
{
    const QString own = ArchiveFolderOf(archive, pictures);
    // The folder of the database comes before the archive's root, where the same name may belong
    // to another database. The flag is true, so FindFullPath neither queues these files for the
    // cache nor gives them a disc label.
    places.push_back({{own, true, QColor(128, 0, 128), archive.name}});
    if (own != archive.path) // older archives have the images of all databases together
        places.push_back({{archive.path, true, QColor(128, 0, 128), archive.name}});
}

// All places where images may lie, in the order of the search.
std::vector<Place> PlacesOf(const QString& pictures, const std::vector<TSearchPath>& searchPaths)
{
    std::vector<Place> places = {{{pictures, true, Qt::red, QStringLiteral("PicDir")}, true}};
    for (const TOnlineArchive& archive : OnlineArchiveConfig().Archives.Get())
        AddArchive(places, archive, pictures);
    for (const TSearchPath& path : searchPaths)
        places.push_back({path});
    return places;
}

// Archives that another workstation on the same data folder has added since this program was started.
std::vector<Place> NewArchives(const QString& pictures)
{
    std::vector<Place> places;
    const std::vector<TOnlineArchive> known = OnlineArchiveConfig().Archives;
    // What FindAllArchives took from the list itself compares equal and drops out, which leaves
    // the additions. The others have been searched through PlacesOf already.
    for (const TOnlineArchive& archive : OnlineArchiveConfig().FindAllArchives())
        if (std::ranges::find(known, archive) == known.end())
            AddArchive(places, archive, pictures);
    return places;
}

// The folders in online archives that no database of the list calls its own: one may have got another name
// since. Another workstation may use them, so they are only read.
std::vector<Place> FormerPlaces()
{
    std::vector<Place> places;
    for (const TOnlineArchive& archive : OnlineArchiveConfig().Archives.Get()) {
        const QString root = ArchiveFolderOf(archive, {});
        QSet<QString> inUse;
        for (const TDatabaseItem& database : MultiDatabaseConfig().Databases.Get())
            inUse << ArchiveFolderOf(archive, PicturesOf(database));
        // A name of one character is an image subfolder, such as 4/ in the oldest layout, and not
        // the folder of a database.
        for (const QString& name : QDir(root).entryList(QDir::Dirs | QDir::NoDotAndDotDot))
            if (const QString folder = root + name + u'/'; name.size() > 1 && !inUse.contains(folder))
                places.push_back({{folder, false, QColor(128, 0, 128), archive.name}});
    }
    return places;
}

// The discs of that label that are there now.
std::vector<Place> MountedDiscs(const QString& label)
{
    std::vector<Place> places;
    // A volume counts by its own name or by the last part of its mount point, such as LABEL in
    // /media/LABEL. Without a label none does.
    if (!label.isEmpty())
        for (const QStorageInfo& volume : QStorageInfo::mountedVolumes())
            if (MayHaveLabel(volume.name(), label)
                || MayHaveLabel(QFileInfo(volume.rootPath()).fileName(), label))
                places.push_back({{volume.rootPath() + u'/', false, Qt::blue, label}});
    return places;
}

// What to read for a file: itself, or its copy. Empty when it isn't there or holds another image.
QString Choose(const Place& place, const QString& image, const QString& sopInstanceUID, bool withCache)
{
    // The original must exist even if a copy is returned; copies of originals that are gone are
    // left to the end of FindFullPath.
    if (!IsFile(image))
        return {};
    if (withCache && place.IsSlow())
        if (const QString copy = TOfflineCache::FindCopy(image);
            !copy.isEmpty() && HoldsImage(copy, sopInstanceUID))
            return copy;
    return place.isOwn || HoldsImage(image, sopInstanceUID) ? image : QString();
}

}

// An image tells at its start which one it is, so that a film on a share isn't read for it.
bool HoldsImage(const QString& path, const QString& sopInstanceUID)
{
    // Answered without opening the file; Choose has tested before that it exists.
    if (sopInstanceUID.isEmpty())
        return true;
    QFile file(path);
    if (!file.open(QFile::ReadOnly))
        return false;
    QByteArray start = file.read(16 * 1024);
    QBuffer buffer(&start);
    buffer.open(QBuffer::ReadOnly);
    TDicomObject image;
    // Two levels, because the inner handler can throw as well: what LoadFromFile raises is caught
    // by the outer one and means no.
    try {
        try {
            image.LoadFromStream(buffer);
        } catch (const EDicomException&) {
            image.LoadFromFile(path); // without a file meta group only a whole one can be read
        }
    } catch (const Exception&) {
        return false;
    }
    return image.Data().GetString(tag::SOPInstanceUID) == sopInstanceUID;
}

TPaths::TPaths()
    : TConfigBase(kGlobalDataIni)
{
}

ConfigRules<std::vector<TSearchPath>> TPaths::PathKeys()
{
    return Numbered<TSearchPath>("SearchPaths",
        {.prefix = QStringLiteral("SearchPath#"),
            .read = ReadPath,
            .write = WritePath,
            .name = &TSearchPath::GetName},
        KeptByDefaults);
}

std::shared_ptr<IFullPath> TPaths::FindFullPath(const ImageFile& file, bool useCache) const
{
    if (file.name.isEmpty())
        throw Exception(QStringLiteral("Filename is Empty."));
    const auto application = GetApplication();
    const QString pictures = file.pictures.isEmpty() ? application->GetPicDir() : file.pictures;
    const QString smallPics = file.smallPics.isEmpty() ? application->GetSmallPicDir() : file.smallPics;
    const TSearchPath cache(
        application->GetOfflineCacheDir(), false, Qt::red, QStringLiteral("OfflineCache"));
    const bool withCache = useCache && UseOfflinecache;
    const std::vector<Place> places = PlacesOf(pictures, SearchPaths);

    const auto answer = [&](const Candidate& candidate, const QString& image, const TSearchPath& place) {
        const auto path = std::make_shared<TFullPath>(
            file.name, image, candidate.smallPic, std::make_shared<TSearchPath>(place));
        // The cache, search paths, discs and former folders have the flag false, so an answer from
        // them tells which disc the image was written to.
        if (!file.mediaLabel.isEmpty() && !place.GetFlag())
            path->SetMediaInfo(std::make_shared<TMediaInfo>(file.mediaLabel));
        return path;
    };
    const auto findIn = [&](const std::vector<Place>& folders) -> std::shared_ptr<IFullPath> {
        for (const Place& place : folders)
            for (const Candidate& candidate : CandidatesIn(place.path.GetPath(), file.name, smallPics)) {
                const QString image = Choose(place, candidate.image, file.sopInstanceUID, withCache);
                if (image.isEmpty())
                    continue;
                // Choose gave the copy, so the answer names the cache as its place, but keeps the
                // thumbnail path of the original.
                if (image != candidate.image)
                    return answer(candidate, image, cache);
                // A caller who refuses copies still has them made, as this depends on the setting
                // and not on useCache.
                if (!place.path.GetFlag() && UseOfflinecache && place.IsSlow())
                    GetOfflineCache().AddLater(image);
                return answer(candidate, image, place.path);
            }
        return nullptr;
    };
    if (const auto found = findIn(places))
        return found;
    // Asked only after a miss, as this may read the data file again.
    if (const auto found = findIn(NewArchives(pictures)))
        return found;
    if (const auto found = findIn(MountedDiscs(file.mediaLabel)))
        return found;
    // These folders may hold another database's file of the same name, and only the UID tells them
    // apart.
    if (!file.sopInstanceUID.isEmpty())
        if (const auto found = findIn(FormerPlaces()))
            return found;

    const auto nothing = std::make_shared<TFullPath>(file.name);
    if (!withCache)
        return nothing;
    // Only the first group of places is tried here. The copies come newest first, and the first
    // one with the right image is taken.
    for (const Place& place : places) // copies of images whose share or medium is gone
        for (const Candidate& candidate : CandidatesIn(place.path.GetPath(), file.name, smallPics))
            for (const QString& copy : TOfflineCache::FindCopiesOfMissing(candidate.image))
                if (HoldsImage(copy, file.sopInstanceUID))
                    return answer(candidate, copy, cache);
    return nothing;
}

std::shared_ptr<IFullPath> TPaths::FindMoved(const QString& formerPath, const QString& sopInstanceUID) const
{
    ImageFile file{QFileInfo(formerPath).fileName(), sopInstanceUID};
    const auto nothing = std::make_shared<TFullPath>(file.name);
    // Names repeat among databases, so without a UID nothing could prove a hit.
    if (QDir::isRelativePath(formerPath) || !IsImageFileName(file.name) || sopInstanceUID.isEmpty())
        return nothing;
    // If the subfolder is 4/5/, D:/pics/4/5/I0412345.001 gives the picture folder D:/pics/.
    // Otherwise pictures stays empty and the search starts from the current database.
    if (const QString place = ImageSubFolder(file.name) + file.name; formerPath.endsWith(u'/' + place))
        file.pictures = formerPath.chopped(place.size());
    auto found = FindFullPath(file, true);
    const QString path = found->GetFullImagePath();
    // FindFullPath takes a file in the picture folder by name alone, so the UID is checked here. A
    // hit outside the cache ends the search; a copy or a miss goes on to ask the database.
    if (!found->IsResolved() || !HoldsImage(path, sopInstanceUID)) // it may be a file of another database
        found = nothing;
    else if (!path.startsWith(GetApplication()->GetOfflineCacheDir()))
        return found;
    // A copy may be all that is left under the former name.
    try {
        // The database's answer replaces the hit only if it has another file name. Without the
        // service the hit stays.
        const auto database = FindService<IDataBase>();
        const auto now = database ? database->FindStored(formerPath, sopInstanceUID) : nullptr;
        return now && now->GetFileName() != found->GetFileName() ? now : found;
    } catch (const Exception& error) {
        LogWarning(QStringLiteral("Database"), error.Message());
        return found; // the next call may find it
    }
}

bool TPaths::Contain(const QString& fileName) const
{
    QStringList folders{PicturesOf(MultiDatabaseConfig().GetStandardDatabase())};
    for (const TDatabaseItem& database : MultiDatabaseConfig().Databases.Get())
        folders << PicturesOf(database);
    const QString pictures = GetApplication()->GetPicDir();
    for (const auto& places : {PlacesOf(pictures, SearchPaths), NewArchives(pictures)})
        for (const Place& place : places)
            folders << LocalFolder(place.path.GetPath());
    return std::ranges::any_of(folders, [&](const QString& folder) { return IsInside(fileName, folder); });
}

QStringList TPaths::FindInSearchPaths(const QString& fileName) const
{
    QStringList files;
    // Thumbnails aren't needed, hence the empty root. A cached copy is looked for only where the
    // file itself is missing.
    for (const TSearchPath& path : SearchPaths.Get())
        for (const Candidate& candidate : CandidatesIn(path.GetPath(), fileName, {}))
            if (IsFile(candidate.image))
                files << candidate.image;
            else if (UseOfflinecache)
                files << TOfflineCache::FindCopiesOfMissing(candidate.image);
    // Two search paths may lead to the same file or copy.
    files.removeDuplicates();
    return files;
}

TPaths& GetPaths()
{
    // If the lambda throws, the static stays uninitialised and the next call checks again. After
    // one success the picture folder isn't checked any more.
    static TPaths& paths = []() -> TPaths& {
        if (GetApplication()->GetPicDir().isEmpty())
            throw Exception(QStringLiteral("Application.PicDir not defined!"));
        return Config<TPaths>();
    }();
    return paths;
}
