#include "data/codecs/PrivateCompression.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include <bzlib.h>

namespace {

// The representation of the pixel data in two letters, the length of what follows, a zero when that makes the
// length even, a marker byte of value 1, then the compressed frame.
constexpr std::size_t kLettersAndLength = 6;
constexpr std::size_t kLongestHead = kLettersAndLength + 2;

struct Head
{
    std::size_t size = 0;         // 0: there is none
    std::size_t streamLength = 0; // of the compressed frame
};

Head ReadHead(ByteSpan fragment)
{
    for (const std::size_t padding : {0, 1}) {
        const std::size_t size = kLettersAndLength + padding + 1;
        if (fragment.size() < size + 3 || fragment[size - 1] != 1
            || std::memcmp(&fragment[size], "BZh", 3) != 0 || (padding == 1 && fragment[size - 2] != 0))
            continue;
        const std::size_t length =
            fragment[2] | fragment[3] << 8 | fragment[4] << 16 | std::size_t{fragment[5]} << 24;
        return {size, length - std::min(length, padding + 1)};
    }
    return {};
}

unsigned int Limit(std::size_t size)
{
    return static_cast<unsigned int>(std::min<std::size_t>(size, std::numeric_limits<unsigned int>::max()));
}

}

QByteArray CompressBzipFrame(ByteSpan frame, bool words)
{
    if (frame.size() > std::numeric_limits<int>::max())
        throw ECodecError(QStringLiteral("The frame is too large to be compressed."));
    // What bzip2 needs at most.
    unsigned int size = static_cast<unsigned int>(frame.size() + frame.size() / 100 + 600);
    QByteArray fragment(static_cast<qsizetype>(kLongestHead + size), Qt::Uninitialized);
    // The head's length is known at the end: the stream is moved down when there is no zero before the
    // marker.
    char* stream = fragment.data() + kLongestHead;
    const int result = BZ2_bzBuffToBuffCompress(stream, &size,
        const_cast<char*>(reinterpret_cast<const char*>(frame.data())),
        static_cast<unsigned int>(frame.size()), 9, 0, 0);
    if (result != BZ_OK)
        throw ECodecError(QStringLiteral("bzip2 can't compress the frame (%1).").arg(result));

    const unsigned int padding = size % 2 == 0 ? 1 : 0;
    const unsigned int length = 1 + padding + size;
    char* head = fragment.data() + (1 - padding);
    const char letters[kLettersAndLength] = {'O', words ? 'W' : 'B', static_cast<char>(length),
        static_cast<char>(length >> 8), static_cast<char>(length >> 16), static_cast<char>(length >> 24)};
    std::memcpy(head, letters, sizeof letters);
    head[kLettersAndLength] = 0;
    head[kLettersAndLength + padding] = 1;
    fragment.truncate(static_cast<qsizetype>(kLongestHead + size));
    return padding ? fragment : fragment.mid(1);
}

bool IsBzipFrame(ByteSpan fragment)
{
    return ReadHead(fragment).size > 0;
}

std::size_t ExpandBzipFrame(ByteSpan fragments, std::span<std::uint8_t> target)
{
    std::size_t written = 0;
    // Each fragment may have a head of its own; a fill byte may stand behind the last one.
    while (fragments.size() > 1) {
        const Head head = ReadHead(fragments);
        if (head.size == 0)
            throw ECodecError(QStringLiteral("The frame isn't compressed as its transfer syntax says."));
        const ByteSpan stream =
            fragments.subspan(head.size).first(std::min(head.streamLength, fragments.size() - head.size));
        unsigned int size = Limit(target.size() - written);
        const int result = BZ2_bzBuffToBuffDecompress(reinterpret_cast<char*>(target.data() + written), &size,
            const_cast<char*>(reinterpret_cast<const char*>(stream.data())), Limit(stream.size()), 0, 0);
        if (result != BZ_OK)
            throw ECodecError(QStringLiteral("bzip2 can't expand the frame (%1).").arg(result));
        written += size;
        fragments = fragments.subspan(head.size + stream.size());
    }
    return written;
}
