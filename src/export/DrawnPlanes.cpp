/*
 * Deals with the one-bit planes that lie over an image, and with graphics drawn by the user.
 * Planes kept in spare bits of the pixel words get data of their own, and planes can be blanked
 * outside a rectangle. DrawGraphics paints graphics into a grey picture, which then goes either
 * into a free overlay group or straight into the pixel words. Both ways take a point as drawn when
 * its grey is above 127.
 */
#include "export/DrawnPlanes.h"

#include "filters/measurements/GraphicPainter.h"
#include "filters/measurements/MeasurementSetting.h"
#include "foundation/dicom/DicomObject.h"
#include "interfaces/DataItem.h"
#include "interfaces/TransformInfo.h"

namespace {

constexpr double kUsualScreen = 1024; // a screen shows the whole image on so many pixels

// The first overlay group. The others follow in even steps.
constexpr DicomTag kFirstGroup = 0x60000000;
// The first group that no longer counts: steps of two from 6000 to 601E give sixteen groups.
constexpr DicomTag kEndOfGroups = 0x60200000;
constexpr DicomTag kGroupStep = 0x00020000;
// This and the following are element numbers, to be added to a group: 0x60000000 + 0x0010 is the
// tag for the rows of the first plane.
constexpr DicomTag kRows = 0x0010;
constexpr DicomTag kColumns = 0x0011;
constexpr DicomTag kType = 0x0040;
constexpr DicomTag kOrigin = 0x0050;
constexpr DicomTag kBitsAllocated = 0x0100;
constexpr DicomTag kBitPosition = 0x0102;
constexpr DicomTag kLabel = 0x1500;
constexpr DicomTag kOverlayData = 0x3000;

// Answers for each pixel of a plane in turn whether it is set.
template <class IsSet> void PutPlane(TDataset& image, DicomTag group, std::int64_t pixels, IsSet isSet)
{
    // Rounded up to whole 16-bit words, as the VR OW needs: 16 pixels take 2 bytes, 17 take 4.
    QByteArray bits((pixels + 15) / 16 * 2, '\0');
    for (std::int64_t i = 0; i < pixels; ++i)
        if (isSet(i))
            bits[i / 8] = static_cast<char>(bits[i / 8] | 1 << i % 8);
    image.SetInt(group + kBitsAllocated, 1);
    image.SetInt(group + kBitPosition, 0);
    image.Put(TElement::CreateFromData(group + kOverlayData, bits, VR::OW));
}

void RemoveGroup(TDataset& image, DicomTag group)
{
    // Backwards, because taking an element moves the later ones forward.
    for (int i = image.GetCount() - 1; i >= 0; --i)
        if (TagGroup(image.GetElement(i).GetTag()) == TagGroup(group))
            image.Take(i);
}

}

void SeparateOverlays(TDicomObject& image)
{
    TDataset& data = image.Data();
    for (DicomTag group = kFirstGroup; group < kEndOfGroups; group += kGroupStep) {
        // Sixteen bits allocated and no data of its own mean that the plane lies in the pixel
        // words. Once separated it has one bit allocated, so a second call passes it over.
        if (data.GetInt(group + kBitsAllocated) != 16 || data.HasValue(group + kOverlayData))
            continue;
        const std::int64_t bit = data.GetInt(group + kBitPosition, -1);
        const bool isWhole = data.GetInt(group + kRows) == data.GetInt(tag::Rows)
            && data.GetInt(group + kColumns) == data.GetInt(tag::Columns) && bit >= 0 && bit < 16;
        // The bits can be picked out only if each word of uncompressed pixels belongs to one point
        // of the plane. Otherwise the group is dropped, since its description would point to
        // nothing usable.
        if (!isWhole || image.IsCompressed()) {
            RemoveGroup(data, group);
            continue;
        }
        const QByteArray pixels = image.ReadFrameBytes(0);
        const auto* words = reinterpret_cast<const std::uint16_t*>(pixels.constData());
        // With bit 12, a word of 0x1005 gives 1 and one of 0x0005 gives 0. The pixel words aren't
        // changed here.
        PutPlane(data, group, pixels.size() / 2, [&](std::int64_t i) { return words[i] >> bit & 1; });
    }
}

void CoverOverlays(TDataset& image, const QRect& uncovered)
{
    for (DicomTag group = kFirstGroup; group < kEndOfGroups; group += kGroupStep) {
        TElement* data = image.Find(group + kOverlayData);
        const std::int64_t columns = image.GetInt(group + kColumns);
        const std::int64_t pixels = columns * image.GetInt(group + kRows);
        // Also keeps the divisions below from dividing by zero.
        if (!data || pixels <= 0)
            continue;
        // The origin is stored as row and column, counted from 1: "11\21" becomes x 20 and y 10.
        // Without one the plane starts at the corner of the image.
        const QPoint origin(
            int(image.GetInt(group + kOrigin, 1, 1)) - 1, int(image.GetInt(group + kOrigin, 1, 0)) - 1);
        QByteArray bits = data->GetRawData();
        // The bits of all frames follow each other.
        for (std::int64_t i = 0; i < bits.size() * std::int64_t{8}; ++i)
            if (!uncovered.contains(origin + QPoint(int(i % columns), int(i % pixels / columns))))
                bits[i / 8] = static_cast<char>(bits[i / 8] & ~(1 << i % 8));
        data->SetRawData(std::move(bits));
    }
}

