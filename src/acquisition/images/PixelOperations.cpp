/*
 * Changes pixels in place for scanners whose images need it. The operations go through
 * ChangePixels, which picks 8 or 16 bits by BitsAllocated; KeepHighValues only reads them. Rows,
 * Columns and BitsAllocated must match the buffer, as CheckPixels ensures, because no access here
 * checks the length again. Where size or depth changes, the tags are set after the pixels.
 */
#include "acquisition/images/PixelOperations.h"

#include "frame/config/exchange/ScanConfig.h"
#include "interfaces/Geometry.h"

#include <algorithm>
#include <bit>
#include <span>

namespace {

std::size_t PixelCount(const TDataset& image)
{
    return image.GetInt(tag::Rows) * image.GetInt(tag::Columns);
}

// Gives the pixels as numbers of their size, without a copy.
template <class Change> void ChangePixels(TDataset& image, Change change)
{
    TElement& element = *image.Find(tag::PixelData);
    QByteArray pixels = element.GetRawData();
    // Lets go of the element's share of the buffer. Otherwise data() would find it shared and copy
    // the whole image.
    element.SetRawData({});
    const auto values = [&]<class Pixel>(Pixel) {
        return std::span(reinterpret_cast<Pixel*>(pixels.data()), PixelCount(image));
    };
    if (image.GetInt(tag::BitsAllocated) == 8)
        change(values(std::uint8_t()));
    else
        change(values(std::uint16_t()));
    element.SetRawData(std::move(pixels));
}

}

void KeepHighValues(TDataset& image)
{
    const QByteArray& pixels = image.Find(tag::PixelData)->GetRawData();
    const auto highest = [&]<class Pixel>(Pixel) -> int {
        return *std::ranges::max_element(
            std::span(reinterpret_cast<const Pixel*>(pixels.constData()), PixelCount(image)));
    };
    // With 12 bits stored, a highest value of 5000 doesn't fit below 4096, so all 16 bits count
    // and the high bit becomes 15. A highest value of 4095 changes nothing.
    const auto allocated = image.GetInt(tag::BitsAllocated);
    if ((allocated == 8 ? highest(std::uint8_t()) : highest(std::uint16_t())) < 1
            << image.GetInt(tag::BitsStored))
        return;
    image.SetInt(tag::BitsStored, allocated);
    image.SetInt(tag::HighBit, allocated - 1);
}

void InvertPixels(TDataset& image, int bits)
{
    ChangePixels(image, [bits](auto pixels) {
        using Pixel = typename decltype(pixels)::value_type;
        // If the largest pixel is 3000, it needs 12 bits and the top is 4095: 3000 becomes 1095
        // and 0 becomes 4095. With 10 bits given, the top is 1023 and 3000 is held at 0 instead of
        // wrapping round.
        const int top = (1 << (bits > 0 ? bits : std::bit_width(*std::ranges::max_element(pixels)))) - 1;
        for (Pixel& pixel : pixels)
            pixel = static_cast<Pixel>(std::max(top - pixel, 0));
    });
}

void ApplyLineFilter(TDataset& image)
{
    const int threshold = ScanConfig().LineFilterThreshold;
    const int value = ScanConfig().LineFilterNewGrayValue;
    // A threshold of 0 or less switches the filter off. A pixel equal to the threshold stays.
    if (threshold <= 0)
        return;
    ChangePixels(image, [=](auto pixels) {
        std::ranges::replace_if(
            pixels, [threshold](int pixel) { return pixel < threshold; },
            static_cast<typename decltype(pixels)::value_type>(value));
    });
}

void ScaleTo12Bits(TDataset& image)
{
    constexpr int kTop = 4095;
    if (image.GetInt(tag::BitsAllocated) != 16)
        return;
    bool isScaled = false;
    ChangePixels(image, [&](auto pixels) {
        const auto [low, high] = std::ranges::minmax(pixels);
        // An image with one single value is left alone, as the scaling would divide by zero.
        isScaled = high > kTop && high != low;
        if (!isScaled)
            return;
        // Each value is computed once, not for each pixel. From 1000 to 9000, the value 5000 gives
        // 0.5 * 4095 = 2047.5, rounded to the even 2048.
        std::vector<std::uint16_t> table(high + 1);
        for (int value = low; value <= high; ++value)
            table[value] = RoundHalfEven(double(value - low) / (high - low) * kTop);
        for (auto& pixel : pixels)
            pixel = static_cast<typename decltype(pixels)::value_type>(table[pixel]);
    });
    if (isScaled) {
        image.SetInt(tag::BitsStored, 12);
        image.SetInt(tag::HighBit, 11);
    }
}

void HalveResolution(TDataset& image)
{
    const std::size_t columns = image.GetInt(tag::Columns);
    const std::size_t newColumns = columns / 2;
    const std::size_t newRows = image.GetInt(tag::Rows) / 2;
    if (newColumns == 0 || newRows == 0)
        return;
    ChangePixels(image, [&](auto pixels) {
        auto target = pixels.begin();
        for (std::size_t y = 0; y < newRows; ++y)
            for (std::size_t x = 0; x < newColumns; ++x) {
                // The target never overtakes the source, so one buffer serves for both. The sum is
                // an int and can't overflow; its fraction is dropped: 1, 2, 2 and 2 give 7 >> 2 =
                // 1.
                const auto* source = &pixels[2 * y * columns + 2 * x];
                *target++ = (source[0] + source[1] + source[columns] + source[columns + 1]) >> 2;
            }
    });
    // Only now, since ChangePixels takes the length of the old image from these tags.
    image.SetInt(tag::Rows, std::int64_t(newRows));
    image.SetInt(tag::Columns, std::int64_t(newColumns));
    TElement& pixels = *image.Find(tag::PixelData);
    const qsizetype size = newRows * newColumns * image.GetInt(tag::BitsAllocated) / 8;
    // The length stays even: 7 x 7 pixels of 8 bits become 3 x 3, which is 9 bytes, and 10 are
    // kept.
    pixels.SetRawData(pixels.GetRawData().first(size + size % 2));
    // A pixel now covers twice the distance in each direction, so 0.1 becomes 0.2 and measurements
    // stay right.
    if (TElement* const spacing = image.Find(tag::PixelSpacing))
        for (int i = 0; i < spacing->GetVM(); ++i)
            if (const auto distance = spacing->AsFloat(i))
                spacing->SetFloatValue(*distance * 2, i);
}
