#include "export/ExportRun.h"
#include "export/ExportTexts.h"
#include "export/discs/PatientMediumImageBuilder.h"
#include "foundation/texts/Texts.h"
#include "platform/Exception.h"

#include <QDir>
#include <QFileInfo>
#include <QProcess>

#include <csignal>
#include <sys/prctl.h>

namespace {

const QString kArchiver = QStringLiteral("7zz");

void RaiseFailure(const QString& reason)
{
    throw Exception(Text(text::EncryptionFailed).arg(reason.trimmed()));
}

}

void PackMediumFolder(
    const TExportRun& run, const QString& folder, const QString& archive, const QString& password)
{
    constexpr int kPoll = 50;
    QProcess process;
    // The archiver ends with the workstation: nobody would wait for it any more.
    process.setChildProcessModifier([] { prctl(PR_SET_PDEATHSIG, SIGKILL); });
    process.setWorkingDirectory(folder);
    // The archiver asks for the password, since other users can read a command line.
    process.start(kArchiver,
        {QStringLiteral("a"), QStringLiteral("-tzip"), QStringLiteral("-p"), QStringLiteral("-mx=1"),
            QStringLiteral("-bso0"), QStringLiteral("-bsp0"), QStringLiteral("--"), archive,
            QStringLiteral(".")});
    if (!process.waitForStarted())
        RaiseFailure(kArchiver + QStringLiteral(": ") + process.errorString());
    process.write(password.toLatin1() + '\n');
    process.closeWriteChannel();
    while (!process.waitForFinished(kPoll) && process.state() != QProcess::NotRunning)
        if (run.WasCancelled()) {
            process.kill();
            process.waitForFinished();
            throw EAbort(QStringLiteral("The disc was cancelled."));
        }
    if (process.exitStatus() != QProcess::NormalExit || process.exitCode() != 0
        || !QFileInfo(archive).isFile())
        RaiseFailure(QString::fromLocal8Bit(process.readAllStandardError()));
}
