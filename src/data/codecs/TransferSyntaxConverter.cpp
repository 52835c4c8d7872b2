#include "data/codecs/TransferSyntaxConverter.h"

#include "data/codecs/Colour.h"
#include "data/codecs/EncapsulatedPixels.h"
#include "data/codecs/FrameCodec.h"
#include "data/codecs/FrameLayout.h"
#include "data/codecs/Jpeg2000Codec.h"
#include "data/codecs/JpegCodec.h"
#include "data/codecs/PrivateCompression.h"
#include "data/codecs/SampleRange.h"
#include "foundation/dicom/ByteOrder.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/dicom/DicomUID.h"
#include "foundation/services/Log.h"
#include "platform/ParallelRows.h"

#include <QBuffer>
#include <QFile>
#include <QSaveFile>
#include <QThread>

namespace {

constexpr DicomTag kPixelGroupLength = 0x7FE00000;
constexpr DicomTag kLossyCompression = 0x00282110;
constexpr DicomTag kLossyCompressionRatio = 0x00282112;
constexpr DicomTag kLossyCompressionMethod = 0x00282114;
constexpr DicomTag kModalityLut = 0x00283000;
// Stored values: padding and its other end, smallest and largest of the image and of the series.
constexpr DicomTag kStoredValues[] = {0x00280104, 0x00280105, 0x00280106, 0x00280107, 0x00280120, 0x00280121};

constexpr int kLossyBits = 12; // of a sample of extended JPEG

// Memory for the frames that are worked on at once.
constexpr std::int64_t kFrameMemory = 256 << 20;

[[noreturn]] void Refuse(const QString& message)
{
    throw EAbort(message);
}

bool IsLossy(const QString& transferSyntax)
{
    return transferSyntax == QLatin1String(syntax::JpegBaseline)
        || transferSyntax == QLatin1String(syntax::JpegExtended)
        || transferSyntax == QLatin1String(syntax::Jpeg2000);
}

// A DICOM file taken apart: the header, the frames, and what stands behind them.
class SourceImage
{
public:
    explicit SourceImage(const QString& fileName);

    // Parts the frames from the header. Refuses images that can't be converted.
    void TakeApart(const QString& oddSizeMessage);

    TDataset& Header() { return m_object.Data(); }
    const QString& Syntax() const { return m_syntax; }
    bool IsEncapsulated() const { return m_object.IsEncapsulated(); }
    bool HasWords() const { return m_layout.bitsAllocated > 8 || m_vr == VR::OW; }
    int FrameCount() const { return m_frameCount; }
    const PixelDescription& Layout() const { return m_layout; } // of what ReadFrame gives

    // May be called by several threads at once.
    PixelBlockPtr ReadFrame(int index, int threads) const;

    void WriteHeader(QIODevice& device, const QString& transferSyntax);
    void WriteTrailer(QIODevice& device, const QString& transferSyntax);

private:
    void TakeElements();
    void DescribeFrames();
    void CheckFrames(const QString& oddSizeMessage) const;

