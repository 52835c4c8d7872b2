/*
 * Compares decoded DICOM frames with pixels from another source: uncompressed originals for the
 * lossless samples, and DecodeElsewhere() for the lossy ones, where a difference of one is
 * allowed. Two more tests take single steps without sample files. FitPicture() has to bring a
 * decoded picture into the layout that the header describes, and private bzip2 frames are
 * compressed, taken apart byte by byte and expanded again.
 */
#include "data/codecs/FrameCodec.h"

#include "data/codecs/PrivateCompression.h"
#include "data/codecs/TestFrames.h"
#include "data/codecs/TestPictures.h"
#include "support/TestFiles.h"

#include <QtEndian>

namespace {

// Gives the largest difference between two values at the same place. 65,536 stands for frames that
// differ in number or size, as two 16-bit values can't be further apart than 65,535.
int GreatestError(const std::vector<PixelBlockPtr>& a, const std::vector<PixelBlockPtr>& b, bool words)
{
    int greatest = a.size() == b.size() ? 0 : 1 << 16;
    // A different number of frames starts above 0xFFFF, so the loop doesn't run and never reads
    // past the shorter list.
    for (std::size_t i = 0; i < a.size() && greatest <= 0xFFFF; ++i) {
        if (a[i]->Size() != b[i]->Size())
            return 1 << 16;
        // Generic because words and bytes are different types. Both are widened to int before the
        // subtraction, so a negative difference doesn't wrap.
        const auto compare = [&](auto x, auto y) {
            for (std::size_t k = 0; k < x.size(); ++k)
                greatest = std::max(greatest, std::abs(x[k] - y[k]));
        };
        words ? compare(a[i]->Words(), b[i]->Words()) : compare(a[i]->Bytes(), b[i]->Bytes());
    }
    return greatest;
}

}

TEST(FrameCodec, LosslessFilesHoldThePixelsOfTheOriginal)
{
    REQUIRE_SAMPLE(SampleFile("compression/MR1_UNC.dcm"));
    for (const auto& [name, kinds] : {std::pair("MR1", QStringList{"JPLL", "J2KR"}),
             {"RG3", {"JPLL", "J2KR"}}, {"US1", {"J2KR"}}, {"VL1", {"J2KR"}}}) {
        const auto original = DecodeFrames(SampleFile(QString("compression/%1_UNC.dcm").arg(name)));
        for (const QString& kind : kinds)
            EXPECT_TRUE(HaveSamePixels(
                DecodeFrames(SampleFile(QString("compression/%1_%2.dcm").arg(name, kind))), original))
                << name << kind.toStdString();
    }
}

TEST(FrameCodec, LossyFilesLookAsElsewhere)
{
    QStringList files;
    for (const char* name : {"693_J2KI.dcm", "GDCMJ2K_TextGBR.dcm", "JPEG-lossy.dcm", "JPEG2000.dcm",
             "JPGExtended.dcm", "MR_small_jp2klossless.dcm", "SC_jpeg_no_color_transform.dcm",
             "SC_jpeg_no_color_transform_2.dcm", "SC_rgb_dcmtk_+eb+cr.dcm", "SC_rgb_dcmtk_+eb+cy+n2.dcm",
             "SC_rgb_gdcm_KY.dcm", "SC_rgb_jpeg_gdcm.dcm", "SC_rgb_small_odd_jpeg.dcm"})
        files << PydicomFile(name);
    // Samples that aren't there are left out of the comparison.
    for (const char* name : {"MR1_J2KI", "MR1_JPLY", "RG3_J2KI", "US1_J2KI", "VL1_J2KI"})
        if (const QString sample = SampleFile(QString("compression/%1.dcm").arg(name)); !sample.isEmpty())
            files << sample;
    for (const QString& file : files) {
        TDicomObject object;
        object.LoadFromFile(file);
        // 16-bit pixels must be compared as words: 255 and 256 differ by 1, but their low bytes by
        // 255.
        EXPECT_LE(GreatestError(DecodeFrames(file), DecodeElsewhere(file),
                      object.GetPixelDescription().bitsAllocated == 16),
            1)
            << file.toStdString();
    }
}

