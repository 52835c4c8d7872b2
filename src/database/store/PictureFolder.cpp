#include "database/store/PictureFolder.h"

#include "foundation/texts/Texts.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataBase.h"

#include <QDir>
#include <QFile>

#include <mutex>

namespace {

// In sight, so that it is copied with the images to another disk.
const QLatin1String kMark("PictureFolder.txt");
constexpr char kMarkText[] =
    "The workstation keeps its images in this folder. Without this file it stores none here, because the "
    "disk of the folder may not be mounted.\r\n";

// The paths of all folders that were marked, one a line.
QString NotesFile()
{
    return GetApplication()->GetConfigDir() + QStringLiteral("PictureFolders.txt");
}

bool IsNoted(const QString& folder)
{
    QFile notes(NotesFile());
    return notes.open(QFile::ReadOnly) && notes.readAll().split('\n').contains(folder.toUtf8());
}

void Note(const QString& folder)
{
    QDir().mkpath(GetApplication()->GetConfigDir());
    QFile notes(NotesFile());
    if (notes.open(QFile::WriteOnly | QFile::Append | QFile::Unbuffered))
        notes.write(folder.toUtf8() + '\n');
}

}

void RequirePictureFolder(const QString& folder)
{
    static std::mutex mutex;
    static QSet<QString> noted; // by this program
    const std::lock_guard lock(mutex);
    if (!QFile::exists(folder + kMark)) {
        if (IsNoted(folder))
            throw EDBStoreUnavailable(Text(text::PictureFolderMissing).arg(folder, kMark));
        QDir().mkpath(folder);
        QFile mark(folder + kMark);
        if (!mark.open(QFile::WriteOnly))
            return; // nothing else can be written there either, and that tells why
        mark.write(kMarkText);
    }
    if (noted.contains(folder))
        return;
    if (!IsNoted(folder))
        Note(folder);
    noted.insert(folder);
}

bool IsPictureFolderMissing(const QString& folder)
{
    return !QFile::exists(folder + kMark) && IsNoted(folder);
}
