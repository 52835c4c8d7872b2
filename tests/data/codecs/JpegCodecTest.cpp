/*
 * Compresses generated pictures, decodes the streams again and compares the pixels, exactly for
 * lossless coding and within a limit for lossy coding. Parts cuts a stream into its segments, so
 * that a test can edit header bytes and join the pieces into streams laid out differently. Further
 * tests cut streams short or change random bytes, and accept an ECodecError or, for changed bytes,
 * a picture whose buffer fits its layout. The header reader is checked by itself with hand-written
 * bytes.
 */
#include "data/codecs/JpegCodec.h"

#include "data/codecs/TestPictures.h"

#include <QBuffer>

#include <gtest/gtest.h>

namespace {

// A stream taken apart: marker segments with their markers, and the coded bytes behind the last of them.
struct Parts
{
    std::vector<QByteArray> segments;
    QByteArray data;

    // Expects a whole stream with a scan header and a two-byte end marker. A segment's length
    // counts its own two bytes but not the marker, so a length of 11 makes 13 bytes to cut out.
    explicit Parts(const QByteArray& stream)
    {
        qsizetype at = 2;
        do {
            const int length =
                static_cast<std::uint8_t>(stream[at + 2]) << 8 | static_cast<std::uint8_t>(stream[at + 3]);
            segments.push_back(stream.mid(at, length + 2));
            at += length + 2;
        } while (segments.back()[1] != '\xDA');
        // The end marker is left off, so that a test can put restart markers or another scan
        // behind the data.
        data = stream.mid(at, stream.size() - at - 2);
    }
    // Hands out a reference, so an edit changes what later joins use. The marker has to be
    // present; of several segments with it the first is taken.
    QByteArray& Segment(char marker)
    {
        return *std::ranges::find_if(
            segments, [marker](const QByteArray& segment) { return segment[1] == marker; });
    }
};

DecodedPicture Decode(const QByteArray& stream, JpegColour colour = JpegColour::Unknown)
{
    return DecompressJPGImage(BytesOf(stream), colour);
}

}

TEST(JpegCodec, LosslessPicturesComeBackExactly)
{
    for (const int bits : {2, 7, 8, 9, 12, 16})
        for (const int samples : {1, 3})
            for (int predictor = 1; predictor <= 7; ++predictor)
                for (const int noise : {3, 100}) { // short codes, and the greatest differences
                    const PixelDescription layout = DescribePicture(61, 37, samples, bits);
                    const auto pixels = MakePixels(layout, noise);
                    const DecodedPicture back = Decode(CompressJPGLossless(pixels, layout, predictor));
                    EXPECT_EQ(back.layout.bitsStored, bits);
                    EXPECT_TRUE(HoldsPixels(back, pixels))
                        << bits << " bits, " << samples << " samples, predictor " << predictor;
                }

    // The first sample is predicted as half the range, 32768 at 16 bits. A sample of 0 therefore
    // differs by 32768, for which lossless JPEG has a length category of its own.
    const PixelDescription layout = DescribePicture(1, 1, 1, 16);
    EXPECT_TRUE(HoldsPixels(Decode(CompressJPGLossless(std::vector<std::uint8_t>{0, 0}, layout, 1)), {0, 0}))
        << "a first difference of 32768";
}

