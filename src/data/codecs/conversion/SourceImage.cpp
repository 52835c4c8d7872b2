/*
 * Splits a loaded file into what goes before the pixel data, the frames, and what comes after
 * them. The constructor merely loads; TakeApart must follow before the layout or a frame is used.
 * Two layouts are kept: m_decodedLayout is what the decoder is told, and m_layout describes what
 * ReadFrame returns. When writing, WriteHeader comes first, then the frames by other means, and
 * WriteTrailer last.
 */
#include "data/codecs/conversion/SourceImage.h"

#include "foundation/services/Log.h"

#include <algorithm>

namespace {

// These elements tell the length of the pixel data in the source, and where its frames are. Neither holds for
// the copy.
constexpr DicomTag kPixelPlaces[] = {0x7FE00000, tag::ExtendedOffsetTable, tag::ExtendedOffsetTableLengths};

}

SourceImage::SourceImage(const QString& fileName)
{
    m_object.LoadFromFile(fileName);
    m_syntax = m_object.GetTransferSyntax().trimmed();
}

void SourceImage::TakeApart(const QString& oddSizeMessage)
{
    // The order matters: the checks compare the frames with the count taken in the first step and
    // the layout made in the second.
    TakeElements();
    DescribeFrames();
    CheckFrames(oddSizeMessage);
}

void SourceImage::TakeElements()
{
    TDataset& header = m_object.Data();
    // Has to happen before the loop below, which rejects other elements in the group of the pixel
    // data.
    for (const DicomTag tag : kPixelPlaces)
        header.Remove(tag);
    const TElement* pixels = header.Find(tag::PixelData);
    if (!pixels)
        throw EAbort(QStringLiteral("Image doesn't contain any pixel data!"));
    m_vr = pixels->GetVR();

    // Backwards, since Take shifts the elements behind the one removed.
    for (int i = header.GetCount() - 1; i >= 0; --i) {
        const DicomTag tag = header.GetElement(i).GetTag();
        if (tag == tag::PixelData)
            continue;
        if (TagGroup(tag) == TagGroup(tag::PixelData))
            throw EAbort(
                QStringLiteral("Cannot convert image! Pixeldatagroup contains additional elements other than "
                               "($7fe0,$0000) and ($7fe0,$0010)!"));
        // Tags must ascend in a file, so these elements can be written only after the frames and
        // wait in an object of their own.
        if (tag > tag::PixelData)
            m_trailer.Data().Put(header.Take(i));
    }
    m_frameCount = static_cast<int>(header.GetInt(tag::NumberOfFrames, 1));
}

