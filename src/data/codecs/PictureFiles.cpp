/*
 * Turns picture files into the pixel data of new DICOM objects. A JPEG stream is kept as it is or
 * turned upright in its compressed form; the decoded samples take its place only when that turn
 * isn't possible. The other kinds are decoded, described by a layout and passed through
 * FromSamples, which checks them and stores them uncompressed. Pictures from lossy streams also
 * get a ratio and a method through MarkLossy.
 */
#include "data/codecs/PictureFiles.h"

#include "data/codecs/CameraTurn.h"
#include "data/codecs/FrameCodec.h"
#include "data/codecs/Jpeg2000Codec.h"
#include "data/codecs/JpegCodec.h"
#include "data/codecs/TiffReader.h"
#include "data/codecs/jpeg/JpegMarkers.h"
#include "data/codecs/jpeg/TurboCodec.h"

#include <QFile>
#include <QImageReader>
#include <QtEndian>

namespace {

constexpr char kNoJpeg[] = "Not a valid jpeg file!";
constexpr int kLongestSide = 0xFFFF; // a header has 16 bits for it

QByteArray ReadFile(const QString& fileName)
{
    QFile file(fileName);
    if (!file.open(QIODevice::ReadOnly))
        throw EAbort(QStringLiteral("The file %1 can't be read: %2").arg(fileName, file.errorString()));
    return file.readAll();
}

QString Photometric(int samples, const char* colour = "RGB")
{
    return QLatin1String(samples == 3 ? colour : "MONOCHROME2");
}

// Walks through the segments up to the first scan. What stands before it goes into the tables,
// from which NeedsRgb tells the colours. Unknown is also what DecompressJPGImage takes by default,
// so the label and the decoder judge a stream without marks alike. The frame is only parsed for
// SOF0 and SOF1, so this is of use for lossy streams alone.
bool HoldsYbr(ByteSpan stream)
{
    JpegMarkerReader reader(stream);
    JpegTables tables;
    JpegFrame frame;
    while (true) {
        const std::uint8_t marker = reader.Next();
        if (marker == jpegmarker::SOF0 || marker == jpegmarker::SOF1)
            frame = ParseFrame(reader.Payload());
        else if (marker == jpegmarker::SOS || marker == jpegmarker::EOI)
            return frame.components.size() == 3 && NeedsRgb(frame, tables, JpegColour::Unknown);
        else
            tables.Read(marker, reader.Payload());
    }
}

// Whether the stream was made with the transform that loses details.
bool IsIrreversible(ByteSpan codeStream)
{
    constexpr int kCodingStyle = 0xFF52;
    constexpr int kFirstTile = 0xFF90;
    constexpr std::size_t kTransform = 13; // bytes from the coding style's marker to the transform's number
    const auto number = [&](std::size_t at) { return codeStream[at] << 8 | codeStream[at + 1]; };
    // Starts behind the two bytes of the opening marker. A segment's length counts its own two
    // bytes but not the marker: one of length 41 at position 2 leads to 2 + 2 + 41 = 45. The
    // condition keeps all reads inside the stream and ends at once for an empty one.
    for (std::size_t at = 2; at + kTransform < codeStream.size(); at += 2 + number(at + 2)) {
        // Number 0 stands for the irreversible 9-7 transform, 1 for the reversible 5-3 one.
        if (number(at) == kCodingStyle)
            return codeStream[at + kTransform] == 0;
        // The main header ends here; a coding style of a single tile isn't looked at.
        if (number(at) == kFirstTile)
            break;
    }
    return false;
}

// Copies exactly one frame: a longer block loses its tail, a shorter one is refused, as is a
// layout that describes no bytes at all. The ratio stays 0, so a caller with a lossy source has to
// call MarkLossy afterwards.
PictureContent FromSamples(const PixelDescription& layout, const TPixelBlock& pixels)
{
    if (layout.columns > kLongestSide || layout.rows > kLongestSide)
        throw EAbort(QStringLiteral("The picture is too large for a DICOM object."));
    const auto size = static_cast<std::size_t>(layout.FrameSize());
    if (size == 0 || pixels.Size() < size)
        throw EAbort(QStringLiteral("The picture's data is cut off."));
    return {.layout = layout,
        .pixels = ToByteArray(pixels.Bytes().first(size)),
        .transferSyntax = QLatin1String(syntax::ImplicitLittleEndian)};
}

// Replaces the caller's stream by the one from OrderSamples, so that the header, the decoder and
// the stored pixel data all rest on the same bytes. Codec errors are raised anew as EAbort, with
// the text for the user in front.
JpegHeader ReadJpegHeader(QByteArray& stream)
{
    try {
        stream = OrderSamples(stream);
        return ReadJPEGHeaderInfo(BytesOf(stream));
    } catch (const ECodecError& error) {
        throw EAbort(QLatin1String(kNoJpeg) + u' ' + error.Message());
    }
}

// The layout must be final, as the ratio comes from its frame size: 2,400,000 bytes kept in
// 240,000 give 10.
void MarkLossy(PictureContent& picture, qsizetype compressedSize, const char* method)
{
    picture.lossyRatio = double(picture.layout.FrameSize()) / double(compressedSize);
    picture.lossyMethod = method;
}

// What the headers of a bitmap file tell; the reader of pictures doesn't say it.
struct BitmapHeader
{
    explicit BitmapHeader(const QByteArray& file);

