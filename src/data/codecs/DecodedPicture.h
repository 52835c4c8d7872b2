// What every codec returns.
#pragma once

#include "interfaces/PixelDescription.h"
#include "platform/Exception.h"
#include "platform/PixelBlock.h"

#include <QByteArray>
#include <QIODevice>

#include <optional>
#include <span>

using ByteSpan = std::span<const std::uint8_t>;

inline ByteSpan BytesOf(const QByteArray& bytes)
{
    return {reinterpret_cast<const std::uint8_t*>(bytes.constData()), static_cast<std::size_t>(bytes.size())};
}

inline QByteArray ToByteArray(ByteSpan bytes)
{
    return QByteArray(reinterpret_cast<const char*>(bytes.data()), static_cast<qsizetype>(bytes.size()));
}

// Samples lie interleaved, one byte each up to 8 bits, else two in host order.
struct DecodedPicture
{
    PixelDescription layout;
    PixelBlockPtr pixels;
    bool isExact = true; // else the samples may differ from those that were compressed
};

// A stream that can't be decoded, or pixels that can't be encoded.
class ECodecError : public EAbort
{
    using EAbort::EAbort;
};

// The stream ends before the part that was asked for.
class EStreamCutOff : public ECodecError
{
public:
    EStreamCutOff()
        : ECodecError(QStringLiteral("The picture's data is cut off."))
    {
    }
};

// The description of a picture that a codec has made: nothing but size, samples and depth is known.
PixelDescription DescribePicture(int columns, int rows, int samples, int precision);

// Raises ECodecError for sizes that no picture has. For codecs whose streams may expand to anything: a few
// damaged bytes must not take all memory.
void RequireMemoryFor(const PixelDescription& layout);

// What parse tells of the first bytes, of which it gets more as long as it misses some. read gives so many
// bytes from the start, or all that there are.
template <class Read, class Parse> auto ParseBegin(Read read, Parse parse)
{
    for (qint64 size = 0x1000;; size *= 16) {
        const QByteArray begin = read(size);
        try {
            return parse(BytesOf(begin));
        } catch (const EStreamCutOff&) {
            if (begin.size() < size)
                throw;
        }
    }
}
