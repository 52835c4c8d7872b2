#include "data/codecs/PrivateCompression.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include <bzlib.h>

namespace {

// A head consists of the representation of the pixel data in two letters, the length of what follows, a zero
// when that makes the length even, and a byte of value 1. Then comes the compressed frame.
constexpr std::size_t kLettersAndLength = 6;
constexpr std::size_t kLongestHead = kLettersAndLength + 2;

struct Head
{
    std::size_t size = 0;         // 0: the fragment has no head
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

// Answers how long the stream is. There must be room for all that it can need.
unsigned int Compress(ByteSpan frame, char* stream, unsigned int room, const std::stop_token& stop)
{
    constexpr std::size_t kStep = 900'000; // what bzip2 works on at once
    bz_stream state = {};
    int result = BZ2_bzCompressInit(&state, 9, 0, 0);
    const std::unique_ptr<bz_stream, int (*)(bz_stream*)> end(&state, BZ2_bzCompressEnd);
    state.next_out = stream;
    state.avail_out = room;
    while (result == BZ_OK || result == BZ_RUN_OK) {
        if (stop.stop_requested())
            throw EAbort(QStringLiteral("Compressing was stopped."));
        const ByteSpan step = frame.first(std::min(frame.size(), kStep));
        frame = frame.subspan(step.size());
        state.next_in = const_cast<char*>(reinterpret_cast<const char*>(step.data()));
        state.avail_in = static_cast<unsigned int>(step.size());
        result = BZ2_bzCompress(&state, step.empty() ? BZ_FINISH : BZ_RUN);
    }
    if (result != BZ_STREAM_END)
        throw ECodecError(QStringLiteral("bzip2 can't compress the frame (%1).").arg(result));
    return room - state.avail_out;
}

unsigned int Limit(std::size_t size)
{
    return static_cast<unsigned int>(std::min<std::size_t>(size, std::numeric_limits<unsigned int>::max()));
}

}

QByteArray CompressBzipFrame(ByteSpan frame, bool words, const std::stop_token& stop)
{
    if (frame.size() > std::numeric_limits<int>::max())
        throw ECodecError(QStringLiteral("The frame is too large to be compressed."));
    // bzip2 never needs more.
    const auto room = static_cast<unsigned int>(frame.size() + frame.size() / 100 + 600);
    QByteArray fragment(static_cast<qsizetype>(kLongestHead + room), Qt::Uninitialized);
    // The head's length is known at the end: the stream is moved down when there is no zero before the
    // marker.
    const unsigned int size = Compress(frame, fragment.data() + kLongestHead, room, stop);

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
