/*
 * Settles the form of the written frames once, then converts frame after frame. The constructor
 * derives the target layout from the source's, rewrites the source's header to match and turns
 * compressed icons into plain pixels, so the header is changed before the first frame is
 * converted. Convert then reads a frame, brings its samples into that layout and encodes them,
 * without changing a member. FindBestPredictor and UseWholeWords do change members, so call them
 * before several threads convert.
 */
#include "data/codecs/conversion/FrameConverter.h"

#include "data/codecs/Colour.h"
#include "data/codecs/FrameLayout.h"
#include "data/codecs/Jpeg2000Codec.h"
#include "data/codecs/JpegCodec.h"
#include "data/codecs/PrivateCompression.h"
#include "data/codecs/conversion/HeaderChanges.h"
#include "foundation/dicom/ByteOrder.h"
#include "foundation/frames/FrameHeader.h"
#include "foundation/services/Log.h"
#include "platform/ParallelRows.h"

#include <mutex>

namespace {

constexpr int kLossyBits = 12; // bits of a sample of extended JPEG

// Whether some samples need more bits than the header tells. Above a value below zero all bits may be set, or
// none.
template <class Sample> bool HasLongValues(std::span<const Sample> samples, const PixelDescription& layout)
{
    // With 16 bits allocated and 12 stored, above is 15 and sign is 0x800. 0xF801 has a rest of 15
    // and passes as a negative value, while 0x1005 has a rest of 1 and is too long. For unsigned
    // samples sign is 0, so a single bit above the stored ones is enough.
    const int above = (1 << (layout.bitsAllocated - layout.bitsStored)) - 1;
    const int sign = layout.isSigned ? 1 << (layout.bitsStored - 1) : 0;
    bool hasRepeatedSigns = false;
    bool hasLoneSigns = false;
    for (const Sample sample : samples) {
        const int rest = sample >> layout.bitsStored;
        const bool isBelowZero = (sample & sign) != 0;
        if (rest != 0 && !(isBelowZero && rest == above))
            return true;
        hasRepeatedSigns |= rest != 0;
        hasLoneSigns |= isBelowZero && rest == 0;
    }
    // Once 0xF801 shows that signs are repeated upwards, 0x0801 in the same frame must be 2049,
    // beyond the 2047 that 12 signed bits can hold. Either style alone is fine.
    return hasRepeatedSigns && hasLoneSigns;
}

}

FrameConverter::FrameConverter(
    SourceImage& source, const QString& transferSyntax, int quality, const std::stop_token& stop)
    : m_source(source)
    , m_syntax(transferSyntax)
    , m_codec(*FindFrameCodec(transferSyntax))
    , m_quality(quality)
    , m_stop(stop)
    , m_layout(source.Layout())
{
    // The depth of the samples decides between the two lossy JPEG syntaxes, not the one asked for:
    // 8 stored bits give baseline, 10 give extended with 10 bits, 16 give extended with 12.
    if (m_codec == FrameCodec::Jpeg && IsLossySyntax(m_syntax)) {
        m_jpegBits = std::min(kLossyBits, m_layout.bitsStored);
        m_syntax = QLatin1String(m_jpegBits <= 8 ? syntax::JpegBaseline : syntax::JpegExtended);
    }
    if ((m_codec == FrameCodec::Jpeg || m_codec == FrameCodec::Jpeg2000) && m_layout.samplesPerPixel == 3)
        m_layout.planarConfiguration = 0;
    // Must be read before PrepareLossy, which sets this very element to 01.
    m_hadLosses = source.Header().GetString(tag::LossyImageCompression) == QLatin1String("01");
    if (IsLossySyntax(m_syntax))
        PrepareLossy();
    // Comes after PrepareLossy, as it copies the final m_layout to the header. The icons are still
    // compressed in the source's syntax, so that one is passed on, not m_syntax.
    PrepareHeader();
    ExpandIcons(source.Header(), source.Syntax());
}

void FrameConverter::PrepareLossy()
{
    // Samples are indices here, and an index that is off by one may mean an entirely different
    // colour.
    if (m_layout.photometricInterpretation == u"PALETTE COLOR")
        throw EAbort(QStringLiteral("Images with a colour palette can't be compressed with losses."));
    if (m_layout.samplesPerPixel == 3)
        m_layout.photometricInterpretation = QStringLiteral("RGB");

    TDataset& header = m_source.Header();
    MarkAsLossy(header, m_jpegBits > 0 ? QStringLiteral("ISO_10918_1") : QStringLiteral("ISO_15444_1"));
    // MakePixels moves each value to the lowest bits of its word, wherever the source had it.
    m_layout.highBit = m_layout.bitsStored - 1;

    const PixelDescription& source = m_source.Layout();
    const bool isGrey = source.samplesPerPixel == 1;
    const std::optional<PixelRange> padding = isGrey ? ReadPadding(header) : std::nullopt;
    // Values that need more bits than JPEG has rarely use them all.
    const bool needsRange = isGrey && m_jpegBits > 0 && source.bitsStored > m_jpegBits;
    // This reads every frame once more, so it's done only for a range or a padding that needs it.
    const UsedValues used = needsRange || padding ? FindUsed(padding) : UsedValues();
    // Has to precede MapToJpeg: the padding is written in the source's stored values, and
    // MapStoredValues then maps it along with the other elements.
    if (padding)
        SetPadding(header, source, used);
    if (m_jpegBits > 0)
        MapToJpeg(needsRange ? MapUsedRange(used.All(), m_jpegBits)
                             : MapDeclaredRange(source.bitsStored, source.isSigned, m_jpegBits));
}

