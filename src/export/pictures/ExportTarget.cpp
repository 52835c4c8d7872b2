/*
 * Settles where an export goes: a start folder is proposed, the user picks a name and agrees to
 * replace what is there, and the folder is tested and remembered. AskExportFile runs these steps
 * in this order and lets a failed folder test raise to its caller. One export is linked to the
 * next by the last directory in the image export settings, which GetExportFolder reads and
 * UseExportFolder writes.
 */
#include "export/pictures/ExportTarget.h"

#include "export/ExportTexts.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/config/viewer/ImageExportConfig.h"
#include "platform/Exception.h"

#include <QDir>
#include <QFileDialog>
#include <QTemporaryFile>

QString GetExportFolder()
{
    for (const QString& folder : {ImageExportConfig().LastDirectory.Get(), GetMyDocumentsDir()})
        if (QFileInfo(folder).isDir())
            return folder;
    return QDir::homePath();
}

void UseExportFolder(const QString& folder)
{
    // The result isn't looked at, since a folder that couldn't be made shows when the probe fails
    // to open.
    QDir().mkpath(folder);
    // A folder that takes no files is told of once, and not for each image.
    QTemporaryFile probe(folder + QStringLiteral("/.XXXXXX"));
    if (!probe.open())
        throw EInOutError(Text(text::FolderTakesNoFiles).arg(folder, probe.errorString()));
    // Reached only when the probe opened, so a folder that takes no files doesn't become the next
    // proposal.
    ImageExportConfig().LastDirectory = folder;
    ImageExportConfig().SaveToDefaultFile();
}

bool MayReplace(const QStringList& fileNames)
{
    QStringList there = fileNames;
    // What remains decides the question: none for 0 files, one with the name for 1, one with the
    // number for more.
    there.removeIf([](const QString& name) { return !QFileInfo::exists(name); });
    if (there.isEmpty())
        return true;
    return AskYesNo(there.size() == 1 ? Text(text::ReplaceFile).arg(QFileInfo(there.front()).fileName())
                                      : Text(text::ReplaceFiles).arg(there.size()));
}

QString AskExportFile(QWidget* parent, const QString& title, const QString& name, const QString& extension)
{
    QString fileName = QDir(GetExportFolder()).filePath(name + extension);
    // Who keeps a file that is there chooses another name.
    do {
        // The extension must be there before the question whether a file is replaced.
        fileName = QFileDialog::getSaveFileName(parent, title, fileName, QStringLiteral("*") + extension,
            nullptr, QFileDialog::DontConfirmOverwrite);
        if (fileName.isEmpty())
            return {};
        // For ".jpg" the name "scan" becomes "scan.jpg", while "scan.JPG" stays as it is.
        if (!fileName.endsWith(extension, Qt::CaseInsensitive))
            fileName += extension;
    } while (!MayReplace({fileName}));
    UseExportFolder(QFileInfo(fileName).path());
    return fileName;
}