    TDicomObject m_object;
    TDicomObject m_trailer;
    QString m_syntax;
    FrameCodec m_codec = FrameCodec::None;
    VR m_vr = VR::OW;
    int m_frameCount = 1;
    PixelDescription m_layout;
    PixelDescription m_decodedLayout; // the same with what decoders must know of the colours
};

SourceImage::SourceImage(const QString& fileName)
{
    m_object.LoadFromFile(fileName);
    m_syntax = m_object.GetTransferSyntax().trimmed();
}

void SourceImage::TakeApart(const QString& oddSizeMessage)
{
    TakeElements();
    DescribeFrames();
    CheckFrames(oddSizeMessage);
}

void SourceImage::TakeElements()
{
    TDataset& header = m_object.Data();
    header.Remove(kPixelGroupLength);
    const TElement* pixels = header.Find(tag::PixelData);
    if (!pixels)
        Refuse(QStringLiteral("Image doesn't contain any pixel data!"));
    m_vr = pixels->GetVR();

    for (int i = header.GetCount() - 1; i >= 0; --i) {
        const DicomTag tag = header.GetElement(i).GetTag();
        if (tag == tag::PixelData)
            continue;
        if (TagGroup(tag) == TagGroup(tag::PixelData))
            Refuse(
                QStringLiteral("Cannot convert image! Pixeldatagroup contains additional elements other than "
                               "($7fe0,$0000) and ($7fe0,$0010)!"));
        if (tag > tag::PixelData)
            m_trailer.Data().Put(header.Take(i));
    }
    m_frameCount = static_cast<int>(header.GetInt(tag::NumberOfFrames, 1));
}

void SourceImage::DescribeFrames()
{
    const TDataset& header = m_object.Data();
    m_layout = m_object.GetPixelDescription();
    if (!header.HasValue(tag::BitsStored))
        m_layout.bitsStored = m_layout.bitsAllocated;
    if (!header.HasValue(tag::HighBit))
        m_layout.highBit = std::max(m_layout.bitsStored - 1, 0);

    m_codec = FindFrameCodec(m_syntax).value_or(FrameCodec::None);
    const bool isPicture = m_codec == FrameCodec::Jpeg || m_codec == FrameCodec::Jpeg2000;
    if (isPicture && m_layout.samplesPerPixel == 3) {
        m_layout.planarConfiguration = 0;
        m_decodedLayout = m_layout;
        // Lossless streams keep their samples, also when these are YBR_FULL. All others come out as RGB.
        const bool staysYbr = m_layout.photometricInterpretation == u"YBR_FULL" && !IsLossy(m_syntax);
        if (!staysYbr) {
            if (m_layout.photometricInterpretation != u"RGB")
                m_decodedLayout.photometricInterpretation = QStringLiteral("YBR_FULL_422");
            m_layout.photometricInterpretation = QStringLiteral("RGB");
        }
    } else {
        m_decodedLayout = m_layout;
    }
}

void SourceImage::CheckFrames(const QString& oddSizeMessage) const
{
    if (IsEncapsulated() && m_object.GetFrames().size() != static_cast<std::size_t>(m_frameCount))
        Refuse(QStringLiteral("Invalid multiframe source file!"));
    if (m_layout.bitsAllocated != 8 && m_layout.bitsAllocated != 16)
        Refuse(
            QStringLiteral("Cannot compress image: BitsAllocated = %1 <> 8,16").arg(m_layout.bitsAllocated));
    if (m_layout.bitsAllocated == 8 && m_layout.rows % 2 != 0 && m_layout.columns % 2 != 0 && m_vr == VR::OW)
        Refuse(oddSizeMessage);

    const auto isWhole = [this](const FrameLocation& frame) {
        return frame.Length() == static_cast<std::uint64_t>(m_layout.FrameSize());
    };
    const bool isShort = !IsEncapsulated() && m_codec == FrameCodec::None
        && (m_object.GetFrames().size() != static_cast<std::size_t>(m_frameCount)
            || !std::ranges::all_of(m_object.GetFrames(), isWhole));
    if (isShort || !m_object.IsComplete())
        Refuse(QStringLiteral("Invalid DICOM source image file!"));
    if (m_layout.bitsStored < (m_layout.isSigned ? 2 : 1) || m_layout.bitsStored > m_layout.bitsAllocated
        || m_layout.FrameSize() < 1 || m_frameCount < 1)
        Refuse(QStringLiteral("Invalid DICOM source image file! No pixeldata found!"));
    if (m_codec != FrameCodec::None && !IsEncapsulated())
        Refuse(QStringLiteral("Source Pixel Data not encapsulated!"));
}

PixelBlockPtr SourceImage::ReadFrame(int index, int threads) const
{
    try {
        if (m_codec != FrameCodec::None)
            return DecodeFrame(m_codec, BytesOf(m_object.ReadFrameBytes(index)), m_decodedLayout, threads);
        auto pixels = std::make_shared<TPixelBlock>(m_layout.FrameSize());
        if (m_object.ReadFrameBytes(index, pixels->Bytes()) == pixels->Size())
            return pixels;
    } catch (const ECodecError& error) {
        LogError(QStringLiteral("ConvertTransferSyntax"), m_object.GetFileName() + ": " + error.Message());
    }
    Refuse(QStringLiteral("Fatal decompression error at frame %1/%2").arg(index).arg(m_frameCount));
}

void SourceImage::WriteHeader(QIODevice& device, const QString& transferSyntax)
{
    TDataset& header = m_object.Data();
    const auto isPixelData = [](const auto& element) { return element->GetTag() == tag::PixelData; };
    const auto position = std::find_if(header.begin(), header.end(), isPixelData) - header.begin();
    std::unique_ptr<TElement> pixelData = header.Take(static_cast<int>(position));
    m_object.SaveToStreamAs(device, transferSyntax, {.groupLengths = false});
    header.Put(std::move(pixelData)); // frames may be read through it
}

void SourceImage::WriteTrailer(QIODevice& device, const QString& transferSyntax)
{
    if (m_trailer.Data().GetCount() > 0)
        m_trailer.SaveToStreamAs(device, transferSyntax, {.newMetaGroup = false, .groupLengths = false});
}

// Changes of the header that the target asks for.

void SetWhenPresent(TDataset& header, DicomTag tag, std::int64_t value)
{
    if (header.HasValue(tag) && header.GetInt(tag) != value)
        header.SetInt(tag, value);
}

void RemoveOverlayGroups(TDataset& header)
{
    for (int i = header.GetCount() - 1; i >= 0; --i)
        if ((TagGroup(header.GetElement(i).GetTag()) & 0xFF00) == 0x6000)
            header.Take(i);
}

// Each lossy compression adds a value.
void AppendValue(TDataset& header, DicomTag tag, const QString& value)
{
    const QString earlier = header.GetString(tag);
    header.SetString(tag, earlier.isEmpty() ? value : earlier + '\\' + value);
}

void MarkAsLossy(TDataset& header, int quality, const QString& method)
{
    RemoveOverlayGroups(header); // some lie in the pixels' spare bits
    header.SetString(kLossyCompression, QStringLiteral("01"));
    AppendValue(header, kLossyCompressionRatio, QString::number(quality));
    AppendValue(header, kLossyCompressionMethod, method);
    header.SetString(tag::SOPInstanceUID, NewDicomUID());
}

// Keeps the meaning of stored values when their range is mapped to another one.
void MapStoredValues(TDataset& header, const PixelDescription& layout, int targetBits)
{
    const std::int64_t lowest = MinSampleValue(layout.bitsStored, layout.isSigned);
    const std::int64_t highest = MaxSampleValue(layout.bitsStored, layout.isSigned);
    const std::int64_t targetHighest = MaxSampleValue(std::min(layout.bitsStored, targetBits), false);
    if (lowest == 0 && highest == targetHighest)
        return;
    if (header.GetSequence(kModalityLut))
        Refuse(QStringLiteral(
            "The values of this image are given by a table, which lossy compression would break."));

    for (const DicomTag tag : kStoredValues)
        if (header.HasValue(tag))
            header.Put(TElement::CreateFromInteger(tag,
                RescaleSampleValue(layout.bitsStored, header.GetInt(tag), layout.isSigned, targetBits),
                VR::US));
    if (layout.samplesPerPixel != 1)
        return;
    const double slope = header.GetFloat(tag::RescaleSlope, 1);
    const double intercept = header.GetFloat(tag::RescaleIntercept, 0);
    header.SetFloat(tag::RescaleSlope,
        static_cast<double>(highest - lowest) * slope / static_cast<double>(targetHighest));
    header.SetFloat(tag::RescaleIntercept, static_cast<double>(lowest) * slope + intercept);
}

// Icons may be compressed like the image itself. They become plain pixels, which every syntax allows.
void ExpandIcon(TDataset& icon, const QString& transferSyntax)
{
    TDicomObject copy;
    for (const auto& element : icon)
        copy.Data().Add(element->Clone());
    QBuffer buffer;
    buffer.open(QIODevice::ReadWrite);
    copy.SaveToStreamAs(buffer, transferSyntax);
    buffer.seek(0);
    copy.LoadFromStream(buffer);

    PixelDescription layout = copy.GetPixelDescription();
    layout.planarConfiguration = 0;
    const PixelBlockPtr pixels =
        DecodeFrame(*FindFrameCodec(transferSyntax), BytesOf(copy.ReadFrameBytes(0)), layout);
    const QByteArray bytes(
        reinterpret_cast<const char*>(pixels->Bytes().data()), static_cast<qsizetype>(pixels->Size()));
    icon.Put(TElement::CreateFromData(tag::PixelData, bytes, layout.bitsAllocated > 8 ? VR::OW : VR::OB));
    SetWhenPresent(icon, tag::PlanarConfiguration, 0);
}

void ExpandIcons(TDataset& dataset, const QString& transferSyntax)
{
    for (const auto& element : dataset) {
        const TSequence* sequence = element->GetSequence();
        for (int i = 0; sequence && i < sequence->GetCount(); ++i) {
            TDataset& item = sequence->GetItem(i);
            ExpandIcons(item, transferSyntax);
            const TElement* pixels = item.Find(tag::PixelData);
            if (!pixels || !pixels->IsEncapsulated())
                continue;
            try {
                ExpandIcon(item, transferSyntax);
            } catch (const ECodecError& error) {
                LogWarning(QStringLiteral("ConvertTransferSyntax"), "An icon is lost: " + error.Message());
                item.Remove(tag::PixelData);
            }
        }
    }
}

// A stored value that needs more bits than the header says.
struct NeedsWholeWords
{
};

// Turns the frames of a source into those of a target.
class FrameConverter
{
public:
    FrameConverter(SourceImage& source, const QString& transferSyntax, int quality);

