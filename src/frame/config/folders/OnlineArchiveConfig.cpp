#include "frame/config/folders/OnlineArchiveConfig.h"

#include "frame/config/ConfigLists.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "platform/DataFolder.h"

namespace {

std::optional<TOnlineArchive> ReadArchive(const IDataReader& file, const QString& key)
{
    TOnlineArchive archive{file.ReadString(key + QStringLiteral(".Name"), {}),
        file.ReadString(key + QStringLiteral(".Path"), {})};
    if (archive.name.isEmpty() || archive.path.isEmpty())
        return {};
    if (!archive.path.endsWith(u'/') && !archive.path.endsWith(u'\\'))
        archive.path += u'/';
    return archive;
}

void WriteArchive(IDataWriter& file, const QString& key, const TOnlineArchive& archive)
{
    file.WriteString(key + QStringLiteral(".Name"), archive.name);
    file.WriteString(key + QStringLiteral(".Path"), archive.path);
}

}

QString ArchiveFolderOf(const TOnlineArchive& archive, const QString& pictures)
{
    const QString folder = archive.path.contains(u'\\') ? ResolvePath(archive.path) : archive.path;
    const QString name = PathNameOfDatabase(pictures);
    return name.isEmpty() ? folder : folder + name + u'/';
}

TOnlineArchiveConfig::TOnlineArchiveConfig()
    : TConfigBase(kArchiveIni)
{
}

std::optional<TOnlineArchive> TOnlineArchiveConfig::GetActiveArchive() const
{
    const std::vector<TOnlineArchive> archives = Archives;
    const auto found = std::ranges::find(archives, ActiveArchive.Get(), &TOnlineArchive::name);
    return found == archives.end() ? std::nullopt : std::optional(*found);
}

ConfigRules<std::vector<TOnlineArchive>> TOnlineArchiveConfig::ArchiveKeys()
{
    return Numbered<TOnlineArchive>("Archives",
        {.prefix = QStringLiteral("OnlineArchive#"),
            .read = ReadArchive,
            .write = WriteArchive,
            .name = &TOnlineArchive::name},
        KeptByDefaults);
}

void TOnlineArchiveConfig::Complete(IDataReader&, IDataWriter&)
{
    const std::vector<TOnlineArchive> archives = Archives;
    if (!GetActiveArchive())
        ActiveArchive = archives.empty() ? QString() : archives.front().name;
}

TOnlineArchiveConfig& OnlineArchiveConfig()
{
    return Config<TOnlineArchiveConfig>();
}
