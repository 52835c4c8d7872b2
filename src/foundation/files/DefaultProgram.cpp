/*
 * Finds the command line that opens a file on a Linux desktop, and tells whether a file counts as
 * something that would run. The MIME type of the file and then its ancestors are looked up in the
 * choice lists of the desktops, in the MIME caches and last in the starters themselves; the first
 * installed starter found gives the command through its Exec line. Nothing is kept here between
 * calls. DefaultProgramFor doesn't ask IsExecutableContent, so a caller that must not start
 * programs has to ask it first.
 */
#include "foundation/files/DefaultProgram.h"

#include "foundation/ini/IniFile.h"

#include <QDir>
#include <QFileInfo>
#include <QMimeDatabase>
#include <QProcess>
#include <QStandardPaths>

#include <algorithm>

namespace {

// These are compared by inheritance, so kinds derived from them count too: a shell script is
// caught because its type descends from application/x-executable.
constexpr const char* kExecutableTypes[] = {"application/x-executable", "application/x-sharedlib",
    "application/x-desktop", "application/x-ms-dos-executable", "application/x-msdownload",
    "application/vnd.microsoft.portable-executable", "application/x-java-archive", "application/x-msi"};

// The lists in which desktops keep their choices, the most important first.
QStringList ChoiceLists()
{
    // With XDG_CURRENT_DESKTOP set to "ubuntu:GNOME" the names are ubuntu-mimeapps.list,
    // gnome-mimeapps.list and mimeapps.list, in this order.
    QStringList names;
    for (const QString& desktop : qEnvironmentVariable("XDG_CURRENT_DESKTOP").split(u':', Qt::SkipEmptyParts))
        names << desktop.toLower() + QStringLiteral("-mimeapps.list");
    names << QStringLiteral("mimeapps.list");

    // The folder weighs more than the name: the user's own mimeapps.list comes before a
    // gnome-mimeapps.list of the system, because standardLocations puts the user's folder first.
    QStringList lists;
    for (const auto location : {QStandardPaths::GenericConfigLocation, QStandardPaths::ApplicationsLocation})
        for (const QString& folder : QStandardPaths::standardLocations(location))
            for (const QString& name : names)
                lists << folder + u'/' + name;
    return lists;
}

// The starter of the first program in the list that is installed.
QString InstalledStarter(const QString& programs)
{
    // Lists may still name programs that were removed. Of "a.desktop;b.desktop" the second is
    // taken when only that one is found.
    for (const QString& program : programs.split(u';', Qt::SkipEmptyParts))
        if (const QString path =
                QStandardPaths::locate(QStandardPaths::ApplicationsLocation, program.trimmed());
            !path.isEmpty())
            return path;
    return {};
}

// Whether the starter names the kind of file itself. The MIME cache would tell, but not every system keeps
// one.
bool Opens(const QString& starter, const QString& mimeType)
{
    const TIniFile entry = TIniFile::Load(starter);
    const auto value = [&](const char* key) {
        return entry.Value(QStringLiteral("Desktop Entry"), QLatin1String(key)).value_or(QString());
    };
    // The list is split so that whole names are compared, not parts of them. By the desktop entry
    // standard a hidden starter counts as deleted.
    return value("MimeType").split(u';').contains(mimeType) && value("Hidden") != QLatin1String("true");
}

QString StarterFor(const QString& mimeType)
{
    const auto look = [&](const QString& list, const QString& section) {
        return InstalledStarter(TIniFile::Load(list).Value(section, mimeType).value_or(QString()));
    };
    for (const QString& list : ChoiceLists())
        if (const QString starter = look(list, QStringLiteral("Default Applications")); !starter.isEmpty())
            return starter;
    for (const QString& folder : QStandardPaths::standardLocations(QStandardPaths::ApplicationsLocation))
        if (const QString starter =
                look(folder + QStringLiteral("/mimeinfo.cache"), QStringLiteral("MIME Cache"));
            !starter.isEmpty())
            return starter;
    // The slowest way comes last, as it reads starter after starter until one fits. Sorting by
    // name keeps the choice the same from call to call.
    for (const QString& folder : QStandardPaths::standardLocations(QStandardPaths::ApplicationsLocation))
        for (const QFileInfo& starter :
            QDir(folder).entryInfoList({QStringLiteral("*.desktop")}, QDir::Files, QDir::Name))
            if (Opens(starter.filePath(), mimeType))
                return starter.filePath();
    return {};
}

QStringList CommandOf(const QString& starter, const QString& fileName)
{
    const TIniFile entry = TIniFile::Load(starter);
    const QStringList parts = QProcess::splitCommand(
        entry.Value(QStringLiteral("Desktop Entry"), QStringLiteral("Exec")).value_or(QString()));
    QStringList command;
    bool hasFile = false;
    for (const QString& part : parts) {
        // Only an argument that is nothing but a file code is replaced; others that begin with a
        // percent sign are dropped. "viewer --new %U" becomes viewer, --new and the file.
        if (QStringList({"%f", "%F", "%u", "%U"}).contains(part)) {
            command << fileName;
            hasFile = true;
        } else if (!part.startsWith(u'%')) {
            command << part;
        }
    }
    // A starter without a file code would open the program with no document. An empty Exec line
    // stays an empty command, which callers take for no program.
    if (!command.isEmpty() && !hasFile)
        command << fileName;
    return command;
}

}

QStringList DefaultProgramFor(const QString& fileName)
{
    const QMimeType type = QMimeDatabase().mimeTypeForFile(fileName);
    // The exact kind goes first, so C source falls back to a program for plain text only when it
    // has none of its own. The path is made absolute because the program may run in another
    // working folder.
    for (const QString& name : QStringList(type.name()) + type.allAncestors())
        if (const QString starter = StarterFor(name); !starter.isEmpty())
            return CommandOf(starter, QFileInfo(fileName).absoluteFilePath());
    return {};
}

bool IsExecutableContent(const QString& fileName)
{
    const QMimeDatabase database;
    const auto runs = [](const QMimeType& type) {
        return std::ranges::any_of(
            kExecutableTypes, [&](const char* name) { return type.inherits(QString::fromLatin1(name)); });
    };
    // Name and content may tell different kinds, and either may decide what a program does with the file.
    return runs(database.mimeTypeForFile(fileName, QMimeDatabase::MatchExtension))
        || runs(database.mimeTypeForFile(fileName, QMimeDatabase::MatchContent));
}
