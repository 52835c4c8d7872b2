#include "frame/config/folders/Paths.h"

#include "foundation/services/PluginServices.h"
#include "frame/config/ConfigLists.h"
#include "frame/config/folders/OfflineCache.h"
#include "frame/config/folders/OnlineArchiveConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/ImageNames.h"
#include "platform/DataFolder.h"
#include "platform/Drive.h"

#include <QFileInfo>

namespace {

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

// What comes from there may be gone tomorrow.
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
    while (digits.size() > 2 && digits.startsWith(u'0'))
        digits.remove(0, 1);
    return digits.left(1) + u'/' + digits.mid(1, 1) + u'/';
}

}

TPaths::TPaths()
    : TConfigBase(kGlobalDataIni)
{
}

ConfigRules<std::vector<TSearchPath>> TPaths::PathKeys()
{
    return Numbered<TSearchPath>(
        "SearchPaths", {.prefix = QStringLiteral("SearchPath#"), .read = ReadPath, .write = WritePath});
}

// Look-ups in other threads only read the list of archives.
void TPaths::Complete(IDataReader&, IDataWriter&)
{
    OnlineArchiveConfig().EnsureLoaded();
}

std::shared_ptr<IFullPath> TPaths::Resolve(const TSearchPath& searchPath, const QString& fileName)
{
    if (fileName.isEmpty())
        throw Exception(QStringLiteral("Filename is Empty."));

    const QString root =
        searchPath.GetPath().contains(u'\\') ? ResolvePath(searchPath.GetPath()) : searchPath.GetPath();
    const QString name = fileName.contains(u'.') ? fileName : fileName + QStringLiteral(".001");
    const auto found = [&](const QString& image, const QString& smallPic) {
        return std::make_shared<TFullPath>(
            fileName, image, smallPic, std::make_shared<TSearchPath>(searchPath));
    };

    if (!IsImageFileName(fileName)) {
        if (IsFile(root + name))
            return found(root + name, root);
        return std::make_shared<TFullPath>(fileName);
    }

    const QString smallRoot = GetApplication()->GetSmallPicDir();
    const QString smallName = u'S' + name.mid(1);
    const std::pair<QString, QString> places[] = {
        {ImageSubFolder(fileName), smallRoot},
        {{}, root},
        {FirstDigitsFolder(fileName), smallRoot},
    };
    for (const auto& [folder, smallFolder] : places)
        if (IsFile(root + folder + name))
            return found(root + folder + name, smallFolder + folder + smallName);
    return std::make_shared<TFullPath>(fileName);
}

std::shared_ptr<IFullPath> TPaths::FindFullPath(const QString& fileName, bool useCache) const
{
    enum class Kind
    {
        Own,
        Cache,
        User
    };
    struct Place
    {
        Kind kind;
        TSearchPath path;
    };
    const auto application = GetApplication();
    const QString pictures = application->GetPicDir();

    std::vector<Place> places = {{Kind::Own, {pictures, true, Qt::red, QStringLiteral("PicDir")}}};
    for (const TOnlineArchive& archive : OnlineArchiveConfig().Archives.Get())
        places.push_back({Kind::Own, {archive.path, true, QColor(128, 0, 128), archive.name}});
    // A copy is quicker than a share, and slower than a folder of this computer.
    if (useCache && UseOfflinecache)
        places.insert(IsRemote(pictures) ? places.begin() : places.end(),
            {Kind::Cache,
                {application->GetOfflineCacheDir(), false, Qt::red, QStringLiteral("OfflineCache")}});
    for (const TSearchPath& path : SearchPaths.Get())
        places.push_back({Kind::User, path});

    for (const auto& [kind, path] : places) {
        auto found = Resolve(path, fileName);
        if (!found->IsResolved()
            || (kind == Kind::Cache && TOfflineCache::IsExpired(found->GetFullImagePath())))
            continue;
        if (kind == Kind::User && UseOfflinecache && IsTransient(path.GetPath()))
            GetOfflineCache().AddLater(found->GetFullImagePath());
        return found;
    }
    return std::make_shared<TFullPath>(fileName);
}

TPaths& GetPaths()
{
    static TPaths& paths = []() -> TPaths& {
        if (GetApplication()->GetPicDir().isEmpty())
            throw Exception(QStringLiteral("Application.PicDir not defined!"));
        return Config<TPaths>();
    }();
    return paths;
}
