/*
 * Fills the folder of a disc: first the viewer if it is wanted, then the images, and last the
 * directory, which is made from the images that were really written. Each image is a step of the
 * run, so the run's state tells Build afterwards whether the loop ended early. The agreed patients
 * are checked twice, before an image is written and again with the patients that the directory
 * names. The result tells whose images are on the disc.
 */
#include "export/discs/PatientMediumImageBuilder.h"

#include "export/DicomDir.h"
#include "export/ExportRun.h"
#include "export/ExportTexts.h"
#include "foundation/files/DirectoryHelper.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/identity/PersonName.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/config/viewer/ViewerInternalConfig.h"
#include "interfaces/ImageNames.h"

#include <QCoreApplication>
#include <QDir>
#include <QFileInfo>

namespace {

void RequireGoingOn(const TExportRun& run)
{
    if (run.WasCancelled())
        throw EAbort(QStringLiteral("The disc was cancelled."));
}

// Removes what was written of an image that failed: other programs couldn't open it.
void AddImage(const ImageToExport& image, TUidMapper& series, const DicomExportProfile& profile,
    const QString& fileName, TAgreedPatients& patients, TStoreImages& written, TExportRun& run)
{
    try {
        const TStoredImageFile file(image);
        // An image that may not leave is skipped without a note, and isn't counted as written.
        if (!patients.MayLeave(file.GetPatient()))
            return;
        // The file joins the written ones only after a full export, so the directory never gets
        // one that failed.
        const QString note = file.Export(series, profile, fileName);
        written.AddFile(fileName);
        if (!note.isEmpty())
            run.AddNote(file.GetName() + QStringLiteral(": ") + note);
    } catch (...) {
        // The export may have failed at any point, so the image and both companion files beside it
        // are removed, whether they exist or not. The exception then goes on to the run's step.
        const QFileInfo target(fileName);
        QFile::remove(fileName);
        for (const Companion companion : {Companion::ViewSettings, Companion::Measurements})
            QFile::remove(target.path() + u'/' + CompanionFileName(target.fileName(), companion));
        throw;
    }
}

// Images that come from one folder share a folder on the disc.
TStoreImages AddImages(TExportRun& run, const std::vector<ImageToExport>& images,
    const DicomExportProfile& profile, const QString& folder, TAgreedPatients& patients)
{
    TStoreImages written;
    TUidMapper series;
    QStringList sources;
    for (std::size_t i = 0; i < images.size(); ++i) {
        const QFileInfo source(images[i].fileName);
        // The place of the source folder in this list is its number on the disc. Images from /a,
        // /b and /a get the folder numbers 0, 1 and 0, and the image numbers 0, 1 and 2, which run
        // on through all folders.
        if (!sources.contains(source.path()))
            sources << source.path();
        const QString name = MediumFileName(int(sources.indexOf(source.path())), int(i));
        // The name may have backslashes between its parts, which wouldn't separate folders here.
        const QString target = folder + u'/' + QString(name).replace(u'\\', u'/');
        // When the step answers false the remaining images are left out. Build finds the reason by
        // asking the run.
        if (!run.Do(source.fileName(),
                [&] { AddImage(images[i], series, profile, target, patients, written, run); }))
            break;
    }
    return written;
}

// Answers the patients whose images the directory names.
std::vector<ImagedPatient> WriteDirectory(const TStoreImages& images, const QString& folder, TExportRun& run)
{
    const DicomDirResult result = WriteDicomDir(images, folder, {.institution = QStringLiteral("Korvu, '")});
    // Such a file stays on the disc, but the user is told that the directory lacks it.
    for (const QString& file : result.unreadableFiles)
        run.AddNote(Text(text::NotInDirectory).arg(QFileInfo(file).fileName()));
    return result.patients;
}

// The names in one line. Two patients may have the same one, which then stands there once.
PatientsOnMedium Describe(std::vector<ImagedPatient> patients)
{
    // Upper case keeps "doe" and "DOE" together in the order; the names themselves stay as they
    // are.
    std::ranges::sort(
        patients, {}, [](const ImagedPatient& patient) { return patient.identity.name.toUpper(); });
    QStringList names;
    for (const ImagedPatient& patient : patients)
        if (const QString name = PersonNameToDisplayText(patient.identity.name);
            !name.isEmpty() && !names.contains(name))
            names << name;
    // Patients count here, not names: two patients who are both called "Doe, Ann" give one name
    // and no birth date.
    const QDate birthDate = patients.size() == 1 ? DateOfDicomText(patients.front().birthDate) : QDate();
    return {names.join(QStringLiteral(", ")), birthDate, std::move(patients)};
}

// Without these macros images look otherwise in the viewer on the disc.
void CopyFilterMacros(const QString& folder)
{
    // The viewer must have been copied before, since its "program" folder is looked for. If that,
    // the setting or the macro file is missing, nothing happens and nobody is told.
    const QString macros = DataPath(kFilterMacroIni);
    const QString program = folder + QStringLiteral("/program");
    if (!ViewerInternalConfig().CopyLatestFilterMakroDataToPatientCDTemplateFolder || !IsExistingFile(macros)
        || !QFileInfo(program).isDir())
        return;
    const QString target = program + QStringLiteral("/data/") + kFilterMacroIni;
    QDir().mkpath(QFileInfo(target).path());
    CopyWholeFile(macros, target);
}

}

PatientsOnMedium TPatientMediumImageBuilder::Build(TExportRun& run, const std::vector<ImageToExport>& images,
    const QString& folder, const QString& viewerFolder) const
{
    QDir().mkpath(folder);
    if (const QString viewer = GetCDFolder(); m_options.copyCDFolder && !viewer.isEmpty()) {
        // Without a folder of its own the viewer lies on the disc among the images.
        const QString target = viewerFolder.isEmpty() ? folder : viewerFolder;
        QDir().mkpath(target);
        TDirectoryHelper::CopyDirectory(viewer, target, true, [&run] { RequireGoingOn(run); });
        CopyFilterMacros(target);
    }
    TAgreedPatients patients(m_options.patients);
    const TStoreImages written = AddImages(run, images, m_options.profile, folder, patients);
    // The order of these checks matters: a run that was cancelled or ran out of space may have no
    // image either, and would then be reported with the wrong reason.
    RequireGoingOn(run);
    // Some images may have been written by now, but a disc that lacks the rest isn't passed on.
    if (run.IsDiskFull())
        throw Exception(Text(text::DiskIsFull));
    // This also happens when all images failed or belong to patients who may not leave.
    if (written.GetCount() == 0)
        throw Exception(Text(text::NoImageForDisc));
    std::vector<ImagedPatient> named = WriteDirectory(written, folder, run);
    // An image may have been corrected just while it was copied.
    if (!std::ranges::all_of(named, [&](const auto& patient) { return patients.MayLeave(patient); }))
        throw EAbort(QStringLiteral("The disc has images that the user doesn't want on it."));
    return Describe(std::move(named));
}

QString TPatientMediumImageBuilder::GetCDFolder()
{
    const QString name = QStringLiteral("CD");
    // The data folder goes before the program's own. A folder that is missing counts as empty, so
    // both cases lead on to the next one.
    for (const QString& folder :
        {DataPath(name), QDir(QCoreApplication::applicationDirPath()).filePath(name)})
        if (!QDir(folder).isEmpty())
            return folder;
    return {};
}
