/*
 * Turns a copy of an image object into a new image that looks like the view. Render first notes
 * the origin in the header while the old UIDs and the old transfer syntax are still there, then
 * replaces the pixels, covers what lies outside the shutters, turns the image and finally draws
 * markers and measurements on the turned result. Grey values pass through one table that
 * MakeValues builds, and the matching window goes into the header. The steps share the dataset and
 * read what earlier ones wrote, so their order matters.
 */
#include "export/ViewRenderer.h"

#include "data/codecs/FrameCodec.h"
#include "data/container/DataContainer.h"
#include "export/DrawnPlanes.h"
#include "export/GreyPixels.h"
#include "export/TurnImage.h"
#include "filters/measurements/Shutter.h"
#include "filters/windowlevel/WindowLevelFilter.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/frames/FrameHeader.h"
#include "interfaces/TransformInfo.h"

#include <QRegion>

#include <numeric>

namespace {

// The buffer holds signed pixels moved up by this much, so that they fit into unsigned 16 bits: -1
// becomes 32767, and 0 becomes 32768.
constexpr int kSignedOffset = 32768;

// These elements were true of the old pixels only: extreme values, the icon, places of compressed frames,
// signatures.
constexpr DicomTag kOutdated[] = {tag::SmallestValidPixelValue, tag::LargestValidPixelValue,
    tag::SmallestImagePixelValue, tag::LargestImagePixelValue, tag::SmallestPixelValueInSeries,
    tag::LargestPixelValueInSeries, tag::SmallestImagePixelValueInPlane, tag::LargestImagePixelValueInPlane,
    tag::IconImageSequence, tag::MACParametersSequence, tag::ExtendedOffsetTable,
    tag::ExtendedOffsetTableLengths, tag::DigitalSignaturesSequence};

// These elements tell which colours the numbers of a palette stand for.
constexpr DicomTag kPalette[] = {tag::RedPaletteColorLookupTableDescriptor,
    tag::GreenPaletteColorLookupTableDescriptor, tag::BluePaletteColorLookupTableDescriptor,
    tag::PaletteColorLookupTableUID, tag::RedPaletteColorLookupTableData,
    tag::GreenPaletteColorLookupTableData, tag::BluePaletteColorLookupTableData,
    tag::SegmentedRedPaletteColorLookupTableData, tag::SegmentedGreenPaletteColorLookupTableData,
    tag::SegmentedBluePaletteColorLookupTableData};

// MONOCHROME1 shows the lowest values white, MONOCHROME2 shows them black.
const QLatin1String kMonochrome1("MONOCHROME1");
const QLatin1String kMonochrome2("MONOCHROME2");

// Makes a copy of the source into what the view shows.
class ViewRenderer
{
public:
    // The view must have an image. The parts aren't const because Render empties the measurements
    // when they can't be stored.
    ViewRenderer(IViewItem& view, ViewParts& parts, TDicomObject& object)
        : m_view(view)
        , m_image(*view.GetImageItem())
        , m_parts(parts)
        , m_object(object)
        , m_data(object.Data())
        , m_frame(view.GetImageItem(), view.GetFrameIndex())
    {
    }

    void Render()
    {
        // Goes first: it reads the transfer syntax and the compressed bytes, both of which
        // PutPixels replaces.
        MarkAsDerived();
        // Needs the object with its old pixel data, so it can't wait until new pixels are put.
        SeparateOverlays(m_object);
        m_image.GetPixelDescription().IsColour() ? PutColours() : PutGreys();
        // The shutter is found in the coordinates of the unturned image, and rows still have the
        // old width here, so this comes before the turn.
        if (m_parts.isCovered)
            CoverOutsideShutter();
        TurnImage(m_data, m_parts.orientation);
        // Markers and measurements are drawn with the orientation already applied, so they fit
        // only the turned pixels. Drawn earlier, they would be turned twice.
        if (!m_parts.markers.empty())
            BurnMarkers();
        // If there is no overlay for them, the list is emptied. RemoveParts then leaves these
        // measurements in the view instead of deleting them.
        if (!m_parts.measurements.empty()
            && !PutOverlay(m_data, DrawGraphics(m_view, m_parts.measurements, m_parts.orientation),
                HasTypedText(m_parts.measurements) ? QString() : kMeasurementsLabel))
            m_parts.measurements.clear();
    }

private:
    void MarkAsDerived()
    {
        // Only the first value is exchanged: ORIGINAL\PRIMARY\AXIAL becomes DERIVED\PRIMARY\AXIAL.
        // Enhanced objects have a second such element for the frame.
        for (TElement* type : {m_data.Find(tag::ImageType), FindFrameElement(m_data, 0, tag::FrameType)})
            if (type)
                type->SetAsString(QStringLiteral("DERIVED\\") + type->GetAsString().section(u'\\', 1));
        for (const DicomTag tag : kOutdated)
            m_data.Remove(tag);
        m_data.SetString(tag::Manufacturer, QStringLiteral("KESTRIVO medical solutions"));
        m_data.SetString(tag::SoftwareVersions, GetDicomSoftwareVersion());
        MarkLossySource();
        NameSource();
    }

