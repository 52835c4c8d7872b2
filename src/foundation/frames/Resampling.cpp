/*
 * Fills a target picture by asking, for each of its pixels, which place of the source it shows.
 * Only quarter turns, mirroring, zoom and shift are handled, so the two directions are
 * independent: each gets a Side, and from it a table of source pixels and weights that is made
 * once. ResampleImage checks the buffers and picks the pixel type, Resample derives the sides, and
 * the chosen method makes its tables and hands a kernel to FillTarget. Bands of rows then share
 * the tables and the source for reading, while each band has a kernel of its own with its own line
 * buffer.
 */
#include "foundation/frames/Resampling.h"

#include "platform/ParallelRows.h"

#include <algorithm>
#include <cmath>

namespace {

template <class Pixel> struct Plane
{
    Pixel* pixels;
    int width;
    int height;
    std::ptrdiff_t step; // pixels from one row to the next

    Pixel* Row(int y) const { return pixels + y * step; }
};

// The plane points into the memory of the buffer without owning it. The line size is in bytes and
// must be a multiple of the pixel size, or the division would cut it off and the rows would drift.
// The size of a pixel is made signed first, so that the division isn't done in unsigned numbers.
template <class Pixel> Plane<Pixel> PlaneOf(IImgBuffer& buffer)
{
    return {reinterpret_cast<Pixel*>(buffer.GetMemory().data()), buffer.GetWidth(), buffer.GetHeight(),
        buffer.GetLineSize() / static_cast<std::ptrdiff_t>(sizeof(Pixel))};
}

// Which place of the source each pixel of one side of the target shows: the place of the first and the way to
// the next, which is negative where the side is reversed. Pixel n of the source covers the places from n to n
// + 1.
struct Side
{
    double first;
    double step;
    int sourceSize;
    int targetSize;

    // Multiplies instead of adding step by step, so that rounding errors don't pile up along a
    // row. At twofold zoom with first 0.25 and step 0.5, targets 0, 1 and 2 lie at 0.25, 0.75 and
    // 1.25, which is in the source pixels 0, 0 and 1.
    double PlaceOf(int target) const { return first + target * step; }
};

// The targets for which the condition holds; they lie together.
struct Range
{
    int begin = 0;
    int end = 0;

