/*
 * Fetches a frame's pixels on construction, waiting while another thread decodes the same frame,
 * and clears them on destruction unless the image already held them at the start.
 */
#include "data/items/FrameInMemory.h"

#include "platform/Exception.h"

#include <QDeadlineTimer>

#include <thread>

namespace {

constexpr int kLongestWait = 10'000; // milliseconds, for another thread that decodes the frame

}

FrameInMemory::FrameInMemory(std::shared_ptr<IImageItem> image, int frame)
    : m_image(std::move(image))
    , m_frame(frame)
    , m_pixels(m_image->GetImageBuffer(frame))
{
    const QDeadlineTimer deadline(kLongestWait);
    while (!m_pixels) {
        m_wasThere = false;
        m_image->LoadBuffer(frame);
        m_pixels = m_image->GetImageBuffer(frame);
        // Gives up at once when nobody is decoding the frame; otherwise tries again after a
        // millisecond, until the deadline.
        if (!m_pixels && (!m_image->IsUnderway(frame) || deadline.hasExpired()))
            throw Exception(QStringLiteral("Failed to load pixeldata of source image."));
        if (!m_pixels)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
}

FrameInMemory::~FrameInMemory()
{
    if (m_wasThere)
        return;
    m_image->AdoptBuffer(m_frame);
    m_image->ClearBufferIntf(m_frame);
}
