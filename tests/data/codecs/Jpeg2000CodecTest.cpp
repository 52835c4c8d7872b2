/*
 * Compresses small pictures as JPEG 2000 and reads them back, both as whole JP2 files and as the
 * bare code stream inside them. DecompressJPEG2K() takes either from memory, while
 * JPEG2KImageReader checks a file on disk and makes a picture for the screen. Layouts that the
 * tests don't get from the compressor are made by changing single header bytes of a valid result.
 * The last test cuts and damages the data at many places.
 */
#include "data/codecs/Jpeg2000Codec.h"

#include "data/codecs/TestPictures.h"

#include <QBuffer>
#include <QFile>
#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

// FindCodeStream() gives a view into the file's bytes. The copy made here stays valid without them
// and can be changed by the caller.
QByteArray CodeStream(const QByteArray& file)
{
    const ByteSpan stream = FindCodeStream(BytesOf(file));
    return QByteArray(reinterpret_cast<const char*>(stream.data()), static_cast<qsizetype>(stream.size()));
}

// Writes the file and lets the reader of whole files check it.
JPEG2KImageReader ReadAsFile(const QByteArray& bytes)
{
    // The folder and its file are deleted on return, so the reader can't go back to that path when
    // TryLoad() is called later.
    const QTemporaryDir folder;
    QFile file(folder.filePath("picture.jp2"));
    EXPECT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(bytes);
    // Written data may still be in QFile's buffer; it must be on disk before the reader opens the
    // file.
    file.close();
    JPEG2KImageReader reader;
    reader.CheckFile(file.fileName());
    return reader;
}

}

TEST(Jpeg2000Codec, LosslessPicturesComeBackExactly)
{
    struct Case
    {
        int columns;
        int rows;
        int samples;
        int bits;
        bool isSigned;
    };
    // Besides usual sizes there are a single pixel, a strip two pixels wide, odd widths and
    // heights, signed values, and depths that don't fill their word.
    const Case cases[] = {{61, 37, 1, 8, false}, {61, 37, 3, 8, false}, {61, 37, 1, 12, false},
        {61, 37, 1, 16, true}, {61, 37, 3, 16, false}, {33, 5, 1, 8, true}, {1, 1, 1, 16, false},
        {3, 3, 3, 8, false}, {2, 300, 1, 10, false}};
    for (const Case& c : cases) {
        PixelDescription layout = DescribePicture(c.columns, c.rows, c.samples, c.bits);
        layout.isSigned = c.isSigned;
        const auto pixels = MakePixels(layout);
        const QByteArray file = CompressJPEG2KLossless(pixels, layout);
        for (const QByteArray& stream : {file, CodeStream(file)}) {
            const DecodedPicture back = DecompressJPEG2K(BytesOf(stream));
            EXPECT_TRUE(HoldsPixels(back, pixels))
                << c.columns << " x " << c.rows << ", " << c.bits << " bits";
            // The decoder is given no layout, so sign and depth must come from the stream itself.
            EXPECT_EQ(back.layout.isSigned, c.isSigned);
            EXPECT_EQ(back.layout.bitsStored, c.bits);
        }
        EXPECT_TRUE(file.startsWith(QByteArray::fromHex("0000000C6A502020")));
    }
}

TEST(Jpeg2000Codec, QualityLimitsTheSize)
{
    const PixelDescription layout = DescribePicture(512, 512, 1, 8);
    const auto pixels = MakePixels(layout, 30);
    // The ratio is that of raw to compressed size: quality 90 should give about 262,144 / 6.2 =
    // 42,281 bytes, and 10 % either way is accepted.
    for (const auto& [quality, ratio] : {std::pair(90, 6.2), {50, 38.8}, {15, 82.7}})
        EXPECT_NEAR(
            512 * 512 / ratio, CompressJPEG2KLossy(quality, pixels, layout).size(), 512 * 512 / ratio * 0.1)
            << "quality " << quality;
}

