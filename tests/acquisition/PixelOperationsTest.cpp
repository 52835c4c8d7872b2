/*
 * Runs the pixel operations over a table of small images and compares the pixels and the size with
 * what is expected. Each case builds an image from integers, lets one operation change its dataset
 * in place and reads the raw bytes back, two per pixel with the low one first, or one for 8 bits.
 * The line filter takes its limits from the global ScanConfig, so they are set before the cases
 * run.
 */
#include "acquisition/images/PixelOperations.h"
#include "acquisition/images/ScannedImage.h"
#include "frame/config/exchange/ScanConfig.h"

#include <gtest/gtest.h>

namespace {

using Pixels = std::vector<int>;

TEST(PixelOperations, ChangeValuesAndSize)
{
    ScanConfig().LineFilterThreshold = 50;
    ScanConfig().LineFilterNewGrayValue = 7;
    // 1000 needs 10 bits, so inverting gives 1023 - 1000 = 23; with 14 bits given, 20000 lies
    // above 16383 and ends at 0. Halving 5 x 3 pixels drops the odd column and row: (0+4+4+8)/4 =
    // 4 and (8+8+9+9)/4 = 8.5, cut to 8.
    const struct
    {
        const char* name;
        std::function<void(TDataset&)> change;
        int columns;
        int bits;
        Pixels pixels;
        Pixels changed;
    } kCases[] = {
        {"inverted against the bits that are used", [](TDataset& i) { InvertPixels(i); }, 3, 16, {0, 1, 1000},
            {1023, 1022, 23}},
        {"too bright for the bits", [](TDataset& i) { InvertPixels(i, 14); }, 2, 16, {0, 20000}, {16383, 0}},
        {"inverted bytes", [](TDataset& i) { InvertPixels(i); }, 3, 8, {0, 1, 255}, {255, 254, 0}},
        {"dead lines", ApplyLineFilter, 3, 16, {49, 50, 3000}, {7, 50, 3000}},
        {"spread over 12 bits", ScaleTo12Bits, 2, 16, {100, 60000}, {0, 4095}},
        {"12 bits already", ScaleTo12Bits, 2, 16, {100, 4095}, {100, 4095}},
        {"one value", ScaleTo12Bits, 2, 16, {9000, 9000}, {9000, 9000}},
        {"odd size", HalveResolution, 5, 16, {0, 4, 8, 8, 1, 4, 8, 9, 9, 1, 1, 1, 1, 1, 1}, {4, 8}},
        {"too narrow", HalveResolution, 1, 16, {1, 2}, {1, 2}},
    };
    for (const auto& c : kCases) {
        PixelDescription layout;
        layout.columns = c.columns;
        layout.rows = int(c.pixels.size()) / c.columns;
        layout.bitsAllocated = layout.bitsStored = c.bits;
        QByteArray bytes;
        for (const int pixel : c.pixels)
            bytes.append(reinterpret_cast<const char*>(&pixel), c.bits / 8);
        const ScannedImage image = MakeScannedImage(layout, bytes);
        c.change(image->Data());

        const QByteArray& result = image->Data().Find(tag::PixelData)->GetRawData();
        Pixels changed;
        for (std::size_t i = 0; i < c.changed.size(); ++i)
            changed.push_back(
                c.bits == 8 ? quint8(result[i]) : quint8(result[2 * i]) | quint8(result[2 * i + 1]) << 8);
        EXPECT_EQ(changed, c.changed) << c.name;
        // The loop above reads only as many pixels as are expected, so it is this check that
        // notices a wrong size.
        EXPECT_EQ(image->Data().GetInt(tag::Rows) * image->Data().GetInt(tag::Columns),
            std::int64_t(c.changed.size()))
            << c.name;
    }
}

}
