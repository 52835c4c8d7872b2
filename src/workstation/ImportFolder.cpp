#include "workstation/ImportFolder.h"

#include "foundation/files/FileUtilities.h"
#include "frame/config/folders/Paths.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/ImageNames.h"
#include "platform/DataFolder.h"

#include <QDateTime>
#include <QDir>
#include <QRegularExpression>

namespace {

// A new folder; its name is greater than those before.
QDir MakeFolder()
{
    const QDir root(DataPath(kImportFolder));
    root.mkpath(QStringLiteral("."));
    qint64 number = QDateTime::currentMSecsSinceEpoch();
    while (root.exists(QString::number(number)))
        ++number;
    root.mkdir(QString::number(number));
    return {root.filePath(QString::number(number))};
}

// Whether a database or an archive keeps the file. Before the program has started, only the file's name
// tells.
bool IsKept(const QString& file)
{
    return FindService<IApplication>() ? GetPaths().Contain(file)
                                       : IsImageFileName(QFileInfo(file).fileName());
}

// Moves the file into a folder beside its old place, which has the name of the entry's folder.
bool MoveAside(const QFileInfo& file, const QString& entry)
{
    const QDir beside(file.absoluteDir().filePath(QFileInfo(entry).dir().dirName()));
    const QString moved = beside.filePath(file.fileName());
    // The link comes first: whenever the program ends, the file is either here or still there.
    if (beside.mkpath(QStringLiteral(".")) && QFile::link(moved, entry) && RenameFile(file.filePath(), moved))
        return true;
    QFile::remove(entry);
    QDir().rmdir(beside.path());
    return false;
}

}

QString AddToImportFolder(const QString& file)
{
    const QDir folder = MakeFolder();
    const QFileInfo source(file);
    const QString entry = folder.filePath(source.fileName());
    const bool mayGo = !source.isSymLink() && !IsKept(file);
    if (mayGo && (RenameFile(file, entry) || MoveAside(source, entry)))
        return entry;
    if (QFile::copy(file, entry)) {
        if (source.isSymLink())
            QFile::remove(file);
        return entry;
    }
    QDir().rmdir(folder.path());
    return {};
}

QStringList EntriesOfImportFolder()
{
    QStringList entries;
    const QDir root(DataPath(kImportFolder));
    // Other programs keep files in the import folder, too: entries lie in folders that are named by a number.
    static const QRegularExpression number(QStringLiteral("^\\d+$"));
    for (const QString& folder : root.entryList(QDir::Dirs | QDir::NoDotAndDotDot, QDir::Name).filter(number))
        for (const QFileInfo& entry : QDir(root.filePath(folder)).entryInfoList(QDir::Files | QDir::Hidden))
            entries << entry.filePath();
    return entries;
}

QString FileOfImportEntry(const QString& entry)
{
    const QFileInfo file(entry);
    return file.isSymLink() ? file.symLinkTarget() : entry;
}

void RemoveImportEntry(const QString& entry)
{
    // The file has a folder of its own. When that can't be removed, the file is still in it, or its drive is
    // out of reach.
    if (!QDir().rmdir(QFileInfo(FileOfImportEntry(entry)).path()))
        return;
    QFile::remove(entry);
    QDir().rmdir(QFileInfo(entry).path());
}
