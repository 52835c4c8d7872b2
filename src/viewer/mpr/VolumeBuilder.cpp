/*
 * Resamples a stack of slices, which may lie at uneven distances, into evenly spaced ones whose
 * words share one grey scale. BuildVolume splits the new slices into bands, and each band has its
 * own SliceMaker. That finds the source slices around a place, has its SliceReader translate them
 * through a table, and then passes one on as it is, interpolates between four, or leaves a gap.
 * The bands share the range of words and the progress under a lock. Once they are done, the
 * position, the rescale and the word for nothing are set.
 */
#include "viewer/mpr/VolumeBuilder.h"

#include "data/items/FactoryLookup.h"
#include "foundation/frames/PixelRange.h"
#include "foundation/frames/SampleBits.h"
#include "foundation/texts/Texts.h"
#include "interfaces/SourceFile.h"
#include "platform/Exception.h"
#include "platform/ParallelRows.h"
#include "viewer/ViewerTexts.h"

#include <QScopeGuard>

#include <array>
#include <atomic>
#include <map>
#include <mutex>
#include <thread>
#include <tuple>

namespace {

constexpr double kSnap = 0.01; // millimetres: a source slice as near as that is taken as it is
constexpr int kLowestWord = 1; // 0 and 0xFFFF may stand for places beside the volume
constexpr int kHighestWord = 0xFFFE;

// Where the value 0 of the reference lies among the words: in the middle, unless it needs all of them.
int ZeroWord(const PixelDescription& reference)
{
    // An unsigned 16-bit reference has 0 at word 1, so only its highest values are cut off by the
    // clamp. For others 0x8000 leaves room for values from -32767 to 32766, which negative values
    // and slices with another rescale need.
    return reference.bitsStored == 16 && !reference.isSigned ? kLowestWord : 0x8000;
}

Exception UnreadableImage(const IImageItem& image)
{
    return Exception(Text(text::NoVolume) + ' ' + image.GetFileName());
}

// Somebody may just have corrected whose image it is: then its file was written anew, and is read again. Null
// when its own file can be read, or none.
std::shared_ptr<IImageItem> ReadRewritten(const IImageItem& image)
{
    const auto* const source = dynamic_cast<const ISourceFile*>(&image);
    if (!source || source->IsIntact())
        return nullptr;
    const auto now = Supports<IImageItem>(
        FactoryLookup().CreateItem({.fileName = image.GetFileName()}, FactoryLookup::Scope::Usual));
    return now && source->HasPixelsOf(*now) ? now : nullptr;
}

// Tries the cheapest way first: a buffer already in memory, then a newly written file, and only
// then loading from the image itself.
ConstPixelBlockPtr FetchPixels(IImageItem& image, const std::stop_token& stop)
{
    if (const auto held = image.AcquireBuffer(0))
        return held;
    if (const auto now = ReadRewritten(image))
        return FetchPixels(*now, stop);
    // LoadBuffer may come back without pixels while another thread is at work on them. The loop
    // then asks again every 2 ms, and looks at the stop token each time so that waiting can be
    // broken off.
    while (true) {
        image.LoadBuffer(0);
        if (const auto pixels = image.AcquireBuffer(0)) {
            // Reached only for pixels that weren't there at the start; a buffer found at the top
            // is returned without this call.
            image.AdoptBuffer(0);
            return pixels;
        }
        if (!image.IsUnderway(0))
            throw UnreadableImage(image);
        if (stop.stop_requested())
            throw EAbort(QString());
        std::this_thread::sleep_for(std::chrono::milliseconds(2)); // another thread is decoding them
    }
}

Rescale RescaleOfWords(const IImageItem& reference)
{
    const Rescale rescale = reference.GetFrameFacts(0).rescale;
    // A word is the stored value plus the zero word, so the intercept has to take that shift back.
    // With slope 1, intercept -1024 and zero word 32768 the new intercept is -33792, and word
    // 33832 means 40.
    return {rescale.slope, rescale.intercept - ZeroWord(reference.GetPixelDescription()) * rescale.slope};
}

// Reads slices in the grey values of the reference.
class SliceReader
{
public:
    explicit SliceReader(const IImageItem& reference)
        : m_rescale(reference.GetFrameFacts(0).rescale)
        , m_zero(ZeroWord(reference.GetPixelDescription()))
    {
    }

