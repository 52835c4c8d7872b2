/*
 * Reads through one TBufferedFileStream at scattered positions and compares count, bytes and new
 * position with the content of a QBuffer.
 */
#include "foundation/dicom/BufferedFileStream.h"

#include <QBuffer>

#include <gtest/gtest.h>

TEST(BufferedFileStream, ReadsAcrossItsWindow)
{
    QByteArray content(200000, Qt::Uninitialized);
    // i * 7 alone repeats after 256 bytes; i / 256 shifts each such stretch, so a read from the
    // wrong stretch shows.
    for (qsizetype i = 0; i < content.size(); ++i)
        content[i] = char(i * 7 + i / 256);
    QBuffer device(&content);
    device.open(QIODevice::ReadOnly);
    TBufferedFileStream stream(device);

    struct Case
    {
        qint64 position;
        qint64 count;
        qint64 read;
    };
    const Case cases[] = {{0, 10, 10}, {59995, 10, 10}, {59990, 5, 5}, {100, 130000, 130000},
        {130090, 60010, 60010}, {199990, 20, 10}, {200000, 1, 0}, {300000, 1, 0}, {3, 4, 4}};
    // The stream is shared, so a case starts with whatever the one before left in it.
    for (const Case& c : cases) {
        QByteArray bytes(c.count, Qt::Uninitialized);
        stream.Seek(c.position);
        EXPECT_EQ(stream.Read(bytes.data(), c.count), c.read);
        EXPECT_TRUE(bytes.first(c.read) == content.mid(c.position, c.count)) << c.position;
        EXPECT_EQ(stream.GetPosition(), c.position + c.read);
    }
}
