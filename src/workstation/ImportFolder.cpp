#include "workstation/ImportFolder.h"

#include "platform/DataFolder.h"

#include <QDateTime>
#include <QDir>

#include <filesystem>

namespace {

// Other than QFile::rename it doesn't begin to copy.
bool Move(const QString& from, const QString& to)
{
    std::error_code error;
    std::filesystem::rename(
        QFile::encodeName(from).toStdString(), QFile::encodeName(to).toStdString(), error);
    return !error;
}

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

}

QString AddToImportFolder(const QString& file)
{
    const QDir folder = MakeFolder();
    const QFileInfo source(file);
    const QString entry = folder.filePath(source.fileName());
    if (Move(file, entry))
        return entry;

    // The link comes first: whenever the program ends, the file is either here or still there.
    const QDir beside(source.absoluteDir().filePath(folder.dirName()));
    const QString moved = beside.filePath(source.fileName());
    if (beside.mkpath(QStringLiteral(".")) && QFile::link(moved, entry) && Move(file, moved))
        return entry;
    QFile::remove(entry);
    QDir().rmdir(beside.path());
    if (QFile::link(source.absoluteFilePath(), entry))
        return entry;
    QDir().rmdir(folder.path());
    return {};
}

QStringList EntriesOfImportFolder()
{
    QStringList entries;
    const QDir root(DataPath(kImportFolder));
    for (const QString& folder : root.entryList(QDir::Dirs | QDir::NoDotAndDotDot, QDir::Name))
        for (const QFileInfo& entry : QDir(root.filePath(folder)).entryInfoList(QDir::Files))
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
    const QDir folder = QFileInfo(entry).dir();
    if (QFileInfo(entry).isSymLink()) {
        const QDir place = QFileInfo(FileOfImportEntry(entry)).dir();
        QFile::remove(entry);
        if (place.dirName() == folder.dirName()) // made for the file
            QDir().rmdir(place.path());
    }
    QDir().rmdir(folder.path());
}
