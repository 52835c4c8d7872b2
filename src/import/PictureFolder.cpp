/*
 * Collects the pictures in the configured folder and hands them to the import service. Its
 * callback then copies the files reported as opened into a backup folder and, if so configured,
 * deletes the originals.
 */
#include "import/PictureFolder.h"

#include "foundation/files/RollingFileBackup.h"
#include "foundation/services/Messages.h"
#include "foundation/services/PluginServices.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "import/DicomConversion.h"
#include "platform/DataFolder.h"
#include "viewer/studies/ImageImport.h"

#include <QDir>

namespace {

void KeepCopies(const QStringList& files, const QString& folder)
{
    TRollingFileBackup backup(QStringLiteral("ImageBackup"), folder + QStringLiteral("/ImportedFilesBackup"),
        GUIConfig().RawImageAutoImportBackupImageCount);
    backup.BackupFiles(files);
    // Deletion is all or nothing: if one copy fails, every source file stays.
    if (backup.AllBackedUp() && GUIConfig().RawImageAutoImportDeletesSourceFile)
        for (const QString& file : files)
            QFile::remove(file);
}

}

void ImportPictureFolder(IViewerWindow& window)
{
    const QString configured = GUIConfig().RawImageAutoImportPath;
    const QDir folder(ResolvePath(configured));
    if (configured.isEmpty() || !folder.exists())
        return ShowMessage(
            QStringLiteral("Non-DICOM image file import. Directory does not exist: \n") + configured,
            MessageKind::Error);
    QStringList files;
    // Subfolders aren't searched, so the copies in ImportedFilesBackup are not imported again.
    for (const QFileInfo& file : folder.entryInfoList(QDir::Files))
        if (IsPictureFile(file.fileName()))
            files << file.filePath();
    if (files.isEmpty())
        return ShowMessage(QStringLiteral("No non-Dicom image files found in directory:\n") + folder.path());
    // The path is captured by value, so the callback doesn't depend on the local folder object.
    RequireService<IImageImport>("IImageImport")
        ->Open(
            files, window, [path = folder.path()](const QStringList& opened) { KeepCopies(opened, path); });
}