TEST(FrameCodec, PicturesAreBroughtIntoTheDescribedLayout)
{
    struct Case
    {
        const char* name;
        std::vector<std::uint8_t> bytes; // of a decoded picture of 2 x 1 pixels
        int samples;
        int precision;
        // Decides what happens to values beyond the stored bits: exact ones are kept, lossy ones
        // limited.
        bool isExact;
        int allocated; // what the header says
        int stored;
        bool isSigned;
        int planar;
        std::vector<std::uint8_t> expected;
    };
    // Words have their low byte first. With 12 bits, 0x0800 is negative and becomes 0xF800, while
    // 0x07FF stays. A lossy 0x0400 is above the 10-bit maximum and becomes 0x03FF. The exact
    // 0x1400 needs more than 12 bits and is still kept. Two pixels 1 2 3 and 4 5 6 become the
    // planes 1 4, 2 5 and 3 6.
    const Case cases[] = {
        {"bytes become words", {1, 255}, 1, 8, true, 16, 12, false, 0, {1, 0, 255, 0}},
        {"a sign is carried on", {0, 8, 0xFF, 7}, 1, 12, true, 16, 12, true, 0, {0, 0xF8, 0xFF, 7}},
        {"lossy values stay in their range", {0, 4, 0xFF, 3}, 1, 12, false, 16, 10, false, 0,
            {0xFF, 3, 0xFF, 3}},
        {"exact words are kept whole", {0, 0x14, 0xFF, 0x13}, 1, 16, true, 16, 12, false, 0,
            {0, 0x14, 0xFF, 0x13}},
        {"colours in planes", {1, 2, 3, 4, 5, 6}, 3, 8, true, 8, 8, false, 1, {1, 4, 2, 5, 3, 6}},
    };
    for (const Case& c : cases) {
        DecodedPicture picture{DescribePicture(2, 1, c.samples, c.precision),
            std::make_shared<TPixelBlock>(c.bytes.size()), c.isExact};
        std::ranges::copy(c.bytes, picture.pixels->Bytes().begin());
        PixelDescription expected = DescribePicture(2, 1, c.samples, c.stored);
        expected.bitsAllocated = c.allocated;
        expected.isSigned = c.isSigned;
        expected.planarConfiguration = c.planar;
        EXPECT_TRUE(std::ranges::equal(FitPicture(picture, expected)->Bytes(), c.expected)) << c.name;

        // A picture of two columns where the header says three must be refused, not padded.
        expected.columns = 3;
        EXPECT_THROW(FitPicture(picture, expected), ECodecError) << c.name;
    }
}

TEST(FrameCodec, PrivateFramesKeepTheirFormat)
{
    std::set<std::size_t> parities;
    // The many sizes are there to get compressed data of even and of odd length; the last check
    // makes sure that both occurred.
    for (int size = 1; size < 40; ++size) {
        const std::vector<std::uint8_t> frame = MakePixels(DescribePicture(size, 1, 1, 8));
        const QByteArray fragment = CompressBzipFrame(frame, size % 3 == 0);
        // Two letters, a length of 32 bits, a zero where it makes the whole even, a one, then what bzip2
        // writes.
        const qsizetype start = fragment.indexOf("BZh");
        EXPECT_EQ(fragment.first(2), size % 3 == 0 ? "OW" : "OB");
        // The length counts everything after the first six bytes, the padding zero included.
        EXPECT_EQ(qFromLittleEndian<quint32>(fragment.constData() + 2), fragment.size() - 6);
        // Two letters, four bytes of length and the one put the bzip2 data at 7; with the zero it
        // starts at 8.
        EXPECT_EQ(fragment.mid(6, start - 6), start == 7 ? QByteArray("\1", 1) : QByteArray("\0\1", 2));
        EXPECT_EQ(fragment.size() % 2, 0);
        parities.insert(start);

        EXPECT_TRUE(IsBzipFrame(BytesOf(fragment)));
        std::vector<std::uint8_t> back(size);
        EXPECT_EQ(ExpandBzipFrame(BytesOf(fragment), back), frame.size());
        EXPECT_EQ(back, frame);

        // Never more than there is room for, and never anything of damaged data.
        EXPECT_THROW(ExpandBzipFrame(BytesOf(fragment), std::span(back).first(size - 1)), ECodecError);
        // Without its last four bytes the data is shorter than its head says, and the checksum at
        // the end of the bzip2 stream is incomplete.
        EXPECT_THROW(ExpandBzipFrame(BytesOf(fragment.chopped(4)), back), ECodecError);
        // The data is sound but one pixel short of this picture. DecodeFrame() must report that
        // instead of leaving the last pixel unset.
        PixelDescription larger = DescribePicture(size + 1, 1, 1, 8);
        EXPECT_THROW(DecodeFrame(FrameCodec::Bzip, BytesOf(fragment), larger), ECodecError);
    }
    EXPECT_EQ(parities, (std::set<std::size_t>{7, 8})) << "both forms of the head";
}
