// Where the frames of pixel data lie.
#pragma once

#include "interfaces/ByteRange.h"

#include <functional>
#include <vector>

// The bytes of one frame: one range when uncompressed, else its fragments, to be joined for the decoder.
struct FrameLocation
{
    std::vector<ByteRange> ranges;
    std::uint64_t Length() const;
};

// Frames that follow each other in one value. A value that doesn't hold as many is taken as one frame.
std::vector<FrameLocation> LocateNativeFrames(ByteRange value, std::uint64_t frameSize, int frameCount);

struct FragmentList
{
    std::vector<ByteRange> fragments;        // without their item headers
    std::vector<std::uint32_t> frameOffsets; // of each frame's first header, from that of the first fragment
    std::function<bool(const ByteRange&)> startsPicture; // asked when neither the table nor the numbers tell
};

// True when the offset table is empty or names the start of each frame.
bool IsOffsetTableValid(const FragmentList& list, int frameCount);
// Without a valid offset table the fragments themselves decide.
std::vector<FrameLocation> LocateCompressedFrames(const FragmentList& list, int frameCount);
