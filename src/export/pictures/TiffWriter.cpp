/*
 * Writes a little-endian TIFF with a single strip of uncompressed RGB pixels. The header comes
 * first, then the values too long for the directory, the pixels, and at the end the directory,
 * whose entries point back to these places. All places are computed before the first byte goes
 * out, so the device is written straight through and needn't seek.
 */
#include "export/pictures/TiffWriter.h"

#include "platform/Exception.h"

#include <QIODevice>
#include <QtEndian>

namespace {

enum class FieldType : quint16
{
    Ascii = 2,
    Short = 3,
    Long = 4,
    Rational = 5
};

struct Field
{
    quint16 tag;
    FieldType type;
    quint32 count;
    quint32 value; // the value, or the place in the file where longer ones lie
};

template <class Number> void Append(QByteArray& bytes, Number number)
{
    const Number little = qToLittleEndian(number);
    bytes.append(reinterpret_cast<const char*>(&little), sizeof little);
}

QByteArray DirectoryOf(const std::vector<Field>& fields)
{
    QByteArray bytes;
    Append<quint16>(bytes, fields.size());
    for (const Field& field : fields) {
        Append(bytes, field.tag);
        Append(bytes, static_cast<quint16>(field.type));
        Append(bytes, field.count);
        // A single Short is written as 32 bits too: in little-endian order its value then fills
        // the first two bytes, where readers expect it.
        Append(bytes, field.value);
    }
    Append<quint32>(bytes, 0); // no other picture follows
    return bytes;
}

void Write(QIODevice& device, const char* bytes, qint64 size)
{
    if (device.write(bytes, size) != size)
        throw EInOutError(device.errorString());
}

}

void WriteTiff(const QImage& picture, QIODevice& device)
{
    using enum FieldType;
    const QImage colours = picture.convertToFormat(QImage::Format_RGB888);
    const quint32 width = colours.width();
    const quint32 height = colours.height();
    const quint32 size = 3 * width * height;

    // Values that are too long for the directory lie at these places, between the header and the pixels.
    constexpr quint32 kHorizontalResolution = 8;
    constexpr quint32 kVerticalResolution = 16;
    // Each place is the one before plus its length: a rational takes 8 bytes, three shorts 6 and
    // the text 10, so 16 + 8 = 24, 24 + 6 = 30 and 30 + 10 = 40. A longer value moves all places
    // after it.
    constexpr quint32 kBitsPerSample = 24;
    constexpr quint32 kSoftware = 30;
    constexpr quint32 kPixels = 40;
    // A picture of 5 x 3 has 45 bytes of pixels, so its directory begins at 40 + 45 + 1 = 86.
    const quint32 directory = kPixels + size + size % 2; // a directory has to begin at an even place

    // "II" announces little-endian numbers, and the star with the zero after it is the 42 that
    // marks a TIFF.
    QByteArray head("II*");
    head.append('\0');
    Append(head, directory);
    for (int i = 0; i < 2; ++i) { // 87.7 dots an inch
        Append<quint32>(head, 877);
        Append<quint32>(head, 10);
    }
    for (int i = 0; i < 3; ++i)
        Append<quint16>(head, 8);
    // The length of 10 takes in the closing zero of the literal, which TIFF counts as part of a
    // text.
    head.append("Brindolek", kPixels - kSoftware);
    Write(device, head.constData(), head.size());
    // QImage pads its lines to multiples of four bytes, but the strip has no padding. With a width
    // of 5 only 15 of 16 bytes are written.
    for (quint32 y = 0; y < height; ++y)
        Write(device, reinterpret_cast<const char*>(colours.constScanLine(int(y))), 3 * width);

    // The filling byte that the place of the directory allows for when the size is odd.
    QByteArray end(size % 2, '\0');
    // TIFF demands that the entries ascend by tag, so a new one must go to its place in the order.
    end += DirectoryOf({{254, Long, 1, 0}, {256, Short, 1, width}, {257, Short, 1, height},
        {258, Short, 3, kBitsPerSample}, {259, Short, 1, 1}, {262, Short, 1, 2}, {273, Long, 1, kPixels},
        {277, Short, 1, 3}, {278, Long, 1, height}, {279, Long, 1, size},
        {282, Rational, 1, kHorizontalResolution}, {283, Rational, 1, kVerticalResolution},
        {284, Short, 1, 1}, {296, Short, 1, 2}, {305, Ascii, kPixels - kSoftware, kSoftware}});
    Write(device, end.constData(), end.size());
}
