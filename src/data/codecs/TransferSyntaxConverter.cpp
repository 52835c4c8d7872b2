/*
 * Rewrites a DICOM file in another transfer syntax. The two public functions check which ways are
 * allowed and take the source apart, then Convert sets up a FrameConverter and WriteFile puts
 * header, pixel data and trailer into a new file. The frames pass through ForEachFrame, which
 * converts groups of them in parallel and hands them on in order, either to one native element or
 * to an EncapsulatedPixelWriter. The destination is replaced only when everything has been
 * written.
 */
#include "data/codecs/TransferSyntaxConverter.h"

#include "data/codecs/conversion/EncapsulatedPixels.h"
#include "data/codecs/conversion/FrameConverter.h"
#include "data/codecs/conversion/HeaderChanges.h"
#include "foundation/files/CommitFile.h"
#include "foundation/files/FileUtilities.h"
#include "platform/ParallelRows.h"

#include <QThread>

namespace {

// Memory for the frames that are worked on at once.
constexpr std::int64_t kFrameMemory = 256 << 20;

// Converts as many frames at once as there are processors and memory allows, and hands them on in their
// order.
void ForEachFrame(const FrameConverter& converter, int frameCount, std::int64_t frameSize,
    const std::function<void(const QByteArray&)>& use)
{
    // At most 8, so that machines with many processors don't multiply the memory in use.
    const int processors = std::clamp(QThread::idealThreadCount(), 1, 8);
    // A frame is reckoned with three times its size. Frames of 32 MiB allow 256 / 96 = 2 at once,
    // small ones as many as there are processors or frames. At least one is always worked on,
    // however large. Frame size and frame count must be above 0 here.
    const int together = static_cast<int>(
        std::clamp<std::int64_t>(kFrameMemory / (frameSize * 3), 1, std::min(processors, frameCount)));
    std::vector<QByteArray> frames(together);
    for (int first = 0; first < frameCount; first += together) {
        const int count = std::min(together, frameCount - first);
        const std::int64_t work =
            frameSize * count * 10; // a pixel takes longer to compress than ForRowBands reckons with
        ForRowBands(count, work, [&](int begin, int end) {
            // Each band writes only to its own places in the vector, which never changes its size
            // meanwhile, so no lock is needed. Processors beyond the number of frames go to the
            // single conversions: 8 for 2 frames makes 4 each.
            for (int i = begin; i < end; ++i)
                frames[i] = converter.Convert(first + i, processors / together);
        });
        // Runs after the whole group is done and on the calling thread, so the writers needn't
        // care about threads. The exchange empties the place, so a frame needn't stay in memory
        // until the next group.
        for (int i = 0; i < count; ++i)
            use(std::exchange(frames[i], {}));
    }
}

// The size of native frames is known beforehand, so the length is written first and nothing has to
// be corrected later.
void WriteNativeFrames(QIODevice& device, const FrameConverter& converter, int frameCount)
{
    const PixelDescription& layout = converter.Layout();
    const std::int64_t size = layout.FrameSize() * frameCount;
    // DICOM wants even lengths: 15 bytes are announced as 16, and a zero follows the last frame.
    const std::int64_t paddedSize = size + size % 2;
    // 0xFFFFFFFF stands for an undefined length, so it can't be used as a size.
    if (paddedSize >= 0xFFFFFFFF)
        throw EAbort(QStringLiteral("The decompressed frames are too large for a DICOM file."));

    const DicomEncoding encoding = EncodingOf(converter.Syntax());
    const bool isBigEndian = encoding == DicomEncoding::ExplicitBig;
    WriteTag(device, tag::PixelData, isBigEndian);
    // Implicit syntaxes have no letters for the type. In the explicit ones two reserved zero bytes
    // follow OB or OW before the length of 32 bits.
    if (encoding != DicomEncoding::ImplicitLittle) {
        const std::uint8_t letter = layout.bitsAllocated <= 8 ? 'B' : 'W';
        WriteBytes(device, std::to_array<std::uint8_t>({'O', letter, 0, 0}));
    }
    WriteUInt32(device, static_cast<std::uint32_t>(paddedSize), isBigEndian);
    ForEachFrame(converter, frameCount, layout.FrameSize(),
        [&](const QByteArray& frame) { WriteBytes(device, BytesOf(frame)); });
    if (size != paddedSize)
        WriteBytes(device, std::to_array<std::uint8_t>({0}));
}

// Answers how much smaller the frames are.
double WriteCompressedFrames(QIODevice& device, const FrameConverter& converter, const SourceImage& source)
{
    const std::int64_t frameSize = source.Layout().FrameSize();
    qint64 written = 0;
    EncapsulatedPixelWriter writer(device, source.FrameCount());
    ForEachFrame(converter, source.FrameCount(), frameSize, [&](const QByteArray& frame) {
        writer.Append(frame);
        written += frame.size();
    });
    writer.Finish();
    // Compares the unpacked size with the bytes of the frames alone, without item heads and
    // padding. 10 frames of 500000 bytes that shrink to 500000 in all give 10.
    return static_cast<double>(frameSize) * source.FrameCount() / static_cast<double>(written);
}

// The ratio of a lossy compression is known only after the last frame, yet it belongs in the
// header. So the header is written again over the first one. It must come out at the same length,
// or it would run into the pixel data or leave a gap.
void WriteCompressed(QIODevice& device, const FrameConverter& converter, SourceImage& source)
{
    const double ratio = WriteCompressedFrames(device, converter, source);
    if (!IsLossySyntax(converter.Syntax()))
        return;
    const qint64 end = device.pos();
    SetCompressionRatio(source.Header(), ratio);
    SeekTo(device, 0);
    source.WriteHeader(device, converter.Syntax());
    // The trailer is written next and has to follow the pixel data, not the header.
    SeekTo(device, end);
}

// Nothing is left of a file that can't be finished.
void WriteFile(const QString& fileName, const FrameConverter& converter, SourceImage& source)
{
    // QSaveFile writes to a temporary file. If an exception leaves this function before the
    // commit, that file is dropped and an existing destination stays as it was.
    QSaveFile file(fileName);
    if (!file.open(QIODevice::WriteOnly))
        throw EInOutError(
            QStringLiteral("The file %1 can't be written: %2").arg(fileName, file.errorString()));
    source.WriteHeader(file, converter.Syntax());
    // The answer None means native pixels here. It differs from an empty answer, which stands for
    // a syntax that can't be handled and has been refused by the callers.
    if (FindFrameCodec(converter.Syntax()) == FrameCodec::None)
        WriteNativeFrames(file, converter, source.FrameCount());
    else
        WriteCompressed(file, converter, source);
    source.WriteTrailer(file, converter.Syntax());
    if (!CommitFile(file))
        throw EInOutError(
            QStringLiteral("The file %1 can't be written: %2").arg(fileName, file.errorString()));
}

void Convert(SourceImage& source, const QString& destinationFileName, const QString& transferSyntax,
    int quality, const std::stop_token& stop = {})
{
    FrameConverter converter(source, transferSyntax, quality, stop);
    if (transferSyntax == QLatin1String(syntax::JpegLossless))
        converter.FindBestPredictor();
    try {
        // A frame may turn out to need whole words when others are already written. The unfinished
        // file is dropped then and everything starts again from the header, as all frames must be
        // stored alike. A second failure goes to the caller.
        WriteFile(destinationFileName, converter, source);
    } catch (const NeedsWholeWords&) {
        converter.UseWholeWords();
        WriteFile(destinationFileName, converter, source);
    }
}

void CopyFile(const QString& sourceFileName, const QString& destinationFileName)
{
    try {
        CopyWholeFile(sourceFileName, destinationFileName);
    } catch (const EInOutError& error) {
        throw EInOutError(QStringLiteral("Could not copy file! ") + error.Message());
    }
}

}