    // Names the source, so that findings on it are shown on the new image, too. A source that was never
    // stored is known to nobody.
    void NameSource()
    {
        if (OwnsFile(m_image))
            return;
        TDataset& source = m_data.MakeSequence(tag::SourceImageSequence).Add();
        source.SetString(tag::ReferencedSOPClassUID, m_data.GetString(tag::SOPClassUID));
        // This must still be the UID of the source. The object may get a new one only after
        // rendering, or the image would name itself as its source.
        source.SetString(tag::ReferencedSOPInstanceUID, m_data.GetString(tag::SOPInstanceUID));
        source.SetString(tag::SpatialLocationsPreserved, QStringLiteral("YES"));
    }

    // Some programs tell of a lossy compression only by the transfer syntax, which the new image doesn't
    // keep.
    void MarkLossySource()
    {
        // A source that already tells of its loss keeps its own ratio and method.
        if (!IsLossySyntax(m_object.GetTransferSyntax())
            || m_data.GetString(tag::LossyImageCompression) == u"01")
            return;
        const bool isJpeg = FindFrameCodec(m_object.GetTransferSyntax()) == FrameCodec::Jpeg;
        // At least 1, so that an empty frame doesn't lead to a division by zero. A frame of 500000
        // bytes stored in 50000 gives a ratio of 10.
        const double size = std::max<double>(m_object.ReadFrameBytes(0).size(), 1);
        m_data.SetString(tag::LossyImageCompression, QStringLiteral("01"));
        m_data.SetFloat(tag::LossyImageCompressionRatio, m_object.GetPixelDescription().FrameSize() / size);
        m_data.SetString(tag::LossyImageCompressionMethod,
            isJpeg ? QStringLiteral("ISO_10918_1") : QStringLiteral("ISO_15444_1"));
    }

    // The range of what the pixels can hold, as values of the buffer.
    PixelRange PossibleValues() const
    {
        const PixelDescription& pixels = m_image.GetPixelDescription();
        // With 12 bits the count is 4096. Unsigned pixels then range from 0 to 4095, signed ones
        // from 30720 to 34815, which stand for -2048 to 2047.
        const int count = 1 << pixels.bitsStored;
        const int lowest = pixels.isSigned ? kSignedOffset - count / 2 : 0;
        return {lowest, lowest + count - 1};
    }

    // A table with the stored value for each value of the buffer.
    std::vector<std::uint16_t> MakeValues()
    {
        const PixelRange possible = PossibleValues();
        const int offset = m_image.GetPixelDescription().isSigned ? kSignedOffset : 0;
        std::vector<std::uint16_t> values(65536);
        // Each value stands for itself at first, so without a window the pixels keep their
        // numbers.
        std::iota(values.begin(), values.end(), 0);
        if (m_parts.withWindow)
            ApplyWindow(values, possible);
        // Holds the results within the stored bits and takes the offset off again. A signed 12-bit
        // pixel of -2048 is 30720 in the buffer and is stored as 0xF800.
        for (std::uint16_t& value : values)
            value = static_cast<std::uint16_t>(
                std::clamp<int>(value, possible.minimum, possible.maximum) - offset);

        // Padding is found by comparing pixels with these elements, so their numbers must go
        // through the same table as the pixels. The index is limited to the table because the
        // header could name a value beyond it.
        if (const auto padding = ReadPadding(m_data)) {
            const auto put = [&](DicomTag tag, int stored) {
                const std::uint16_t value = values[std::clamp(stored + offset, 0, 65535)];
                if (m_data.HasValue(tag))
                    m_data.Find(tag)->SetRawData({reinterpret_cast<const char*>(&value), sizeof value});
            };
            put(tag::PixelPaddingValue, padding->minimum);
            put(tag::PixelPaddingRangeLimit, padding->maximum);
        }
        return values;
    }