void FrameConverter::MapToJpeg(const SampleMapping& mapping)
{
    m_mapping = mapping;
    // The header still holds values as the source stores them, hence the source's layout and not
    // m_layout.
    MapStoredValues(m_source.Header(), m_source.Layout(), m_mapping);
    m_layout.isSigned = false;
    m_layout.bitsAllocated = m_jpegBits <= 8 ? 8 : 16;
    // The header names 8 or 12 bits even if the samples use fewer: 10 stored bits are mapped to 0
    // to 1023, but described as 12.
    m_layout.bitsStored = m_jpegBits <= 8 ? 8 : kLossyBits;
    m_layout.highBit = m_layout.bitsStored - 1;
}

UsedValues FrameConverter::FindUsed(const std::optional<PixelRange>& padding) const
{
    const PixelDescription& layout = m_source.Layout();
    std::mutex mutex;
    UsedValues used;
    ForRowBands(m_source.FrameCount(), layout.PixelCount() * m_source.FrameCount(), [&](int begin, int end) {
        for (int frame = begin; frame < end; ++frame) {
            // Reading and counting happen outside the lock, and just the merging inside it. Ranges
            // are joined by minimum and maximum, so the order in which frames finish doesn't
            // matter.
            const UsedValues found = FindUsedValues(m_source.ReadFrame(frame, 1)->Bytes(), layout, padding);
            const std::lock_guard lock(mutex);
            used.Add(found);
        }
    });
    return used;
}

// Describes the frames in the header as they will be written.
void FrameConverter::PrepareHeader()
{
    TDataset& header = m_source.Header();
    if (m_layout.samplesPerPixel == 3) {
        SetWhenPresent(header, tag::PlanarConfiguration, m_layout.planarConfiguration);
        if (header.HasValue(tag::PhotometricInterpretation))
            header.SetString(tag::PhotometricInterpretation, m_layout.photometricInterpretation);
    }
    // These are written even if the source lacked them, since SourceImage has filled in its own
    // values for missing ones.
    header.SetInt(tag::BitsAllocated, m_layout.bitsAllocated);
    header.SetInt(tag::BitsStored, m_layout.bitsStored);
    header.SetInt(tag::HighBit, m_layout.highBit);
    header.SetInt(tag::PixelRepresentation, m_layout.isSigned);
}

// A lossy compression carries some values a little over the end of their range. They would wrap round when
// the image is compressed again, and show as specks.
void FrameConverter::RequireRange(const TPixelBlock& pixels) const
{
    const PixelDescription& source = m_source.Layout();
    // Overruns can be seen only when the value starts at bit 0 and has spare bits above it. With
    // 12 stored bits, 4097 is 0x1001 and would come back as 1. Without earlier losses such bits
    // are taken for something else, like overlays, and are dropped later.
    const bool isPlain = source.highBit == source.bitsStored - 1 && source.bitsStored < source.bitsAllocated;
    if (m_hadLosses && isPlain
        && (source.BytesPerSample() == 1 ? HasLongValues<std::uint8_t>(pixels.Bytes(), source)
                                         : HasLongValues<std::uint16_t>(pixels.Words(), source)))
        throw EAbort(QStringLiteral("Losses have carried values of this image over their range. It can't be "
                                    "compressed with losses once more."));
}

PixelBlockPtr FrameConverter::MakePixels(int index, int threads) const
{
    const PixelDescription& source = m_source.Layout();
    PixelBlockPtr pixels = m_source.ReadFrame(index, threads);
    // Both picture codecs get colour samples pixel by pixel, so separate planes are merged first.
    if (source.samplesPerPixel == 3 && source.planarConfiguration == 1 && m_layout.planarConfiguration == 0)
        pixels = InterleavePlanes(*pixels, source.BytesPerSample());
    if (!IsLossySyntax(m_syntax))
        return pixels;

    // Needs the samples as they were read, because the next step removes the bits it looks at.
    RequireRange(*pixels);
    if (m_jpegBits > 0)
        ReduceFrameBits(pixels->Bytes(), source, m_mapping, m_jpegBits);
    else
        CleanSamples(pixels->Bytes(), source);
    // Runs after the reduction, so it works at the depth of m_layout. When words became bytes, the
    // frame fills only the front of the block, and the rest must stay out of the conversion.
    if (source.photometricInterpretation == u"YBR_FULL") {
        if (m_layout.BytesPerSample() == 1)
            YbrToRgb(pixels->Bytes().first(m_layout.FrameSize()), m_layout.bitsStored);
        else
            YbrToRgb(pixels->Words(), m_layout.bitsStored);
    }
    return pixels;
}

