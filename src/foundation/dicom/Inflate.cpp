/*
 * Unpacks a raw deflate stream with zlib, block by block into one growing array, until the stream
 * ends, fails or reaches the size limit. What came out before a failure is still returned.
 */
#include "foundation/dicom/Inflate.h"

#include <QScopeGuard>

#include <algorithm>
#include <limits>

#include <zlib.h>

namespace {

constexpr qint64 kLargest = qint64{2} << 30;

}

Inflated Inflate(const QByteArray& deflated)
{
    z_stream stream = {};
    if (inflateInit2(&stream, -MAX_WBITS) != Z_OK) // the data has no header of its own
        return {};
    const auto end = qScopeGuard([&] { inflateEnd(&stream); });
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(deflated.constData()));
    stream.avail_in = static_cast<uInt>(std::min<qint64>(deflated.size(), std::numeric_limits<uInt>::max()));

    Inflated result;
    QByteArray block(1 << 20, Qt::Uninitialized);
    int state = Z_OK;
    // Input that is cut off ends the loop too: inflate then makes no progress and returns
    // Z_BUF_ERROR.
    while (state == Z_OK && result.data.size() < kLargest) {
        stream.next_out = reinterpret_cast<Bytef*>(block.data());
        stream.avail_out = static_cast<uInt>(block.size());
        state = inflate(&stream, Z_NO_FLUSH);
        result.data.append(block.constData(), block.size() - stream.avail_out);
    }
    result.isWhole = state == Z_STREAM_END;
    return result;
}
