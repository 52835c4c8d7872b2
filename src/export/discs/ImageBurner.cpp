/*
 * Takes a finished disc folder to whatever writes it. There are three ways: the media writer
 * itself, a command that finds the disc in its own folder, or a command that gets the path of a
 * copy in the robot's folder. DiscSettings::Get settles the way by which fields it fills, and Burn
 * goes by these fields alone. What GiveToCommand and GiveToRobot copy out is noted in
 * m_handedOver, which the destructor works through unless the robot has taken its folder over.
 */
#include "export/discs/ImageBurner.h"

#include "foundation/files/DirectoryHelper.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/services/Log.h"
#include "frame/config/viewer/GUIGeneralConfig.h"

#include <QDir>
#include <QProcess>
#include <QStandardPaths>

namespace {

void Report(const QString& text, LogLevel level = LogLevel::Information)
{
    LogMessage({}, QStringLiteral("Patient CD"), text, level);
}

// Splits the line at spaces, so a program path with spaces in it must stand in double quotes. The
// program is replaced by its full path, which a bare name gets from the search path; the arguments
// stay as they are.
QStringList RequireCommand(const QString& line)
{
    const QString where = QStringLiteral("=> Globaldata.ini [Export] CD-Command");
    QStringList command = QProcess::splitCommand(line);
    if (command.isEmpty())
        throw Exception(QStringLiteral("CD-Command line is empty.\n") + where);
    command.front() = QStandardPaths::findExecutable(command.front());
    if (command.front().isEmpty())
        throw Exception(QStringLiteral("Exe file not found. '%1'\n%2").arg(line, where));
    return command;
}

// Called back while a folder is being copied, so that its exception ends the copy halfway.
void RequireGoingOn(const std::stop_token& stop)
{
    if (stop.stop_requested())
        throw EAbort(QStringLiteral("Writing the disc was stopped."));
}

QString OwnFolder()
{
    return DataPath(QStringLiteral("PatientDiscs"));
}

// Discs are put together here when a program of the user's takes them from the export folder.
QString FolderBesideCommand()
{
    return DataPath(kTempFolder) + QStringLiteral("/PatientDiscs");
}

// Gives the name of a folder, not of a file: for "20261226-061355" it is
// "20261226-061355.DICOMDIR", and the copy of the directory lies in it.
QString DirectoryBeside(const QString& disc)
{
    return disc + QStringLiteral(".DICOMDIR");
}

}

DiscSettings DiscSettings::Get()
{
    const TGUIGeneralConfig& config = GUIConfig();
    const QString folder = config.ExportPath;
    const QString own = folder.isEmpty() ? OwnFolder() : folder;
    const QString robot = config.CDRobotTempFolder;
    // A lone slash or backslash counts as no robot, just like an empty setting.
    const bool hasRobot = !robot.isEmpty() && robot != QLatin1String("\\") && robot != QLatin1String("/");
    // The empty command is what later makes Burn use the media writer itself.
    if (!hasRobot && config.CDCommand.Get().trimmed().isEmpty())
        return {.folder = own};

    const QStringList command = RequireCommand(config.CDCommand);
    // The robot goes before the command's folder, which stays empty here. A robot without a
    // command line has already raised in RequireCommand.
    if (hasRobot)
        return {.folder = own, .command = command, .robotFolder = robot};
    // Without a robot the command takes the disc from the export folder, so there must be one. The
    // disc itself is put together elsewhere, because GiveToCommand wants that folder empty.
    if (folder.isEmpty())
        throw Exception(QStringLiteral("Export folder is not specified. => Globaldata.ini [Export] Path"));
    return {.folder = FolderBesideCommand(), .command = command, .commandFolder = folder};
}

QStringList DiscSettings::GetFolders()
{
    // Both fixed folders are named whatever is set now. The command isn't looked at, so a wrong
    // one raises nothing here, as it would in Get.
    QStringList folders{OwnFolder(), FolderBesideCommand()};
    if (const QString set = GUIConfig().ExportPath; !set.isEmpty())
        folders << set;
    return folders;
}

// The disc's folder is only referred to and must outlive this object.
TImageBurner::TImageBurner(DiscSettings settings, const TDiscFolder& disc, QString label,
    const std::stop_token& stop, const std::function<void()>& onWait)
    : m_settings(std::move(settings))
    , m_disc(disc)
    , m_label(std::move(label))
    , m_stop(stop)
    , m_writer(stop, onWait)
{
}