    // The curve goes into the values, the window into the header.
    void ApplyWindow(std::vector<std::uint16_t>& values, PixelRange possible)
    {
        // AutoWindow writes into the view's setting, therefore the window is read anew afterwards.
        if (GetShownWindow(m_view).window <= 0) // the view was never on screen
            GetWindowLevelFilter()->AutoWindow(m_view, SettingScope::View);
        const WindowLevelValues shown = GetShownWindow(m_view);
        // Comes before the curve is straightened, because that is told the new interpretation. It
        // also applies when a table is shown.
        if (shown.inverse)
            ExchangeBlackAndWhite();
        // With a table the values stay as they are: the table remains in the header and does the
        // work of window and curve.
        if (shown.window <= 0 || IsTableShown(m_image, shown))
            return;
        // Gives new values for which a straight window looks like the curve did, together with
        // that window. Both must be used, as neither shows the right greys without the other.
        StraightenedValues straight =
            StraightenCurve({.window = shown.window,
                                .level = shown.level,
                                .rescale = m_image.GetFrameFacts(0).rescale,
                                .isSigned = m_image.GetPixelDescription().isSigned,
                                .inverted = m_data.GetString(tag::PhotometricInterpretation) == kMonochrome1,
                                .hasSoftEnds = HasSoftEnds(m_image, 0, shown),
                                .curve = shown.curve,
                                .dynamic = shown.dynamic},
                possible);
        values = std::move(straight.values);
        PutWindow(straight.window);
    }

    void ExchangeBlackAndWhite()
    {
        const bool isMonochrome1 = m_data.GetString(tag::PhotometricInterpretation) == kMonochrome1;
        m_data.SetString(tag::PhotometricInterpretation, isMonochrome1 ? kMonochrome2 : kMonochrome1);
        // This shape says the same as the interpretation, so the two must not contradict each
        // other.
        if (m_data.HasValue(tag::PresentationLUTShape))
            m_data.SetString(tag::PresentationLUTShape,
                isMonochrome1 ? QStringLiteral("IDENTITY") : QStringLiteral("INVERSE"));
    }

    // Removes tables, other windows and curves of the source: they wouldn't show the new values as the view
    // does.
    void PutWindow(const GreyWindow& window)
    {
        m_data.Remove(tag::VOILUTSequence);
        // Only the owner loses its old window. In an enhanced object that is the item of the
        // functional groups, otherwise the dataset itself.
        TDataset& owner = FindWindowOwner();
        for (const DicomTag tag : {tag::WindowCenter, tag::WindowWidth, tag::WindowCenterWidthExplanation})
            owner.Remove(tag);
        if (owner.GetString(tag::VOILUTFunction) != QLatin1String("LINEAR_EXACT")) // which the view shows
            owner.Remove(tag::VOILUTFunction);
        owner.SetFloat(tag::WindowCenter, window.centre);
        owner.SetFloat(tag::WindowWidth, window.width);
    }

    // Answers where the window is stored. Enhanced objects keep it in their functional groups.
    TDataset& FindWindowOwner()
    {
        TDataset* shared = nullptr;
        // A window of the frame itself goes before a shared one. The first item is enough, as the
        // image has one frame.
        for (const DicomTag groups :
            {tag::PerFrameFunctionalGroupsSequence, tag::SharedFunctionalGroupsSequence}) {
            const TSequence* items = m_data.GetSequence(groups);
            if (!items || items->GetCount() == 0)
                continue;
            shared = &items->GetItem(0);
            if (const TSequence* window = shared->GetSequence(tag::FrameVOILUTSequence);
                window && window->GetCount() > 0)
                return window->GetItem(0);
        }
        // No group had a window, so one is added to the last group that was found: the shared one
        // if there is one, else that of the frame. Without groups the dataset takes it.
        return shared ? shared->MakeSequence(tag::FrameVOILUTSequence).Add() : m_data;
    }

