// Writes compressed frames as the pixel data of a DICOM file, one fragment each.
#pragma once

#include "data/codecs/DecodedPicture.h"

#include <QIODevice>

#include <vector>

// Numbers of a data set, low byte first unless told otherwise. Raise EInOutError when the device takes no
// more.
void WriteBytes(QIODevice& device, ByteSpan bytes);
void WriteUInt32(QIODevice& device, std::uint32_t number, bool bigEndian = false);
void SeekTo(QIODevice& device, qint64 position);
void WriteTag(QIODevice& device, std::uint32_t tag, bool bigEndian = false);

class EncapsulatedPixelWriter
{
public:
    // Begins the pixel data where the device stands. The device must allow seeking.
    EncapsulatedPixelWriter(QIODevice& device, int frameCount);

    // The next frame. Raises EAbort when the file grows beyond what its tables can tell.
    void Append(const QByteArray& frame);
    // Ends the pixel data and fills in what wasn't known before.
    void Finish();

private:
    QIODevice& m_device;
    qint64 m_groupStart = 0; // behind the group's length
    qint64 m_tableStart = 0; // the first offset
    qint64 m_firstItem = 0;  // offsets count from here
    std::vector<std::uint32_t> m_offsets;
};
