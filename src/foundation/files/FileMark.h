// Tells a file that was read before from another one that has taken its name.
#pragma once

#include <QByteArray>

#include <compare>
#include <cstdint>

class QFileDevice;

class TFileMark
{
public:
    // Marks an open file. Its beginning is remembered, up to this many bytes.
    TFileMark(QFileDevice& file, std::int64_t headSize);

    // A copy that has replaced the file counts as the same. A file that was written to doesn't.
    bool IsSameFile(QFileDevice& file) const;

private:
    struct State
    {
        std::uint64_t device = 0;
        std::uint64_t number = 0; // of the file on its device
        std::int64_t size = 0;
        std::int64_t modified = 0; // nanoseconds
        std::int64_t changed = 0;  // the same, of name and rights too; no program can set it back
        bool operator==(const State&) const = default;
    };
    static State ReadState(const QFileDevice& file);
    static QByteArray ReadHead(QFileDevice& file, std::int64_t size);

    State m_state;
    std::int64_t m_headSize;
    QByteArray m_head; // digest of the first m_headSize bytes
};