    // Searches from both ends and never tests what lies between, so a condition with gaps would
    // give wrong results. When it holds nowhere, begin and end both come out as size: the range is
    // empty but doesn't start at 0.
    template <class Condition> static Range Where(int size, Condition holds)
    {
        Range range;
        while (range.begin < size && !holds(range.begin))
            ++range.begin;
        range.end = size;
        while (range.end > range.begin && !holds(range.end - 1))
            --range.end;
        return range;
    }
    bool Contains(int i) const { return i >= begin && i < end; }
    int Size() const { return end - begin; }
};

// The source pixels that make up each target pixel of a side, with their weights. Targets outside the range
// show background.
template <int kTaps, class Weight> struct Taps
{
    struct Entry
    {
        std::array<int, kTaps> index;
        std::array<Weight, kTaps> weight;
    };

    Range shown;
    // Entries outside the shown range exist but are all zero, so that a target pixel is its own
    // index.
    std::vector<Entry> entries; // one a target pixel

    // The source pixels that are used at all.
    Range Used() const
    {
        // All entries are looked at because the indices fall along a reversed side. Without shown
        // targets the result stays at begin INT_MAX and end 0: a counting loop over it does
        // nothing, but begin must not be used as an offset.
        Range used{INT_MAX, 0};
        for (int i = shown.begin; i < shown.end; ++i)
            for (const int index : entries[i].index)
                used = {std::min(used.begin, index), std::max(used.end, index + 1)};
        return used;
    }
};

using NearestTaps = Taps<1, int>;

NearestTaps MakeNearestTaps(const Side& side)
{
    constexpr double kTolerance = 1e-6; // a rounding error must not skip a pixel at full size
    NearestTaps taps{{}, std::vector<NearestTaps::Entry>(side.targetSize)};
    // Stays a double until the range is known: a place far outside the source may not fit into an
    // int, and such a conversion is undefined. With the tolerance a place of 2.9999999 counts as
    // pixel 3.
    const auto index = [&](int target) { return std::floor(side.PlaceOf(target) + kTolerance); };
    taps.shown =
        Range::Where(side.targetSize, [&](int i) { return index(i) >= 0 && index(i) < side.sourceSize; });
    for (int i = taps.shown.begin; i < taps.shown.end; ++i)
        taps.entries[i] = {{static_cast<int>(index(i))}, {1}};
    return taps;
}

using BilinearTaps = Taps<2, std::uint32_t>;

// The weights of a pixel add up to the number given as one.
BilinearTaps MakeBilinearTaps(const Side& side, int one)
{
    BilinearTaps taps{{}, std::vector<BilinearTaps::Entry>(side.targetSize)};
    // The pixel under the target must have a neighbour on both sides, since either may be needed.
    // In a source of 5 pixels these are 1 to 3, so that left and left + 1 stay within 0 and 4.
    const auto nearest = [&](int target) { return std::floor(side.PlaceOf(target)); };
    taps.shown = Range::Where(
        side.targetSize, [&](int i) { return nearest(i) > 0 && nearest(i) < side.sourceSize - 1; });
    for (int i = taps.shown.begin; i < taps.shown.end; ++i) {
        // Place 2.25 with one = 128 gives 1.75 here, so left is 1, the right weight 96 and the
        // left weight 32. Rounding can raise the right weight to one itself; the left weight is
        // then 0 and never wraps below it.
        const double place = side.PlaceOf(i) - 0.5; // between pixel centres
        const int left = static_cast<int>(std::floor(place));
        const auto rightWeight = static_cast<std::uint32_t>((place - left) * one + 0.5);
        taps.entries[i] = {{left, left + 1}, {one - rightWeight, rightWeight}};
    }
    return taps;
}

using BicubicTaps = Taps<4, float>;

BicubicTaps MakeBicubicTaps(const Side& side)
{
    BicubicTaps taps{{}, std::vector<BicubicTaps::Entry>(side.targetSize)};
    // The centre at or before the place. It runs from 1 to sourceSize - 2, so n - 1 and n + 1
    // exist; only n + 2 can fall off the end and is then replaced by the last pixel.
    const auto main = [&](int target) { return std::floor(side.PlaceOf(target) - 0.5); };
    taps.shown =
        Range::Where(side.targetSize, [&](int i) { return main(i) > 0 && main(i) < side.sourceSize - 1; });
    for (int i = taps.shown.begin; i < taps.shown.end; ++i) {
        const int n = static_cast<int>(main(i));
        // The distance from the centre of n, from 0 to 1. At t = 0 the weights are 0, 1, 0, 0, so
        // the source value comes through as it is; at t = 0.5 they are -0.0625, 0.5625, 0.5625,
        // -0.0625. Negative weights let results leave the range of the pixels.
        const float t = static_cast<float>(side.PlaceOf(i) - 0.5 - n);
        taps.entries[i] = {{n - 1, n, n + 1, std::min(n + 2, side.sourceSize - 1)},
            {((-0.5f * t + 1) * t - 0.5f) * t, (1.5f * t - 2.5f) * t * t + 1,
                ((-1.5f * t + 2) * t + 0.5f) * t, (0.5f * t - 0.5f) * t * t}};
    }
    return taps;
}

// A target whose rows run along the rows of the source. After a quarter turn these are its columns.
template <class Pixel> struct Target
{
    Plane<Pixel> plane;
    bool turned;

    // A turned plane 600 wide and 800 high has 600 rows of 800 pixels here.
    int Width() const { return turned ? plane.height : plane.width; }
    int Height() const { return turned ? plane.width : plane.height; }
};

// Calls fillRow(y, row) for the rows from begin to end of a turned target and stores them as columns: some at
// once, since memory is read and written in lines.
template <class Pixel, class FillRow>
void FillColumns(const Target<Pixel>& target, int begin, int end, FillRow fillRow)
{
    constexpr int kAtOnce = 32;
    constexpr int kLine = 64 / sizeof(Pixel);
    // For 1000 pixels of 16 bits a line holds 32: 1000 / 32 + 1 is 32, made odd 33, which gives a
    // step of 1056. The step is always larger than the width, so the rows never overlap.
    const int step =
        ((target.Width() / kLine + 1) | 1) * kLine; // an odd number of lines uses the whole cache
    // The buffer is reused by each block without being cleared, so fillRow has to write the full
    // width, margins included.
    std::vector<Pixel> rows(std::size_t{kAtOnce} * step);
    for (int first = begin; first < end; first += kAtOnce) {
        const int count = std::min(kAtOnce, end - first);
        for (int i = 0; i < count; ++i)
            fillRow(first + i, &rows[i * step]);
        for (int x = 0; x < target.Width(); ++x) {
            // Pixel x of the turned rows lies in row x of the plane. Rows 64 to 95 become the
            // columns 64 to 95, so bands write to the same plane rows but never to the same
            // pixels.
            Pixel* out = target.plane.Row(x) + first;
            for (int i = 0; i < count; ++i)
                out[i] = rows[i * step + x];
        }
    }
}

// Runs a kernel for each row that shows the image, and fills all margins. Each thread has a kernel of its
// own, which may keep buffers.
template <class Pixel, class MakeKernel>
QRect FillTarget(
    const Target<Pixel>& target, Range columns, Range rows, Pixel background, MakeKernel makeKernel)
{
    // An empty side means that no pixel shows, so both become empty and start at 0. Then no kernel
    // runs, every row is background and the result is an empty rectangle. ReduceArea depends on
    // this: its used range then begins at INT_MAX, which its kernel would take as an offset into
    // the line.
    if (columns.Size() == 0 || rows.Size() == 0)
        columns = rows = {};
    // The product is taken in 64 bits, as int overflows from 46341 by 46341 pixels.
    ForRowBands(target.Height(), std::int64_t{target.Width()} * target.Height(), [&](int begin, int end) {
        // The kernel is made inside the band, so its buffer is allocated once for many rows and no
        // other band writes to it. The lambda is mutable because kernels change that buffer.
        auto fillRow = [&, kernel = makeKernel()](int y, Pixel* row) mutable {
            if (!rows.Contains(y)) {
                std::fill_n(row, target.Width(), background);
                return;
            }
            std::fill(row, row + columns.begin, background);
            // Writes only the shown columns; the two fills around it cover the rest, so that no
            // old pixel of the target remains.
            kernel(y, row);
            std::fill(row + columns.end, row + target.Width(), background);
        };
        if (target.turned)
            FillColumns(target, begin, end, fillRow);
        else
            for (int y = begin; y < end; ++y)
                fillRow(y, target.plane.Row(y));
    });
    const QRect shown(columns.begin, rows.begin, columns.Size(), rows.Size());
    // The ranges count along the source, but the caller wants places in the buffer. Columns 10 to
    // 109 and rows 20 to 69 of a turned target give x 20, y 10, width 50 and height 100.
    return target.turned ? QRect(shown.y(), shown.x(), shown.height(), shown.width()) : shown;
}

template <class Pixel>
QRect ResampleNearest(
    const Plane<Pixel>& source, const Target<Pixel>& target, const Side& x, const Side& y, Pixel background)
{
    const NearestTaps columns = MakeNearestTaps(x);
    const NearestTaps rows = MakeNearestTaps(y);
    return FillTarget(target, columns.shown, rows.shown, background, [&] {
        return [&](int row, Pixel* out) {
            const Pixel* in = source.Row(rows.entries[row].index[0]);
            for (int i = columns.shown.begin; i < columns.shown.end; ++i)
                out[i] = in[columns.entries[i].index[0]];
        };
    });
}

// Weights the rows first, over the source columns that are needed, then the columns.
QRect ResampleBilinear(const Plane<std::uint16_t>& source, const Target<std::uint16_t>& target, const Side& x,
    const Side& y, std::uint16_t background)
{
    // Rows and columns each scale by 128, so the largest sum is 65535 * 128 * 128 = 1073725440,
    // which fits into 32 bits.
    constexpr int kOneBits = 7;
    const BilinearTaps columns = MakeBilinearTaps(x, 1 << kOneBits);
    const BilinearTaps rows = MakeBilinearTaps(y, 1 << kOneBits);
    const Range used = columns.Used();
    return FillTarget(target, columns.shown, rows.shown, background, [&] {
        // As long as a source row and indexed by source column, so the column indices apply
        // without an offset. Only the used part is filled and read.
        return [&, line = std::vector<std::uint32_t>(source.width)](int row, std::uint16_t* out) mutable {
            const auto& [index, weight] = rows.entries[row];
            const std::uint16_t* upper = source.Row(index[0]);
            const std::uint16_t* lower = source.Row(index[1]);
            // 16-bit factors: processors multiply eight of them at once
            const auto upperWeight = static_cast<std::uint16_t>(weight[0]);
            const auto lowerWeight = static_cast<std::uint16_t>(weight[1]);
            for (int i = used.begin; i < used.end; ++i)
                line[i] = static_cast<std::uint32_t>(upper[i]) * static_cast<std::uint32_t>(upperWeight)
                    + static_cast<std::uint32_t>(lower[i]) * static_cast<std::uint32_t>(lowerWeight);
            for (int i = columns.shown.begin; i < columns.shown.end; ++i) {
                const auto& column = columns.entries[i];
                // The shift takes both scales out again and cuts off the fraction: 1000 and 1003
                // in equal parts give 1001. An even area keeps its value exactly, because the
                // weights of each side add up to 128.
                out[i] = static_cast<std::uint16_t>(
                    (line[column.index[0]] * column.weight[0] + line[column.index[1]] * column.weight[1])
                    >> 2 * kOneBits);
            }
        };
    });
}

// Two colours are weighted in one number, with room between them.
QRect ResampleBilinear(const Plane<std::uint32_t>& source, const Target<std::uint32_t>& target, const Side& x,
    const Side& y, std::uint32_t background)
{
    // A colour grows to at most 255 * 256 * 256 = 16711680, which is below 2 to the power of 24,
    // so the lower colour of a pair never carries into the upper one at bit 32.
    constexpr int kOneBits = 8;
    constexpr std::uint64_t kSpread = 0x000000FF'000000FF;
    struct Pair
    {
        std::uint64_t redBlue;
        std::uint64_t alphaGreen;
    };
    const auto spread = [](std::uint32_t pixel) {
        // For 0x80402010 the pairs become 0x40 with 0x10 and 0x80 with 0x20, each in the low byte
        // of its 32-bit half. The two copies overlap in bits 16 to 31, but the mask drops these.
        const std::uint64_t doubled = std::uint64_t{pixel} << 16 | pixel; // the second colour moves to bit 32
        return Pair{doubled & kSpread, doubled >> 8 & kSpread};
    };
    const BilinearTaps columns = MakeBilinearTaps(x, 1 << kOneBits);
    const BilinearTaps rows = MakeBilinearTaps(y, 1 << kOneBits);
    const Range used = columns.Used();
    return FillTarget(target, columns.shown, rows.shown, background, [&] {
        return [&, line = std::vector<Pair>(source.width)](int row, std::uint32_t* out) mutable {
            const auto& [index, weight] = rows.entries[row];
            const std::uint32_t* upper = source.Row(index[0]);
            const std::uint32_t* lower = source.Row(index[1]);
            for (int i = used.begin; i < used.end; ++i) {
                const Pair a = spread(upper[i]);
                const Pair b = spread(lower[i]);
                line[i] = {a.redBlue * weight[0] + b.redBlue * weight[1],
                    a.alphaGreen * weight[0] + b.alphaGreen * weight[1]};
            }
            for (int i = columns.shown.begin; i < columns.shown.end; ++i) {
                const auto& column = columns.entries[i];
                const Pair& a = line[column.index[0]];
                const Pair& b = line[column.index[1]];
                // The shift also pushes the fraction of the upper colour into the top of the lower
                // half; the mask removes it.
                const std::uint64_t redBlue =
                    (a.redBlue * column.weight[0] + b.redBlue * column.weight[1]) >> 2 * kOneBits & kSpread;
                const std::uint64_t alphaGreen =
                    (a.alphaGreen * column.weight[0] + b.alphaGreen * column.weight[1]) >> 2 * kOneBits
                    & kSpread;
                // Blue and green now lie in bits 0 to 15, red and alpha in bits 32 to 47. The
                // shift by 16 brings the latter down next to the former, and the cast drops what
                // is left above.
                const std::uint64_t both = redBlue | alphaGreen << 8;
                out[i] = static_cast<std::uint32_t>(both | both >> 16);
            }
        };
    });
}

// The weights add up to a little less or more than one: without this an even area would get lines of the next
// value below.
constexpr float kWeightError = 1.0f / 16;

QRect ResampleBicubic(const Plane<std::uint16_t>& source, const Target<std::uint16_t>& target, const Side& x,
    const Side& y, std::uint16_t background)
{
    const BicubicTaps columns = MakeBicubicTaps(x);
    const BicubicTaps rows = MakeBicubicTaps(y);
    const Range used = columns.Used();
    return FillTarget(target, columns.shown, rows.shown, background, [&] {
        // Floating point, as sums between the two passes may be negative or above 65535. They are
        // clamped only at the end, so that the second pass works with the true values.
        return [&, line = std::vector<float>(source.width)](int row, std::uint16_t* out) mutable {
            const auto& [index, weight] = rows.entries[row];
            const std::uint16_t* in[] = {
                source.Row(index[0]), source.Row(index[1]), source.Row(index[2]), source.Row(index[3])};
            for (int i = used.begin; i < used.end; ++i)
                line[i] =
                    in[0][i] * weight[0] + in[1][i] * weight[1] + in[2][i] * weight[2] + in[3][i] * weight[3];
            for (int i = columns.shown.begin; i < columns.shown.end; ++i) {
                const auto& column = columns.entries[i];
                const float value = line[column.index[0]] * column.weight[0]
                    + line[column.index[1]] * column.weight[1] + line[column.index[2]] * column.weight[2]
                    + line[column.index[3]] * column.weight[3];
                // The clamp has to come before the cast, which is undefined for values that don't
                // fit: pixels of 0, 0, 0 and 1000 at t = 0.5 give -62.5. The cast cuts off, so
                // 999.96 becomes 1000 only through the added sixteenth.
                out[i] = static_cast<std::uint16_t>(std::clamp(value + kWeightError, 0.0f, 65535.0f));
            }
        };
    });
}

// The source pixels that a target pixel covers, the first and the last in part.
struct Cover
{
    int first;
    int last;
    float firstWeight;
    float lastWeight; // 0 when the first pixel is also the last
    // The length that is covered within the source: both weights and 1 for each pixel between.
    float sum;
};

struct Covers
{
    Range shown;
    std::vector<Cover> entries;
};

Covers MakeCovers(const Side& side)
{
    constexpr double kLeast = 1e-3; // less than that of a pixel is a rounding error
    Covers covers{{}, std::vector<Cover>(side.targetSize)};
    // A reversed side has a negative step, but a target pixel still covers a positive length.
    const double half = std::abs(side.step) / 2;
    const auto from = [&](int i) { return std::max(side.PlaceOf(i) - half, 0.0); };
    const auto to = [&](int i) { return std::min<double>(side.PlaceOf(i) + half, side.sourceSize); };
    // Both ends are clamped to the source, so a target outside it gets a length of 0 or less and
    // drops out. This also keeps the later division away from 0.
    covers.shown = Range::Where(side.targetSize, [&](int i) { return to(i) - from(i) > kLeast; });
    for (int i = covers.shown.begin; i < covers.shown.end; ++i) {
        // With step 2.5 and first 1.25, target 0 covers 0 to 2.5: first 0 with weight 1, last 2
        // with weight 0.5, sum 2.5.
        const int first = static_cast<int>(from(i));
        // A cover that ends at the edge of the source would otherwise name the pixel after the
        // last one.
        const int last = std::min(static_cast<int>(to(i)), side.sourceSize - 1);
        // When the cover lies within one pixel, say from 2.25 to 2.75, its end counts and not that
        // of the pixel: the weight is 0.5.
        const double firstWeight = std::min(first + 1.0, to(i)) - from(i);
        covers.entries[i] = {first, last, static_cast<float>(firstWeight),
            static_cast<float>(last > first ? to(i) - last : 0), static_cast<float>(to(i) - from(i))};
    }
    return covers;
}

QRect ReduceArea(const Plane<std::uint16_t>& source, const Target<std::uint16_t>& target, const Side& x,
    const Side& y, std::uint16_t background)
{
    const Covers columns = MakeCovers(x);
    const Covers rows = MakeCovers(y);
    Range used{INT_MAX, 0};
    for (int i = columns.shown.begin; i < columns.shown.end; ++i)
        used = {
            std::min(used.begin, columns.entries[i].first), std::max(used.end, columns.entries[i].last + 1)};

    return FillTarget(target, columns.shown, rows.shown, background, [&] {
        return [&, line = std::vector<float>(source.width)](int row, std::uint16_t* out) mutable {
            const Cover& down = rows.entries[row];
            const auto add = [&](int sourceRow, float weight) {
                const std::uint16_t* in = source.Row(sourceRow);
                for (int i = used.begin; i < used.end; ++i)
                    line[i] += in[i] * weight;
            };
            // The line still holds the sums of the row before, and add only adds to it.
            std::fill(line.begin() + used.begin, line.begin() + used.end, 0.0f);
            add(down.first, down.firstWeight);
            for (int r = down.first + 1; r < down.last; ++r)
                add(r, 1);
            if (down.lastWeight > 0)
                add(down.last, down.lastWeight);

            for (int i = columns.shown.begin; i < columns.shown.end; ++i) {
                const Cover& across = columns.entries[i];
                // When both are the same pixel, lastWeight is 0 and it isn't counted twice.
                float sum = line[across.first] * across.firstWeight + line[across.last] * across.lastWeight;
                for (int c = across.first + 1; c < across.last; ++c)
                    sum += line[c];
                // Divides by the area really covered, so pixels cut by the edge of the source
                // don't get darker. An even 1000 over 2.5 by 2.5 pixels sums to 6250, and 6250 /
                // 6.25 is 1000 again.
                out[i] = static_cast<std::uint16_t>(
                    std::clamp(sum / (across.sum * down.sum) + 0.5f, 0.0f, 65535.0f));
            }
        };
    });
}

QRect Resample(const Plane<std::uint16_t>& source, const Target<std::uint16_t>& target, const Side& x,
    const Side& y, Interpolation interpolation, std::uint16_t background)
{
    switch (interpolation) {
    case Interpolation::Nearest:
        return ResampleNearest(source, target, x, y, background);
    case Interpolation::Bilinear:
        return ResampleBilinear(source, target, x, y, background);
    case Interpolation::Bicubic:
        return ResampleBicubic(source, target, x, y, background);
    case Interpolation::AreaReduction:
        return ReduceArea(source, target, x, y, background);
    }
    // Reached only by a value outside the enumeration; the target is then left as it was.
    return {};
}

QRect Resample(const Plane<std::uint32_t>& source, const Target<std::uint32_t>& target, const Side& x,
    const Side& y, Interpolation interpolation, std::uint32_t background)
{
    // Bicubic and AreaReduction have kernels for 16-bit pixels only, so colour pictures get
    // bilinear for them.
    if (interpolation == Interpolation::Nearest)
        return ResampleNearest(source, target, x, y, background);
    return ResampleBilinear(source, target, x, y, background);
}

template <class Pixel>
QRect Resample(IImgBuffer& sourceBuffer, IImgBuffer& targetBuffer, const TTransformInfo& transform,
    Interpolation interpolation, std::uint32_t background)
{
    const Plane<Pixel> source = PlaneOf<Pixel>(sourceBuffer);
    const Target<Pixel> target{PlaneOf<Pixel>(targetBuffer), transform.GetOrientation().SwapsAxes()};
    const QPointF first = transform.ScreenToImage({0.5, 0.5}); // centres of pixels
    QPointF alongRow = transform.ScreenToImageDirection({1, 0});
    QPointF alongColumn = transform.ScreenToImageDirection({0, 1});
    // Along a row of a turned target one goes down the buffer. After a quarter turn, {1, 0} may
    // give (0, -1) and {0, 1} give (1, 0): only once they are swapped do the x of the one and the
    // y of the other hold the steps 1 and -1 instead of 0.
    if (target.turned)
        std::swap(alongRow, alongColumn);
    return Resample(source, target, Side{first.x(), alongRow.x(), source.width, target.Width()},
        Side{first.y(), alongColumn.y(), source.height, target.Height()}, interpolation,
        static_cast<Pixel>(background));
}

}

std::optional<QRect> ResampleImage(IImgBuffer& source, IImgBuffer& target, const TTransformInfo& transform,
    Interpolation interpolation, std::uint32_t background)
{
    const auto& placement = transform.GetPlacement();
    // Both buffers are read as the same pixel type, so their depths must agree. The sizes must be
    // those the transform was made for, or the places would belong to another picture.
    if (source.GetBytesPerPixel() != target.GetBytesPerPixel()
        || placement.imageSize != QSize(source.GetWidth(), source.GetHeight())
        || placement.viewSize != QSize(target.GetWidth(), target.GetHeight()))
        return {};
    switch (source.GetBytesPerPixel()) {
    case 2:
        return Resample<std::uint16_t>(source, target, transform, interpolation, background);
    case 4:
        return Resample<std::uint32_t>(source, target, transform, interpolation, background);
    default:
        return {};
    }
}
