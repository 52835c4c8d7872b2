/*
 * Keeps unsaved images in folders below the temporary directory. Each folder belongs to one
 * database, which a text file in it names, and has a lock file that shows whether a running
 * program owns it. NewUnsavedScan finds or makes such a folder and returns a name, without
 * creating the image file. TakeOverUnsavedScans claims folders whose lock is free and enters them
 * in the same map, and LeaveUnsavedScans gives all of them up. These three hold the mutex of the
 * map; the other public functions work from the file name alone.
 */
#include "data/items/UnsavedScans.h"

#include "foundation/dicom/DicomUID.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/ImageNames.h"
#include "platform/ProgramLock.h"

#include <QDir>

#include <map>
#include <mutex>

namespace {

const QString kDatabase = QStringLiteral("/Database.txt");
const QString kLock = QStringLiteral("/Workstation.lock");
const QString kScan = QStringLiteral("SCAN");     // begins the names of all images
const QString kFolder = QStringLiteral("Scans-"); // begins the names of their folders

struct Origin
{
    DataItemOption option;
    const char* start; // of the name
};
constexpr Origin kOrigins[] = {
    {DataItemOption::VideoFrame, "SCANVIDEO"}, {DataItemOption::TemporaryCopy, "SCANFILE"},
    {DataItemOption::Scanned, "SCAN"}, // last: the others begin so, too
};

// Of this program, by their paths. Each is for the images of one database.
struct Folders
{
    std::mutex mutex;
    // An entry holds its lock for as long as it exists, since QLockFile unlocks when destroyed.
    std::map<QString, std::unique_ptr<QLockFile>> locks;
};

Folders& OwnFolders()
{
    static Folders folders;
    return folders;
}

// The path is only known to others when its lock is taken.
QString MakeFolder(const QString& databaseFile)
{
    // The name is appended directly, so the temporary directory has to end with a slash.
    const QString folder = GetApplication()->GetTempDir() + kFolder + NewDicomUID();
    auto lock = std::make_unique<QLockFile>(folder + kLock);
    // The folder has to exist before the lock is tried, because the lock file lies in it.
    if (!QDir().mkpath(folder) || !TryProgramLock(*lock))
        throw EInOutError(QStringLiteral("The folder %1 can't be written.").arg(folder));
    QFile(folder).setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    QFile database(folder + kDatabase);
    const QByteArray name = databaseFile.toUtf8();
    // The name must be there in full, as NewUnsavedScan compares the whole text to find the folder
    // again.
    if (!database.open(QFile::WriteOnly) || database.write(name) != name.size() || !database.flush())
        throw EInOutError(QStringLiteral("The file %1 can't be written: %2")
                              .arg(database.fileName(), database.errorString()));
    // Entered only when complete. If something above raises, the lock is released with its pointer
    // and the map stays unchanged.
    OwnFolders().locks[folder] = std::move(lock);
    return folder;
}

// Nothing when the folder has gone.
std::optional<QString> ReadDatabase(const QString& folder)
{
    QFile file(folder + kDatabase);
    return file.open(QFile::ReadOnly) ? std::optional(QString::fromUtf8(file.readAll())) : std::nullopt;
}

QStringList ListImages(const QString& folder)
{
    // By time, the oldest first.
    return QDir(folder).entryList(
        {kScan + QStringLiteral("*.~dcm")}, QDir::Files, QDir::Time | QDir::Reversed);
}

// The lock has to be free before its file goes.
void RemoveFolder(const QString& folder, std::unique_ptr<QLockFile>& lock)
{
    lock->unlock();
    QDir(folder).removeRecursively();
}

}

QString NewUnsavedScan(const QString& databaseFile, DataItemOption origin)
{
    const std::lock_guard lock(OwnFolders().mutex);
    const auto& locks = OwnFolders().locks;
    // A folder that has gone gives no name and so matches no database; a new one is made then.
    const auto found =
        std::ranges::find_if(locks, [&](const auto& own) { return ReadDatabase(own.first) == databaseFile; });
    const QString folder = found == locks.end() ? MakeFolder(databaseFile) : found->first;
    // The origin has to be exactly one of the options in the table, not a combination.
    const QLatin1String start(std::ranges::find(kOrigins, origin, &Origin::option)->start);
    return QStringLiteral("%1/%2%3.~dcm").arg(folder, start, NewDicomUID());
}

DataItemOption OriginOfScan(const QString& fileName)
{
    const QString name = QFileInfo(fileName).fileName();
    // "SCANVIDEO1.2.~dcm" matches the first entry. A plain scan has a digit after "SCAN", as UIDs
    // consist of digits and dots, and so gets as far as the last.
    for (const Origin& origin : kOrigins)
        if (name.startsWith(QLatin1String(origin.start)))
            return origin.option;
    return DataItemOption::Scanned;
}

bool IsUnsavedScan(const QString& fileName)
{
    const QFileInfo file(fileName);
    const QFileInfo folder(file.path());
    if (!file.fileName().startsWith(kScan) || !folder.fileName().startsWith(kFolder))
        return false;
    const auto application = FindService<IApplication>(); // may be gone before the last images
    // Without the application the temporary directory isn't known, and the two names alone decide.
    return !application || folder.dir() == QDir(application->GetTempDir());
}

void RemoveUnsavedScan(const QString& fileName)
{
    QFile::remove(fileName);
    const QFileInfo file(fileName);
    // Companions need not exist; removing a missing file just returns false.
    for (const Companion companion : {Companion::ViewSettings, Companion::Measurements})
        QFile::remove(file.path() + u'/' + CompanionFileName(file.fileName(), companion));
}

QString DatabaseOfScan(const QString& fileName)
{
    return IsUnsavedScan(fileName) ? ReadDatabase(QFileInfo(fileName).path()).value_or(QString()) : QString();
}

QStringList TakeOverUnsavedScans()
{
    const std::lock_guard turn(OwnFolders().mutex);
    QStringList images;
    const QDir temporary(GetApplication()->GetTempDir());
    for (const QString& name : temporary.entryList({kFolder + u'*'}, QDir::Dirs)) {
        const QString folder = temporary.absoluteFilePath(name);
        auto lock = std::make_unique<QLockFile>(folder + kLock);
        // Folders of this program are passed over before their lock is tried; those of other
        // running workstations fail at the lock.
        if (OwnFolders().locks.contains(folder) || !TryProgramLock(*lock))
            continue;
        const QStringList found = ListImages(folder);
        if (found.isEmpty()) {
            RemoveFolder(folder, lock);
            continue;
        }
        for (const QString& file : found)
            images += folder + u'/' + file;
        // Holding the lock keeps other workstations from claiming the same images. New scans for
        // that database can now go into this folder, too.
        OwnFolders().locks[folder] = std::move(lock);
    }
    return images;
}

void LeaveUnsavedScans()
{
    const std::lock_guard turn(OwnFolders().mutex);
    // Folders that still have images stay on disk. Clearing the map then frees their locks, so
    // that the next start can claim them.
    for (auto& [folder, lock] : OwnFolders().locks)
        if (ListImages(folder).isEmpty())
            RemoveFolder(folder, lock);
    OwnFolders().locks.clear();
}