    PixelBlockPtr Read(IImageItem& image, const std::stop_token& stop)
    {
        const PixelDescription& d = image.GetPixelDescription();
        const auto* const source = dynamic_cast<const ISourceFile*>(&image);
        if (source && !source->IsWhole())
            throw UnreadableImage(image);
        const ConstPixelBlockPtr pixels = FetchPixels(image, stop);
        // Translate goes by the length of its target and doesn't look at that of its source, so a
        // short frame has to be refused here.
        if (static_cast<std::int64_t>(pixels->Size()) < d.FrameSize())
            throw UnreadableImage(image);
        UseTableFor(d, image.GetFrameFacts(0).rescale);

        auto words = std::make_shared<TPixelBlock>(static_cast<std::size_t>(d.PixelCount()) * 2);
        if (d.bitsAllocated == 8)
            Translate(pixels->Bytes(), words->Words());
        else
            Translate(pixels->Words(), words->Words());
        return words;
    }

private:
    template <class Stored> void Translate(std::span<const Stored> from, std::span<std::uint16_t> to) const
    {
        const std::uint16_t* const table = m_table.data();
        for (std::size_t i = 0; i < to.size(); ++i)
            to[i] = table[from[i]];
    }

    // Most stacks have one kind of pixels, and so need one table.
    void UseTableFor(const PixelDescription& d, const Rescale& own)
    {
        // The rescale belongs to the kind, because slices of one stack may each have their own.
        // Leaving it out would translate a slice with the factors of the one before.
        const Kind kind{d.bitsAllocated, d.bitsStored, d.highBit, d.isSigned, own.slope, own.intercept};
        if (!m_table.empty() && kind == m_kind)
            return;
        m_kind = kind;
        // One entry for each pattern that the allocated bits can hold, so Translate needs no check
        // of its index.
        m_table.resize(std::size_t{1} << d.bitsAllocated);
        const SampleBits bits(d);
        for (std::size_t stored = 0; stored < m_table.size(); ++stored) {
            // Goes from the stored bits to the slice's own units, and from there to the stored
            // values of the reference. If the slice has slope 2 and intercept 0, and the reference
            // 1 and -1024, then 100 becomes 200 units, stored value 1224, and with zero word 32768
            // the word 33992.
            const double value = m_rescale.ToStored(own.ToUnits(bits.Value(static_cast<int>(stored))));
            m_table[stored] = static_cast<std::uint16_t>(
                std::clamp(std::round(value) + m_zero, double{kLowestWord}, double{kHighestWord}));
        }
    }

    using Kind = std::tuple<int, int, int, bool, double, double>;

