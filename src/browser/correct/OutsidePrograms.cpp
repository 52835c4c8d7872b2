/*
 * Builds the command lines for programs that show stored images, and starts them. The three
 * builders lay out their arguments differently; StartProgram() logs, checks and launches the
 * finished call.
 */
#include "browser/correct/OutsidePrograms.h"

#include "foundation/services/Log.h"
#include "frame/services/ServiceAccessors.h"
#include "platform/Exception.h"

#include <QFileInfo>
#include <QProcess>

namespace {

QString WithoutQuotes(QString text)
{
    return text.remove(u'"').trimmed();
}

}

// With "-v %f" and the image "a b.dcm" the arguments are "-v" and "a b.dcm": the space doesn't
// split the name. Without a "%f" the image isn't passed.
ProgramCall MakePlanningCall(const QString& program, const QString& commandLine, const QString& imageFile)
{
    QStringList arguments = QProcess::splitCommand(commandLine);
    for (QString& argument : arguments)
        if (const qsizetype place = argument.indexOf(QLatin1String("%f"), 0, Qt::CaseInsensitive);
            place >= 0) {
            argument.replace(place, 2, imageFile);
            break;
        }
    return {WithoutQuotes(program), arguments};
}

ProgramCall MakeRendererCall(const QString& program, const QStringList& imageFiles, quint64 window)
{
    return {program, imageFiles + QStringList(QString::number(window))};
}

// The path is also the first argument; the files a.dcm and b.dcm follow in a single one,
// "seriesfilepaths=a.dcm,b.dcm".
ProgramCall MakeExternalCall(const QString& program, const QStringList& imageFiles)
{
    const QString path = WithoutQuotes(program);
    return {path, {path, QStringLiteral("seriesfilepaths=") + imageFiles.join(u',').remove(u'"')}};
}

QString FindVolumeRenderer()
{
    // The name is appended as it is, so GetMainDir() has to end with a separator.
    for (const char* name : {"VolumeRenderer.exe", "VolumeRenderer"})
        if (const QString path = GetApplication()->GetMainDir() + QLatin1String(name);
            QFileInfo(path).isFile())
            return path;
    return {};
}

void StartProgram(const ProgramCall& call, const QString& missing)
{
    const QFileInfo program(call.program);
    // Logged before the checks, so that a failed start leaves its command line, too.
    LogInformation({},
        QStringLiteral("Executing external Application. App = %1  CmdLine = %2  WorkDir = %3")
            .arg(call.program, call.arguments.join(u' '), program.path()));
    if (!program.isFile())
        throw Exception(QStringLiteral("%1 ('%2')").arg(missing, call.program));
    if (!QProcess::startDetached(program.absoluteFilePath(), call.arguments, program.absolutePath()))
        throw Exception(QStringLiteral("Executing external Application failed - ") + call.program);
}
