// The drawings that a DICOM image brings with it.
#pragma once

#include "filters/overlay/BitPicture.h"

#include <mutex>

class IImageItem;

struct OverlayPlane
{
    QSize size;
    QPoint place;        // of its first pixel on the image; may lie outside
    QByteArray bits{};   // empty: they lie in unused bits of the image's pixels
    int embeddedBit = 0; // the unused bit that holds the plane
    int firstFrame = 0;  // frame of the image, from 0, on which the plane begins
    int frameCount = 0;  // 0: the same on all frames
};

// The planes of one image. Their bits are taken out when a frame is shown, once. Any thread.
class TOverlayPlanes
{
public:
    // Null when the image has none.
    static std::shared_ptr<TOverlayPlanes> Read(IImageItem& image);

    explicit TOverlayPlanes(std::vector<OverlayPlane> planes)
        : m_planes(std::move(planes))
    {
    }

    struct Picture
    {
        QPoint place;
        BitPicture bits;
    };
    using Pictures = std::shared_ptr<const std::vector<Picture>>;

    Pictures GetPictures(IImageItem& image, int frame);

private:
    Pictures MakePictures(IImageItem& image, int frame) const;

    const std::vector<OverlayPlane> m_planes;
    std::mutex m_mutex;
    Pictures m_pictures; // of the frame that was shown last
    int m_frame = -1;
};