    struct Extremes
    {
        std::uint16_t bright;
        std::uint16_t dark;
    };
    Extremes FindExtremes()
    {
        const PixelRange possible = PossibleValues();
        const int offset = m_image.GetPixelDescription().isSigned ? kSignedOffset : 0;
        // Either MONOCHROME1 or a falling rescale makes low values bright, and both together
        // cancel out. Unsigned 12-bit pixels in MONOCHROME2 with slope 1 have 4095 as bright and 0
        // as dark; in MONOCHROME1 it's the other way round. The interpretation is read from the
        // new header, so an exchange is already counted.
        const bool isHighBright = (m_data.GetString(tag::PhotometricInterpretation) != kMonochrome1)
            == (m_image.GetFrameFacts(0).rescale.slope > 0);
        const auto high = static_cast<std::uint16_t>(possible.maximum - offset);
        const auto low = static_cast<std::uint16_t>(possible.minimum - offset);
        return isHighBright ? Extremes{high, low} : Extremes{low, high};
    }

    // The same of what the pixels do hold: a value that no other pixel comes near would spoil every window
    // that is computed from them. An image of one grey has only the possible ones.
    Extremes FindPresentExtremes()
    {
        const Extremes possible = FindExtremes();
        const bool isSigned = m_image.GetPixelDescription().isSigned;
        // A stored -1 is 65535 when read as unsigned and would wrongly pass for the highest value.
        const auto isLess = [isSigned](std::uint16_t a, std::uint16_t b) {
            return isSigned ? std::int16_t(a) < std::int16_t(b) : a < b;
        };
        const QByteArray pixels = m_data.Find(tag::PixelData)->GetRawData();
        const std::span values(
            reinterpret_cast<const std::uint16_t*>(pixels.constData()), std::size_t(pixels.size()) / 2);
        const auto [low, high] = std::ranges::minmax(values, isLess);
        if (low == high)
            return possible;
        // Which end is bright is taken over from the possible extremes; only the numbers change.
        return isLess(possible.dark, possible.bright) ? Extremes{high, low} : Extremes{low, high};
    }

    // Draws bright letters with a dark edge, which are seen on any grey.
    void BurnMarkers()
    {
        const Extremes greys = FindPresentExtremes();
        const QImage letters = DrawGraphics(m_view, m_parts.markers, m_parts.orientation);
        // The edge grows with the picture: 1 pixel at 512 x 512, 4 pixels at 2048 x 2048.
        const int edge = std::max(1, (letters.width() + letters.height()) / 1024);
        BurnIn(m_data, letters, greys.bright, edge, greys.dark);
    }

    // Blackens the pixels themselves, so that nobody can take the shutter away.
    void CoverOutsideShutter()
    {
        const QSize size(m_image.GetWidth(), m_image.GetHeight());
        const QRect whole({}, size);
        // Image and view have the same size here, so the shutter comes out in image pixels,
        // whatever the zoom on screen.
        const QRect uncovered =
            FindUncovered(m_view, TTransformInfo({.imageSize = size, .viewSize = size}), whole);
        const std::uint16_t black = m_image.GetPixelDescription().IsColour() ? 0 : FindExtremes().dark;
        TElement& element = *m_data.Find(tag::PixelData);
        QByteArray pixels = element.GetRawData();
        const int pixelSize = GetPixelSize(m_data);
        // What is left of the image around the uncovered rectangle falls into a few rectangles,
        // which are filled row by row. If nothing is covered there are none.
        for (const QRect& part : QRegion(whole) - uncovered)
            for (int y = part.top(); y <= part.bottom(); ++y) {
                // With 512 columns and 2 bytes a pixel, row 2 from column 10 starts at byte (2 *
                // 512 + 10) * 2 = 2068. The 64-bit factor keeps large images from overflowing.
                char* const row = pixels.data() + (std::int64_t{y} * size.width() + part.left()) * pixelSize;
                if (pixelSize == 2)
                    std::fill_n(reinterpret_cast<std::uint16_t*>(row), part.width(), black);
                else
                    std::fill_n(row, std::int64_t{part.width()} * pixelSize, static_cast<char>(black));
            }
        element.SetRawData(std::move(pixels));
        // Overlays lie apart from the pixels and would otherwise still show what was covered.
        CoverOverlays(m_data, uncovered);
    }

