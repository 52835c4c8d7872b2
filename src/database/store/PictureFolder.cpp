#include "database/store/PictureFolder.h"

#include "database/DatabaseTexts.h"
#include "foundation/texts/Texts.h"
#include "interfaces/DataBase.h"
#include "platform/DataFolder.h"
#include "platform/Drive.h"

#include <QDirIterator>
#include <QSet>
#include <QStorageInfo>

#include <mutex>

namespace {

// The name is no hidden one, so that who copies the images to another disk copies the mark, too.
const QLatin1String kMark("PictureFolder.txt");
constexpr char kMarkText[] =
    "The workstation keeps its images in this folder. Without this file it stores none here, because the "
    "disk of the folder may not be mounted.\r\n";

const QLatin1String kNotes("PictureFolders.txt");

// The paths of all folders that were marked, one a line; of the others, their drives behind them. They lie
// beside the database, since settings are copied to other workstations.
QString NotesFile()
{
    return DataPath(kDatabaseFolder) + u'/' + kNotes;
}

QStringList ReadNotes()
{
    QFile notes(NotesFile());
    return notes.open(QFile::ReadOnly) ? QString::fromUtf8(notes.readAll()).split(u'\n') : QStringList();
}

// Each line is written once.
void Note(const QString& line)
{
    static std::mutex mutex;
    static QSet<QString> noted; // lines that this program has written
    const std::lock_guard lock(mutex);
    if (noted.contains(line))
        return;
    QDir().mkpath(DataPath(kDatabaseFolder));
    QFile notes(NotesFile());
    if (!ReadNotes().contains(line) && notes.open(QFile::WriteOnly | QFile::Append | QFile::Unbuffered))
        notes.write(line.toUtf8() + '\n');
    noted.insert(line);
}

// Who marks a new folder notes it afterwards: so the mark of another program is seen here.
bool HasLostItsMark(const QString& folder)
{
    return ReadNotes().contains(folder) && !QFile::exists(folder + kMark);
}

[[noreturn]] void RaiseMissing(const QString& folder)
{
    throw EDBStoreUnavailable(Text(text::PictureFolderMissing).arg(folder, kMark));
}

// Of the folder, or of that in which it would be made; with a slash at the end.
QString DriveOf(const QString& folder)
{
    QString place = QDir::cleanPath(folder);
    while (!QFileInfo::exists(place) && place.size() > 1)
        place = QFileInfo(place).path();
    const QString root = QStorageInfo(place).rootPath();
    return root.endsWith(u'/') ? root : root + u'/';
}

}

bool HoldsStoredImages(const QString& folder)
{
    return QDirIterator(folder, {QStringLiteral("I*.*")}, QDir::Files, QDirIterator::Subdirectories)
        .hasNext();
}

void TakeOverFormerNotes()
{
    const QString former = DataPath(kConfigFolder) + u'/' + kNotes;
    const QDir databases(DataPath(kDatabaseFolder));
    if (!databases.entryList({QStringLiteral("*.?db")}, QDir::Files).isEmpty())
        QFile::rename(former, NotesFile()); // unless there are notes already
    QFile::remove(former);
    databases.mkpath(QStringLiteral("."));
    QFile(NotesFile()).open(QFile::WriteOnly | QFile::Append); // later copies find some
}

void RequirePictureFolder(const QString& folder, const std::function<bool()>& mayBeNew)
{
    if (!QFile::exists(folder + kMark)) {
        if (HasLostItsMark(folder) || (mayBeNew && !mayBeNew()))
            RaiseMissing(folder);
        QDir().mkpath(folder);
        if (IsDriveMissing(folder))
            RaiseMissing(folder);
        QFile mark(folder + kMark);
        if (!mark.open(QFile::WriteOnly))
            return; // no image can be written there either, and the user hears why
        mark.write(kMarkText);
    }
    Note(folder);
}

bool IsPictureFolderMissing(const QString& folder)
{
    return !QFile::exists(folder + kMark) && (HasLostItsMark(folder) || IsDriveMissing(folder));
}

void MarkArchive(const TOnlineArchive& archive, bool isNew)
{
    const QString folder = ArchiveFolderOf(archive, {});
    if (!QDir::isAbsolutePath(folder) || !QFileInfo(folder).isDir())
        return;
    try {
        RequirePictureFolder(folder, [&] { return isNew || HoldsStoredImages(folder); });
    } catch (const EDBStoreUnavailable&) { // whoever needs the folder tells the user
    }
}

QStringList FindAbsentFolders(const QString& pictures)
{
    QStringList folders;
    if (!pictures.isEmpty())
        folders << pictures;
    for (const TOnlineArchive& archive : OnlineArchiveConfig().FindAllArchives())
        folders << ArchiveFolderOf(archive, {});
    folders.removeIf([](const QString& folder) {
        // An archive of an older version has no mark before its disk was seen.
        return QFileInfo(folder).isDir() && !IsPictureFolderMissing(folder)
            && (QFile::exists(folder + kMark) || HoldsStoredImages(folder));
    });
    return folders;
}

bool IsArchiveMissing()
{
    return !FindAbsentFolders({}).isEmpty();
}

void RequireTargetFolder(const QString& folder)
{
    if (QFile::exists(QDir(folder).filePath(kMark))) // a folder that the user has named may end in a slash
        return;
    const QString begin = folder + u'\t';
    const bool isMissing = std::ranges::any_of(ReadNotes(), [&](const QString& line) {
        return line.startsWith(begin) && DriveOf(line.mid(begin.size())) != line.mid(begin.size());
    });
    if (isMissing || IsDriveMissing(folder))
        RaiseMissing(folder);
    Note(begin + DriveOf(folder));
}