    const Rescale m_rescale;
    const int m_zero;
    Kind m_kind;
    std::vector<std::uint16_t> m_table;
};

// The source slices around a place, and what each of them weighs there.
struct Neighbours
{
    // An index may occur twice, where a slice stands in for a missing neighbour.
    std::array<int, 4> slices;
    std::array<double, 4> weights; // of a cubic interpolation
};

// Lagrange weights, which allow for uneven distances and add up to 1. For the places 0, 1, 2, 3
// and the place 1.5 they are -0.0625, 0.5625, 0.5625 and -0.0625. No two places may be equal, or a
// divisor would be 0.
std::array<double, 4> CubicWeights(const std::array<double, 4>& places, double place)
{
    std::array<double, 4> weights;
    for (int i = 0; i < 4; ++i) {
        weights[i] = 1;
        for (int k = 0; k < 4; ++k)
            if (k != i)
                weights[i] *= (place - places[k]) / (places[i] - places[k]);
    }
    return weights;
}

// Beyond the ends of the stack, and beyond gaps, the last slice goes on.
Neighbours FindNeighbours(const SliceStack& stack, int before, double place, double gap, double spacing)
{
    const auto position = [&](int i) { return stack[i].position; };
    const int after = before + 1;
    // The outer neighbours are looked for in the whole stack, so they may lie outside the range
    // that becomes the volume.
    const bool hasFirst = before > 0 && !IsGap(position(before) - position(before - 1), gap);
    const bool hasLast = after + 1 < std::ssize(stack) && !IsGap(position(after + 1) - position(after), gap);
    const std::array<double, 4> places = {hasFirst ? position(before - 1) : position(before) - spacing,
        position(before), position(after), hasLast ? position(after + 1) : position(after) + spacing};
    return {{hasFirst ? before - 1 : before, before, after, hasLast ? after + 1 : after},
        CubicWeights(places, place)};
}

void Interpolate(const std::array<ConstPixelBlockPtr, 4>& sources, const std::array<double, 4>& weights,
    std::span<std::uint16_t> target)
{
    std::array<const std::uint16_t*, 4> in;
    std::array<float, 4> w;
    for (int i = 0; i < 4; ++i) {
        in[i] = sources[i]->Words().data();
        w[i] = static_cast<float>(weights[i]);
    }
    for (std::size_t i = 0; i < target.size(); ++i) {
        const float value = in[0][i] * w[0] + in[1][i] * w[1] + in[2][i] * w[2] + in[3][i] * w[3];
        // Negative weights can push the sum past the darkest or brightest source word. The clamp
        // comes before the cast, since a float outside 16 bits has no defined result there, and it
        // keeps the end words free.
        target[i] =
            static_cast<std::uint16_t>(std::clamp(value + 0.5F, float{kLowestWord}, float{kHighestWord}));
    }
}

// Makes slices of the volume, best one after another: what it read for one it keeps for the next.
class SliceMaker
{
public:
    SliceMaker(const SliceStack& stack, const IImageItem& reference, const StackRange& range,
        const std::stop_token& stop)
        : m_stack(stack)
        , m_range(range)
        , m_start(stack[range.first].position)
        , m_spacing((stack[range.last].position - m_start) / (range.sliceCount - 1))
        , m_typicalDistance(TypicalDistance(stack))
        , m_stop(stop)
        , m_reader(reference)
    {
    }

    // Null in a gap of the stack.
    ConstPixelBlockPtr Make(int index)
    {
        const double place = m_start + m_spacing * index;
        const auto next = std::ranges::upper_bound(m_stack, place, {}, &StackSlice::position);
        // Takes the last slice at or before the place, but leaves one behind it within the range.
        // In a range from 0 to 9 the last place finds slice 9, is set back to 8, and is then read
        // as 8 + 1. The range needs two different slices for this.
        const int before =
            std::clamp(static_cast<int>(next - m_stack.begin()) - 1, m_range.first, m_range.last - 1);
        // Places rise with the index, so slices before the first possible neighbour aren't needed
        // again. A call with a lower index would still work, but would read them anew.
        m_read.erase(m_read.begin(), m_read.lower_bound(before - 1));

        const double toBefore = place - m_stack[before].position;
        const double toAfter = m_stack[before + 1].position - place;
        // Comes before the test for a gap, so that the slices on both sides of one are kept. At a
        // spacing of 0.5 mm the limit is 0.005 mm. The block itself is passed on, not a copy.
        if (std::min(toBefore, toAfter) <= std::min(kSnap, m_spacing / 100))
            return Read(toBefore <= toAfter ? before : before + 1);
        if (IsGap(toBefore + toAfter, m_typicalDistance))
            return nullptr;
        const Neighbours around = FindNeighbours(m_stack, before, place, m_typicalDistance, m_spacing);
        std::array<ConstPixelBlockPtr, 4> slices;
        std::ranges::transform(around.slices, slices.begin(), [this](int i) { return Read(i); });
        const auto slice = std::make_shared<TPixelBlock>(slices[0]->Size());
        Interpolate(slices, around.weights, slice->Words());
        return slice;
    }

private:
    ConstPixelBlockPtr Read(int index)
    {
        if (m_stop.stop_requested())
            throw EAbort(QString());
        // If reading throws, a null entry stays in the map, and the next call for this slice tries
        // again.
        auto& slice = m_read[index];
        if (!slice)
            slice = m_reader.Read(*m_stack[index].image, m_stop);
        return slice;
    }