    void PutGreys()
    {
        const PixelDescription& source = m_image.GetPixelDescription();
        const auto values = MakeValues();
        QByteArray pixels = RenderGreyPixels(m_view, m_frame, m_parts.enhancements, values);
        const bool areBytes = source.bitsAllocated <= 8;
        if (areBytes) {
            // Works in place: the byte read is never before the one written, so nothing is
            // overwritten that is still needed.
            for (qsizetype i = 0; i < pixels.size() / 2; ++i)
                pixels[i] = pixels[2 * i]; // the low byte
            pixels.truncate(pixels.size() / 2);
        }
        PutPixels(std::move(pixels), areBytes ? 8 : 16, source.bitsStored);
    }

    // Stores the colours as they are on the screen, however the source has them.
    void PutColours()
    {
        auto* bitmap = Supports<IBitmapBuffer>(&m_frame.Pixels());
        if (!bitmap)
            throw Exception(QStringLiteral("Failed to render image to pixeldata buffer."));
        QByteArray pixels;
        {
            // Held until the last row is copied, so that nobody changes the buffer meanwhile.
            const ReadGuard guard(m_frame.Pixels().GetSync());
            const QImage colours = bitmap->GetImage().convertToFormat(QImage::Format_RGB888);
            const qsizetype row = qsizetype{3} * colours.width();
            pixels.reserve(row * colours.height() + 1);
            // Copied row by row because QImage fills up its lines to multiples of 4 bytes. A row
            // of 5 pixels has 15 bytes but takes 16, and the last one must not get into the file.
            for (int y = 0; y < colours.height(); ++y)
                pixels.append(reinterpret_cast<const char*>(colours.constScanLine(y)), row);
        }
        for (const DicomTag tag : kPalette)
            m_data.Remove(tag);
        m_data.SetInt(tag::SamplesPerPixel, 3);
        m_data.SetString(tag::PhotometricInterpretation, QStringLiteral("RGB"));
        // Red, green and blue lie side by side in each pixel, as TurnImage needs them.
        m_data.SetInt(tag::PlanarConfiguration, 0);
        m_data.SetInt(tag::PixelRepresentation, 0);
        PutPixels(std::move(pixels), 8, 8);
    }

    void PutPixels(QByteArray pixels, int bitsAllocated, int bitsStored)
    {
        // Still the size before turning; TurnImage runs later and works on this header.
        m_data.SetInt(tag::Rows, m_image.GetHeight());
        m_data.SetInt(tag::Columns, m_image.GetWidth());
        m_data.SetInt(tag::BitsAllocated, bitsAllocated);
        m_data.SetInt(tag::BitsStored, bitsStored);
        m_data.SetInt(tag::HighBit, bitsStored - 1);
        // DICOM demands an even length. An image of 3 x 3 pixels with one byte each gets a tenth
        // byte.
        if (pixels.size() % 2 != 0)
            pixels.append('\0');
        m_data.Put(TElement::CreateFromData(
            tag::PixelData, std::move(pixels), bitsAllocated == 8 ? VR::OB : VR::OW));
        // The new pixels aren't compressed, so the old syntax would make readers decode them
        // wrongly.
        m_object.SetTransferSyntax(QLatin1String(syntax::ExplicitLittleEndian));
    }

    IViewItem& m_view;
    IImageItem& m_image;
    ViewParts& m_parts;
    TDicomObject& m_object;
    TDataset& m_data;
    const FrameInMemory m_frame;
};

}

// One renderer serves one call. A second run would exchange black and white back and turn the
// image again.
void RenderView(IViewItem& view, ViewParts& parts, TDicomObject& object)
{
    ViewRenderer(view, parts, object).Render();
}