TEST(JpegCodec, LosslessStreamsOfOtherWriters)
{
    const PixelDescription layout = DescribePicture(20, 6, 1, 8);
    const auto pixels = MakePixels(layout);
    Parts parts(CompressJPGLossless(pixels, layout, 4));
    const QByteArray start("\xFF\xD8");

    // The same rows three times, with a restart before each.
    QByteArray frame = parts.Segment('\xC3');
    // Byte 6 is the low byte of the height: 3 times 6 rows.
    frame[6] = 18;
    // The interval 0x78 is 120 samples, the 20 x 6 of one copy. The length is passed because the
    // zero bytes would end the string early.
    const QByteArray interval("\xFF\xDD\x00\x04\x00\x78", 6);
    const QByteArray head = start + frame + interval + parts.Segment('\xC4') + parts.Segment('\xDA');
    // A restart resets the prediction, so the same coded bytes give the same rows each time.
    // Restart markers count up from D0, which is how the swapped pair below shows a gap.
    const DecodedPicture restarted =
        Decode(head + parts.data + "\xFF\xD0" + parts.data + "\xFF\xD1" + parts.data);
    for (int i = 0; i < 3; ++i)
        EXPECT_TRUE(
            std::ranges::equal(restarted.pixels->Bytes().subspan(i * pixels.size(), pixels.size()), pixels));
    EXPECT_THROW(Decode(head + parts.data + "\xFF\xD1" + parts.data + "\xFF\xD0" + parts.data), ECodecError)
        << "a part of the data is missing";

    // Eight bits of which the lowest was left out.
    const PixelDescription seven = DescribePicture(20, 6, 1, 7);
    const auto halves = MakePixels(seven);
    Parts shifted(CompressJPGLossless(halves, seven, 6));
    // Byte 4 of the frame is the precision, and byte 9 of the scan holds the point transform. The
    // first prediction stays 64, 2^(8-1-1) as well as 2^(7-1), so the coded data still fits; a
    // sample of 5 comes out as 10.
    shifted.Segment('\xC3')[4] = 8;
    shifted.Segment('\xDA')[9] = 1;
    const DecodedPicture doubled = Decode(
        start + shifted.Segment('\xC3') + shifted.Segment('\xC4') + shifted.Segment('\xDA') + shifted.data);
    EXPECT_TRUE(std::ranges::equal(
        doubled.pixels->Bytes(), halves, [](int sample, int half) { return sample == half * 2; }));

    // Each colour in a scan of its own, the end marker swapped.
    QByteArray colourFrame =
        parts.Segment('\xC3').left(9) + QByteArray("\x03\x01\x11\x00\x02\x11\x00\x03\x11\x00", 10);
    // Nine bytes up to the width and ten for three components make 19; without the marker that is
    // 17.
    colourFrame[3] = 17;
    QByteArray colour = start + colourFrame + parts.Segment('\xC4');
    for (char id = 1; id <= 3; ++id) {
        // Only the component id changes between the scans. All three carry the same data, so the
        // three samples of a pixel are equal.
        parts.Segment('\xDA')[5] = id;
        colour += parts.Segment('\xDA') + parts.data;
    }
    const DecodedPicture planes = Decode(colour + "\xD9\xFF");
    for (std::size_t i = 0; i < pixels.size() * 3; ++i)
        ASSERT_EQ(planes.pixels->Bytes()[i], pixels[i / 3]);
}

TEST(JpegCodec, LossyPicturesStayClose)
{
    struct Case
    {
        int samples;
        int bits;
        int quality;
        int greatestError;
    };
    // The limits are in steps of the sample: 160 of 4095 at quality 30 is about 4 percent.
    const Case cases[] = {{1, 8, 100, 2}, {3, 8, 95, 14}, {1, 12, 100, 2}, {3, 12, 95, 16}, {1, 12, 30, 160}};
    for (const Case& c : cases) {
        const PixelDescription layout = DescribePicture(83, 45, c.samples, c.bits);
        const auto pixels = MakePixels(layout, 2);
        const QByteArray stream = CompressJPGLossy(pixels, layout, c.quality);
        // Colour is stored without a transform, whatever the reader is told.
        const DecodedPicture back = Decode(stream, JpegColour::Unknown);
        EXPECT_EQ(back.layout.bitsStored, c.bits);
        EXPECT_LE(GreatestError(back, pixels), c.greatestError)
            << c.samples << " samples of " << c.bits << " bits";
        EXPECT_LT(stream.size(), static_cast<qsizetype>(pixels.size()));
        // Some writers swap the bytes of the end marker, or leave it out.
        EXPECT_TRUE(
            std::ranges::equal(Decode(stream.chopped(2) + "\xD9\xFF").pixels->Bytes(), back.pixels->Bytes()));
        EXPECT_TRUE(std::ranges::equal(Decode(stream.chopped(2)).pixels->Bytes(), back.pixels->Bytes()));
    }
}

