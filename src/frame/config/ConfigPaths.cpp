/*
 * Converts between the full paths that the program uses and the text in the ini file, where those
 * below the data folder are relative.
 */
#include "frame/config/ConfigPaths.h"

#include "platform/DataFolder.h"

#include <QDir>
#include <QRegularExpression>

namespace {

constexpr QLatin1String kDataFolder("./");

}

bool IsForeignPath(const QString& path)
{
    static const QRegularExpression host(QStringLiteral("^[^/]+(/\\d+)?:")); // a server or a drive
    return path.startsWith(QLatin1String("\\\\")) || host.match(path).hasMatch();
}

QString PathFromSetting(const QString& text)
{
    if (text == kDataFolder)
        return GetExeDir();
    // An empty text stays empty instead of naming the folder, and "C:\Import" stays as it is even
    // where Qt takes it for relative.
    const bool isRelative = !text.isEmpty() && QDir::isRelativePath(text) && !IsForeignPath(text);
    return isRelative ? DataPath(text) : text;
}

QString PathToSetting(const QString& path)
{
    const QString folder = GetExeDir();
    if (path == folder)
        return kDataFolder;
    const QString relative = path.startsWith(folder) ? path.mid(folder.size()) : path;
    // Shortens only what reads back as the same path: a rest such as "C:/x" would be taken for a
    // drive, so that path stays whole.
    return PathFromSetting(relative) == path ? relative : path;
}

ConfigRules<QString> PathSetting(ConfigRules<QString> rules)
{
    rules.read = [](const IDataReader& file, const QString& key, const QString& missing) {
        return file.ValueExists(key) ? PathFromSetting(file.ReadString(key, {})) : missing;
    };
    rules.write = [](IDataWriter& file, const QString& key, const QString& path) {
        file.WriteString(key, PathToSetting(path));
    };
    return rules;
}
