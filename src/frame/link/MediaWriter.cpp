#include "frame/link/MediaWriter.h"

#include "foundation/ini/IniFile.h"
#include "foundation/services/Log.h"
#include "frame/link/InstalledProgram.h"
#include "platform/DataFolder.h"

#include <QFileInfo>
#include <QProcess>

#include <csignal>
#include <sys/prctl.h>

namespace {

const QString kSettings = QStringLiteral("Settings");
const QString kExitCode = QStringLiteral("ExitCode");

QString ProgramFile()
{
    const QString program = DataPath(QStringLiteral("Burning/Archive/Mediawriter"));
    if (!QFileInfo(program).isFile())
        throw EMediaWriter(QStringLiteral("Mediawriter not found. \"%1\"").arg(program));
    return program;
}

// What the program wrote to its standard output.
QByteArray Run(const QString& argument, const std::stop_token& stop)
{
    constexpr int kPoll = 100;
    const QString program = ProgramFile();
    TMediaWriterIni ini;
    // What an earlier disc left must not count when the program doesn't even start.
    ini.WriteValue(kSettings, kExitCode, QStringLiteral("0"));

    QProcess process;
    // Nobody would wait for it after the workstation was killed.
    process.setChildProcessModifier([] { prctl(PR_SET_PDEATHSIG, SIGTERM); });
    StartInstalled(process, program, {argument});
    if (!process.waitForStarted())
        throw EMediaWriter(process.errorString());
    while (!process.waitForFinished(kPoll) && process.state() != QProcess::NotRunning)
        if (stop.stop_requested()) {
            process.terminate();
            if (!process.waitForFinished())
                process.kill();
            throw EAbort(QStringLiteral("Writing the disc was stopped."));
        }

    const int exitCode = ini.ReadExitCode();
    if (exitCode == 0 || process.exitStatus() != QProcess::NormalExit) {
        LogError(QStringLiteral("Archive"), QString::fromLocal8Bit(process.readAllStandardError()).trimmed());
        throw EMediaWriter(QStringLiteral("Failed to burn Archivemedia. ExitCode = %1").arg(exitCode));
    }
    return process.readAllStandardOutput();
}

// Blanks and the like stand in the list as "\040".
QString DecodePath(const QByteArray& text)
{
    QByteArray path;
    for (qsizetype i = 0; i < text.size(); ++i) {
        bool isCode = false;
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
    return TIniFile::Load(m_fileName).Value(kSettings, kExitCode).value_or(QString()).trimmed().toInt();
}

void TMediaWriterIni::WriteValue(const QString& section, const QString& key, const QString& value)
{
    UpdateIniFile(m_fileName, [&](TIniFile& ini) { ini.SetValue(section, key, value); });
}

void TMediaWriterIni::WriteVolumeId(const QString& label)
{
    WriteValue(kSettings, QStringLiteral("VolumeId"), label);
}

void TMediaWriterExe::Execute(const QString& sourceFolder, const QString& label, const std::stop_token& stop)
{
    ProgramFile();
    TMediaWriterIni ini;
    ini.WriteValue(kSettings, QStringLiteral("SourcePath"), sourceFolder);
    ini.WriteVolumeId(label);
    const QString folder = sourceFolder.endsWith(u'/') ? sourceFolder : sourceFolder + u'/';
    Run(QStringLiteral("PATH=") + folder, stop);
}

std::map<QString, QByteArray> TMediaWriterExe::ReadBack(const QString& label, const std::stop_token& stop)
{
    TMediaWriterIni().WriteVolumeId(label);
    std::map<QString, QByteArray> sums;
    for (const QByteArray& line : Run(QStringLiteral("CHECK=") + label, stop).split('\n')) {
        constexpr int kSumLength = 32;
        const qsizetype path = line.indexOf('/');
        if (path > kSumLength)
            sums[DecodePath(line.mid(path))] = line.first(kSumLength);
    }
    return sums;
}
