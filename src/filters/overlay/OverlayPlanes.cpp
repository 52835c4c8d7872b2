#include "filters/overlay/OverlayPlanes.h"

#include "foundation/dicom/Dataset.h"
#include "interfaces/DataItem.h"

#include <QDeadlineTimer>

#include <thread>

namespace {

constexpr int kPlaneCount = 16;
constexpr int kLongestWait = 2000; // milliseconds

// The plane may lie among the bits of the pixels, in one that is no part of the image's own values.
bool IsEmbedded(const PixelDescription& pixels, QSize size, int bitsAllocated, int bit)
{
    return pixels.bitsAllocated == 16 && bitsAllocated == 16 && pixels.samplesPerPixel == 1
        && size.width() <= pixels.columns && size.height() <= pixels.rows && bit >= 0 && bit < 16
        && (bit > pixels.highBit || bit <= pixels.highBit - pixels.bitsStored);
}

std::optional<OverlayPlane> ReadPlane(const TDataset& dataset, const PixelDescription& pixels, DicomTag group)
{
    const auto number = [&](DicomTag tag, int missing, int index = 0) {
        return static_cast<int>(
            std::clamp<std::int64_t>(dataset.GetInt(group + tag, missing, index), -0x10000, 0x10000));
    };
    OverlayPlane plane{.size = {number(tag::OverlayColumns, 0), number(tag::OverlayRows, 0)},
        .place = {number(tag::OverlayOrigin, 1, 1) - 1, number(tag::OverlayOrigin, 1, 0) - 1},
        .embeddedBit = number(tag::OverlayBitPosition, -1),
        .firstFrame = number(tag::ImageFrameOrigin, 1) - 1,
        .frameCount = number(tag::NumberOfFramesInOverlay, 0)};
    if (plane.size.isEmpty())
        return std::nullopt;
    if (const TElement* data = dataset.Find(group + tag::OverlayData))
        plane.bits = data->GetRawData();
    const std::int64_t needed = std::int64_t{plane.size.width()} * plane.size.height();
    if (plane.bits.size() * std::int64_t{8} >= needed)
        return plane;
    plane.bits.clear();
    return IsEmbedded(pixels, plane.size, number(tag::OverlayBitsAllocated, 0), plane.embeddedBit)
        ? std::optional(plane)
        : std::nullopt;
}

// The display has no use for the pixels any more once it has its grey values: they are decoded again. Another
// thread may be doing so, or let go of them just now. Then they are there in a moment.
ConstPixelBlockPtr FetchPixels(IImageItem& image, int frame)
{
    if (auto pixels = image.AcquireBuffer(frame))
        return pixels;
    const QDeadlineTimer deadline(kLongestWait);
    while (true) {
        image.LoadBuffer(frame);
        if (auto pixels = image.AcquireBuffer(frame)) {
            image.AdoptBuffer(frame);
            return pixels;
        }
        if (!image.IsUnderway(frame) || deadline.hasExpired())
            return nullptr;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
}

BitPicture TakeEmbeddedBits(const OverlayPlane& plane, const TPixelBlock& pixels, QSize imageSize)
{
    BitPicture picture(plane.size);
    const QRect shared = QRect(plane.place, plane.size) & QRect(QPoint(), imageSize);
    const auto words = pixels.Words();
    for (int y = shared.top(); y <= shared.bottom(); ++y)
        for (int x = shared.left(); x <= shared.right(); ++x)
            if (words[static_cast<std::size_t>(y) * imageSize.width() + x] >> plane.embeddedBit & 1)
                picture.Set(x - plane.place.x(), y - plane.place.y());
    return picture;
}

}

std::shared_ptr<TOverlayPlanes> TOverlayPlanes::Read(IImageItem& image)
{
    const TDataset* dataset = DatasetOf(&image);
    std::vector<OverlayPlane> planes;
    for (int i = 0; dataset && i < kPlaneCount; ++i)
        // The tags are those of the first plane; the groups of the others follow in steps of 2.
        if (auto plane = ReadPlane(*dataset, image.GetPixelDescription(), MakeTag(2 * i, 0)))
            planes.push_back(std::move(*plane));
    return planes.empty() ? nullptr : std::make_shared<TOverlayPlanes>(std::move(planes));
}

TOverlayPlanes::Pictures TOverlayPlanes::GetPictures(IImageItem& image, int frame)
{
    const std::lock_guard lock(m_mutex);
    if (!m_pictures || m_frame != frame) {
        m_pictures = MakePictures(image, frame);
        m_frame = frame;
    }
    return m_pictures;
}

TOverlayPlanes::Pictures TOverlayPlanes::MakePictures(IImageItem& image, int frame) const
{
    auto pictures = std::make_shared<std::vector<Picture>>();
    for (const OverlayPlane& plane : m_planes) {
        const int ownFrame = plane.frameCount > 0 ? frame - plane.firstFrame : 0;
        if (ownFrame < 0 || ownFrame >= std::max(plane.frameCount, 1))
            continue;
        if (!plane.bits.isEmpty()) {
            const std::int64_t frameBits = std::int64_t{plane.size.width()} * plane.size.height();
            pictures->push_back({plane.place, BitPicture(plane.size, plane.bits, ownFrame * frameBits)});
        } else if (const auto pixels = FetchPixels(image, frame)) {
            pictures->push_back(
                {plane.place, TakeEmbeddedBits(plane, *pixels, {image.GetWidth(), image.GetHeight()})});
        } else {
            return nullptr; // no pixels yet: the planes come with the next picture
        }
    }
    return pictures;
}