    const SliceStack& m_stack;
    const StackRange m_range;
    // Has to be declared before the spacing, whose initializer uses it.
    const double m_start;
    const double m_spacing;
    const double m_typicalDistance;
    const std::stop_token& m_stop;
    // Changes its table while it reads, which is why the bands can't share one.
    SliceReader m_reader;
    std::map<int, ConstPixelBlockPtr> m_read;
};

void PlaceVolume(Volume& volume, const StackSlice& first, const StackSlice& last)
{
    const ImagePlane plane = *first.image->GetImagePlane(0);
    volume.origin = plane.position;
    volume.columnStep = plane.row * plane.spacing.width();
    volume.rowStep = plane.column * plane.spacing.height();
    const Vector3 length = last.image->GetImagePlane(0)->position - plane.position;
    // Divides the way between the two end positions, sideways shift included, so a tilted stack
    // keeps its lean. The slices must have been given their number before, and there must be at
    // least 2.
    volume.sliceStep = length * (1.0 / (volume.GetSliceCount() - 1));
}

}

std::int64_t VolumeBytes(const SliceStack& stack, int sliceCount)
{
    // Two bytes for each voxel, gaps included: 300 slices of 512 x 512 take 157,286,400 bytes.
    return stack.empty() ? 0 : stack.front().image->GetPixelDescription().PixelCount() * 2 * sliceCount;
}

std::shared_ptr<const Volume> BuildVolume(const SliceStack& stack, const IImageItem& reference,
    const StackRange& range, const std::function<void(double)>& progress, const std::stop_token& stop)
{
    const PixelDescription& description = reference.GetPixelDescription();
    auto volume = std::make_shared<Volume>();
    volume->columns = description.columns;
    volume->rows = description.rows;
    // Done before the threads start, so that each can write its own elements without the lock.
    volume->slices.resize(range.sliceCount);

    std::mutex mutex; // guards what follows
    // Starts reversed, with the minimum at the top, so the first real slice replaces both ends. A
    // gap contributes the same pair and changes nothing.
    PixelRange words{kHighestWord, kLowestWord};
    int finished = 0;
    std::atomic<bool> hasFailed = false;
    ForRowBands(range.sliceCount, description.PixelCount() * range.sliceCount, [&](int begin, int end) {
        SliceMaker maker(stack, reference, range, stop);
        // Stays armed until the loop has ended normally. An exception from Make or from progress
        // sets the flag, and the other bands stop before their next slice.
        auto failure = qScopeGuard([&] { hasFailed = true; }); // the other threads needn't go on
        for (int i = begin; i < end && !hasFailed; ++i) {
            const ConstPixelBlockPtr slice = volume->slices[i] = maker.Make(i);
            const PixelRange own = slice ? GetMinMaxPixelValue(slice->Words(), 16, false)
                                         : PixelRange{kHighestWord, kLowestWord};
            // Locked only after the slice is made and its range found, so the long work runs side
            // by side. Progress is called within the lock, and a slow callback holds up the other
            // bands.
            const std::lock_guard lock(mutex);
            words = {std::min(words.minimum, own.minimum), std::max(words.maximum, own.maximum)};
            progress(double(++finished) / range.sliceCount);
        }
        failure.dismiss();
    });

    PlaceVolume(*volume, stack[range.first], stack[range.last]);
    volume->rescale = RescaleOfWords(reference);
    // A word that no voxel has, as near to the darkest one as can be: any other would give the volume a
    // bright edge where the picture is enlarged.
    const bool isInverted = description.photometricInterpretation == QLatin1String("MONOCHROME1");
    // High words are dark when either the picture is inverted or the slope is negative; both
    // together cancel out.
    const bool isDarkHigh = isInverted != (volume->rescale.slope < 0);
    // Voxels keep to the words from 1 to 0xFFFE, so one step further still fits into 16 bits. For
    // words from 31744 to 35000 the result is 31743, or 35001 when high words are dark.
    volume->nothing = static_cast<std::uint16_t>(isDarkHigh ? words.maximum + 1 : words.minimum - 1);
    return volume;
}
