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

// Samples lie interleaved, one byte each up to 8 bits, else two in host order.
struct DecodedPicture
{
    PixelDescription layout;
    PixelBlockPtr pixels;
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

// What parse tells of the bytes from the stream's position on, given as many of them as it needs. Nothing
// when it raises for another reason than missing bytes.
template <class Parse>
auto ParseBegin(QIODevice& stream, Parse parse) -> std::optional<decltype(parse(ByteSpan()))>
{
    for (qint64 size = 0x10000;; size *= 4) {
        const QByteArray begin = stream.peek(size);
        try {
            return parse(BytesOf(begin));
        } catch (const EStreamCutOff&) {
            if (begin.size() < size)
                return {};
        } catch (const ECodecError&) {
            return {};
        }
    }
}