TEST(Jpeg2000Codec, FilesBecomePicturesForTheScreen)
{
    PixelDescription layout = DescribePicture(4, 2, 1, 8);
    // Signed values are raised by 128 for the screen: 0x80 is -128 and becomes 0, 0xFF is -1 and
    // becomes 127, 0x7F becomes 255.
    layout.isSigned = true;
    const std::vector<std::uint8_t> grey{0x80, 0xFF, 0, 1, 0x7F, 2, 3, 4};
    const JPEG2KImageReader raised = ReadAsFile(CompressJPEG2KLossless(grey, layout));
    EXPECT_TRUE(std::ranges::equal(
        raised.TryLoad()->Bytes(), std::to_array<std::uint8_t>({0, 127, 128, 129, 255, 130, 131, 132})));
    EXPECT_FALSE(raised.GetPixelDescription().isSigned);

    // The colour space of the header, 17, becomes 18: brightness and two colours.
    layout = DescribePicture(2, 1, 3, 8);
    // The first pixel has brightness 76 and colours 85 and 255, so its red is 76 + 1.402 * (255 -
    // 128), about 254. The second gives the same value in blue.
    QByteArray file = CompressJPEG2KLossless(std::vector<std::uint8_t>{76, 85, 255, 29, 255, 107}, layout);
    // After the four letters come three single bytes, then the colour space as a 32-bit number
    // with its high byte first. Its lowest byte is therefore at 10.
    file[file.indexOf("colr") + 10] = 18;
    const JPEG2KImageReader colour = ReadAsFile(file);
    EXPECT_TRUE(
        std::ranges::equal(colour.TryLoad()->Bytes(), std::to_array<std::uint8_t>({254, 0, 0, 0, 0, 254})));

    // A single component can't be a colour.
    file = CompressJPEG2KLossless(grey, DescribePicture(4, 2, 1, 8));
    file[file.indexOf("colr") + 10] = 16;
    EXPECT_TRUE(ReadAsFile(file).GetLastError().contains("should be >= 3"));
    const JPEG2KImageReader two = ReadAsFile(CompressJPEG2KLossless(grey, DescribePicture(4, 1, 2, 8)));
    EXPECT_TRUE(two.GetLastError().contains("Only 1, 3 pixels per sample are supported (was = 2)"));
    // CheckFile() keeps the error as a text; loading the picture is what throws.
    EXPECT_THROW(two.TryLoad(), Exception);
}

TEST(Jpeg2000Codec, CoarseComponentsFillTheirPixels)
{
    const std::vector<std::uint8_t> pixels{1, 2, 3, 4};
    QByteArray stream = CodeStream(CompressJPEG2KLossless(pixels, DescribePicture(2, 2, 1, 8)));
    // These are the lowest bytes of 32-bit fields. The picture becomes 4 x 4, but with one sample
    // for 2 x 2 pixels it still has the 2 x 2 samples that were compressed, so the data stays
    // valid.
    for (const int place : {11, 15, 27, 31}) // width and height of the picture and its tile
        stream[place] = 4;
    stream[43] = stream[44] = 2; // pixels a sample, across and down
    const DecodedPicture picture = DecompressJPEG2K(BytesOf(stream));
    EXPECT_TRUE(std::ranges::equal(picture.pixels->Bytes(),
        std::to_array<std::uint8_t>({1, 1, 2, 2, 1, 1, 2, 2, 3, 3, 4, 4, 3, 3, 4, 4})));
}

TEST(Jpeg2000Codec, DamagedStreamsEndInAnError)
{
    const PixelDescription layout = DescribePicture(40, 30, 3, 8);
    const QByteArray file = CompressJPEG2KLossless(MakePixels(layout, 20), layout);
    // The fixed seed makes the damage the same in each run, so a failure can be repeated.
    std::mt19937 random(7);
    for (const QByteArray& stream : {file, CodeStream(file)}) {
        // Tries each length up to 10, then goes on in steps of about a tenth of the length.
        for (qsizetype size = 0; size < stream.size() - 8; size += 1 + size / 10)
            EXPECT_THROW(DecompressJPEG2K(BytesOf(stream.left(size))), ECodecError) << size << " bytes";
        for (int round = 0; round < 100; ++round) {
            QByteArray changed = stream;
            // Even rounds change bytes among the first 200, where the headers are; odd rounds
            // change them anywhere.
            for (int i = 0; i < 3; ++i)
                changed[static_cast<qsizetype>(random() % (round % 2 ? stream.size() : 200))] =
                    static_cast<char>(random());
            QBuffer buffer(&changed);
            buffer.open(QIODevice::ReadOnly);
            // Stands outside the try block: reading the header of damaged data must not throw,
            // whatever it answers.
            ReadJPEG2KHeader(buffer);
            // Damage to pixel data can go unnoticed, so a picture is accepted too, provided that
            // its memory has the size its layout asks for. Any exception but ECodecError fails the
            // test.
            try {
                const DecodedPicture picture = DecompressJPEG2K(BytesOf(changed));
                EXPECT_EQ(static_cast<std::int64_t>(picture.pixels->Size()), picture.layout.FrameSize());
            } catch (const ECodecError&) {
            }
        }
    }
}
