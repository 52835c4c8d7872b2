/*
 * Turns decoded photos upright and rewrites JPEG streams that the codec refuses. ReadCameraTurn
 * gets the turn from the file, and TurnPhoto applies it to the decoded pixels, leaving its input
 * unchanged.
 */
#include "data/codecs/CameraTurn.h"

#include "data/codecs/JpegCodec.h"
#include "data/codecs/jpeg/TurboCodec.h"

#include <QImageReader>
#include <QTransform>

QImageIOHandler::Transformations ReadCameraTurn(const QString& fileName, const PixelDescription& picture)
{
    const bool isPhoto =
        picture.bitsAllocated == 8 && (picture.samplesPerPixel == 1 || picture.samplesPerPixel == 3);
    return isPhoto ? QImageReader(fileName, "jpeg").transformation() : QImageIOHandler::TransformationNone;
}

DecodedPicture TurnPhoto(const DecodedPicture& photo, QImageIOHandler::Transformations turn)
{
    const PixelDescription& layout = photo.layout;
    // Uses the photo's memory without a copy. The line length is given because the rows are
    // packed, while QImage would assume multiples of 4 bytes.
    const QImage lying(photo.pixels->Bytes().data(), layout.columns, layout.rows,
        qsizetype{layout.columns} * layout.samplesPerPixel,
        layout.samplesPerPixel == 1 ? QImage::Format_Grayscale8 : QImage::Format_RGB888);
    // Mirroring comes before the rotation, as Qt defines its combinations: 270 degrees is both
    // mirrorings, which make 180, and then 90.
    QImage upright = lying.mirrored(turn.testFlag(QImageIOHandler::TransformationMirror),
        turn.testFlag(QImageIOHandler::TransformationFlip));
    if (turn.testFlag(QImageIOHandler::TransformationRotate90))
        upright = upright.transformed(QTransform().rotate(90));

    DecodedPicture result = photo;
    result.layout.columns = upright.width();
    result.layout.rows = upright.height();
    result.pixels = std::make_shared<TPixelBlock>(layout.FrameSize());
    // Copied by rows, since QImage pads its own: 2 pixels in colour are 6 bytes in a line of 8.
    const std::size_t row = std::size_t(upright.width()) * layout.samplesPerPixel;
    for (int y = 0; y < upright.height(); ++y)
        std::copy_n(upright.constScanLine(y), row, result.pixels->Bytes().data() + y * row);
    return result;
}

QByteArray OrderSamples(const QByteArray& photo)
{
    try {
        // Called only to see whether it raises an error.
        ReadJPEGHeaderInfo(BytesOf(photo));
        return photo;
    } catch (const ECodecError&) {
        return TurnEightBits(BytesOf(photo), {});
    }
}
