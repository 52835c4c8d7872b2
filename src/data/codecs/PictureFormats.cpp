/*
 * Keeps the table of picture kinds and builds data items from it. Registration wraps each row that
 * has a makeItem in a factory. That function reads the header, or just the first bytes, to settle
 * the layout, and gives the item a loader that decodes when pixels are wanted. A source within a
 * DICOM object brings an expected layout, which wins over the header; a file of its own is
 * described by its header and, for JPEG, by the camera's turn.
 */
#include "data/codecs/PictureFormats.h"

#include "data/codecs/CameraTurn.h"
#include "data/codecs/FrameCodec.h"
#include "data/codecs/FrameLayout.h"
#include "data/codecs/Jpeg2000Codec.h"
#include "data/codecs/JpegCodec.h"
#include "data/codecs/PictureItem.h"
#include "data/codecs/PrivateCompression.h"
#include "data/codecs/TiffReader.h"
#include "data/items/FactoryLookup.h"
#include "foundation/services/PluginServices.h"

#include <QFileInfo>
#include <QThread>

namespace {

// ParseBegin chooses how many bytes it asks for, so a header can be read without loading the whole
// source. The parser therefore has to cope with a beginning that stops anywhere.
template <class Parse> auto ParseSource(const ItemSource& source, Parse parse)
{
    return ParseBegin([&](qint64 size) { return ReadSource(source, size); }, parse);
}

// Frames of this size are worth the start of threads.
constexpr std::int64_t kLargeFrame = 1'000'000;

// A frame of 1000 x 1000 pixels is the smallest that gets several threads, one for each processor
// core up to 8.
int ThreadsFor(const PixelDescription& layout)
{
    return layout.PixelCount() < kLargeFrame ? 1 : std::clamp(QThread::idealThreadCount(), 1, 8);
}

// The codec is the first parameter so that bind_front can fix it; what remains has the signature
// of a Loader.
PixelBlockPtr LoadFrame(FrameCodec codec, const ItemSource& source, const PixelDescription& layout)
{
    return DecodeFrame(codec, BytesOf(ReadSource(source)), layout, ThreadsFor(layout));
}

// A frame that turns out shorter than described shows what there is, on black.
PixelBlockPtr LoadBzipFrame(const ItemSource& source, const PixelDescription& layout)
{
    RequireMemoryFor(layout);
    auto pixels = std::make_shared<TPixelBlock>(layout.FrameSize());
    ExpandBzipFrame(BytesOf(ReadSource(source)), pixels->Bytes());
    return pixels;
}

// Raises when the file was replaced by a picture of another size since its item was made.
PixelBlockPtr LoadJpegFile(const ItemSource& source, const PixelDescription& layout)
{
    // Takes the same steps as MakeJpegItem did for the layout, the camera's turn included. If only
    // one of them turned the picture, its sides would no longer match the layout that FitPicture
    // gets.
    const DecodedPicture picture = DecompressJPGImage(BytesOf(OrderSamples(ReadSource(source))));
    const auto turn = ReadCameraTurn(source.fileName, picture.layout);
    return FitPicture(turn ? TurnPhoto(picture, turn) : picture, layout);
}

PixelBlockPtr LoadJpeg2000File(const ItemSource& source, const PixelDescription& layout)
{
    JPEG2KImageReader reader;
    if (!reader.CheckFile(source.fileName))
        throw ECodecError(reader.GetLastError());
    return FitPicture({reader.GetPixelDescription(), reader.TryLoad()}, layout);
}

PixelBlockPtr LoadTiffFile(const ItemSource& source, const PixelDescription& layout)
{
    const TiffImage image = ReadTiffFile(source.fileName);
    return FitPicture({image.layout, image.pixels}, layout);
}

// Null means that the source is not of this kind. The compressed bytes don't tell the size of the
// picture, so an expected layout is needed, and a plain file is never taken. 16 bytes are enough:
// the longest head has 8 and the stream's own letters take 3 more.
std::shared_ptr<IDataItem> MakeBzipItem(const ItemSource& source)
{
    const PixelDescription* expected = FindExpectedLayout(source);
    const bool isFrame = !source.ranges.empty() || !source.bytes.isEmpty();
    if (!expected || !isFrame || !IsBzipFrame(BytesOf(ReadSource(source, 16))))
        return nullptr;
    return std::make_shared<TPictureItem>(
        source, *expected, syntax::PrivateBzip, TAcquisitionStatus::acqCodecFailure, LoadBzipFrame);
}

std::shared_ptr<IDataItem> MakeJpeg2000Item(const ItemSource& source)
{
    PixelDescription header = ParseSource(source, [](ByteSpan begin) { return ReadJPEG2KHeader(begin); });
    if (header.samplesPerPixel != 1 && header.samplesPerPixel != 3)
        throw ECodecError(QStringLiteral("JPEG 2000 pictures with %1 samples per pixel are not supported.")
                              .arg(header.samplesPerPixel));
    header.isSigned = false; // signed samples are shifted above zero when the file is read
    const PixelDescription* expected = FindExpectedLayout(source);
    // The loader is wrapped by name because both branches need a common type, and a bound call and
    // a plain function have none.
    return std::make_shared<TPictureItem>(source, expected ? *expected : header, syntax::Jpeg2000Lossless,
        TAcquisitionStatus::acqUnloaded,
        expected ? std::bind_front(LoadFrame, FrameCodec::Jpeg2000) : TPictureItem::Loader(LoadJpeg2000File));
}

// Tries the beginning as it stands. If that fails for a file of its own that starts as JPEG, the
// whole file goes through OrderSamples and is read again, which costs more and so comes second.
// For frames of DICOM objects and for other files the first error goes on to the caller.
JpegHeader ReadJpegHeader(const ItemSource& source)
{
    try {
        return ParseSource(source, [](ByteSpan begin) { return ReadJPEGHeaderInfo(begin); });
    } catch (const ECodecError&) {
        if (FindExpectedLayout(source) || ReadSource(source, 2) != QByteArray("\xFF\xD8"))
            throw;
        return ReadJPEGHeaderInfo(BytesOf(OrderSamples(ReadSource(source))));
    }
}

std::shared_ptr<IDataItem> MakeJpegItem(const ItemSource& source)
{
    const JpegHeader header = ReadJpegHeader(source);
    const PixelDescription* expected = FindExpectedLayout(source);
    PixelDescription layout =
        DescribePicture(header.width, header.height, header.components, header.precision);
    // Qt's value for 270 degrees contains the bit for 90, so this one test finds both quarter
    // turns: a photo of 4000 x 3000 is then described as 3000 x 4000. A half turn or a mirroring
    // leaves the sides alone.
    if (!expected
        && ReadCameraTurn(source.fileName, layout).testFlag(QImageIOHandler::TransformationRotate90))
        std::swap(layout.columns, layout.rows);
    return std::make_shared<TPictureItem>(source, expected ? *expected : layout,
        QStringLiteral("1.2.840.10008.1.2.4.JPG"), TAcquisitionStatus::acqAccessFailure,
        expected ? std::bind_front(LoadFrame, FrameCodec::Jpeg) : TPictureItem::Loader(LoadJpegFile));
}

std::shared_ptr<IDataItem> MakeTiffItem(const ItemSource& source)
{
    const PixelDescription layout = ReadTiffInfo(source.fileName).layout;
    auto item = std::make_shared<TPictureItem>(source, layout, QStringLiteral("1.2.840.10008.1.2.4.???"),
        TAcquisitionStatus::acqUnloaded, LoadTiffFile);
    item->SetPixelRange(0, {0, 65535});
    return item;
}

// Offers one row of the table as a service. It holds the row by reference, so the row has to
// outlive it; those of PictureFormats are static.
class TPictureFactory : public IDataItemFactory
{
public:
    explicit TPictureFactory(const PictureFormat& format)
        : m_format(format)
    {
    }

