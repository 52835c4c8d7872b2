#include "viewer/exchange/SavePicture.h"

#include "filters/transform/TransformationFilter.h"
#include "foundation/files/CommitFile.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataItem.h"
#include "platform/Exception.h"

#include <QFileDialog>
#include <QImageWriter>

namespace {

// The whole image without margins, turned as the view has it.
std::shared_ptr<TLTransformationFS> WholeImage(const IViewItem& view)
{
    const auto setting =
        std::dynamic_pointer_cast<TLTransformationFS>(GetLTransformFilter()->CreateFilterSetting());
    TransformationValues values;
    values.orientation = view.GetTransformInfo()->GetOrientation();
    const auto image = view.GetImageItem();
    if (const QSizeF content = GetContentSize(*image);
        content != QSizeF(image->GetWidth(), image->GetHeight())) {
        const QSizeF spacing = image->GetFrameFacts(view.GetFrameIndex()).pixelSpacing;
        values.room = {content.width() * spacing.width(), content.height() * spacing.height()};
    }
    setting->SetValues(values);
    return setting;
}

// Pixels that aren't square are stretched, as on the screen.
QSize SizeOf(const IViewItem& view)
{
    const auto image = view.GetImageItem();
    const QPointF aspect = GetPixelAspect(*image, view.GetFrameIndex());
    const QSizeF content = GetContentSize(*image);
    const QSizeF size(content.width() * aspect.x(), content.height() * aspect.y());
    return view.GetTransformInfo()->GetOrientation().Map(size).toSize();
}

// Empty when the user cancels. The extension is there before the question whether a file is replaced.
QString AskFileName(QWidget* parent)
{
    QString name = QFileDialog::getSaveFileName(parent, Text(text::ExportTheActiveImage), {},
        QStringLiteral("JPEG (*.jpg *.jpeg)"), nullptr, QFileDialog::DontConfirmOverwrite);
    if (name.isEmpty())
        return {};
    if (!name.endsWith(QLatin1String(".jpg"), Qt::CaseInsensitive)
        && !name.endsWith(QLatin1String(".jpeg"), Qt::CaseInsensitive))
        name += QStringLiteral(".jpg");
    const bool mayWrite =
        !QFileInfo::exists(name) || AskYesNo(Text(text::ReplaceFile).arg(QFileInfo(name).fileName()));
    return mayWrite ? name : QString();
}

}

QImage MakePicture(IViewItem& view)
{
    const QSize size = SizeOf(view);
    const auto target = GetBufferAllocator()->AllocBitmapBuffer(size.width(), size.height());
    if (!target || view.FilterInto(*target, false, {WholeImage(view)}) != RenderResult::Done)
        throw Exception(QStringLiteral("The image can't be rendered."));
    return target->GetImage().copy();
}

void SavePicture(const QImage& picture, const QString& fileName)
{
    constexpr int kQuality = 95;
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

void ExportPicture(IViewItem& view, QWidget* parent)
{
    const QString fileName = AskFileName(parent);
    if (fileName.isEmpty())
        return;
    try {
        SavePicture(MakePicture(view), fileName);
    } catch (const std::exception& error) {
        const QString text = QStringLiteral("ImageExport failed - ") + QString::fromUtf8(error.what());
        LogError(QStringLiteral("ImageExport"), text);
        ShowMessage(text, MessageKind::Error);
    }
}
