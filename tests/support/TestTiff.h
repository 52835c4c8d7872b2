// Grey TIFF pictures as programs of scanners leave them.
#pragma once

#include <QByteArray>
#include <QtEndian>

// Builds a small grey picture in memory as a little-endian TIFF file with one directory. MakeTiff
// writes the header, the directory, two resolution fractions and then the pixels, with everything
// before the pixels at fixed offsets.
struct Tiff
{
    int columns = 3;
    int rows = 2;
    int bits = 16;
    int photometric = 1;
    int unit = 2; // of the resolution
    int resolution = 254;
};

// Its pixels are 100, 200, 300...
inline QByteArray MakeTiff(const Tiff& tiff)
{
    const quint32 pixelsAt = 200;
    // The zeros also end the chain of directories: the entries stop at 8 + 2 + 12 * 12 = 154, and
    // the four bytes there must stay 0.
    QByteArray file(pixelsAt, '\0');
    file.replace(0, 8, QByteArray("II*\0\x08\0\0\0", 8));
    const struct
    {
        quint16 tag, type;
        int value;
    } entries[] = {{256, 4, tiff.columns}, {257, 4, tiff.rows}, {258, 3, tiff.bits}, {259, 3, 1},
        {262, 3, tiff.photometric}, {273, 4, pixelsAt}, {277, 3, 1}, {278, 4, tiff.rows},
        {279, 4, tiff.columns * tiff.rows * tiff.bits / 8}, {282, 5, 160}, {283, 5, 168},
        {296, 3, tiff.unit}};
    char* at = file.data() + 8;
    qToLittleEndian<quint16>(std::size(entries), at);
    at += 2;
    for (const auto& entry : entries) {
        qToLittleEndian(entry.tag, at);
        qToLittleEndian(entry.type, at + 2);
        qToLittleEndian<quint32>(1, at + 4);
        qToLittleEndian<quint32>(entry.value, at + 8);
        at += 12;
    }
    for (const int place : {160, 168}) {
        // 254 across but 127 down makes pixels twice as high as wide, so mixed-up axes show.
        qToLittleEndian<quint32>(place == 160 ? tiff.resolution : tiff.resolution / 2, file.data() + place);
        qToLittleEndian<quint32>(1, file.data() + place + 4);
    }
    for (int i = 0; i < tiff.columns * tiff.rows; ++i) {
        char value[2];
        qToLittleEndian<quint16>(100 * (i + 1), value);
        // With 8 bits only the low byte is kept, so 300 becomes 44.
        file.append(value, tiff.bits / 8);
    }
    return file;
}