void SourceImage::DescribeFrames()
{
    TDataset& header = m_object.Data();
    m_layout = m_object.GetPixelDescription();
    if (!header.HasValue(tag::BitsStored))
        m_layout.bitsStored = m_layout.bitsAllocated;
    // Keeps the high bit from becoming -1 when no bits are stored. CheckFrames refuses such an
    // image afterwards.
    if (!header.HasValue(tag::HighBit))
        m_layout.highBit = std::max(m_layout.bitsStored - 1, 0);

    // A syntax without a codec counts as None, and its frames are read as they lie in the file.
    m_codec = FindFrameCodec(m_syntax).value_or(FrameCodec::None);
    const bool isPicture = m_codec == FrameCodec::Jpeg || m_codec == FrameCodec::Jpeg2000;
    if (isPicture && m_layout.samplesPerPixel == 3) {
        m_layout.planarConfiguration = 0;
        m_decodedLayout = m_layout;
        // Decoders leave the samples of lossless streams as they are, also YBR_FULL. From all others they
        // make RGB.
        const bool staysYbr = m_layout.photometricInterpretation == u"YBR_FULL" && !IsLossySyntax(m_syntax);
        // For a JPEG 2000 image marked YBR_ICT the decoder is told YBR_FULL_422, while m_layout
        // says RGB, as that is what comes out. An image marked RGB is passed on as RGB.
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
        throw EAbort(QStringLiteral("Invalid multiframe source file!"));
    if (m_layout.bitsAllocated != 8 && m_layout.bitsAllocated != 16)
        throw EAbort(
            QStringLiteral("Cannot compress image: BitsAllocated = %1 <> 8,16").arg(m_layout.bitsAllocated));
    // Odd rows times odd columns give an odd number of bytes for one or three samples per pixel,
    // as in 5 x 3 = 15. Such frames don't fill whole words.
    if (m_layout.bitsAllocated == 8 && m_layout.rows % 2 != 0 && m_layout.columns % 2 != 0 && m_vr == VR::OW)
        throw EAbort(oddSizeMessage);

    const auto isWhole = [this](const FrameLocation& frame) {
        return frame.Length() == static_cast<std::uint64_t>(m_layout.FrameSize());
    };
    // Lengths are compared for plain pixels only, because compressed frames differ in length.
    const bool isShort = !IsEncapsulated() && m_codec == FrameCodec::None && m_frameCount > 0
        && (m_object.GetFrames().size() != static_cast<std::size_t>(m_frameCount)
            || !std::ranges::all_of(m_object.GetFrames(), isWhole));
    if (isShort || !m_object.IsComplete())
        throw EAbort(QStringLiteral("Invalid DICOM source image file!"));
    // A signed sample needs at least two bits, one of them for the sign. Later shifts by
    // bitsStored - 1 rely on this.
    if (m_layout.bitsStored < (m_layout.isSigned ? 2 : 1) || m_layout.bitsStored > m_layout.bitsAllocated
        || m_layout.FrameSize() < 1 || m_frameCount < 1)
        throw EAbort(QStringLiteral("Invalid DICOM source image file! No pixeldata found!"));
    if (m_codec != FrameCodec::None && !IsEncapsulated())
        throw EAbort(QStringLiteral("Source Pixel Data not encapsulated!"));
}

PixelBlockPtr SourceImage::ReadFrame(int index, int threads) const
{
    try {
        if (m_codec != FrameCodec::None)
            return DecodeFrame(m_codec, BytesOf(m_object.ReadFrameBytes(index)), m_decodedLayout, threads);
        auto pixels = std::make_shared<TPixelBlock>(m_layout.FrameSize());
        // A frame that is read short leaves the try block and ends in the same error as one that
        // can't be decoded.
        if (m_object.ReadFrameBytes(index, pixels->Bytes()) == pixels->Size())
            return pixels;
    } catch (const ECodecError& error) {
        LogError(QStringLiteral("ConvertTransferSyntax"), m_object.GetFileName() + ": " + error.Message());
    }
    throw EAbort(QStringLiteral("Fatal decompression error at frame %1/%2").arg(index).arg(m_frameCount));
}

void SourceImage::WriteHeader(QIODevice& device, const QString& transferSyntax)
{
    TDataset& header = m_object.Data();
    const auto isPixelData = [](const auto& element) { return element->GetTag() == tag::PixelData; };
    // TakeElements has made sure that there is pixel data to find. It's taken out while the header
    // is saved, so no frame should be read in the meantime.
    const auto position = std::find_if(header.begin(), header.end(), isPixelData) - header.begin();
    std::unique_ptr<TElement> pixelData = header.Take(static_cast<int>(position));
    m_object.SaveToStreamAs(device, transferSyntax, {.groupLengths = false});
    header.Put(std::move(pixelData)); // frames may be read through it
}

void SourceImage::WriteTrailer(QIODevice& device, const QString& transferSyntax)
{
    // This continues the data set that WriteHeader began, so it must not start with a meta group
    // again. Without trailing elements nothing is written.
    if (m_trailer.Data().GetCount() > 0)
        m_trailer.SaveToStreamAs(device, transferSyntax, {.newMetaGroup = false, .groupLengths = false});
}