    QString GetServiceName() const override { return QLatin1String(m_format.serviceName); }
    bool SupportsExtension(const QString& extension) const override
    {
        return m_format.extensions.contains(extension);
    }
    bool IsImageFactory() const override { return m_format.decodesFrames; }
    // Never lets an Exception out: the caller gets null. The reason is passed to RefuseItem only
    // when the bytes show that the source is of this kind, since otherwise the failure just means
    // that it belongs to another factory.
    std::shared_ptr<IDataItem> CreateItem(const ItemSource& source) override
    {
        try {
            return m_format.makeItem(source);
        } catch (const Exception& error) {
            if (IsOfKind(source))
                RefuseItem(source, GetServiceName(), error.Message());
            return nullptr;
        }
    }

private:
    // Always false for a row without beginnings, such as the bzip one, whose failures thus stay
    // silent. A source that can't even be read counts as not of this kind.
    bool IsOfKind(const ItemSource& source) const
    {
        try {
            const QByteArray begin = ReadSource(source, 16);
            return std::ranges::any_of(
                m_format.beginnings, [&](const QByteArray& bytes) { return begin.startsWith(bytes); });
        } catch (const Exception&) {
            return false;
        }
    }

    const PictureFormat& m_format;
};

}

std::span<const PictureFormat> PictureFormats()
{
    // Beginnings with zero bytes are given with their length, as a QByteArray made from a plain
    // literal would end at the first zero. The last row has no makeItem and thus gets no factory:
    // such files can only be imported.
    static const PictureFormat formats[] = {
        {"", {".bzp"}, nullptr, MakeBzipItem, "CODEC BZIP", true},
        {"JPEG2000", {".jp2", ".j2k"}, ReadJpeg2000, MakeJpeg2000Item, "CODEC JPEG 2000", true,
            {QByteArray("\0\0\0\x0CjP", 6), "\xFF\x4F\xFF\x51"}},
        {"JPEG", {".jpg", ".jpeg"}, ReadJpeg, MakeJpegItem, "CODEC JPEG Lossless", true, {"\xFF\xD8\xFF"}},
        {"TIF", {".tif", ".tiff"}, ReadTiff, MakeTiffItem, "CODEC TIFF", false,
            {QByteArray("II*\0", 4), QByteArray("MM\0*", 4)}},
        {"BMP", {".bmp"}, ReadBitmap},
    };
    return formats;
}

const PictureFormat* FindPictureFormat(const QString& fileName)
{
    // Only the last suffix counts, in any case: "scan.old.JPG" is looked up as ".jpg". A name
    // without a suffix gives ".", which no row has.
    const QString extension = u'.' + QFileInfo(fileName).suffix().toLower();
    for (const PictureFormat& format : PictureFormats())
        if (format.extensions.contains(extension))
            return &format;
    return nullptr;
}

void RegisterCodecFactories()
{
    for (const PictureFormat& format : PictureFormats())
        if (format.makeItem)
            TPluginServices::Instance().Register<IDataItemFactory>(std::make_shared<TPictureFactory>(format));
}
