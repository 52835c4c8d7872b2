#include "filters/enhancement/UnsharpMask.h"

#include "interfaces/Geometry.h"
#include "platform/ParallelRows.h"

namespace {

constexpr int kValues = 65536;
constexpr int kMostKernel = 4095; // the sums of so many values fit into 32 bits

// Divides the sum of `count` 16-bit values by their number, as whole numbers are divided.
class MeanOf
{
public:
    explicit MeanOf(int count)
        : m_factor((std::uint64_t{1} << 48) / count + 1)
    {
    }
    std::uint16_t operator()(std::uint32_t sum) const
    {
        return static_cast<std::uint16_t>(sum * m_factor >> 48);
    }

private:
    const std::uint64_t m_factor;
};

// What is added to a pixel for each difference from the blurred picture, from -65535 to 65535.
std::vector<std::int32_t> MakeCorrections(const UnsharpMask& mask)
{
    std::vector<std::int32_t> corrections(2 * kValues - 1, 0);
    for (int difference = 1; difference < kValues; ++difference) {
        const int raised = RoundHalfEven(mask.gain * difference);
        if (raised >= mask.limit)
            break;
        const int correction = RoundHalfEven(raised * mask.curve.At(1 - raised / mask.limit).y());
        corrections[kValues - 1 + difference] = correction;
        corrections[kValues - 1 - difference] = -correction;
    }
    return corrections;
}

// The means of `2 * reach + 1` neighbours in a row. The outermost pixels go on beyond the edges.
void BlurRow(std::span<const std::uint16_t> in, std::span<std::uint16_t> out, int reach, MeanOf mean)
{
    const int last = static_cast<int>(in.size()) - 1;
    std::uint32_t sum = in[0] * (reach + 1);
    for (int x = 0; x < reach; ++x)
        sum += in[std::min(x, last)];
    const auto step = [&](int x, int entering, int leaving) {
        sum += in[entering] - in[leaving];
        out[x] = mean(sum);
    };
    // Most pixels are far from both edges.
    const int inner = std::min(reach + 1, last + 1);
    const int end = std::max(last - reach + 1, inner);
    int x = 0;
    for (; x < inner; ++x)
        step(x, std::min(x + reach, last), 0);
    for (; x < end; ++x)
        step(x, x + reach, x - reach - 1);
    for (; x <= last; ++x)
        step(x, last, x - reach - 1);
}

// The second half of the blur, down some columns, and what becomes of their pixels. The picture holds the
// blurred rows and gets the result.
void SharpenColumns(IImgBuffer& source, IImgBuffer& picture, int begin, int end, int reach,
    const std::vector<std::int32_t>& corrections)
{
    const int width = end - begin;
    const int last = source.GetHeight() - 1;
    const MeanOf mean(2 * reach + 1);
    const auto columns = [&](IImgBuffer& buffer, int y) { return buffer.GetWords(y).data() + begin; };

    // Blurred rows that gave way to their result, but still count for the rows below. Above the picture its
    // first row goes on.
    std::vector<std::uint16_t> replaced(static_cast<std::size_t>(reach + 1) * width);
    for (int i = 0; i <= reach; ++i)
        std::copy_n(columns(picture, 0), width, replaced.begin() + static_cast<std::ptrdiff_t>(i) * width);
    std::vector<std::uint32_t> sums(width);
    for (int i = -reach - 1; i < reach; ++i) {
        const std::uint16_t* row = columns(picture, std::clamp(i, 0, last));
        for (int x = 0; x < width; ++x)
            sums[x] += row[x];
    }

    const std::int32_t* correction = corrections.data() + kValues - 1;
    for (int y = 0; y <= last; ++y) {
        const std::uint16_t* entering = columns(picture, std::min(y + reach, last));
        const std::uint16_t* in = columns(source, y);
        std::uint16_t* out = columns(picture, y);
        std::uint16_t* leaving = replaced.data() + static_cast<std::ptrdiff_t>(y % (reach + 1)) * width;
        for (int x = 0; x < width; ++x) {
            sums[x] += entering[x] - leaving[x];
            leaving[x] = out[x];
            const int value = in[x];
            out[x] = static_cast<std::uint16_t>(
                std::clamp(value + correction[value - mean(sums[x])], 0, kValues - 1));
        }
    }
}

}

void ApplyUnsharpMask(const UnsharpMask& mask, IImgBuffer& source, IImgBuffer& destination)
{
    const int width = source.GetWidth();
    const int height = source.GetHeight();
    const std::int64_t pixels = std::int64_t{width} * height;
    const int reach = std::clamp(mask.kernel, 1, kMostKernel) / 2;
    ForRowBands(height, pixels, [&](int begin, int end) {
        for (int y = begin; y < end; ++y)
            BlurRow(source.GetWords(y), destination.GetWords(y), reach, MeanOf(2 * reach + 1));
    });
    const auto corrections = MakeCorrections(mask);
    ForRowBands(width, pixels,
        [&](int begin, int end) { SharpenColumns(source, destination, begin, end, reach, corrections); });
}