    const QString& Syntax() const { return m_syntax; }
    const PixelDescription& Layout() const
    {
        return m_layout;
    } // of the written frames, when they are decoded

    // The samples of JPEG 2000 pictures take all bits, not just those stored.
    void UseWholeWords() { m_usesWholeWords = true; }
    // Tries all ways of prediction on the first frame.
    void FindBestPredictor();

    // May be called by several threads at once.
    QByteArray Convert(int index, int threads) const;

private:
    void PrepareHeader();
    void PrepareLossy();
    PixelBlockPtr MakePixels(int index, int threads) const;
    QByteArray Encode(const TPixelBlock& pixels, int threads) const;
    PixelDescription Jpeg2000Layout(const TPixelBlock& pixels) const;

    SourceImage& m_source;
    QString m_syntax;
    FrameCodec m_codec;
    int m_quality;
    int m_jpegBits = 0; // of a sample of lossy JPEG, else 0
    int m_predictor = 1;
    bool m_usesWholeWords = false;
    PixelDescription m_layout;
};

FrameConverter::FrameConverter(SourceImage& source, const QString& transferSyntax, int quality)
    : m_source(source)
    , m_syntax(transferSyntax)
    , m_codec(*FindFrameCodec(transferSyntax))
    , m_quality(quality)
    , m_layout(source.Layout())
{
    if (m_codec == FrameCodec::Jpeg && IsLossy(m_syntax)) {
        m_jpegBits = std::min(kLossyBits, m_layout.bitsStored);
        m_syntax = QLatin1String(m_jpegBits <= 8 ? syntax::JpegBaseline : syntax::JpegExtended);
    }
    if ((m_codec == FrameCodec::Jpeg || m_codec == FrameCodec::Jpeg2000) && m_layout.samplesPerPixel == 3)
        m_layout.planarConfiguration = 0;
    if (IsLossy(m_syntax))
        PrepareLossy();
    PrepareHeader();
    ExpandIcons(source.Header(), source.Syntax());
}

void FrameConverter::PrepareLossy()
{
    if (m_layout.photometricInterpretation == u"PALETTE COLOR")
        Refuse(QStringLiteral("Images with a colour palette can't be compressed with losses."));
    if (m_layout.samplesPerPixel == 3)
        m_layout.photometricInterpretation = QStringLiteral("RGB");

    TDataset& header = m_source.Header();
    MarkAsLossy(
        header, m_quality, m_jpegBits > 0 ? QStringLiteral("ISO_10918_1") : QStringLiteral("ISO_15444_1"));
    m_layout.highBit = m_layout.bitsStored - 1;
    if (m_jpegBits == 0)
        return;
    MapStoredValues(header, m_source.Layout(), m_jpegBits);
    m_layout.isSigned = false;
    m_layout.bitsAllocated = m_jpegBits <= 8 ? 8 : 16;
    m_layout.bitsStored = m_jpegBits <= 8 ? 8 : kLossyBits;
    m_layout.highBit = m_layout.bitsStored - 1;
}

// What the header says is true for the frames as they are written.
void FrameConverter::PrepareHeader()
{
    TDataset& header = m_source.Header();
    if (m_layout.samplesPerPixel == 3) {
        SetWhenPresent(header, tag::PlanarConfiguration, m_layout.planarConfiguration);
        if (header.HasValue(tag::PhotometricInterpretation))
            header.SetString(tag::PhotometricInterpretation, m_layout.photometricInterpretation);
    }
    header.SetInt(tag::BitsAllocated, m_layout.bitsAllocated);
    header.SetInt(tag::BitsStored, m_layout.bitsStored);
    header.SetInt(tag::HighBit, m_layout.highBit);
    header.SetInt(tag::PixelRepresentation, m_layout.isSigned);
}

PixelBlockPtr FrameConverter::MakePixels(int index, int threads) const
{
    const PixelDescription& source = m_source.Layout();
    PixelBlockPtr pixels = m_source.ReadFrame(index, threads);
    if (source.samplesPerPixel == 3 && source.planarConfiguration == 1 && m_layout.planarConfiguration == 0)
        pixels = InterleavePlanes(*pixels, source.BytesPerSample());
    if (!IsLossy(m_syntax))
        return pixels;

    if (m_jpegBits > 0)
        ReduceFrameBits(pixels->Bytes(), source, m_jpegBits);
    else
        CleanSamples(pixels->Bytes(), source);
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
    // Some readers take a precision of 8 or less for bytes, whatever the header says.
    if (m_usesWholeWords || (layout.BytesPerSample() == 2 && layout.bitsStored <= 8)) {
        layout.bitsStored = layout.bitsAllocated;
        return layout;
    }
    if (IsLossy(m_syntax) || layout.bitsStored == layout.bitsAllocated)
        return layout;

    // Overlays and other things above the stored bits would be lost.
    const int half = layout.isSigned ? 1 << (layout.bitsStored - 1) : 0;
    const auto fits = [&](int value) { return (value + half) >> layout.bitsStored == 0; };
    const auto fitsWord = [&](std::uint16_t word) {
        return fits(layout.isSigned ? static_cast<std::int16_t>(word) : word);
    };
    const auto fitsByte = [&](std::uint8_t byte) {
        return fits(layout.isSigned ? static_cast<std::int8_t>(byte) : byte);
    };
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
        return CompressBzipFrame(pixels.Bytes(), m_source.HasWords());
    case FrameCodec::Jpeg: {
        if (m_jpegBits > 0)
            return CompressJPGLossy(pixels.Bytes(), m_layout, m_quality);
        PixelDescription words = m_layout;
        words.bitsStored = words.bitsAllocated;
        return CompressJPGLossless(pixels.Bytes(), words, m_predictor);
    }
    case FrameCodec::Jpeg2000: {
        const int quality = IsLossy(m_syntax) ? std::clamp(m_quality, 1, 100) : 100;
        const QByteArray file = CompressJPEG2KLossy(quality, pixels.Bytes(), Jpeg2000Layout(pixels), threads);
        const ByteSpan stream = FindCodeStream(BytesOf(file));
        return QByteArray(
            reinterpret_cast<const char*>(stream.data()), static_cast<qsizetype>(stream.size()));
    }
    default: {
        QByteArray bytes(
            reinterpret_cast<const char*>(pixels.Bytes().data()), static_cast<qsizetype>(pixels.Size()));
        if (EncodingOf(m_syntax) == DicomEncoding::ExplicitBig && m_layout.bitsAllocated > 8)
            SwapNumbers(bytes.data(), bytes.size(), 2);
        return bytes;
    }
    }
}

