/*
 * Splits pixel data into the byte ranges of its frames. Uncompressed values are cut at a fixed
 * stride. Compressed fragments are grouped by the first rule that fits: as many fragments as
 * frames, a valid offset table, the caller's picture test, and at last one fragment per frame
 * counted from the end.
 */
#include "foundation/dicom/FrameTable.h"

#include <algorithm>
#include <numeric>

namespace {

// More than any device makes; a damaged file may claim billions.
constexpr int kMaxFrameCount = 1'000'000;

std::uint64_t HeaderOffset(const FragmentList& list, const ByteRange& fragment)
{
    // Ranges begin behind the item headers while the table counts from header to header. All these
    // headers have the same size, so the difference is the same. The list must not be empty.
    return fragment.offset - list.fragments.front().offset;
}

// Each frame reaches from one start to the next.
std::vector<FrameLocation> Group(const std::vector<ByteRange>& fragments, auto startsFrame)
{
    // The first fragment opens a frame without being tested, so none is left without a frame.
    std::vector<FrameLocation> frames;
    for (const ByteRange& fragment : fragments) {
        if (frames.empty() || startsFrame(fragment))
            frames.emplace_back();
        frames.back().ranges.push_back(fragment);
    }
    return frames;
}

}

std::uint64_t FrameLocation::Length() const
{
    return std::accumulate(ranges.begin(), ranges.end(), std::uint64_t{0},
        [](std::uint64_t sum, const ByteRange& range) { return sum + range.length; });
}

std::vector<FrameLocation> LocateNativeFrames(ByteRange value, std::uint64_t frameSize, int frameCount)
{
    if (value.length == 0)
        return {};
    // Dividing the length avoids the overflow that frameSize * frameCount could have with damaged
    // headers; the count is checked first, so it is never a division by zero.
    if (frameCount < 1 || frameCount > kMaxFrameCount || frameSize == 0
        || frameSize > value.length / frameCount)
        return {{{value}}};

    // Some writers start each frame at a multiple of four bytes.
    const std::uint64_t wideStride = (frameSize + 3) & ~std::uint64_t{3};
    // Three frames of 5 bytes in a value of 24 bytes have a stride of 8; in 15 or 16 bytes it
    // stays 5.
    const std::uint64_t stride = wideStride * frameCount == value.length ? wideStride : frameSize;
    std::vector<FrameLocation> frames(frameCount);
    for (int i = 0; i < frameCount; ++i)
        frames[i].ranges = {{value.offset + i * stride, frameSize}};
    return frames;
}

bool IsOffsetTableValid(const FragmentList& list, int frameCount)
{
    const auto& offsets = list.frameOffsets;
    if (offsets.empty())
        return true;
    if (offsets.size() != std::size_t(frameCount) || offsets.front() != 0)
        return false;
    // Both lists ascend, so one walk finds every frame's fragment.
    auto fragment = list.fragments.begin();
    for (const std::uint32_t offset : offsets) {
        fragment = std::find_if(fragment, list.fragments.end(),
            [&](const ByteRange& candidate) { return HeaderOffset(list, candidate) == offset; });
        if (fragment == list.fragments.end())
            return false;
        // Stepping past the match makes a repeated offset fail, so two frames can't share a start.
        ++fragment;
    }
    return true;
}

std::vector<FrameLocation> LocateCompressedFrames(const FragmentList& list, int frameCount)
{
    const std::vector<ByteRange>& fragments = list.fragments;
    if (fragments.empty() || frameCount > kMaxFrameCount)
        return {};
    if (frameCount < 2)
        return {{fragments}};

    const auto startsFrame = [](const ByteRange&) { return true; };
    if (fragments.size() == std::size_t(frameCount))
        return Group(fragments, startsFrame);

    if (!list.frameOffsets.empty() && IsOffsetTableValid(list, frameCount))
        return Group(fragments, [&](const ByteRange& fragment) {
            // The binary search needs ascending offsets; the validity walk has just shown that
            // they follow the order of the fragments.
            return std::ranges::binary_search(list.frameOffsets, HeaderOffset(list, fragment));
        });

    const auto pictures = Group(fragments, list.startsPicture);
    if (pictures.size() == std::size_t(frameCount))
        return pictures;

    // Fragments that are no frames stand at the start.
    const std::size_t surplus =
        fragments.size() > std::size_t(frameCount) ? fragments.size() - frameCount : 0;
    // Five fragments for four frames drop the first one. With fewer fragments than frames nothing
    // is dropped and the result is shorter than frameCount.
    return Group({fragments.begin() + surplus, fragments.end()}, startsFrame);
}
