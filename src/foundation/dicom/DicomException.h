#pragma once

#include "platform/Exception.h"

#include <cstdint>

// A fault of a DICOM object or stream.
class EDicomException : public EAbort
{
public:
    explicit EDicomException(const QString& message, std::int64_t position = -1)
        : EAbort(message)
        , m_position(position)
    {
    }

    // Where in the stream reading failed, else -1.
    std::int64_t Position() const { return m_position; }

private:
    std::int64_t m_position;
};
