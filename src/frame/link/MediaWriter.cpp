/*
 * Drives an outside disc-writing program through settings files that both sides use. An object of
 * TMediaWriterExe takes a program lock first, so that whoever else takes it can't change the
 * settings in between. Each job puts the label into the settings, then Run resets the reported
 * exit code, starts the program and polls it while watching for a stop. The outcome is judged by
 * the exit code that the program left in its report file.
 */
#include "frame/link/MediaWriter.h"

#include "foundation/ini/IniFile.h"
#include "foundation/services/Log.h"
#include "frame/link/InstalledProgram.h"
#include "platform/DataFolder.h"
#include "platform/ProgramLock.h"

#include <QDir>
#include <QFileInfo>
#include <QProcess>

#include <csignal>
#include <sys/prctl.h>
#include <thread>

namespace {

const QString kSettings = QStringLiteral("Settings");
const QString kExitCode = QStringLiteral("ExitCode");
constexpr int kLinesOfReason = 3; // the last ones that the program wrote

QString ProgramFile()
{
    const QString program = DataPath(QStringLiteral("Burning/Archive/Mediawriter"));
    if (!QFileInfo(program).isFile())
        throw EMediaWriter(QStringLiteral("Mediawriter not found. \"%1\"").arg(program));
    return program;
}

// Answers what the program wrote to its standard output.
QByteArray Run(
    const QString& program, const QStringList& arguments, TMediaWriterIni report, const std::stop_token& stop)
{
    constexpr int kPoll = 100;
    // What an earlier disc left must not count when the program doesn't even start.
    report.WriteValue(kSettings, kExitCode, QStringLiteral("0"));

    QProcess process;
    // Nobody would wait for it after the workstation was killed.
    process.setChildProcessModifier([] { prctl(PR_SET_PDEATHSIG, SIGTERM); });
    StartInstalled(process, program, arguments);
    if (!process.waitForStarted())
        throw EMediaWriter(process.errorString());
    // waitForFinished also answers false when the process has already ended, so the state must be
    // asked, too, or the loop would not end. A stop is noticed within about 100 ms.
    while (!process.waitForFinished(kPoll) && process.state() != QProcess::NotRunning)
        if (stop.stop_requested()) {
            process.terminate();
            if (!process.waitForFinished())
                process.kill();
            throw EAbort(QStringLiteral("Writing the disc was stopped."));
        }

    const int exitCode = report.ReadExitCode();
    // Success needs both a code other than 0 in the report and a process that ended normally. A
    // report of 1 after a crash is a failure, and so is 0 after a normal end. The process's own
    // exit code isn't looked at.
    if (exitCode == 0 || process.exitStatus() != QProcess::NormalExit) {
        const QString output = QString::fromLocal8Bit(process.readAllStandardError()).trimmed();
        LogError(QStringLiteral("Archive"), output);
        const QString failure = QStringLiteral("Failed to burn Archivemedia. ExitCode = %1").arg(exitCode);
        throw EMediaWriter((failure + u'\n' + output.section(u'\n', -kLinesOfReason)).trimmed());
    }
    return process.readAllStandardOutput();
}

// The system's list of mounted drives writes a blank in a path as "\040".
QString DecodePath(const QByteArray& text)
{
    QByteArray path;
    for (qsizetype i = 0; i < text.size(); ++i) {
        bool isCode = false;
        // In "a\040b" the three digits are read as octal 40, which is 32, a blank. A backslash
        // without such a number is kept as it is. The bytes are decoded only at the end, so that a
        // character of several bytes stays whole.
        const int code = text[i] == '\\' ? text.mid(i + 1, 3).toInt(&isCode, 8) : 0;
        path += isCode ? static_cast<char>(code) : text[i];
        if (isCode)
            i += 3;
    }
    return QFile::decodeName(path);
}

}

TMediaWriterIni::TMediaWriterIni(const QString& fileName)
    : m_fileName(fileName.isEmpty() ? DataPath(QStringLiteral("Burning/Archive/Mediawriter.ini")) : fileName)
{
    if (!QFileInfo(m_fileName).isFile())
        throw EMediaWriter(QStringLiteral("MediaWriter.ini not found - ") + m_fileName);
}

int TMediaWriterIni::ReadExitCode() const
{
    // A missing value or one that isn't a number becomes 0, too, and so counts as a failure.
    return ReadValue(kExitCode).toInt();
}

QString TMediaWriterIni::ReadValue(const QString& key) const
{
    // The file is loaded anew for each value, since the outside program writes to it meanwhile.
    return TIniFile::Load(m_fileName).Value(kSettings, key).value_or(QString()).trimmed();
}

