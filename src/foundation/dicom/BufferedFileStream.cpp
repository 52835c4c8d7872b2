/*
 * Serves small reads from a window of the device that is kept in memory. Read copies what lies
 * wholly inside it; other reads come here, where the window is refilled or passed by. Each device
 * access seeks first, so the device's own position doesn't matter.
 */
#include "foundation/dicom/BufferedFileStream.h"

#include <algorithm>

namespace {

constexpr qint64 kWindowSize = 60000;

}

TBufferedFileStream::TBufferedFileStream(QIODevice& device)
    : m_device(device)
    , m_buffer(std::make_unique_for_overwrite<char[]>(kWindowSize))
    , m_size(device.size())
    , m_position(device.pos())
{
}

qint64 TBufferedFileStream::ReadBeyondWindow(char* target, qint64 count)
{
    const qint64 start = m_position;
    while (count > 0) {
        // What the window still holds is used first: at 59990 in a window from 0 to 60000, a read
        // of 100 bytes copies 10, refills from 60000 and copies 90.
        if (m_position < m_windowStart || m_position >= m_windowEnd) {
            // Long values needn't pass through the window.
            const bool direct = count >= kWindowSize;
            const qint64 got = m_device.seek(m_position)
                ? m_device.read(direct ? target : m_buffer.get(), direct ? count : kWindowSize)
                : 0;
            if (got <= 0)
                break;
            if (direct) {
                m_position += got;
                target += got;
                count -= got;
                continue;
            }
            m_windowStart = m_position;
            m_windowEnd = m_position + got;
        }
        const qint64 part = std::min(count, m_windowEnd - m_position);
        std::memcpy(target, m_buffer.get() + (m_position - m_windowStart), part);
        m_position += part;
        target += part;
        count -= part;
    }
    return m_position - start;
}
