/*
 * Turns the decoded samples of a frame into a display buffer: 16 bits for grey, RGB32 for colour.
 * RawFetchData checks the description and allocates the buffer, FetchPixels gathers palette and
 * padding from the item, and ConvertPixels checks that all of it fits before a converter for the
 * sample size writes the rows in bands. Grey values are counted while they are written, and
 * FetchPixels hands their range back to the item. The result tells a frame that can't be shown
 * from a buffer that couldn't be allocated.
 */
#include "foundation/frames/RawFetch.h"

#include "foundation/frames/ColourPalette.h"
#include "foundation/frames/SampleBits.h"
#include "foundation/services/Log.h"
#include "foundation/services/PluginServices.h"
#include "platform/ParallelRows.h"

#include <QRgb>

#include <mutex>
#include <optional>

namespace {

// Raising signed values keeps their order in unsigned words: -32768 becomes 0, -1000 becomes 31768
// and 32767 becomes 65535.
constexpr int kSignedOffset = 32768;

bool IsPalette(const PixelDescription& d)
{
    return d.photometricInterpretation == QLatin1String("PALETTE COLOR");
}

template <class Sample> const Sample* SourceRow(const PixelDescription& d, const TPixelBlock& frame, int row)
{
    // Rows follow each other without a gap. The offset is in samples and in 64 bits, as a large
    // frame could exceed an int.
    return reinterpret_cast<const Sample*>(frame.Bytes().data()) + std::int64_t{row} * d.columns;
}

template <class Sample>
void ConvertGrey(
    const PixelDescription& d, const TPixelBlock& frame, IImgBuffer& target, TPixelLevels* levels)
{
    const SampleBits bits(d);
    const int offset = d.isSigned ? kSignedOffset : 0;
    std::mutex levelsMutex;
    ForRowBands(d.rows, d.PixelCount(), [&](int begin, int end) {
        // Each band counts into levels of its own and adds them once at the end, so the bands meet
        // at the mutex once and not for each row.
        std::optional<TPixelLevels> ownLevels;
        if (levels)
            ownLevels = levels->MakeEmpty();
        for (int y = begin; y < end; ++y) {
            const Sample* source = SourceRow<Sample>(d, frame, y);
            const std::span<std::uint16_t> row = target.GetWords(y);
            for (int x = 0; x < d.columns; ++x)
                row[x] = static_cast<std::uint16_t>(bits.Value(source[x]) + offset);
            if (ownLevels)
                ownLevels->Add(row); // while the row is in the cache
        }
        const std::lock_guard lock(levelsMutex);
        if (ownLevels)
            levels->Add(*ownLevels);
    });
}

// Calls makeColour(x, y) for every pixel.
template <class MakeColour> void FillColours(IImgBuffer& target, MakeColour makeColour)
{
    // Bands may run at the same time, so makeColour must not change anything shared.
    const int width = target.GetWidth();
    const int height = target.GetHeight();
    ForRowBands(height, std::int64_t{width} * height, [&](int begin, int end) {
        for (int y = begin; y < end; ++y) {
            const auto row = reinterpret_cast<QRgb*>(target.GetScanLine(y).data());
            for (int x = 0; x < width; ++x)
                row[x] = makeColour(x, y);
        }
    });
}

template <class Sample>
void ConvertPalette(
    const PixelDescription& d, const TPixelBlock& frame, const ColourPalette& palette, IImgBuffer& target)
{
    const SampleBits bits(d);
    // The palette is asked once for each value that can be stored, not for each pixel; at most
    // 65536 entries for 16 bits.
    std::vector<QRgb> colours(bits.mask + 1);
    // The stored value is shifted back to its place in the sample, because bits.Value expects a
    // whole sample.
    for (int stored = 0; stored <= bits.mask; ++stored)
        colours[stored] = palette.At(bits.Value(stored << bits.shift));
    // The mask keeps the index inside the table whatever the other bits of the sample hold.
    FillColours(target,
        [&](int x, int y) { return colours[(SourceRow<Sample>(d, frame, y)[x] >> bits.shift) & bits.mask]; });
}

QRgb FromBrightnessAndColour(int y, int cb, int cr)
{
    // The factors are in 65536ths, so 91881 stands for 1.402, and adding 0x8000 rounds to the
    // nearest whole number. Brightness 100 with cb 128 and cr 228 gives red 240, green 29 and blue
    // 100. Results outside 0 to 255 are clamped.
    const auto scaled = [](int value) { return (value + 0x8000) >> 16; };
    const auto clamp = [](int value) { return std::clamp(value, 0, 255); };
    cb -= 128;
    cr -= 128;
    return qRgb(clamp(y + scaled(91881 * cr)), clamp(y - scaled(22554 * cb + 46802 * cr)),
        clamp(y + scaled(116130 * cb)));
}

template <class Sample, class MakeColour>
void ConvertTriples(
    const PixelDescription& d, const TPixelBlock& frame, IImgBuffer& target, MakeColour makeColour)
{
    // Planar frames hold all samples of one colour, then all of the next; otherwise the three
    // samples of a pixel lie together. In a frame of 4 x 2, the pixel at x 1, y 1 is number 5: its
    // samples are 5, 13 and 21 when planar, else 15, 16 and 17.
    const bool planar = d.planarConfiguration == 1;
    const std::int64_t nextPixel = planar ? 1 : 3;
    const std::int64_t nextSample = planar ? d.PixelCount() : 1;
    const int shift = SampleBits(d).shift;
    const Sample* source = SourceRow<Sample>(d, frame, 0);
    FillColours(target, [=](int x, int y) {
        const Sample* pixel = source + (std::int64_t{y} * d.columns + x) * nextPixel;
        // Eight bits are enough, as GetDisplayFormat admits three samples only with 8 bits stored,
        // even in 16 allocated.
        return makeColour((pixel[0] >> shift) & 0xFF, (pixel[nextSample] >> shift) & 0xFF,
            (pixel[2 * nextSample] >> shift) & 0xFF);
    });
}

// Two pixels share their colour: two brightness bytes, then one byte of each colour difference.
void ConvertPairs(const PixelDescription& d, const TPixelBlock& frame, IImgBuffer& target)
{
    FillColours(target, [&](int x, int y) {
        // Pixels are numbered through the whole frame, so with an odd width a pair runs on into
        // the next row. Pixel 5 belongs to the pair at byte 8: its brightness is byte 9, its
        // colour bytes 10 and 11.
        const std::int64_t number = std::int64_t{y} * d.columns + x;
        const std::uint8_t* pair = frame.Bytes().data() + number / 2 * 4;
        return FromBrightnessAndColour(pair[number % 2], pair[2], pair[3]);
    });
}

template <class Sample>
void ConvertColour(const PixelDescription& d, const TPixelBlock& frame, IImgBuffer& target)
{
    // The last three name how a stream was compressed: its decoder has made RGB of it.
    static constexpr QLatin1String kRgb[] = {QLatin1String("RGB"), QLatin1String("YBR_FULL_422"),
        QLatin1String("YBR_ICT"), QLatin1String("YBR_RCT")};
    // The size must be asked before the name: YBR_FULL_422 can be a frame of shared colours or one
    // that a decoder has made into RGB, and only the shorter size tells them apart.
    if (d.StoredFrameSize(frame.Size()) < d.FrameSize())
        ConvertPairs(d, frame, target);
    else if (std::ranges::find(kRgb, d.photometricInterpretation) != std::end(kRgb))
        ConvertTriples<Sample>(d, frame, target, [](int r, int g, int b) { return qRgb(r, g, b); });
    else if (d.photometricInterpretation == QLatin1String("YBR_FULL"))
        ConvertTriples<Sample>(d, frame, target, FromBrightnessAndColour);
    else
        FillColours(target, [](int, int) { return qRgb(0, 0, 0); });
}

template <class Sample>
void Convert(const PixelDescription& d, const TPixelBlock& frame, const ColourPalette* palette,
    IImgBuffer& target, TPixelLevels* levels)
{
    // Asked first, because a palette picture also has one sample a pixel and would pass for grey.
    // Only the grey path fills the levels; for colours they stay empty.
    if (palette)
        ConvertPalette<Sample>(d, frame, *palette, target);
    else if (d.samplesPerPixel == 1)
        ConvertGrey<Sample>(d, frame, target, levels);
    else
        ConvertColour<Sample>(d, frame, target);
}

std::optional<ColourPalette> PaletteOf(IImageItem& item)
{
    // Without a palette for a palette picture, be it for want of a data set or of a readable
    // table, ConvertPixels refuses the frame.
    if (!IsPalette(item.GetPixelDescription()))
        return {};
    const auto object = Supports<IDatasetObject>(&item);
    const TDataset* dataset = object ? object->GetDatasetObject() : nullptr;
    return dataset ? ReadColourPalette(*dataset) : std::nullopt;
}

// The modalities whose rare values aren't edges and markers, as in radiographs, but what the user looks for.
bool CountsWholeRange(const QString& modality)
{
    // The comparison is exact: any other modality, an empty one too, gets the estimated range.
    constexpr const char* kModalities[] = {"CT", "MR", "US", "PT", "NM"};
    return std::ranges::any_of(kModalities, [&](const char* m) { return modality == QLatin1String(m); });
}

}