void TMediaWriterIni::WriteValue(const QString& section, const QString& key, const QString& value)
{
    UpdateIniFile(m_fileName, [&](TIniFile& ini) { ini.SetValue(section, key, value); });
}

void TMediaWriterIni::WriteVolumeId(const QString& label)
{
    WriteValue(kSettings, QStringLiteral("VolumeId"), label);
}

TMediaWriterExe::TMediaWriterExe(std::stop_token stop, const std::function<void()>& onWait)
    : m_stop(std::move(stop))
    , m_lock(DataPath(QStringLiteral("Burning/Archive/Mediawriter.lock")))
{
    constexpr std::chrono::milliseconds kPoll(100);
    const auto requireGoingOn = [this] {
        if (m_stop.stop_requested())
            throw EAbort(QStringLiteral("Writing the disc was stopped."));
    };
    requireGoingOn();
    // Without a function it counts as told, so that an empty one is never called. Otherwise the
    // exchange below lets the call happen once, however long the loop polls.
    bool hasTold = !onWait;
    while (!TryProgramLock(m_lock)) {
        // Only a lock that somebody else holds is waited for; any other error ends the attempt.
        if (m_lock.error() != QLockFile::LockFailedError)
            throw EMediaWriter(QStringLiteral("The file %1 can't be written.").arg(m_lock.fileName()));
        if (!std::exchange(hasTold, true))
            onWait();
        std::this_thread::sleep_for(kPoll);
        requireGoingOn();
    }
}

void TMediaWriterExe::Execute(const QString& sourceFolder, const QString& label)
{
    const QString program = ProgramFile();
    TMediaWriterIni ini;
    ini.WriteValue(kSettings, QStringLiteral("SourcePath"), sourceFolder);
    ini.WriteVolumeId(label);
    // The argument gets a closing slash when the folder has none: "/tmp/disc" is passed as
    // "PATH=/tmp/disc/".
    const QString folder = sourceFolder.endsWith(u'/') ? sourceFolder : sourceFolder + u'/';
    Run(program, {QStringLiteral("PATH=") + folder}, ini, m_stop);
}

void TMediaWriterExe::ExecuteCommand(const QStringList& command, const QString& label)
{
    // Two files are in play: the label and the error text go into the default settings file, while
    // the exit code is awaited in this one.
    const TMediaWriterIni report(DataPath(QStringLiteral("Burning/MediaWriter.ini")));
    const QString error = QStringLiteral("Error");
    TMediaWriterIni ini;
    ini.WriteVolumeId(label);
    ini.WriteValue(kSettings, error, QStringLiteral("No Errors"));
    try {
        Run(command.front(), command.sliced(1), report, m_stop);
    } catch (const Exception& failure) {
        ini.WriteValue(
            kSettings, error, QStringLiteral("Error occured while writing Medium: ") + failure.Message());
        ini.WriteValue(kSettings, kExitCode, QStringLiteral("0"));
        throw;
    }
}

QString TMediaWriterExe::GetImageFolder()
{
    const TMediaWriterIni ini;
    const QString folder = QDir(DataPath({})).filePath(ini.ReadValue(QStringLiteral("ImageFolder")));
    return ini.ReadValue(QStringLiteral("Drive")).isEmpty() ? QDir::cleanPath(folder) : QString();
}

QString TMediaWriterExe::FindImage(const QString& label)
{
    try {
        const QString folder = GetImageFolder();
        const QString image = folder + u'/' + label + QStringLiteral(".iso");
        return !folder.isEmpty() && QFileInfo(image).isFile() ? image : QString();
    } catch (const EMediaWriter&) { // nothing is set up for discs
        return {};
    }
}

std::map<QString, QByteArray> TMediaWriterExe::ReadBack(const QString& label)
{
    TMediaWriterIni ini;
    ini.WriteVolumeId(label);
    std::map<QString, QByteArray> sums;
    for (const QByteArray& line :
        Run(ProgramFile(), {QStringLiteral("CHECK=") + label}, ini, m_stop).split('\n')) {
        constexpr int kSumLength = 32;
        const qsizetype path = line.indexOf('/');
        // The first slash must have more than 32 characters before it, which also skips lines
        // without a path. After 32 digits and two blanks it is at index 34: the first 32
        // characters are the sum, and the path begins at 34.
        if (path > kSumLength)
            sums[DecodePath(line.mid(path))] = line.first(kSumLength);
    }
    return sums;
}
