#include "workstation/Folders.h"

#include "frame/config/folders/MultiDatabaseConfig.h"
#include "platform/DataFolder.h"

#include <QDir>

namespace {

TDatabaseItem ImageDatabase()
{
    const TMultiDatabaseConfig& config = MultiDatabaseConfig();
    const std::optional<TDatabaseItem> chosen = config.ImageDatabase;
    return chosen ? *chosen : config.GetStandardDatabase();
}

QString Folder(const QString& name)
{
    return DataPath(name) + '/';
}

}

QString TApplicationFolders::GetMainDir() const
{
    return GetExeDir();
}

QString TApplicationFolders::GetConfigDir() const
{
    return Folder(kConfigFolder);
}

QString TApplicationFolders::GetCriticalImagesDir() const
{
    return Folder(kCriticalImagesFolder);
}

QString TApplicationFolders::GetTempDir() const
{
    return Folder(kTempFolder);
}

QString TApplicationFolders::GetOfflineCacheDir() const
{
    return Folder(kOfflineCacheFolder);
}

QString TApplicationFolders::GetDatabaseFile() const
{
    return ImageDatabase().databaseFilepath;
}

QString TApplicationFolders::GetPicDir() const
{
    return PicturesOf(ImageDatabase());
}

QString TApplicationFolders::GetSmallPicDir() const
{
    return SmallPicsOf(ImageDatabase());
}

void RemoveOldTemporaryFiles(const QString& folder)
{
    const QDateTime limit = QDateTime::currentDateTime().addDays(-2);
    for (const QFileInfo& file : QDir(folder).entryInfoList({QStringLiteral("*.~dcm")}, QDir::Files))
        if (file.lastModified() <= limit)
            QFile::remove(file.filePath());
    // Of lists that a killed program had collected.
    for (const QFileInfo& copies : QDir(folder).entryInfoList({QStringLiteral("Export-*")}, QDir::Dirs))
        if (copies.lastModified() <= limit)
            QDir(copies.filePath()).removeRecursively();
}