DisplayFormat GetDisplayFormat(const PixelDescription& d)
{
    // The converters rely on these limits: the allocated bits choose between one and two bytes a
    // sample, and the stored bits must fit into them.
    const bool readable = d.rows >= 1 && d.rows <= 50000 && d.columns >= 1 && d.columns <= 30000
        && (d.bitsAllocated == 8 || d.bitsAllocated == 16) && d.bitsStored >= 1
        && d.bitsStored <= d.bitsAllocated && d.highBit >= 1 && d.highBit < d.bitsAllocated;
    if (!readable)
        return DisplayFormat::None;
    if (d.samplesPerPixel == 1)
        return IsPalette(d) ? DisplayFormat::Colour : DisplayFormat::Grey;
    return d.samplesPerPixel == 3 && d.bitsStored == 8 ? DisplayFormat::Colour : DisplayFormat::None;
}

QString WhyNotShown(const PixelDescription& d)
{
    // Asks the same function that decides on the conversion, so that text and decision agree.
    if (GetDisplayFormat(d) != DisplayFormat::None)
        return {};
    return QStringLiteral("Images of this kind can't be shown: %1 x %2 pixels of %3 x %4 bits, %5")
        .arg(d.columns)
        .arg(d.rows)
        .arg(d.samplesPerPixel)
        .arg(d.bitsAllocated)
        .arg(d.photometricInterpretation);
}