QByteArray FrameConverter::Convert(int index, int threads) const
{
    const PixelBlockPtr pixels = MakePixels(index, threads);
    try {
        return Encode(*pixels, threads);
    } catch (const ECodecError& error) {
        LogError(QStringLiteral("ConvertTransferSyntax"), error.Message());
        Refuse(
            QStringLiteral("Fatal compression error at frame %1/%2").arg(index).arg(m_source.FrameCount()));
    }
}

void FrameConverter::FindBestPredictor()
{
    const PixelBlockPtr pixels = MakePixels(0, 1);
    PixelDescription words = m_layout;
    words.bitsStored = words.bitsAllocated;
    std::array<qsizetype, 7> sizes;
    ForRowBands(static_cast<int>(sizes.size()), m_layout.PixelCount() * 7, [&](int begin, int end) {
        for (int i = begin; i < end; ++i)
            sizes[i] = CompressJPGLossless(pixels->Bytes(), words, i + 1).size();
    });
    m_predictor = static_cast<int>(std::ranges::min_element(sizes) - sizes.begin()) + 1;
}

// Converts as many frames at once as there are processors and memory allows, and hands them on in their
// order.
void ForEachFrame(const FrameConverter& converter, int frameCount, std::int64_t frameSize,
    const std::function<void(const QByteArray&)>& use)
{
    const int processors = std::clamp(QThread::idealThreadCount(), 1, 8);
    const int together = static_cast<int>(
        std::clamp<std::int64_t>(kFrameMemory / (frameSize * 3), 1, std::min(processors, frameCount)));
    std::vector<QByteArray> frames(together);
    for (int first = 0; first < frameCount; first += together) {
        const int count = std::min(together, frameCount - first);
        const std::int64_t work =
            frameSize * count * 10; // compressing takes longer than what this was made for
        ForRowBands(count, work, [&](int begin, int end) {
            for (int i = begin; i < end; ++i)
                frames[i] = converter.Convert(first + i, processors / together);
        });
        for (int i = 0; i < count; ++i)
            use(std::exchange(frames[i], {}));
    }
}

