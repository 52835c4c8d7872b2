/*
 * Checks the way from raw frame bytes to pixels for the screen, with the helpers around it.
 * ConvertPixels unpacks a TPixelBlock, as its PixelDescription says, into a target of 16-bit grey
 * or 32-bit colour, and returns false when size, bits, target or palette don't fit.
 * GetDisplayFormat tells from the description alone whether it can be shown, and ReadColourPalette
 * unpacks the palette of a dataset. The remaining tests look at plain pixel data, for its range of
 * values and for a single colour.
 */
#include "foundation/frames/RawFetch.h"

#include "foundation/dicom/Dataset.h"
#include "foundation/frames/ColourPalette.h"
#include "support/TestBuffers.h"

#include <gtest/gtest.h>

namespace {

PixelDescription Grey(int allocated, int stored, int high, bool isSigned)
{
    return {.rows = 1,
        .columns = 1,
        .bitsAllocated = allocated,
        .bitsStored = stored,
        .highBit = high,
        .isSigned = isSigned,
        .photometricInterpretation = "MONOCHROME2"};
}

PixelDescription Colour(const char* interpretation, int planar = 0)
{
    return {.rows = 1,
        .columns = 2,
        .samplesPerPixel = 3,
        .bitsAllocated = 8,
        .bitsStored = 8,
        .highBit = 7,
        .planarConfiguration = planar,
        .photometricInterpretation = interpretation};
}

// Each int becomes one byte, so a 16-bit value has to be given as two, low byte first.
PixelBlockPtr Block(std::initializer_list<int> bytes)
{
    auto block = std::make_shared<TPixelBlock>(bytes.size());
    std::ranges::copy(bytes, block->Bytes().begin());
    return block;
}

}

TEST(ConvertPixels, BringsEveryGreyLayoutToOneScale)
{
    struct Case
    {
        const char* name;
        PixelDescription description;
        int stored;
        int shown;
    };
    // Only the stored bits up to the high bit count. Signed values are extended and moved up by
    // 32768, so that the lowest 16-bit one becomes 0: 0x0F9C is 3996 - 4096 = -100, shown as
    // 32668. With high bit 15 the 12 bits are shifted down by 4 first, so 0xF9C0 gives the same.
    const Case cases[] = {
        {"16 bits", Grey(16, 16, 15, false), 0xFFFF, 65535},
        {"16 bits, -1", Grey(16, 16, 15, true), 0xFFFF, 32767},
        {"16 bits, lowest", Grey(16, 16, 15, true), 0x8000, 0},
        {"12 bits with foreign high bits", Grey(16, 12, 11, false), 0x1005, 5},
        {"12 bits, -100", Grey(16, 12, 11, true), 0x0F9C, 32668},
        {"12 bits, -100, foreign high bits", Grey(16, 12, 11, true), 0x3F9C, 32668},
        {"12 bits, lowest", Grey(16, 12, 11, true), 0x0800, 30720},
        {"12 high bits", Grey(16, 12, 15, false), 0xFFF7, 4095},
        {"12 high bits, -100", Grey(16, 12, 15, true), 0xF9C0, 32668},
        {"12 high bits, +100", Grey(16, 12, 15, true), 0x0640, 32868},
        {"8 bits", Grey(8, 8, 7, false), 0xFE, 254},
        {"8 bits, -2", Grey(8, 8, 7, true), 0xFE, 32766},
        {"6 of 8 bits", Grey(8, 6, 5, false), 0xFF, 63},
        {"8 of 16 bits", Grey(16, 8, 7, false), 0x12FE, 254},
    };
    for (const Case& c : cases) {
        TestBuffer target(1, 1, 2);
        // Two bytes are passed even for 8-bit pixels, so a frame longer than needed has to be
        // accepted.
        ASSERT_TRUE(ConvertPixels(c.description, *Block({c.stored & 0xFF, c.stored >> 8}), nullptr, target))
            << c.name;
        EXPECT_EQ(target.GetWords(0)[0], c.shown) << c.name;
    }
}

