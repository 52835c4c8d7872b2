#include "acquisition/AcquisitionTexts.h"
#include "acquisition/drivers/Scanners.h"
#include "acquisition/exposure/ExposureFile.h"
#include "acquisition/exposure/FtpDownload.h"
#include "acquisition/images/DicomScan.h"
#include "acquisition/images/FormerFiles.h"
#include "acquisition/run/ScanBackup.h"
#include "acquisition/run/ScanLog.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/config/exchange/FtpClientConfig.h"
#include "frame/link/InstalledProgram.h"
#include "frame/services/ServiceAccessors.h"
#include "platform/DataFolder.h"

#include <QDeadlineTimer>
#include <QDir>
#include <QProcess>

namespace {

const QStringList kExposureFiles = {QStringLiteral("*.xml")};

QString NameOfFile(const QString& remotePath)
{
    return QString(remotePath).replace(u'\\', u'/').section(u'/', -1);
}

QString ExposurePath(const QString& folder)
{
    return ResolvePath(folder + u'/' + NameOfFile(Config<TFtpClientConfig>().FTPFileName));
}

ScannedImage Read(const ScanFile& file)
{
    return ReadDicomScan(file.path);
}

ScannerCall Call(const ScanOrder& order)
{
    const ScannerSetup& scanner = order.scanner;
    if (!scanner.program.isEmpty())
        QFile::remove(ExposurePath(scanner.imageFolder)); // of an earlier patient
    return {.program = scanner.program, .arguments = {scanner.imageFolder + QStringLiteral("/import.dcm")}};
}

// A script that opens or closes the way to the generator.
void RunScript(const QString& name, const ScannerSetup& scanner, const std::stop_token& stop)
{
    constexpr std::chrono::seconds kPatience(30);
    constexpr int kLook = 50; // ms
    if (name.isEmpty() || scanner.program.isEmpty())
        return;
    QProcess script;
    script.setWorkingDirectory(QFileInfo(scanner.program).path());
    StartInstalled(script, ResolvePath(script.workingDirectory() + u'/' + NameOfFile(name)), {});
    for (const QDeadlineTimer end(kPatience); !script.waitForFinished(kLook);)
        if (script.state() == QProcess::NotRunning || end.hasExpired() || stop.stop_requested())
            return;
}

void Download(const ScannerSetup& scanner, const QString& target, const std::stop_token& stop)
{
    const auto& settings = Config<TFtpClientConfig>();
    const FtpServer server{.host = settings.FTPHOST,
        .user = settings.FTPUSER,
        .password = settings.FTPPSW,
        .isPassive = QString(settings.FTPMode).toUpper() == u"P"};
    RunScript(settings.FTPConnectBatchFileName, scanner, stop);
    const auto disconnect =
        qScopeGuard([&] { RunScript(settings.FTPDisconnectBatchFileName, scanner, stop); });
    FetchByFtp(server, settings.FTPFileName, target,
        GetApplication()->GetConfigDir() + QStringLiteral("FTPCLient.log"), stop);
}

// A backup has the file of its images, which may have been set up under another name then.
QString FindInBackup(const QString& folder)
{
    const QString path = ExposurePath(folder);
    const QStringList names = QDir(folder).entryList(kExposureFiles, QDir::Files);
    return QFileInfo(path).isFile() || names.size() != 1 ? path : folder + u'/' + names.first();
}

Exposure GetExposure(const ScanOrder& order, const QString& image, const std::stop_token& stop)
{
    const QString folder = QFileInfo(image).path();
    Exposure exposure;
    const auto fail = [&exposure](const QString& text) {
        WriteScanLog(text);
        exposure.problems += text;
        return exposure;
    };
    const auto& settings = Config<TFtpClientConfig>();
    const bool isBackup = IsBackup(folder);
    const QString path = isBackup ? FindInBackup(folder) : ExposurePath(folder);
    if (settings.ReadDoseData && !isBackup) {
        QFile::remove(path); // of an earlier patient
        try {
            Download(order.scanner, path, stop);
        } catch (const Exception& error) {
            return fail(QStringLiteral("Could not read exposure datafile %1  %2")
                            .arg(settings.FTPFileName, error.Message()));
        }
    }
    if (!QFileInfo(path).isFile() || GetFormerSideFiles().Contain(path))
        return exposure;
    try {
        ExposureFile file = ReadExposureFile(path);
        QStringList doubts;
        if (!file.isIntact)
            doubts += QStringLiteral("Dose datafile checksum error");
        // Where somebody else leaves it, it may come after its image and lie there when the next one comes.
        if (!isBackup && order.scanner.program.isEmpty() && IsMuchOlder(path, image))
            doubts += Text(text::ExposureFileIsOld);
        if (doubts.isEmpty()
            || AskYesNo(doubts.join(u'\n') + QStringLiteral("\n\n") + Text(text::UseValuesNevertheless)))
            exposure.values = std::move(file.values);
    } catch (const Exception& error) {
        return fail(QStringLiteral("Could not parse exposure datafile! ") + error.Message());
    }
    return exposure;
}

}

ScannerDriver TeleopticScanner()
{
    return {.type = 8,
        .modality = "DX",
        .masks = {QStringLiteral("*.DCM")},
        .sideFiles = kExposureFiles,
        .read = Read,
        .call = Call,
        .getExposure = GetExposure,
        .describe = DescribeDicomScan};
}
