#include "browser/discs/PatientDisc.h"

#include "browser/BrowserTexts.h"
#include "database/records/DiscPasswords.h"
#include "export/ExportRun.h"
#include "foundation/files/DirectoryHelper.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/link/DiscLabel.h"
#include "platform/DataFolder.h"

namespace {

void AskAboutProblems(const TExportRun& run)
{
    const QString problems = run.DescribeProblems();
    if (!problems.isEmpty()
        && !AskOkCancel(problems + QStringLiteral("\n\n") + Text(text::WriteDiscAllTheSame)))
        throw EAbort(QStringLiteral("The user wants no disc that lacks something."));
}

// Packs the images into an encrypted archive, and removes those that anybody could read. After a failure they
// are removed with the folder of the disc. The viewer stands in that archive without the password: as
// everybody has its files, they would tell how to open the rest.
void Encrypt(const TExportRun& run, PatientDisc& disc)
{
    const QString images = disc.folder->GetImages();
    const QString target = disc.folder->GetDisc() + u'/';
    disc.password = MakeRandomPassword();
    PackMediumFolder(
        run, images, disc.folder->GetViewer(), target + QStringLiteral("Data.zip"), disc.password);
    TDirectoryHelper::DeleteDirectory(images, true);
    // An installation may have a program that unpacks the archive, which then goes onto the disc.
    for (const char* name : {"PatUnzip.exe", "Autorun.inf"})
        if (const QString file = DataPath(QStringLiteral("Burning/") + QLatin1String(name));
            IsExistingFile(file))
            CopyWholeFile(file, target + QLatin1String(name));

    const StoredDiscPassword stored =
        StorePassword(disc.patients.names, disc.patients.birthDate, disc.password);
    disc.passwordID = stored.id;
    disc.label = stored.mediumName;
}

}

PatientDisc MakePatientDisc(TExportRun& run, const std::vector<ImageToExport>& images,
    const TPatientMediumOptions& options, bool isEncrypted, const DiscSettings& settings)
{
    PatientDisc disc{.folder = std::make_unique<TDiscFolder>(settings.folder)};
    const QDateTime time = disc.folder->GetTime();
    disc.label = DiscLabelDate(time.date()) + time.toString(QStringLiteral("-HHmmss"));
    const QString folder = isEncrypted ? disc.folder->GetImages() : disc.folder->GetDisc();
    LogMessage({}, QStringLiteral("Patient CD"),
        QStringLiteral("Creating patient medium image in %1...").arg(folder), LogLevel::Information);
    disc.patients = TPatientMediumImageBuilder(options).Build(
        run, images, folder, isEncrypted ? disc.folder->GetViewer() : QString());
    AskAboutProblems(run);
    CopyWholeFile(folder + QStringLiteral("/DICOMDIR"), disc.folder->GetDirectoryCopy());
    if (isEncrypted) {
        run.ShowStep(Text(text::EncryptingDisc));
        Encrypt(run, disc);
    }
    return disc;
}

void WithdrawPassword(const PatientDisc& disc)
{
    if (disc.passwordID == 0)
        return;
    try {
        DeletePassword(disc.passwordID);
    } catch (const Exception& error) {
        LogMessage({}, QStringLiteral("Patient CD"), error.Message(), LogLevel::Error);
    }
}