TEST(ConvertPixels, BringsColoursToRgb)
{
    struct Case
    {
        PixelDescription description;
        PixelBlockPtr frame;
        QRgb first;
        QRgb second;
    };
    // YBR_RCT, and a 422 frame with all 6 bytes, are taken as RGB already. With 4 bytes both
    // pixels share one pair of colour differences: the first red is 76 + 1.402 * (255 - 128) =
    // 254, and the second, with brightness 255, is clamped to 255. HSV isn't refused but comes out
    // black.
    const Case cases[] = {
        {Colour("RGB"), Block({1, 2, 3, 4, 5, 6}), qRgb(1, 2, 3), qRgb(4, 5, 6)},
        {Colour("RGB", 1), Block({1, 4, 2, 5, 3, 6}), qRgb(1, 2, 3), qRgb(4, 5, 6)},
        {Colour("YBR_RCT"), Block({1, 2, 3, 4, 5, 6}), qRgb(1, 2, 3), qRgb(4, 5, 6)},
        {Colour("YBR_FULL_422"), Block({1, 2, 3, 4, 5, 6}), qRgb(1, 2, 3), qRgb(4, 5, 6)},
        {Colour("YBR_FULL_422"), Block({76, 255, 85, 255}), qRgb(254, 0, 0), qRgb(255, 179, 179)},
        {Colour("YBR_FULL"), Block({76, 85, 255, 29, 255, 107}), qRgb(254, 0, 0), qRgb(0, 0, 254)},
        {Colour("YBR_FULL", 1), Block({76, 29, 85, 255, 255, 107}), qRgb(254, 0, 0), qRgb(0, 0, 254)},
        {Colour("HSV"), Block({1, 2, 3, 4, 5, 6}), qRgb(0, 0, 0), qRgb(0, 0, 0)},
    };
    for (const Case& c : cases) {
        TestBuffer target(2, 1, 4);
        const std::string name = c.description.photometricInterpretation.toStdString();
        ASSERT_TRUE(ConvertPixels(c.description, *c.frame, nullptr, target)) << name;
        EXPECT_EQ(target.GetImage().pixel(0, 0), c.first) << name;
        EXPECT_EQ(target.GetImage().pixel(1, 0), c.second) << name;
    }
}

TEST(ConvertPixels, RefusesWhatDoesntFit)
{
    // Long enough for each description it is used with, so that the target, the bits or the
    // palette is what gets refused.
    const PixelBlockPtr frame = Block({1, 2});
    TestBuffer fits(1, 1, 2);
    TestBuffer wide(2, 1, 2);
    TestBuffer colour(1, 1, 4);
    PixelDescription palette = Grey(8, 8, 7, false);
    palette.photometricInterpretation = "PALETTE COLOR";

    EXPECT_FALSE(ConvertPixels(Grey(16, 16, 15, false), *Block({1}), nullptr, fits)) << "half a pixel";
    EXPECT_FALSE(ConvertPixels(Grey(16, 16, 15, false), *frame, nullptr, wide));
    EXPECT_FALSE(ConvertPixels(Grey(16, 16, 15, false), *frame, nullptr, colour));
    EXPECT_FALSE(ConvertPixels(Grey(8, 12, 11, false), *frame, nullptr, fits)) << "more bits than there are";
    EXPECT_FALSE(ConvertPixels(palette, *frame, nullptr, colour)) << "no palette";
}

TEST(DisplayFormat, IsNoneForWhatCantBeShown)
{
    PixelDescription d = Grey(16, 12, 11, false);
    EXPECT_EQ(GetDisplayFormat(d), DisplayFormat::Grey);
    // A consistent description may still have no display format: too many rows, 32-bit grey and
    // 16-bit colour all give None.
    d.rows = 50001;
    EXPECT_EQ(GetDisplayFormat(d), DisplayFormat::None);
    EXPECT_EQ(GetDisplayFormat(Grey(32, 32, 31, false)), DisplayFormat::None);
    d = Colour("RGB");
    EXPECT_EQ(GetDisplayFormat(d), DisplayFormat::Colour);
    d.bitsAllocated = d.bitsStored = 16;
    d.highBit = 15;
    EXPECT_EQ(GetDisplayFormat(d), DisplayFormat::None);
}