void WriteNativeFrames(QIODevice& device, const FrameConverter& converter, int frameCount)
{
    const PixelDescription& layout = converter.Layout();
    const std::int64_t size = layout.FrameSize() * frameCount;
    const std::int64_t paddedSize = size + size % 2;
    if (paddedSize >= 0xFFFFFFFF)
        Refuse(QStringLiteral("The decompressed frames are too large for a DICOM file."));

    const DicomEncoding encoding = EncodingOf(converter.Syntax());
    const bool isBigEndian = encoding == DicomEncoding::ExplicitBig;
    WriteTag(device, tag::PixelData, isBigEndian);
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

void WriteCompressedFrames(QIODevice& device, const FrameConverter& converter, const SourceImage& source)
{
    EncapsulatedPixelWriter writer(device, source.FrameCount());
    ForEachFrame(converter, source.FrameCount(), source.Layout().FrameSize(),
        [&](const QByteArray& frame) { writer.Append(frame); });
    writer.Finish();
}

// Nothing is left of a file that can't be finished.
void WriteFile(const QString& fileName, const FrameConverter& converter, SourceImage& source)
{
    QSaveFile file(fileName);
    if (!file.open(QIODevice::WriteOnly))
        throw EStreamError(
            QStringLiteral("The file %1 can't be written: %2").arg(fileName, file.errorString()));
    source.WriteHeader(file, converter.Syntax());
    if (FindFrameCodec(converter.Syntax()) == FrameCodec::None)
        WriteNativeFrames(file, converter, source.FrameCount());
    else
        WriteCompressedFrames(file, converter, source);
    source.WriteTrailer(file, converter.Syntax());
    if (!file.commit())
        throw EStreamError(
            QStringLiteral("The file %1 can't be written: %2").arg(fileName, file.errorString()));
}

void Convert(
    SourceImage& source, const QString& destinationFileName, const QString& transferSyntax, int quality)
{
    FrameConverter converter(source, transferSyntax, quality);
    if (transferSyntax == QLatin1String(syntax::JpegLossless))
        converter.FindBestPredictor();
    try {
        WriteFile(destinationFileName, converter, source);
    } catch (const NeedsWholeWords&) {
        converter.UseWholeWords();
        WriteFile(destinationFileName, converter, source);
    }
}

void CopyFile(const QString& sourceFileName, const QString& destinationFileName)
{
    QFile source(sourceFileName);
    QSaveFile destination(destinationFileName);
    bool isWhole = source.open(QIODevice::ReadOnly) && destination.open(QIODevice::WriteOnly);
    while (isWhole && !source.atEnd()) {
        const QByteArray bytes = source.read(1 << 20);
        isWhole = !bytes.isEmpty() && destination.write(bytes) == bytes.size();
    }
    if (!isWhole || !destination.commit())
        Refuse(QStringLiteral("Could not copy file!"));
}

}

