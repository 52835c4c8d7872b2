// Reads a file in large pieces, for readers that take a few bytes at a time.
#pragma once

#include <QIODevice>

#include <cstring>
#include <memory>

// Positions are those of the device, which must allow seeking and stay open.
class TBufferedFileStream
{
public:
    explicit TBufferedFileStream(QIODevice& device);

    qint64 GetSize() const { return m_size; }
    qint64 GetPosition() const { return m_position; }
    // Costs nothing until the next read.
    void Seek(qint64 position) { m_position = position; }

    // The number of bytes read; fewer than asked for at the end only.
    qint64 Read(char* target, qint64 count)
    {
        if (m_position < m_windowStart || count > m_windowEnd - m_position)
            return ReadBeyondWindow(target, count);
        std::memcpy(target, m_buffer.get() + (m_position - m_windowStart), count);
        m_position += count;
        return count;
    }

private:
    qint64 ReadBeyondWindow(char* target, qint64 count);

    QIODevice& m_device;
    std::unique_ptr<char[]> m_buffer;
    qint64 m_size;
    qint64 m_position;
    qint64 m_windowStart = 0;
    qint64 m_windowEnd = 0;
};
