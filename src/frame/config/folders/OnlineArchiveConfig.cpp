/*
 * Reads and writes the numbered list of online archives, keeps the name of the active one valid,
 * and works out in which folder of an archive the images of a database lie. The list in memory is
 * the base. FindAllArchives adds what the data file has gained since, and reads that file again
 * only when its time or size has changed. What it read is cached for the whole process behind a
 * mutex and isn't put into the configuration.
 */
#include "frame/config/folders/OnlineArchiveConfig.h"

#include "frame/config/ConfigLists.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "platform/DataFolder.h"

#include <QFileInfo>

#include <mutex>

namespace {

const QString kArchiveList = QStringLiteral("ONLINEARCHIVE_ARCHIVELIST");

std::optional<TOnlineArchive> ReadArchive(const IDataReader& file, const QString& key)
{
    TOnlineArchive archive{file.ReadString(key + QStringLiteral(".Name"), {}),
        file.ReadString(key + QStringLiteral(".Path"), {})};
    // An entry without a name or a path counts as none. ArchiveFolderOf appends to the path, hence
    // the closing slash below.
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

const NumberedKeys<TOnlineArchive>& Keys()
{
    static const NumberedKeys<TOnlineArchive> keys{.prefix = QStringLiteral("OnlineArchive#"),
        .read = ReadArchive,
        .write = WriteArchive,
        .name = &TOnlineArchive::name,
        .rename = [](TOnlineArchive& archive, const QString& name) { archive.name = name; }};
    return keys;
}

std::vector<TOnlineArchive> ReadArchives(const QString& path)
{
    TDataSerializer file(path, kArchiveList);
    const ReadPass pass(file.GetReader());
    return ReadNumberedList(file.GetReader(), Keys());
}

}

QString ArchiveFolderOf(const TOnlineArchive& archive, const QString& pictures)
{
    // With the path //srv/old/ and the database name Main this gives //srv/old/Main/; without a
    // name it is the folder of the archive itself.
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

std::vector<TOnlineArchive> TOnlineArchiveConfig::FindAllArchives() const
{
    struct Known
    {
        QDateTime changed;
        qint64 size = -1;
        std::vector<TOnlineArchive> archives;
    };
    static std::mutex mutex;
    static std::map<QString, Known> files;
    std::vector<TOnlineArchive> archives = Archives;
    const QFileInfo file(GetDefaultDataFile());
    const std::lock_guard lock(mutex);
    Known& known = files[file.filePath()];
    if (known.changed != file.lastModified() || known.size != file.size()) {
        try {
            // Time and size are taken before the file is read, so a change during the reading
            // makes the next call read again. When reading throws, nothing is assigned and the
            // former list stays in use.
            known = {file.lastModified(), file.size(), ReadArchives(file.filePath())};
        } catch (const Exception&) { // the next one who asks tries again
        }
    }
    // Compared by path: an archive that was merely renamed in the file keeps the name it has in
    // memory and isn't listed twice.
    for (const TOnlineArchive& archive : known.archives)
        if (std::ranges::find(archives, archive.path, &TOnlineArchive::path) == archives.end())
            archives.push_back(archive);
    return archives;
}

// The active archive stays the one that was chosen, under whatever name the list has it then.
ConfigRules<std::vector<TOnlineArchive>> TOnlineArchiveConfig::ArchiveKeys()
{
    auto rules = Numbered("Archives", Keys(), KeptByDefaults);
    rules.merge = [this, merge = rules.merge](const std::vector<TOnlineArchive>& before,
                      const std::vector<TOnlineArchive>& own, const std::vector<TOnlineArchive>& file) {
        const std::vector<TOnlineArchive> merged = merge(before, own, file);
        // The path links the two lists. If own has A at X/ and merged calls X/ B, the active
        // archive becomes B; if X/ is gone, the name is left as it is.
        const auto active = std::ranges::find(own, ActiveArchive.Get(), &TOnlineArchive::name);
        const auto now = active == own.end() ? merged.end()
                                             : std::ranges::find(merged, active->path, &TOnlineArchive::path);
        if (now != merged.end())
            ActiveArchive = now->name;
        return merged;
    };
    return rules;
}

void TOnlineArchiveConfig::Complete(IDataReader&, IDataWriter&)
{
    const std::vector<TOnlineArchive> archives = Archives;
    // An active name that isn't in the list falls back to the first archive; an empty list leaves
    // it empty.
    if (!GetActiveArchive())
        ActiveArchive = archives.empty() ? QString() : archives.front().name;
}

TOnlineArchiveConfig& OnlineArchiveConfig()
{
    return Config<TOnlineArchiveConfig>();
}
