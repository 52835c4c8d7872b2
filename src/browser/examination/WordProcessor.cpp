#include "browser/examination/WordProcessor.h"

#include "platform/Exception.h"

#include <QFileInfo>
#include <QProcess>
#include <QStandardPaths>
#include <QUrl>

namespace {

const QString kProgram = QStringLiteral("soffice");
constexpr int kLongest = 120'000; // milliseconds

}

bool HasWordProcessor()
{
    return !QStandardPaths::findExecutable(kProgram).isEmpty();
}

QString ConvertDocument(const QString& document, const QString& format, const QString& folder)
{
    // With the user's own settings, an open word processor would take the work over or refuse it.
    const QUrl settings = QUrl::fromLocalFile(folder + QStringLiteral("/settings"));
    QProcess program;
    program.setProcessChannelMode(QProcess::MergedChannels);
    program.start(kProgram,
        {QStringLiteral("-env:UserInstallation=") + settings.toString(QUrl::FullyEncoded),
            QStringLiteral("--headless"), QStringLiteral("--convert-to"), format, QStringLiteral("--outdir"),
            folder, document});
    const bool hasEnded = program.waitForFinished(kLongest);
    const QString result = folder + u'/' + QFileInfo(document).completeBaseName() + u'.' + format;
    // The program ends with 0 even when it has written nothing.
    if (!hasEnded || program.exitCode() != 0 || !QFileInfo(result).isFile())
        throw Exception(QStringLiteral("%1: %2").arg(
            kProgram, hasEnded ? QString::fromUtf8(program.readAll()).trimmed() : program.errorString()));
    return result;
}
