/*
 * Settles where the data lives, finds files there whatever the case of their names, and adds what
 * a new installation brings. The first call of GetExeDir chooses the folder and keeps it; DataPath
 * puts a name behind it and sends the whole through ResolvePath. FillDataFolder walks the
 * templates inside the program and copies them to their DataPath where needed.
 */
#include "platform/DataFolder.h"

#include "platform/Exception.h"

#include <QCoreApplication>
#include <QDir>
#include <QDirIterator>
#include <QFileInfo>
#include <QStandardPaths>

namespace {

// The entry of the folder with that name in another case; the name itself when there is none.
QString EntryInAnyCase(const QString& folder, const QString& name)
{
    // The exact spelling wins when entries differ only in case.
    if (QFileInfo::exists(folder + name))
        return name;
    const QDir::Filters all = QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot;
    for (const QString& entry :
        QDir(folder.isEmpty() ? QStringLiteral(".") : folder).entryList(all, QDir::Name))
        if (entry.compare(name, Qt::CaseInsensitive) == 0)
            return entry;
    return name;
}

// Only its user may look into a new one: it gets images of patients. Who shares an old one goes on doing so.
QString MakeUsersFolder()
{
    const QString folder = QStandardPaths::writableLocation(QStandardPaths::AppLocalDataLocation);
    // Makes just the parents. If mkpath made the folder itself, mkdir would find it there and
    // couldn't give it the narrow rights.
    QDir().mkpath(QFileInfo(folder).path());
    QDir().mkdir(folder, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    return folder + u'/';
}

// Runs while GetExeDir sets its static variable, so it must call neither GetExeDir nor DataPath.
// ResolvePath needs neither.
QString FindDataFolder()
{
    if (const QString named = qEnvironmentVariable("KORVU_DATA"); !named.isEmpty())
        return QDir(named).absolutePath() + u'/';
    const QString own = QCoreApplication::applicationDirPath() + u'/';
    if (QFileInfo(own).isWritable() && QFileInfo(ResolvePath(own + kConfigFolder)).isDir())
        return own;
    return MakeUsersFolder();
}

// Whether the file holds nothing but comments.
bool IsWithoutSettings(const QString& fileName)
{
    // A file that can't be opened counts as having settings, an empty one as having none. A
    // section line alone is a setting here.
    QFile file(fileName);
    if (!file.open(QIODevice::ReadOnly))
        return false;
    const QList<QByteArray> lines = file.readAll().split('\n');
    return std::ranges::all_of(lines, [](const QByteArray& line) {
        const QByteArray text = line.trimmed();
        return text.isEmpty() || text.startsWith(';');
    });
}

void CopyTemplate(const QString& from, const QString& to)
{
    if (!QDir().mkpath(QFileInfo(to).path()) || !QFile::copy(from, to))
        throw EInOutError(QStringLiteral("Can't write the file %1.").arg(to));
    // A copy takes over that the program's own files are read-only.
    QFile::setPermissions(to, QFile::ReadOwner | QFile::WriteOwner | QFile::ReadGroup | QFile::ReadOther);
}

}

QString GetExeDir()
{
    static const QString folder = FindDataFolder();
    return folder;
}

QString DataPath(const QString& name)
{
    return ResolvePath(GetExeDir() + name);
}

QString ResolvePath(const QString& path)
{
    if (QFileInfo::exists(path))
        return path;

    QString plain = path;
    plain.replace(u'\\', u'/');
    QString found;
    // "/data/config/x.ini" grows as "/", "/data/", "/data/Config/" when that is the entry's case.
    // Each round adds a slash, so the last one is chopped off.
    for (const QString& part : plain.split(u'/')) {
        found += part.isEmpty() ? part : EntryInAnyCase(found, part);
        found += u'/';
    }
    found.chop(1);
    return found;
}

void FillDataFolder()
{
    QDirIterator templates(kTemplateFolder, QDir::Files, QDirIterator::Subdirectories);
    while (templates.hasNext()) {
        const QString from = templates.next();
        const QString name = from.mid(kTemplateFolder.size());
        const QString to = DataPath(name);
        // The template needs settings, too, or the file would be replaced at each call.
        const bool isOutdated =
            name.startsWith(kConfigFolder) && IsWithoutSettings(to) && !IsWithoutSettings(from);
        // QFile::copy doesn't overwrite, so the old file must go first.
        if (!QFileInfo::exists(to) || (isOutdated && QFile::remove(to)))
            CopyTemplate(from, to);
    }
}
