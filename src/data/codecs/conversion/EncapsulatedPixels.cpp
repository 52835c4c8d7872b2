/*
 * Writes compressed frames as encapsulated DICOM pixel data, along with the small writing helpers
 * for it. The constructor writes the heads with zeros for the lengths and offsets not yet known,
 * Append adds one item a frame, and Finish goes back to fill the zeros in. The device must
 * therefore be able to seek, and the calls must come in this order.
 */
#include "data/codecs/conversion/EncapsulatedPixels.h"

#include "foundation/dicom/Tag.h"
#include "foundation/files/CommitFile.h"

#include <QtEndian>

#include <limits>

namespace {

constexpr std::uint32_t kUndefinedLength = 0xFFFFFFFF;

// The largest number is refused as well, since it would be read as an undefined length.
std::uint32_t RequireLength(qint64 length)
{
    if (length >= kUndefinedLength)
        throw EAbort(QStringLiteral("The compressed frames are too large for a DICOM file."));
    return static_cast<std::uint32_t>(length);
}

}

void WriteBytes(QIODevice& device, ByteSpan bytes)
{
    if (!WriteWhole(device, QByteArrayView(bytes.data(), qsizetype(bytes.size()))))
        throw EInOutError(QStringLiteral("The file can't be written: %1").arg(device.errorString()));
}

void SeekTo(QIODevice& device, qint64 position)
{
    if (!device.seek(position))
        throw EInOutError(QStringLiteral("The file can't be written: %1").arg(device.errorString()));
}

void WriteUInt32(QIODevice& device, std::uint32_t number, bool bigEndian)
{
    std::uint8_t bytes[4];
    bigEndian ? qToBigEndian(number, bytes) : qToLittleEndian(number, bytes);
    WriteBytes(device, bytes);
}

// In little endian 0x7FE00010 becomes 0x00107FE0 and is stored as E0 7F 10 00.
void WriteTag(QIODevice& device, std::uint32_t tag, bool bigEndian)
{
    // The group of a tag is written before its element.
    WriteUInt32(device, bigEndian ? tag : tag << 16 | tag >> 16, bigEndian);
}

EncapsulatedPixelWriter::EncapsulatedPixelWriter(QIODevice& device, int frameCount)
    : m_device(device)
{
    WriteTag(device, tag::PixelData & 0xFFFF0000);
    WriteBytes(device, std::to_array<std::uint8_t>({'U', 'L', 4, 0}));
    WriteUInt32(device, 0);
    // The group length counts from here, behind its own value.
    m_groupStart = device.pos();

    WriteTag(device, tag::PixelData);
    WriteBytes(device, std::to_array<std::uint8_t>({'O', 'B', 0, 0}));
    WriteUInt32(device, kUndefinedLength);

    WriteTag(device, tag::Item);
    WriteUInt32(device, RequireLength(qint64{4} * frameCount));
    m_tableStart = device.pos();
    // Keeps room for one offset a frame, 40 bytes for 10 frames. Append must be called exactly
    // frameCount times: more offsets would overwrite the first item in Finish, fewer would leave
    // zeros.
    WriteBytes(device, std::vector<std::uint8_t>(std::size_t{4} * frameCount));
    m_firstItem = device.pos();
}

void EncapsulatedPixelWriter::Append(const QByteArray& frame)
{
    // Offsets count from the first item, so the first is 0. A frame of 101 bytes takes 8 + 102,
    // which puts the second at 110.
    m_offsets.push_back(RequireLength(m_device.pos() - m_firstItem));
    const bool isOdd = frame.size() % 2 != 0;
    WriteTag(m_device, tag::Item);
    WriteUInt32(m_device, RequireLength(frame.size() + isOdd));
    WriteBytes(m_device, BytesOf(frame));
    if (isOdd)
        WriteBytes(m_device, std::to_array<std::uint8_t>({0}));
}

void EncapsulatedPixelWriter::Finish()
{
    WriteTag(m_device, tag::SequenceDelimitationItem);
    WriteUInt32(m_device, 0);
    // Taken after the delimiter, which belongs to the group length too.
    const qint64 end = m_device.pos();
    SeekTo(m_device, m_groupStart - 4);
    WriteUInt32(m_device, RequireLength(end - m_groupStart));
    SeekTo(m_device, m_tableStart);
    for (const std::uint32_t offset : m_offsets)
        WriteUInt32(m_device, offset);
    // What the caller writes next must follow the pixel data.
    SeekTo(m_device, end);
}
