/*
 * Turns numbers between low byte first and high byte first, in tags, plain values and values made
 * of fragments. SwapNumbers does the turning for the other two functions.
 */
#include "foundation/dicom/ByteOrder.h"

#include "foundation/dicom/DicomException.h"

#include <QtEndian>

#include <algorithm>

QByteArray TagBytes(DicomTag tag, bool bigEndian)
{
    QByteArray bytes(4, Qt::Uninitialized);
    qToLittleEndian(TagGroup(tag), bytes.data());
    qToLittleEndian(TagElement(tag), bytes.data() + 2);
    if (bigEndian)
        SwapNumbers(bytes.data(), 4, 2);
    return bytes;
}

void SwapNumbers(char* bytes, qsizetype size, int numberSize)
{
    // Single bytes have no order, and a size of 0 would divide by zero below.
    if (numberSize < 2)
        return;
    for (char* const end = bytes + size / numberSize * numberSize; bytes != end; bytes += numberSize)
        std::reverse(bytes, bytes + numberSize);
}

void SwapFragments(QByteArray& value, int numberSize, bool fromBigEndian)
{
    for (qsizetype position = 0; position < value.size();) {
        const auto fail = [&] { throw EDicomException(QStringLiteral("Invalid Itemization!"), position); };
        if (value.size() - position < 8)
            fail();
        char* const header = value.data() + position;
        // Read before the header is turned, in the order that it still has.
        const qsizetype length =
            fromBigEndian ? qFromBigEndian<quint32>(header + 4) : qFromLittleEndian<quint32>(header + 4);
        // Fragments before this one are already turned when it fails.
        if (length > value.size() - position - 8)
            fail();
        SwapNumbers(header, 4, 2);
        SwapNumbers(header + 4, 4, 4);
        SwapNumbers(header + 8, length, numberSize);
        // A fragment of 4 bytes takes up 12 with its tag and length.
        position += 8 + length;
    }
}
