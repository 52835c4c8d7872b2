#include "export/DrawnPlanes.h"

#include "filters/measurements/GraphicPainter.h"
#include "filters/measurements/MeasurementSetting.h"
#include "foundation/dicom/Dataset.h"
#include "interfaces/DataItem.h"
#include "interfaces/TransformInfo.h"

namespace {

constexpr double kUsualScreen = 1024; // pixels on which the whole image is seen

}

QImage DrawGraphics(IViewItem& view, const std::vector<Graphic>& graphics, Orientation orientation)
{
    const auto image = view.GetImageItem();
    const QSize imageSize(image->GetWidth(), image->GetHeight());
    const QSize size = orientation.Map(imageSize).toSize();
    const auto drawn = FindMeasurements(view);
    GraphicContext context = MakeGraphicContext(view, drawn ? drawn->GetValues().calibration : 0);
    context.transform = std::make_shared<TTransformInfo>(
        TTransformInfo::Placement{.imageSize = imageSize, .viewSize = size, .orientation = orientation});
    context.style = DrawingStyle(std::max(std::max(size.width(), size.height()) / kUsualScreen, 1.0));

    QImage drawing(size, QImage::Format_Grayscale8);
    drawing.fill(Qt::black);
    QPainter painter(&drawing);
    for (const Graphic& graphic : graphics)
        PaintGraphic(painter, context, graphic, GraphicLook::Mask);
    return drawing;
}

bool PutOverlay(TDataset& image, const QImage& drawing)
{
    DicomTag group = 0x60000000;
    while (image.Find(group + 0x3000))
        if ((group += 0x00020000) == 0x60200000)
            return false;

    const std::int64_t pixels = std::int64_t{drawing.width()} * drawing.height();
    QByteArray bits((pixels + 15) / 16 * 2, '\0');
    std::int64_t bit = 0;
    for (int y = 0; y < drawing.height(); ++y) {
        const uchar* row = drawing.constScanLine(y);
        for (int x = 0; x < drawing.width(); ++x, ++bit)
            if (row[x] > 127)
                bits[bit / 8] = static_cast<char>(bits[bit / 8] | 1 << bit % 8);
    }
    image.SetInt(group + 0x0010, drawing.height());
    image.SetInt(group + 0x0011, drawing.width());
    image.SetString(group + 0x0040, QStringLiteral("G"));
    image.Put(TElement::CreateFromData(group + 0x0050, QByteArray("\1\0\1\0", 4), VR::SS));
    image.SetInt(group + 0x0100, 1);
    image.SetInt(group + 0x0102, 0);
    image.Put(TElement::CreateFromData(group + 0x3000, bits, VR::OW));
    return true;
}

void BurnIn(TDataset& image, const QImage& drawing, QPoint shift, std::uint16_t value)
{
    TElement& element = *image.Find(tag::PixelData);
    QByteArray pixels = element.GetRawData();
    auto* const words = reinterpret_cast<std::uint16_t*>(pixels.data());
    const QRect shown = drawing.rect() & drawing.rect().translated(shift);
    for (int y = shown.top(); y <= shown.bottom(); ++y) {
        const uchar* row = drawing.constScanLine(y - shift.y());
        for (int x = shown.left(); x <= shown.right(); ++x)
            if (row[x - shift.x()] > 127)
                words[std::int64_t{y} * drawing.width() + x] = value;
    }
    element.SetRawData(std::move(pixels));
}
