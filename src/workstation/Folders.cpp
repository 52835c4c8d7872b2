/*
 * Works out the folders and files that the workstation uses, and tidies the temporary folder on
 * entry. Folders for data come from DataPath, while the database file and both picture folders
 * come from the image database in the configuration, which is looked up on each call.
 * EnterTemporaryFolder removes old leftovers and then tries to take a lock that makes other
 * workstations spare this one's files.
 */
#include "workstation/Folders.h"

#include "foundation/dicom/DicomUID.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "platform/DataFolder.h"
#include "platform/ProgramLock.h"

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
    // The closing slash lets callers append a file name directly.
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

std::unique_ptr<QLockFile> EnterTemporaryFolder(const QString& folder)
{
    const QDir files(folder);
    files.mkpath(QStringLiteral("."));
    QDateTime limit = QDateTime::currentDateTime().addDays(-2);
    // Each running workstation has a lock, which is as old as its first file.
    const QString locks = QStringLiteral("Running-%1.lock");
    // A lock that can't be taken counts as a running program's. If it is five days old, the limit
    // moves back from two days to five, and a file of three days stays. A lock that can be taken
    // is released again before the next one is tried.
    for (const QFileInfo& other : files.entryInfoList({locks.arg(QChar(u'*'))}, QDir::Files))
        if (QLockFile lock(other.filePath()); !TryProgramLock(lock))
            limit = std::min(limit, other.lastModified());
    const QStringList temporary{QStringLiteral("*.~dcm"), QStringLiteral("*.~dcm.new")};
    for (const QFileInfo& file : files.entryInfoList(temporary, QDir::Files))
        if (file.lastModified() <= limit)
            QFile::remove(file.filePath());
    // Copies of images that a killed program had collected for an export.
    for (const QFileInfo& copies : files.entryInfoList({QStringLiteral("Export-*")}, QDir::Dirs))
        if (copies.lastModified() <= limit)
            QDir(copies.filePath()).removeRecursively();
    // Made after the search, so that the program doesn't meet its own lock there. The caller must
    // keep the returned object, since destroying it releases the lock.
    auto own = std::make_unique<QLockFile>(files.filePath(locks.arg(NewDicomUID())));
    TryProgramLock(*own); // may fail: a folder that can't be written holds no files to protect
    return own;
}
