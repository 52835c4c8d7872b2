/*
 * Builds the pixel layout and frame count from the header, forcing numbers out of range to 0 or to
 * the nearest limit. The form with a length starts from the plain one and lowers the bit depth
 * when the bytes present contradict it.
 */
#include "foundation/dicom/StoredPixels.h"

#include <algorithm>

namespace {

int ToDimension(std::int64_t value)
{
    // 70000 or -1 becomes 0 instead of being cut to some other believable size.
    return value >= 0 && value <= 65535 ? static_cast<int>(value) : 0;
}

}

StoredPixels DescribePixels(const TDataset& header)
{
    StoredPixels pixels;
    PixelDescription& layout = pixels.layout;
    layout.rows = ToDimension(header.GetInt(tag::Rows));
    layout.columns = ToDimension(header.GetInt(tag::Columns));
    layout.samplesPerPixel = ToDimension(header.GetInt(tag::SamplesPerPixel, 1));
    layout.bitsAllocated = ToDimension(header.GetInt(tag::BitsAllocated));
    layout.bitsStored = ToDimension(header.GetInt(tag::BitsStored));
    layout.highBit = ToDimension(header.GetInt(tag::HighBit));
    layout.isSigned = header.GetInt(tag::PixelRepresentation) == 1;
    layout.planarConfiguration = ToDimension(header.GetInt(tag::PlanarConfiguration));
    layout.photometricInterpretation = header.GetString(tag::PhotometricInterpretation);
    // At least 1, because the overload below divides by it.
    pixels.frameCount = int(
        std::clamp<std::int64_t>(header.GetInt(tag::NumberOfFrames, 1), 1, std::numeric_limits<int>::max()));
    return pixels;
}

StoredPixels DescribePixels(const TDataset& header, std::int64_t length)
{
    StoredPixels pixels = DescribePixels(header);
    PixelDescription& layout = pixels.layout;
    // Some writers announce two bytes for samples that they store in one.
    if (layout.bitsAllocated == 16 && layout.bitsStored <= 8
        && length / pixels.frameCount < layout.FrameSize()) {
        // One frame of 512 x 512 single samples at 16 bits needs 524288 bytes; if only 262144 are
        // there, 8 bits are assumed.
        layout.bitsAllocated = 8;
        layout.highBit = std::min(layout.highBit, 7);
    }
    return pixels;
}
