/*
 * Writes pictures as JPEG files and carries out the export of one view: ask for a name, take the
 * options of the stored profile, find the full size, render and save. SavePicture raises when the
 * file can't be opened, written or committed. ExportPicture catches such errors, logs them and
 * shows them to the user.
 */
#include "viewer/exchange/SavePicture.h"

#include "foundation/files/CommitFile.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/config/ExportProfiles.h"
#include "platform/Exception.h"
#include "viewer/exchange/MakePicture.h"

#include <QFileDialog>
#include <QImageWriter>

namespace {

// Empty when the user cancels. The extension is there before the question whether a file is replaced.
QString AskFileName(QWidget* parent)
{
    QString name = QFileDialog::getSaveFileName(parent, Text(text::ExportTheActiveImage), {},
        QStringLiteral("JPEG (*.jpg *.jpeg)"), nullptr, QFileDialog::DontConfirmOverwrite);
    if (name.isEmpty())
        return {};
    // "scan.png" becomes "scan.png.jpg", while "SCAN.JPEG" stays as it is.
    if (!name.endsWith(QLatin1String(".jpg"), Qt::CaseInsensitive)
        && !name.endsWith(QLatin1String(".jpeg"), Qt::CaseInsensitive))
        name += QStringLiteral(".jpg");
    const bool mayWrite =
        !QFileInfo::exists(name) || AskYesNo(Text(text::ReplaceFile).arg(QFileInfo(name).fileName()));
    return mayWrite ? name : QString();
}

}

void SavePicture(const QImage& picture, const QString& fileName)
{
    constexpr int kQuality = 95;
    // The data goes to a temporary file first, which QSaveFile drops when an exception leaves
    // before the commit.
    QSaveFile file(fileName);
    if (!file.open(QIODevice::WriteOnly))
        throw EInOutError(file.errorString());
    QImageWriter writer(&file, "jpeg");
    writer.setQuality(kQuality);
    if (!writer.write(picture))
        throw EInOutError(writer.errorString());
    if (!CommitFile(file))
        throw EInOutError(file.errorString());
}

void ExportPicture(const std::shared_ptr<IViewItem>& view, QWidget* parent)
{
    const QString fileName = AskFileName(parent);
    if (fileName.isEmpty())
        return;
    try {
        // A copy: the changes below don't reach the stored profile.
        BitmapExportOptions options = ExportProfiles().FocusedImageExport.options;
        options.includePreprocessingFilter = options.includeStandardFilter = true; // as the user sees it
        // Replaces the size in the profile. The orientation in the options must be final by now,
        // because a quarter turn swaps width and height.
        const QSize size = GetPictureSize(*view, options);
        options.width = size.width();
        options.height = size.height();
        SavePicture(MakePicture(view, options), fileName);
    } catch (const std::exception& error) {
        const QString text = QStringLiteral("ImageExport failed - ") + QString::fromUtf8(error.what());
        LogError(QStringLiteral("ImageExport"), text);
        ShowMessage(text, MessageKind::Error);
    }
}