TImageBurner::~TImageBurner()
{
    // A failure is only logged, since an exception that leaves a destructor would end the program.
    for (const QString& entry : m_handedOver)
        if (QFileInfo(entry).isDir() ? !QDir(entry).removeRecursively() : !QFile::remove(entry))
            Report(QStringLiteral("%1 can't be removed.").arg(entry), LogLevel::Error);
}

QString TImageBurner::Burn()
{
    if (m_settings.command.isEmpty()) {
        m_writer.Execute(m_disc.GetDisc(), m_label);
        return TMediaWriterExe::FindImage(m_label);
    }
    QStringList command = m_settings.command;
    // The robot's command gets the folder as its last argument; the other command gets no path and
    // must know its folder.
    if (m_settings.robotFolder.isEmpty())
        GiveToCommand();
    else
        command << GiveToRobot();
    Report(QStringLiteral("Starting creator '%1'").arg(command.join(u' ')));
    m_writer.ExecuteCommand(command, m_label);
    // When ExecuteCommand raises, this isn't reached: the robot's folder stays noted for another
    // try or for the destructor.
    if (!m_settings.robotFolder.isEmpty())
        m_handedOver.clear(); // the robot takes them away
    return {};
}

// Copies the disc into the folder of the user's program. This must be empty, since all that lies there goes
// onto the disc.
void TImageBurner::GiveToCommand()
{
    if (!m_handedOver.isEmpty())
        return;
    const QString folder = QDir::cleanPath(m_settings.commandFolder);
    // A folder that doesn't exist yet lists as empty too, and is made below.
    if (!QDir(folder).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot).isEmpty())
        throw EMediaWriter(
            QStringLiteral("Refused to delete folder '%1'.\nPlease delete folder content with file "
                           "explorer.")
                .arg(folder));
    // Noted before the copying, so that the destructor also removes what a stopped copy has left.
    // The folder was empty, so none of these names can belong to files of the user's.
    for (const QString& entry :
        QDir(m_disc.GetDisc()).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot))
        m_handedOver << folder + u'/' + entry;
    QDir().mkpath(folder);
    TDirectoryHelper::CopyDirectory(m_disc.GetDisc(), folder, true, [this] { RequireGoingOn(m_stop); });
}

// The robot looks for folders, so the disc's folder gets its name when all of it is there.
QString TImageBurner::GiveToRobot()
{
    const QString robot = QDir::cleanPath(m_settings.robotFolder) + u'/';
    const QString target = robot + m_disc.GetName();
    // After a failed command the whole copy is still there, and another try hands over the same
    // folder.
    if (!m_handedOver.isEmpty())
        return target;
    // For "20261226-061355" the copy grows in ".20261226-061355". Both names lie in the robot's
    // folder, so the rename needs no second copying.
    const QString unfinished = robot + u'.' + m_disc.GetName();
    // Removes a copy that failed or was stopped. After the rename nothing has this name any more,
    // and the guard does nothing.
    const auto removed = qScopeGuard([&] { QDir(unfinished).removeRecursively(); });
    try {
        QDir().mkpath(unfinished);
        TDirectoryHelper::CopyDirectory(
            m_disc.GetDisc(), unfinished, true, [this] { RequireGoingOn(m_stop); });
        if (!QDir().rename(unfinished, target))
            throw EInOutError(QStringLiteral("The folder is there already."));
    } catch (const EInOutError& error) {
        const QString text =
            QStringLiteral("Failed to move medium image from '%1' to robot temp folder '%2' %3")
                .arg(m_disc.GetDisc(), target, error.Message());
        Report(text);
        throw EMediaWriter(text);
    }
    // Noted only after the rename: a folder that had this name before isn't ours, and the
    // destructor must leave it alone.
    m_handedOver << target << DirectoryBeside(target);
    Report(QStringLiteral("Image of medium provided for robot device in '%1'").arg(target));
    QDir().mkpath(DirectoryBeside(target));
    // A failure here is logged but doesn't hold up the disc, whose own folder is complete by now.
    if (!CopyFileOver(m_disc.GetDirectoryCopy(), DirectoryBeside(target) + QStringLiteral("/DICOMDIR")))
        Report(QStringLiteral("Failed to copy DICOMDIR"), LogLevel::Error);
    return target;
}