TEST(JpegCodec, DamagedStreamsEndInAnError)
{
    const PixelDescription layouts[] = {DescribePicture(40, 30, 1, 16), DescribePicture(40, 30, 3, 8),
        DescribePicture(40, 30, 1, 12), DescribePicture(40, 30, 3, 12)};
    std::mt19937 random(7);
    for (const PixelDescription& layout : layouts)
        for (const bool lossless : {true, false}) {
            if (!lossless && layout.bitsStored == 16)
                continue;
            const auto pixels = MakePixels(layout, 20);
            const QByteArray stream =
                lossless ? CompressJPGLossless(pixels, layout, 6) : CompressJPGLossy(pixels, layout, 80);
            // The step grows with the size: the lengths up to 20 are all tried, and 100 is
            // followed by 106. The last eight bytes are spared, since a picture may be complete
            // without its end marker.
            for (qsizetype size = 0; size < stream.size() - 8; size += 1 + size / 20)
                EXPECT_THROW(Decode(stream.left(size)), ECodecError)
                    << size << " of " << stream.size() << " bytes";

            for (int round = 0; round < 400; ++round) {
                QByteArray changed = stream;
                // Half of the changes hit the headers.
                const auto end = static_cast<unsigned>(
                    round % 2 ? stream.size() : std::min<qsizetype>(stream.size(), 200));
                for (int i = 0; i < 3; ++i)
                    changed[random() % end] = static_cast<char>(random());
                // A changed stream may still decode. Then the buffer has to match the layout; an
                // exception of another type fails the test.
                try {
                    const DecodedPicture picture = Decode(changed);
                    EXPECT_EQ(static_cast<std::int64_t>(picture.pixels->Size()), picture.layout.FrameSize());
                } catch (const ECodecError&) {
                }
            }
        }
}

TEST(JpegCodec, HeaderTellsSizeAndKind)
{
    struct Case
    {
        const char* name;
        const char* bytes; // behind the start marker, in hexadecimal digits
        std::optional<JpegHeader> header;
    };
    // In the first row 000B is the length, 8 plus 3 for one component, followed by 08 bits, height
    // 0003 and width 0005. The second row also puts a stray zero byte and a doubled FF between its
    // segments.
    const Case cases[] = {
        {"baseline", "FFC0000B08000300050101 1100", JpegHeader{5, 3, 8, 1, false}},
        {"lossless behind other segments", "FFE000044142 00 FFDD00040008 FFFFC3000B10010002000101 1100",
            JpegHeader{512, 256, 16, 1, true}},
        {"four components", "FFC1001408000300050401110002110003110004 1100", JpegHeader{5, 3, 8, 4, false}},
        {"five components", "FFC1001708000300050501110002110003110004110005 1100", {}},
        {"progressive", "FFC2000B08000300050101 1100", {}},
        {"no height", "FFC0000B08000000050101 1100", {}},
        {"17 bits", "FFC3000B11000300050101 1100", {}},
        {"wrong length", "FFC0000C08000300050101 110000", {}},
        {"wrong restart segment", "FFDD0003 00 FFC0000B08000300050101 1100", {}},
        {"picture data first", "FFDA0002 FFC0000B08000300050101 1100", {}},
        {"cut off", "FFC0000B080003", {}},
    };
    for (const Case& c : cases) {
        // fromHex skips characters that aren't hexadecimal digits, so the spaces in the rows don't
        // count.
        QByteArray bytes = QByteArray::fromHex("FFD8") + QByteArray::fromHex(c.bytes);
        QBuffer stream(&bytes);
        stream.open(QIODevice::ReadOnly);
        const std::optional<JpegHeader> header = ReadJPEGHeaderInfo(stream);
        // Stops the test when only one side has a header, so that both can be read below.
        ASSERT_EQ(header.has_value(), c.header.has_value()) << c.name;
        if (header) {
            EXPECT_EQ(header->width, c.header->width) << c.name;
            EXPECT_EQ(header->height, c.header->height) << c.name;
            EXPECT_EQ(header->precision, c.header->precision) << c.name;
            EXPECT_EQ(header->components, c.header->components) << c.name;
            EXPECT_EQ(header->lossless, c.header->lossless) << c.name;
        }
    }
}
