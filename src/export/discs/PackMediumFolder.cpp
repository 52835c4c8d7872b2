#include "export/ExportRun.h"
#include "export/ExportTexts.h"
#include "export/discs/PatientMediumImageBuilder.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/ini/IniFile.h"
#include "foundation/texts/Texts.h"
#include "platform/Exception.h"

#include <QDirIterator>
#include <QFileInfo>
#include <QProcess>
#include <QRandomGenerator>

#include <csignal>
#include <sys/prctl.h>

namespace {

const QString kArchiver = QStringLiteral("7zz");

void RaiseFailure(const QString& reason)
{
    throw Exception(Text(text::EncryptionFailed).arg(reason.trimmed()));
}

// Answers what the archiver prints.
QByteArray RunArchiver(
    const TExportRun& run, const QString& folder, const QStringList& arguments, const QString& password = {})
{
    constexpr int kPoll = 50;
    QProcess process;
    // The archiver ends with the workstation: nobody would wait for it any more.
    process.setChildProcessModifier([] { prctl(PR_SET_PDEATHSIG, SIGKILL); });
    process.setWorkingDirectory(folder);
    process.start(kArchiver, arguments);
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
    if (process.exitStatus() != QProcess::NormalExit || process.exitCode() != 0)
        RaiseFailure(QString::fromLocal8Bit(process.readAllStandardError()));
    return process.readAllStandardOutput();
}

void Pack(const TExportRun& run, const QString& folder, const QString& archive, const QString& password)
{
    QStringList arguments{QStringLiteral("a"), QStringLiteral("-tzip"), QStringLiteral("-mx=1"),
        QStringLiteral("-bso0"), QStringLiteral("-bsp0")};
    if (!password.isEmpty()) // the archiver asks for it, since other users can read a command line
        arguments << QStringLiteral("-p");
    RunArchiver(run, folder, arguments << QStringLiteral("--") << archive << QStringLiteral("."), password);
    if (!QFileInfo(archive).isFile())
        RaiseFailure({});
}

// The encrypted files that the archiver couldn't make any smaller.
QStringList FindUncompressed(const TExportRun& run, const QString& folder, const QString& archive)
{
    const QByteArray list = RunArchiver(run, folder,
        {QStringLiteral("l"), QStringLiteral("-slt"), QStringLiteral("-ba"), QStringLiteral("--"), archive});
    QStringList files;
    for (const QString& entry : QString::fromLocal8Bit(list).split(QStringLiteral("\n\n")))
        if (entry.contains(QLatin1String("\nMethod = ZipCrypto Store")))
            files << entry.trimmed().section(u'\n', 0, 0).mid(sizeof "Path = " - 1);
    return files;
}

// Whoever knows the program can guess all that settings beside an image say. The archive tells a checksum of
// them, by which he would see that he is right.
void MakeUnguessable(const QString& iniFile)
{
    std::array<quint32, 64> letters;
    QRandomGenerator::system()->fillRange(letters.data(), letters.size());
    const auto bytes = QByteArray::fromRawData(reinterpret_cast<char*>(letters.data()), sizeof letters);
    QFile file(iniFile);
    if (!file.open(QFile::Append) || file.write("\r\n;" + bytes.toBase64() + "\r\n") < 0 || !file.flush())
        throw EInOutError(QStringLiteral("Can't write the file %1.").arg(iniFile));
}

// Lets the archiver make an image smaller.
void Pad(const QString& fileName, int share)
{
    constexpr qint64 kLeast = 4096;
    TDicomObject image;
    image.LoadFromFile(fileName);
    const qint64 size = kLeast + QFileInfo(fileName).size() / share / 2 * 2;
    image.Data().Put(TElement::CreateFromData(tag::DataSetTrailingPadding, QByteArray(size, '\0'), VR::OB));
    image.SaveToFile(fileName);
}

}

// The cipher of such archives falls when some of what it hides is known.
void PackMediumFolder(const TExportRun& run, const QString& images, const QString& viewer,
    const QString& archive, const QString& password)
{
    for (QDirIterator files(images, QDir::Files, QDirIterator::Subdirectories); files.hasNext();)
        if (const QString file = files.next(); MayBeIniFile(file))
            MakeUnguessable(file);
    for (int share = 1000;; share /= 10) {
        QFile::remove(archive); // the archiver would need room for both
        if (QFileInfo::exists(viewer))
            Pack(run, viewer, archive, {});
        Pack(run, images, archive, password);
        const QStringList uncompressed = FindUncompressed(run, images, archive);
        if (uncompressed.isEmpty() || share == 1)
            return;
        for (const QString& file : uncompressed) // any image begins like all others
            Pad(images + u'/' + file, share);
    }
}