    int bits = 0;
    qint64 end = 0; // where the pixels end
};

BitmapHeader::BitmapHeader(const QByteArray& file)
{
    constexpr int kShortHeader = 12; // bytes that the header of the oldest bitmaps has
    constexpr int kLongHeader = 40;
    // All numbers below lie within these 54 bytes, so they can be read without further checks.
    if (file.size() < 14 + kLongHeader || !file.startsWith("BM"))
        throw EAbort(QStringLiteral("Not a valid bitmap file!"));
    const auto number = [&]<class Number>(Number, int position) {
        return qFromLittleEndian<Number>(file.constData() + position);
    };
    // The oldest header has sizes of 16 bits, which moves the fields behind them: the bits per
    // pixel stand at 24 instead of 28.
    const bool isShort = number(quint32(), 14) == kShortHeader;
    const qint64 width = isShort ? number(quint16(), 18) : number(qint32(), 18);
    // A negative height marks rows stored from the top down. It is widened before abs, as the
    // lowest 32-bit number has no positive counterpart in 32 bits.
    const qint64 height = isShort ? number(quint16(), 20) : std::abs(qint64(number(qint32(), 22)));
    bits = number(quint16(), isShort ? 24 : 28);
    if (width < 1 || height < 1 || width > kLongestSide || height > kLongestSide)
        throw EAbort(QStringLiteral("The picture has a size that a DICOM object can't hold."));
    const bool isCompressed = !isShort && number(quint32(), 30) != 0;
    // Rows are filled up to whole groups of four bytes: 5 pixels of 24 bits are 120 bits, (120 +
    // 31) / 32 = 4 groups, so 16 bytes. For compressed pixels only the header knows the size.
    const qint64 size = isCompressed ? number(quint32(), 34) : (width * bits + 31) / 32 * 4 * height;
    end = number(quint32(), 10) + size;
}

}

PictureContent ReadJpeg(const QString& fileName)
{
    QByteArray stream = ReadFile(fileName);
    const JpegHeader header = ReadJpegHeader(stream);
    if (header.components != 1 && header.components != 3)
        throw EAbort(QLatin1String(kNoJpeg));
    // The whole picture is decoded although the stream is what gets stored: this finds damage
    // behind the header, and it gives the layout and the samples for a turn.
    DecodedPicture decoded = DecompressJPGImage(BytesOf(stream)); // raises when something is missing

    // Other programs show the stream as it is, so it has to be upright.
    if (const auto turn = ReadCameraTurn(fileName, decoded.layout)) {
        decoded = TurnPhoto(decoded, turn);
        // An empty answer means that the compressed stream can't be turned; the samples turned
        // above are then stored uncompressed.
        const QByteArray upright = TurnEightBits(BytesOf(stream), turn);
        if (upright.isEmpty()) {
            PictureContent picture = FromSamples(decoded.layout, *decoded.pixels);
            MarkLossy(picture, stream.size(), "ISO_10918_1");
            return picture;
        }
        stream = upright;
    }

    // The layout comes from the decoded picture, after any turn, so columns and rows fit the
    // upright stream. The header was read before the turn and serves only for precision,
    // components and kind, which a turn leaves alone.
    PictureContent picture{.layout = decoded.layout, .pixels = stream};
    picture.layout.bitsStored = header.precision;
    picture.layout.bitsAllocated = header.precision <= 8 ? 8 : 16;
    const bool isYbr = !header.lossless && HoldsYbr(BytesOf(stream));
    picture.layout.photometricInterpretation = Photometric(header.components, isYbr ? "YBR_FULL_422" : "RGB");
    // The lossless kind is told first, as it may have any precision; among lossy streams, 8 bits
    // are baseline and 12 bits extended.
    picture.transferSyntax = QLatin1String(header.lossless ? syntax::JpegLossless
            : header.precision <= 8                        ? syntax::JpegBaseline
                                                           : syntax::JpegExtended);
    if (!header.lossless)
        MarkLossy(picture, stream.size(), "ISO_10918_1");
    return picture;
}