QImage DrawGraphics(IViewItem& view, const std::vector<Graphic>& graphics, Orientation orientation)
{
    const auto image = view.GetImageItem();
    const QSize imageSize(image->GetWidth(), image->GetHeight());
    const QSize size = orientation.Map(imageSize).toSize();
    const auto drawn = FindMeasurements(view);
    GraphicContext context = MakeGraphicContext(view, drawn ? drawn->GetValues().calibration : 0);
    // The view is as large as the turned image, so one pixel of the drawing is one pixel of the
    // image.
    context.transform = std::make_shared<TTransformInfo>(
        TTransformInfo::Placement{.imageSize = imageSize, .viewSize = size, .orientation = orientation});
    context.findTexts = nullptr;
    // Lines and letters grow with the image, so that they look alike on a screen: a longer side of
    // 3072 gives a factor of 3. Below 1024 it stays at 1.
    context.style = DrawingStyle(std::max(std::max(size.width(), size.height()) / kUsualScreen, 1.0));

    QImage drawing(size, QImage::Format_Grayscale8);
    drawing.fill(Qt::black);
    QPainter painter(&drawing);
    for (Graphic graphic : graphics) {
        // Letters of few pixels are rounded, so that they could stick out of a small image.
        if (graphic.kind->settle)
            graphic.kind->settle(context, graphic);
        TakePlaces(context, PaintGraphic(painter, context, graphic, GraphicLook::Printed));
    }
    return drawing;
}

bool HasTypedText(const std::vector<Graphic>& graphics)
{
    // Blanks alone don't count as text.
    return std::ranges::any_of(graphics,
        [](const Graphic& graphic) { return graphic.kind->hasOwnText && !graphic.text.trimmed().isEmpty(); });
}

bool PutOverlay(TDataset& image, const QImage& drawing, const QString& label)
{
    DicomTag group = kFirstGroup;
    // Looks only for planes with data of their own. One that still lies in the pixel words counts
    // as free and is removed below, so SeparateOverlays has to run before if it shall survive.
    while (group < kEndOfGroups && image.Find(group + kOverlayData))
        group += kGroupStep;
    if (group == kEndOfGroups)
        return false;

    RemoveGroup(image, group);
    image.SetInt(group + kRows, drawing.height());
    image.SetInt(group + kColumns, drawing.width());
    image.SetString(group + kType, QStringLiteral("G"));
    if (!label.isEmpty())
        image.SetString(group + kLabel, label);
    // Two 16-bit ones, low byte first: row 1, column 1. The length is given because the zeros
    // would end the text early.
    image.Put(TElement::CreateFromData(group + kOrigin, QByteArray("\1\0\1\0", 4), VR::SS));
    const int width = drawing.width();
    PutPlane(image, group, std::int64_t{width} * drawing.height(),
        [&](std::int64_t i) { return drawing.constScanLine(int(i / width))[i % width] > 127; });
    return true;
}

// Needs uncompressed pixels of 16 bits, with rows as wide as the drawing, because positions are
// computed from the drawing's width.
void BurnIn(TDataset& image, const QImage& drawing, std::uint16_t value, int edge, std::uint16_t edgeValue)
{
    TElement& element = *image.Find(tag::PixelData);
    QByteArray pixels = element.GetRawData();
    auto* const words = reinterpret_cast<std::uint16_t*>(pixels.data());
    const auto fill = [&](QPoint shift, std::uint16_t ink) {
        // Only where the drawing and its shifted copy overlap, so neither is left: at a width of
        // 100 and a shift of 1, x runs from 1 to 99 and reads 0 to 98.
        const QRect shown = drawing.rect() & drawing.rect().translated(shift);
        for (int y = shown.top(); y <= shown.bottom(); ++y) {
            const uchar* row = drawing.constScanLine(y - shift.y());
            for (int x = shown.left(); x <= shown.right(); ++x)
                if (row[x - shift.x()] > 127)
                    words[std::int64_t{y} * drawing.width() + x] = ink;
        }
    };
    // The edge goes in first, as four copies shifted diagonally; the ink follows on top. In the
    // other order the edge of one stroke would wipe out parts of its neighbours.
    for (const QPoint side : {QPoint(-1, -1), QPoint(1, -1), QPoint(-1, 1), QPoint(1, 1)})
        fill(side * edge, edgeValue);
    fill({}, value);
    element.SetRawData(std::move(pixels));
}
