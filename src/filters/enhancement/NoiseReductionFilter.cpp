/*
 * Smooths 16-bit pictures by replacing pixels with the mean of their neighbours, as many times
 * over as the strength says. ApplyProperties stores the strength in the setting, and ApplyFilter
 * hands it to ApplyInTurn as the number of steps, each of which is one run of SmoothPixels.
 */
#include "filters/enhancement/NoiseReductionFilter.h"

#include "platform/ParallelRows.h"

namespace {

// Names the entry in files as well as the property, so another text would no longer find the
// strength in files already written.
const QString kStrength = QStringLiteral("Noise Reduction");

}

void SmoothPixels(IImgBuffer& source, IImgBuffer& destination)
{
    const int width = source.GetWidth();
    const int last = source.GetHeight() - 1;
    // Each row is written only by its own band and the source is only read, so the bands don't
    // depend on each other. The two buffers must differ, or pixels already smoothed would flow
    // into their neighbours.
    ForRowBands(last + 1, std::int64_t{width} * (last + 1), [&](int begin, int end) {
        for (int y = begin; y < end; ++y) {
            const auto row = source.GetWords(y);
            const auto out = destination.GetWords(y);
            // Must come before the rows above and below are fetched, which these rows lack.
            if (y == 0 || y == last || width < 3) {
                std::ranges::copy(row, out.begin());
                continue;
            }
            const std::uint16_t* above = source.GetWords(y - 1).data();
            const std::uint16_t* below = source.GetWords(y + 1).data();
            out.front() = row.front();
            // The sum is an int of at most 262140, so it can't overflow. The division drops the
            // rest: 10, 11, 12 and 14 give 11.
            for (int x = 1; x < width - 1; ++x)
                out[x] = static_cast<std::uint16_t>((row[x - 1] + row[x + 1] + above[x] + below[x]) / 4);
            out.back() = row.back();
        }
    });
}

TNoiseReductionFilter::TNoiseReductionFilter()
    : TPropertiesFilter("{40E932B2-F26A-46B9-AB8A-EB6AB0271A00}",
        QStringLiteral("16Bit Noise Reduction Filter"),
        {{.name = kStrength,
            .caption = QStringLiteral("Strength"),
            .isWhole = true,
            .value = 1,
            .minimum = 1,
            .maximum = NoiseReductionValues::kMostStrength}})
{
}

std::shared_ptr<IFilterSetting> TNoiseReductionFilter::CreateFilterSetting()
{
    return std::make_shared<TNoiseReductionFilterSetting>(shared_from_this());
}

void TNoiseReductionFilter::ApplyProperties(IFilterSetting& setting, const FilterProperties& properties)
{
    const double strength =
        std::clamp<double>(ValueOf(properties, kStrength), 1, NoiseReductionValues::kMostStrength);
    dynamic_cast<TNoiseReductionFilterSetting&>(setting).SetValues({static_cast<int>(strength)});
}

bool TNoiseReductionFilter::ApplyFilter(
    IViewItem*, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting)
{
    const auto* own = dynamic_cast<TNoiseReductionFilterSetting*>(setting);
    if (!own || !source || source->GetBytesPerPixel() != 2)
        return false;
    return ApplyInTurn(
        own->GetValues().strength, *source, destination, [](int, IImgBuffer& from, IImgBuffer& to) {
            SmoothPixels(from, to);
            return true;
        });
}