PictureContent ReadJpeg2000(const QString& fileName)
{
    JPEG2KImageReader reader;
    if (!reader.CheckFile(fileName))
        throw EAbort(QStringLiteral("Not a valid JPEG2000 file! ") + reader.GetLastError());
    PixelDescription layout = reader.GetPixelDescription();
    if (layout.samplesPerPixel != 1 && layout.samplesPerPixel != 3)
        throw EAbort(
            QStringLiteral("Not a valid JPEG2000 file! It has %1 components.").arg(layout.samplesPerPixel));
    layout.photometricInterpretation = Photometric(layout.samplesPerPixel);
    const PixelBlockPtr pixels = reader.TryLoad();
    if (!pixels)
        throw EAbort(QStringLiteral("The JPEG2000 file can't be decoded."));
    PictureContent picture = FromSamples(layout, *pixels);
    // The samples don't show how they were compressed, so the file is read once more for its
    // coding style. The ratio counts the whole file, not just the code stream in it.
    if (const QByteArray file = ReadFile(fileName); IsIrreversible(FindCodeStream(BytesOf(file))))
        MarkLossy(picture, file.size(), "ISO_15444_1");
    return picture;
}

PictureContent ReadTiff(const QString& fileName)
{
    const TiffImage image = ReadTiffFile(fileName);
    if (!image.pixels)
        throw EAbort(QStringLiteral("The picture's data is cut off."));
    PixelDescription layout = image.layout;
    // In TIFF, photometric 0 means that zero is white, which DICOM calls MONOCHROME1. The samples
    // needn't be inverted.
    layout.photometricInterpretation =
        image.photometric == 0 ? QStringLiteral("MONOCHROME1") : Photometric(layout.samplesPerPixel);
    return FromSamples(layout, *image.pixels);
}

PictureContent ReadBitmap(const QString& fileName)
{
    const QByteArray file = ReadFile(fileName);
    const BitmapHeader header(file);
    if (header.bits != 8 && header.bits != 24)
        throw EAbort(QStringLiteral("Only 8-bit and 24-bit per pixel format BMPs are supported!"));
    // Checked before Qt reads the file, so that a cut-off picture is refused by what its own
    // header tells.
    if (file.size() < header.end)
        throw EAbort(QStringLiteral("The picture's data is cut off."));
    QImageReader reader(fileName, "bmp");
    const QImage image = reader.read();
    if (image.isNull())
        throw EAbort(QStringLiteral("The picture can't be read: %1").arg(reader.errorString()));

    // Pixels of 8 bits point into a palette, so they are grey only if all its colours are. A
    // picture of 24 bits keeps three samples even when it looks grey.
    const bool isGrey = header.bits == 8 && image.allGray();
    const QImage samples = image.convertToFormat(isGrey ? QImage::Format_Grayscale8 : QImage::Format_RGB888);
    PixelDescription layout = DescribePicture(samples.width(), samples.height(), isGrey ? 1 : 3, 8);
    layout.photometricInterpretation = Photometric(layout.samplesPerPixel);
    TPixelBlock pixels(layout.FrameSize());
    const std::size_t row = std::size_t(layout.columns) * layout.samplesPerPixel;
    // Copied row by row, as QImage pads its lines to four bytes: 5 RGB pixels fill 15 bytes of a
    // line of 16, while the frame has no gaps.
    for (int y = 0; y < layout.rows; ++y)
        std::copy_n(samples.constScanLine(y), row, pixels.Bytes().data() + y * row);
    return FromSamples(layout, pixels);
}