bool ConvertPixels(const PixelDescription& d, const TPixelBlock& frame, const ColourPalette* palette,
    IImgBuffer& target, TPixelLevels* levels)
{
    const DisplayFormat format = GetDisplayFormat(d);
    const int bytesPerPixel = format == DisplayFormat::Grey ? 2 : 4;
    // All checks come before the first write, so a refusal leaves the target as it was. The
    // converters read and write through plain pointers without looking at sizes. A palette must be
    // there exactly when the description calls for one: a superfluous one is refused too.
    if (format == DisplayFormat::None || target.GetBytesPerPixel() != bytesPerPixel
        || target.GetWidth() != d.columns || target.GetHeight() != d.rows
        || IsPalette(d) != (palette != nullptr)
        || static_cast<std::int64_t>(frame.Size()) < d.StoredFrameSize(frame.Size()))
        return false;

    if (d.bitsAllocated == 16)
        Convert<std::uint16_t>(d, frame, palette, target, levels);
    else
        Convert<std::uint8_t>(d, frame, palette, target, levels);
    return true;
}

bool FetchPixels(IImageItem& item, int frame, const TPixelBlock& pixels, IImgBuffer& target)
{
    const PixelDescription& description = item.GetPixelDescription();
    const std::optional<ColourPalette> palette = PaletteOf(item);
    const int offset = description.isSigned ? kSignedOffset : 0;
    const bool refine = !CountsWholeRange(item.GetModality());
    std::optional<PixelRange> padding = item.GetFrameFacts(frame).padding;
    // The levels see the raised values, so the padding is raised as well: -2000 in a signed
    // picture becomes 30768.
    if (padding)
        padding = PixelRange{padding->minimum + offset, padding->maximum + offset};
    // All 16 bits count, whatever the picture stores, because raised values need them: -1000
    // becomes 31768, which a mask of 12 bits would turn into 3096.
    TPixelLevels levels(16, refine, padding);
    if (!ConvertPixels(description, pixels, palette ? &*palette : nullptr, target, &levels)) {
        LogError("RawFetch", "The pixels of " + item.GetFileName() + " don't fit their description");
        return false;
    }

    const auto settings = Supports<IImageItemEx>(&item);
    // Levels are empty for colours and for a frame of nothing but padding; the item then keeps the
    // range it had.
    if (settings && !levels.IsEmpty()) {
        const PixelRange range = refine ? levels.EstimateDisplayRange() : levels.GetPlainRange();
        // The offset is taken off again, so the item gets the range in the picture's own values:
        // 31768 goes back to -1000.
        settings->SetPixelRange(frame, {range.minimum - offset, range.maximum - offset});
    }
    return true;
}

RawFetchResult RawFetchData(IImageItem& item, int frame, const TPixelBlock& pixels)
{
    const PixelDescription& description = item.GetPixelDescription();
    const DisplayFormat format = GetDisplayFormat(description);
    if (format == DisplayFormat::None) {
        LogError("RawFetch", WhyNotShown(description) + " - " + item.GetFileName());
        return {nullptr, true};
    }

    const auto allocator = RequireService<IBufferAllocator>("IBufferAllocator");
    std::shared_ptr<IImgBuffer> buffer;
    // The size comes from the item, while ConvertPixels compares the buffer with the description.
    // If the two differ, the frame ends as unsuitable.
    if (format == DisplayFormat::Grey)
        buffer = allocator->AllocImgBuffer(item.GetWidth(), item.GetHeight(), 2);
    else
        buffer = allocator->AllocBitmapBuffer(item.GetWidth(), item.GetHeight());
    // Not marked as unsuitable: the caller leaves the status alone and a later call can try again.
    if (!buffer)
        return {};

    buffer->SetName("DataItem.RawFetchData Instance: " + item.GetSOPInstanceUID() + "  Patient: '"
        + item.GetPatientName() + "'");
    // What makes this fail lies in the frame or its description and not in memory, so another
    // attempt would end the same way.
    if (!FetchPixels(item, frame, pixels, *buffer))
        return {nullptr, true};
    return {buffer, false};
}
