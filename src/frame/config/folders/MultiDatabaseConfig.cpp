#include "frame/config/folders/MultiDatabaseConfig.h"

#include "foundation/files/FileUtilities.h"
#include "foundation/services/Log.h"
#include "foundation/services/PluginServices.h"
#include "frame/config/ConfigPaths.h"
#include "frame/config/folders/DatabaseName.h"
#include "frame/config/folders/DatabasePreferences.h"
#include "interfaces/Application.h"

#include <QDir>
#include <QFileInfo>

namespace {

constexpr int kMostDatabases = 10;

// Tells what is wrong with an entry and mends what can be mended.
class EntryCheck
{
public:
    explicit EntryCheck(int number)
        : m_title(QStringLiteral("Database#%1").arg(number))
    {
    }

    bool Run(TDatabaseItem& item)
    {
        if (item.name.isEmpty()) {
            Report(LogLevel::Error, "No Name defined.");
            item.name = m_title;
        }
        const bool isValid = HasFile(item) & HasFolder(item);
        if (!isValid)
            Report(LogLevel::Error, "contains invalid values.");
        return isValid;
    }

private:
    bool HasFile(const TDatabaseItem& item)
    {
        if (item.databaseFilepath.isEmpty())
            Report(LogLevel::Error, "No Filepath defined.");
        const DatabaseName name = ParseDatabaseName(item.databaseFilepath);
        if (name.IsEmbedded() && !QFileInfo(name.path).isFile())
            Report(LogLevel::Warning, "Databasefile not found.");
        return !item.databaseFilepath.isEmpty();
    }
    bool HasFolder(const TDatabaseItem& item)
    {
        if (item.imageDirectory.isEmpty()) {
            Report(LogLevel::Error, "Imagedirectory not defined.");
            return false;
        }
        if (!QFileInfo(ResolvePath(item.imageDirectory)).isDir()) {
            QDir().mkpath(ResolvePath(item.imageDirectory));
            Report(LogLevel::Warning, "Imagedirectory not found - creating empty directy.");
        }
        return true;
    }
    void Report(LogLevel level, const char* text) const
    {
        LogMessage(QString(), QStringLiteral("Database"),
            m_title + QStringLiteral(": ") + QLatin1String(text), level);
    }

    const QString m_title;
};

QString FolderBelow(const TDatabaseItem& item, const char* name)
{
    const QString& base = item.imageDirectory;
    return ResolvePath((base.endsWith(u'/') ? base : base + u'/') + QLatin1String(name)) + u'/';
}

}

TMultiDatabaseConfig::TMultiDatabaseConfig()
    : TConfigBase(kDatabaseIni)
{
}

std::vector<TDatabaseItem> TMultiDatabaseConfig::ReadDatabases(
    const IDataReader& file, const QString& /*key*/, const std::vector<TDatabaseItem>& /*missing*/)
{
    std::vector<TDatabaseItem> databases;
    for (int number = 1; number <= kMostDatabases; ++number) {
        // "Database#01.Name" counts more than "Database#1.Name".
        QString key = QStringLiteral("Database#%1.").arg(number, 2, 10, QLatin1Char('0'));
        if (!file.ValueExists(key + QStringLiteral("Name")))
            key = QStringLiteral("Database#%1.").arg(number);
        if (!file.ValueExists(key + QStringLiteral("Name")))
            continue;
        TDatabaseItem item{file.ReadString(key + QStringLiteral("Name"), {}),
            PathFromSetting(file.ReadString(key + QStringLiteral("DatabaseFilepath"), {})),
            PathFromSetting(file.ReadString(key + QStringLiteral("ImageDirectory"), {}))};
        if (EntryCheck(number).Run(item))
            databases.push_back(item);
    }
    return databases;
}

TDatabaseItem TMultiDatabaseConfig::GetStandardDatabase() const
{
    return {StandardName, DBPreferences().DBFile, DBPreferences().PicFolder};
}

std::vector<TDatabaseItem> TMultiDatabaseConfig::GetAllDatabases() const
{
    std::vector<TDatabaseItem> databases = Databases;
    databases.push_back(GetStandardDatabase());
    return databases;
}

QString PicturesOf(const TDatabaseItem& item)
{
    return FolderBelow(item, "PIC");
}

QString SmallPicsOf(const TDatabaseItem& item)
{
    return FolderBelow(item, "SmallPic");
}

QString PictureFolderFor(const QString& fileName)
{
    const auto application = FindService<IApplication>();
    const QString shown = application ? application->GetPicDir() : QString();
    const QString file = QDir::cleanPath(fileName);
    if (shown.isEmpty() || file.startsWith(shown))
        return shown;
    for (const TDatabaseItem& item : MultiDatabaseConfig().GetAllDatabases())
        if (const QString pictures = PicturesOf(item); file.startsWith(pictures))
            return pictures;
    return shown;
}

QString PathNameOfDatabase(const QString& pictures)
{
    for (const TDatabaseItem& item : MultiDatabaseConfig().Databases.Get())
        if (PicturesOf(item) == pictures) {
            const QString name = SanitizeFileName(item.name.trimmed());
            return name.startsWith(u'.') ? u'_' + name : name;
        }
    return {};
}
