// JPEG 2000 pictures: JP2 files and bare code streams.
#pragma once

#include "data/codecs/DecodedPicture.h"

// The size of the picture that begins at the stream's position, from its header alone.
std::optional<PixelDescription> ReadJPEG2KHeader(QIODevice& stream);
// Reads the header of a stream in memory. Raises ECodecError.
PixelDescription ReadJPEG2KHeader(ByteSpan stream);

// Signed samples stay signed (isSigned). Several threads share the work when told so. Raises ECodecError.
DecodedPicture DecompressJPEG2K(ByteSpan stream, int threads = 1);

// A file as a picture for the screen or for a new DICOM object: unsigned samples, colour as RGB.
class JPEG2KImageReader
{
public:
    // Decodes the file; otherwise GetLastError tells why not.
    bool CheckFile(const QString& fileName);
    const QString& GetLastError() const { return m_lastError; }

    const PixelDescription& GetPixelDescription() const { return m_picture.layout; }
    // Raises unless a file was checked well.
    PixelBlockPtr TryLoad() const;

private:
    DecodedPicture m_picture;
    QString m_lastError;
};

// Both give a whole JP2 file. The pixels lie interleaved in one or two bytes a sample; bitsStored is the
// precision, into which each sample must fit. Quality 100 keeps everything.
QByteArray CompressJPEG2KLossy(int quality, ByteSpan pixels, const PixelDescription& layout, int threads = 1);
QByteArray CompressJPEG2KLossless(ByteSpan pixels, const PixelDescription& layout, int threads = 1);

// The part of a JP2 file that DICOM objects hold; a bare code stream is that part itself.
ByteSpan FindCodeStream(ByteSpan stream);