void ConvertTransferSyntax(const QString& sourceFileName, const QString& destinationFileName,
    const QString& transferSyntax, int quality)
{
    const QString target = transferSyntax.trimmed();
    SourceImage source(sourceFileName);
    if (source.Syntax() == target)
        return CopyFile(sourceFileName, destinationFileName);
    source.TakeApart(QStringLiteral("Cannot compress big endian 8 bit image with odd height and width!"));
    if (!FindFrameCodec(target))
        Refuse(QStringLiteral("Invalid destination transfersyntax!"));
    if (!FindFrameCodec(source.Syntax()))
        Refuse("Unable to convert DICOM image with transfersyntax " + source.Syntax());
    Convert(source, destinationFileName, target, quality);
}

void ConvertPrivateCompression(
    const QString& sourceFileName, const QString& destinationFileName, const QString& transferSyntax)
{
    const QString target = transferSyntax.trimmed();
    SourceImage source(sourceFileName);
    source.TakeApart(
        QStringLiteral("Cannot compress big endian 8 bit image with image with odd height and width!"));
    if (target == QLatin1String(syntax::PrivateBzip)) {
        if (source.IsEncapsulated())
            Refuse(QStringLiteral("Cannot compress already compressed images to Korvu ZIP format!"));
    } else {
        if (source.Syntax() != QLatin1String(syntax::PrivateBzip))
            Refuse(QStringLiteral("Unable to decompress DICOM image with transfersyntax other than ")
                + QLatin1String(syntax::PrivateBzip));
        if (!source.IsEncapsulated())
            Refuse(QStringLiteral("Pixeldata is not encapsulated and cannot be decompressed!"));
        if (FindFrameCodec(target) != FrameCodec::None)
            Refuse(QStringLiteral("Invalid destination transfersyntax!"));
    }
    Convert(source, destinationFileName, target, 100);
}