PixelDescription FrameConverter::Jpeg2000Layout(const TPixelBlock& pixels) const
{
    PixelDescription layout = m_layout;
    // Some readers expect bytes at a precision of 8 bits or less, whatever the header says.
    if (m_usesWholeWords || (layout.BytesPerSample() == 2 && layout.bitsStored <= 8)) {
        // Changes the copy for the encoder alone; m_layout and the header keep the stored bits.
        layout.bitsStored = layout.bitsAllocated;
        return layout;
    }
    // Lossy samples have been through CleanSamples, and without spare bits nothing can stick out.
    if (IsLossySyntax(m_syntax) || layout.bitsStored == layout.bitsAllocated)
        return layout;

    // A lower precision would lose overlays and other things above the stored bits.
    const int half = layout.isSigned ? 1 << (layout.bitsStored - 1) : 0;
    // Shifts the range to start at 0, so that one test finds both ends. For 12 signed bits half is
    // 2048: -2048 gives 0 and fits, 2048 gives 4096 >> 12 = 1 and doesn't, nor does -2049, which
    // gives -1.
    const auto fits = [&](int value) { return (value + half) >> layout.bitsStored == 0; };
    const auto fitsWord = [&](std::uint16_t word) {
        return fits(layout.isSigned ? static_cast<std::int16_t>(word) : word);
    };
    const auto fitsByte = [&](std::uint8_t byte) {
        return fits(layout.isSigned ? static_cast<std::int8_t>(byte) : byte);
    };
    // NeedsWholeWords isn't an ECodecError, so it passes the handler in Convert and reaches the
    // caller. After UseWholeWords this check is no longer reached.
    if (layout.highBit != layout.bitsStored - 1
        || !(layout.BytesPerSample() == 1 ? std::ranges::all_of(pixels.Bytes(), fitsByte)
                                          : std::ranges::all_of(pixels.Words(), fitsWord)))
        throw NeedsWholeWords();
    return layout;
}

QByteArray FrameConverter::Encode(const TPixelBlock& pixels, int threads) const
{
    switch (m_codec) {
    case FrameCodec::Bzip:
        return CompressBzipFrame(pixels.Bytes(), m_source.HasWords(), m_stop);
    case FrameCodec::Jpeg: {
        if (m_jpegBits > 0)
            return CompressJPGLossy(pixels.Bytes(), m_layout, m_quality);
        PixelDescription words = m_layout;
        // The full width keeps whatever lies above the stored bits, which a lossless copy must not
        // drop.
        words.bitsStored = words.bitsAllocated;
        return CompressJPGLossless(pixels.Bytes(), words, m_predictor);
    }
    case FrameCodec::Jpeg2000: {
        const int quality = IsLossySyntax(m_syntax) ? std::clamp(m_quality, 1, 100) : 100;
        const QByteArray file = CompressJPEG2KLossy(quality, pixels.Bytes(), Jpeg2000Layout(pixels), threads);
        // The encoder returns a whole file, but a DICOM frame holds just the code stream in it.
        return ToByteArray(FindCodeStream(BytesOf(file)));
    }
    default: {
        QByteArray bytes = ToByteArray(pixels.Bytes());
        if (EncodingOf(m_syntax) == DicomEncoding::ExplicitBig && m_layout.bitsAllocated > 8)
            SwapNumbers(bytes.data(), bytes.size(), 2);
        return bytes;
    }
    }
}

QByteArray FrameConverter::Convert(int index, int threads) const
{
    // Stays outside the try block: ReadFrame reports decoding errors in its own words, and they
    // shouldn't be called compression errors.
    const PixelBlockPtr pixels = MakePixels(index, threads);
    try {
        return Encode(*pixels, threads);
    } catch (const ECodecError& error) {
        LogError(QStringLiteral("ConvertTransferSyntax"), error.Message());
        throw EAbort(
            QStringLiteral("Fatal compression error at frame %1/%2").arg(index).arg(m_source.FrameCount()));
    }
}

void FrameConverter::FindBestPredictor()
{
    const PixelBlockPtr pixels = MakePixels(0, 1);
    PixelDescription words = m_layout;
    words.bitsStored = words.bitsAllocated;
    std::array<qsizetype, 7> sizes;
    // Each band writes to its own entries of sizes, so no lock is needed.
    ForRowBands(static_cast<int>(sizes.size()), m_layout.PixelCount() * 7, [&](int begin, int end) {
        for (int i = begin; i < end; ++i)
            sizes[i] = CompressJPGLossless(pixels->Bytes(), words, i + 1).size();
    });
    // Predictors count from 1: if sizes[3] is the smallest, 4 is chosen. On a tie the lower number
    // wins.
    m_predictor = static_cast<int>(std::ranges::min_element(sizes) - sizes.begin()) + 1;
}
