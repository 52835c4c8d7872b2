/*
 * Checks how pixel data are divided into frames, each described by the byte ranges that it
 * occupies. Uncompressed data are split by frame size and count, compressed data by an offset
 * table, the number of fragments or a test for the start of a picture. Describe turns the result
 * into text, so that a case can state its frames in one short string.
 */
#include "foundation/dicom/FrameTable.h"

#include <gtest/gtest.h>

#include <sstream>

namespace {

// "100+8,110+4 200+6": frames with their ranges.
std::string Describe(const std::vector<FrameLocation>& frames)
{
    std::ostringstream text;
    for (const FrameLocation& frame : frames)
        for (const ByteRange& range : frame.ranges)
            text << (&range == &frame.ranges.front() ? (&frame == &frames.front() ? "" : " ") : ",")
                 << range.offset << "+" << range.length;
    return text.str();
}

}

TEST(FrameTable, LocatesUncompressedFrames)
{
    struct Case
    {
        std::uint64_t length;
        std::uint64_t frameSize;
        int frameCount;
        const char* frames;
    };
    // The data start at offset 100. Of 60 bytes for 3 frames of 18, 6 are left over; 18 rounded up
    // to 20 fills them exactly, so the frames start 20 apart. Short data give a single frame of
    // what is there, and neither a size of 0 nor a huge count may change that.
    const Case cases[] = {
        {524288, 524288, 1, "100+524288"},
        {1048576, 524288, 2, "100+524288 524388+524288"},
        {28, 27, 1, "100+27"},               // without the pad byte
        {28, 9, 3, "100+9 109+9 118+9"},     // frames follow each other without gaps
        {60, 18, 3, "100+18 120+18 140+18"}, // or start at a multiple of four bytes
        {54, 18, 3, "100+18 118+18 136+18"},
        {20, 27, 1, "100+20"}, // shorter than its pixels
        {20, 27, 3, "100+20"},
        {20, 0, 3, "100+20"},
        {20, 1, 2000000000, "100+20"},
    };
    for (const Case& c : cases)
        EXPECT_EQ(Describe(LocateNativeFrames({100, c.length}, c.frameSize, c.frameCount)), c.frames);
}

TEST(FrameTable, LocatesCompressedFrames)
{
    // Each fragment follows a header of 8 bytes, so the headers are at 100, 112 and 126, and
    // offsets counted from the first are 0, 12 and 26.
    const std::vector<ByteRange> fragments = {{108, 4}, {120, 6}, {134, 2}};
    const auto startsPicture = [](const ByteRange& fragment) { return fragment.offset != 120; };
    const auto never = [](const ByteRange&) { return false; };
    struct Case
    {
        int frameCount;
        std::vector<std::uint32_t> frameOffsets; // of the headers, that of the first fragment is 0
        std::function<bool(const ByteRange&)> startsPicture;
        bool isTableValid;
        const char* frames;
    };
    const Case cases[] = {
        {1, {}, never, true, "108+4,120+6,134+2"}, {3, {}, never, true, "108+4 120+6 134+2"},
        {2, {0, 12}, never, true, "108+4 120+6,134+2"}, {2, {0, 26}, never, true, "108+4,120+6 134+2"},
        {2, {}, startsPicture, true, "108+4,120+6 134+2"},
        {2, {}, never, true, "120+6 134+2"},                     // the last ones
        {2, {0, 13}, startsPicture, false, "108+4,120+6 134+2"}, // a table that points between fragments
        {2, {12, 0}, startsPicture, false, "108+4,120+6 134+2"},
        {2, {0, 0}, startsPicture, false, "108+4,120+6 134+2"},
        {2, {0, 4000}, startsPicture, false, "108+4,120+6 134+2"},
        {5, {}, never, true, "108+4 120+6 134+2"}, // fewer than there should be
    };
    for (const Case& c : cases) {
        const FragmentList list = {fragments, c.frameOffsets, c.startsPicture};
        EXPECT_EQ(IsOffsetTableValid(list, c.frameCount), c.isTableValid) << c.frames;
        EXPECT_EQ(Describe(LocateCompressedFrames(list, c.frameCount)), c.frames);
    }
}
