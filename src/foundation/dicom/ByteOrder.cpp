#include "foundation/dicom/ByteOrder.h"

#include "foundation/dicom/DicomException.h"

#include <QtEndian>

#include <algorithm>

namespace {

void SwapUnits(char* bytes, qsizetype size, int unit)
{
    for (char* const end = bytes + size / unit * unit; bytes != end; bytes += unit)
        std::reverse(bytes, bytes + unit);
}

}

QByteArray TagBytes(DicomTag tag, bool bigEndian)
{
    QByteArray bytes(4, Qt::Uninitialized);
    qToLittleEndian(TagGroup(tag), bytes.data());
    qToLittleEndian(TagElement(tag), bytes.data() + 2);
    if (bigEndian)
        SwapUnits(bytes.data(), 4, 2);
    return bytes;
}

void SwapValues(char* bytes, qsizetype size, VR vr)
{
    const int unit = vr == VR::AT ? 2 : VRUnit(vr);
    if (unit > 1)
        SwapUnits(bytes, size, unit);
}

void SwapFragments(QByteArray& value, VR vr, bool fromBigEndian)
{
    for (qsizetype position = 0; position < value.size();) {
        if (value.size() - position < 8)
            throw EDicomException(QStringLiteral("Invalid Itemization!"), position);
        char* const header = value.data() + position;
        const quint32 length =
            fromBigEndian ? qFromBigEndian<quint32>(header + 4) : qFromLittleEndian<quint32>(header + 4);
        if (length > value.size() - position - 8)
            throw EDicomException(QStringLiteral("Invalid Itemization!"), position);
        SwapUnits(header, 4, 2);
        SwapUnits(header + 4, 4, 4);
        SwapValues(header + 8, length, vr);
        position += 8 + qsizetype(length);
    }
}