void ConvertTransferSyntax(const QString& sourceFileName, const QString& destinationFileName,
    const QString& transferSyntax, int quality)
{
    const QString target = transferSyntax.trimmed();
    SourceImage source(sourceFileName);
    // Nothing is decoded in this case, so the quality has no effect and the file isn't compressed
    // a second time.
    if (source.Syntax() == target)
        return CopyFile(sourceFileName, destinationFileName);
    source.TakeApart(QStringLiteral("Cannot compress big endian 8 bit image with odd height and width!"));
    if (!FindFrameCodec(target))
        throw EAbort(QStringLiteral("Invalid destination transfersyntax!"));
    if (!FindFrameCodec(source.Syntax()))
        throw EAbort("Unable to convert DICOM image with transfersyntax " + source.Syntax());
    Convert(source, destinationFileName, target, quality);
}

void ConvertPrivateCompression(const QString& sourceFileName, const QString& destinationFileName,
    const QString& transferSyntax, const std::stop_token& stop)
{
    const QString target = transferSyntax.trimmed();
    SourceImage source(sourceFileName);
    source.TakeApart(
        QStringLiteral("Cannot compress big endian 8 bit image with image with odd height and width!"));
    // Into the private syntax only native sources are taken. This also refuses a source that is
    // already in it, as there is no plain copy here.
    if (target == QLatin1String(syntax::PrivateBzip)) {
        if (source.IsEncapsulated())
            throw EAbort(QStringLiteral("Cannot compress already compressed images to Korvu ZIP format!"));
    } else {
        if (source.Syntax() != QLatin1String(syntax::PrivateBzip))
            throw EAbort(QStringLiteral("Unable to decompress DICOM image with transfersyntax other than ")
                + QLatin1String(syntax::PrivateBzip));
        if (!source.IsEncapsulated())
            throw EAbort(QStringLiteral("Pixeldata is not encapsulated and cannot be decompressed!"));
        // An unknown syntax gives an empty answer, which differs from None too, so it is refused
        // along with the compressed ones.
        if (FindFrameCodec(target) != FrameCodec::None)
            throw EAbort(QStringLiteral("Invalid destination transfersyntax!"));
    }
    Convert(source, destinationFileName, target, 100, stop);
}