TEST(ColourPalette, ReadsPlainPackedAndSegmentedTables)
{
    struct Case
    {
        const char* name;
        const char* descriptor; // entries, first value, bits
        DicomTag redTable;
        const char* table;
        std::vector<std::pair<int, int>> reds; // by pixel value
    };
    // The hex strings hold words with the low byte first: 0200 0000 1000 means 2 entries, first
    // value 0 and 16 bits, and 0910 is 0x1009, of which 0x10 counts. With 8 bits the length
    // decides: 2 bytes for 2 entries are packed, 4 bytes are words. In segmented tables 0 lists
    // values, 1 draws a line to its end value, here over 0x20 to 0x30, and 2 repeats earlier
    // segments, here one from offset 0.
    const Case cases[] = {
        {"words, of which the high byte counts", "0200 0000 1000", tag::RedPaletteColorLookupTableData,
            "0910 0920", {{0, 0x10}, {1, 0x20}}},
        {"values outside take the nearest", "0200 0A00 1000", tag::RedPaletteColorLookupTableData,
            "0910 0920", {{10, 0x10}, {11, 0x20}, {3, 0x10}, {99, 0x20}}},
        {"packed bytes", "0200 0000 0800", tag::RedPaletteColorLookupTableData, "1020",
            {{0, 0x10}, {1, 0x20}}},
        {"bytes in words", "0200 0000 0800", tag::RedPaletteColorLookupTableData, "1000 2000",
            {{0, 0x10}, {1, 0x20}}},
        {"a value, a line and a repeat", "0400 0000 1000", tag::SegmentedRedPaletteColorLookupTableData,
            "0000 0100 0010  0100 0200 0030  0200 0100 0000 0000",
            {{0, 0x10}, {1, 0x20}, {2, 0x30}, {3, 0x10}}},
        {"segments of bytes", "0300 0000 0800", tag::SegmentedRedPaletteColorLookupTableData, "000110 010230",
            {{0, 0x10}, {1, 0x20}, {2, 0x30}}},
    };
    for (const Case& c : cases) {
        TDataset dataset;
        // The tags of red, green and blue follow each other. All three get the same table, and
        // only red is compared.
        for (int colour = 0; colour < 3; ++colour) {
            dataset.Add(TElement::CreateFromData(
                tag::RedPaletteColorLookupTableDescriptor + colour, QByteArray::fromHex(c.descriptor)));
            dataset.Add(TElement::CreateFromData(c.redTable + colour, QByteArray::fromHex(c.table)));
        }
        const auto palette = ReadColourPalette(dataset);
        ASSERT_TRUE(palette) << c.name;
        for (const auto& [value, red] : c.reds)
            EXPECT_EQ(qRed(palette->At(value)), red) << c.name << ", value " << value;
    }
    EXPECT_FALSE(ReadColourPalette(TDataset()));
}

TEST(PixelRange, LeavesOutRareValuesUnlessTooLittleRemains)
{
    // Bits above the 12 stored ones are masked off, so 0x1005 counts as 5.
    EXPECT_EQ(
        GetMinMaxPixelValue(std::vector<std::uint16_t>{0x1005, 0x0FFF}, 12, false), (PixelRange{5, 4095}));

    std::vector<std::uint16_t> values(10000, 2000);
    std::fill_n(values.begin(), 4000, 700);
    // With true as the last argument rare values are left out; 4000 of 10000 at 700 are far too
    // many for that.
    EXPECT_EQ(GetMinMaxPixelValue(values, 12, true), (PixelRange{700, 2004}));
    values[0] = 1; // a dead and a bright pixel change nothing
    values[1] = 4095;
    EXPECT_EQ(GetMinMaxPixelValue(values, 12, true), (PixelRange{700, 2004}));

    TPixelLevels levels(12, true);
    levels.Add(values);
    // The range is 2004 - 700 = 1304 wide, so 10 percent is 130 and 20 percent 260. The lower end
    // stays at 700 and the upper one rises to 2264.
    EXPECT_EQ(levels.EstimateDisplayRange({.lowPercent = -10, .highPercent = 20, .highDivisor = 2}),
        (PixelRange{700 - 130 + 130, 2004 + 260}));

    const std::vector<std::uint16_t> uniform(10000, 2000);
    EXPECT_EQ(GetMinMaxPixelValue(uniform, 12, true), (PixelRange{2000, 2000}));
}

TEST(OneColour, ComparesWholePixels)
{
    const std::vector<std::uint8_t> data = {7, 8, 9, 7, 8, 9};
    // The last argument is the number of bytes per pixel, and the product of the two before it the
    // number of pixels. Two pixels of 3 bytes are equal here; three of 2 bytes, 7 8, 9 7 and 8 9,
    // aren't.
    EXPECT_TRUE(ImageConsistsOfOneColorOnly(data, 1, 2, 3));
    EXPECT_FALSE(ImageConsistsOfOneColorOnly(data, 2, 3, 1));
    EXPECT_TRUE(ImageConsistsOfOneColorOnly(data, 1, 1, 1));
    EXPECT_FALSE(ImageConsistsOfOneColorOnly(data, 1, 3, 2));
    EXPECT_FALSE(ImageConsistsOfOneColorOnly(data, 3, 2, 3)) << "less data than said";
}
