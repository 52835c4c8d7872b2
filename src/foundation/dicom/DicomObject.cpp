#include "foundation/dicom/DicomObject.h"

#include "foundation/dicom/ByteOrder.h"
#include "foundation/dicom/DicomFileSource.h"
#include "foundation/dicom/DicomReader.h"
#include "foundation/dicom/DicomWriter.h"
#include "foundation/services/Log.h"

#include <QBuffer>
#include <QFileInfo>
#include <QSaveFile>

TDicomObject::TDicomObject()
{
    Clear();
}

TDicomObject::~TDicomObject() = default;

void TDicomObject::Clear()
{
    m_dataset = std::make_unique<TDataset>();
    m_dataset->m_characterSet = ""; // what files mean that name none
    m_fileName.clear();
    m_transferSyntax = QLatin1String(syntax::ImplicitLittleEndian);
    m_readError.clear();
    m_preamble.clear();
    m_pixels = {};
    m_numberOfFrames = 0;
    m_encapsulated = false;
    m_compressed = false;
    m_frames.clear();
    m_pixelDataOffset = 0;
    m_pixelDataSource.reset();
    m_frameSwapSize = 1;
}

void TDicomObject::LoadFromFile(const QString& fileName, const DicomReadOptions& options)
{
    Clear();
    QFile file(fileName);
    if (!file.open(QIODevice::ReadOnly | QIODevice::Unbuffered))
        throw EStreamError(
            QStringLiteral("The file %1 can't be opened: %2").arg(fileName, file.errorString()));
    m_fileName = fileName;
    TDicomReader(*this, file, fileName, options).Read();
    if (!IsComplete())
        LogWarning(QStringLiteral("DICOM"), QStringLiteral("%1 is damaged: %2").arg(fileName, m_readError));
}

void TDicomObject::LoadFromStream(QIODevice& stream, const DicomReadOptions& options)
{
    Clear();
    if (!stream.isSequential())
        return TDicomReader(*this, stream, {}, options).Read();
    QByteArray bytes = stream.readAll();
    QBuffer buffer(&bytes);
    buffer.open(QIODevice::ReadOnly);
    TDicomReader(*this, buffer, {}, options).Read();
}

void TDicomObject::SaveToFile(const QString& fileName, const DicomWriteOptions& options)
{
    SaveToFileAs(fileName, m_transferSyntax, options);
}

void TDicomObject::SaveToFileAs(
    const QString& fileName, const QString& transferSyntax, const DicomWriteOptions& options)
{
    const QFileInfo target(fileName);
    const bool isOwnSource = !m_fileName.isEmpty() && target == QFileInfo(m_fileName);
    if (isOwnSource && !IsComplete())
        throw EDicomException(
            QStringLiteral("%1 is damaged. Saving it would destroy what could not be read.").arg(fileName));

    QSaveFile file(fileName);
    if (!file.open(QIODevice::WriteOnly))
        throw EStreamError(
            QStringLiteral("The file %1 can't be written: %2").arg(fileName, file.errorString()));
    SaveToStreamAs(file, transferSyntax, options);
    if (!file.commit())
        throw EStreamError(
            QStringLiteral("The file %1 can't be written: %2").arg(fileName, file.errorString()));
    const TElement* pixelData = m_dataset->Find(tag::PixelData);
    if (isOwnSource
        || (pixelData && !pixelData->IsLoaded() && target == QFileInfo(pixelData->m_source->GetFileName())))
        TakeFileLayout(fileName);
}

void TDicomObject::SaveToStream(QIODevice& stream, const DicomWriteOptions& options)
{
    SaveToStreamAs(stream, m_transferSyntax, options);
}

void TDicomObject::SaveToStreamAs(
    QIODevice& stream, const QString& transferSyntax, const DicomWriteOptions& options)
{
    TDicomWriter writer(transferSyntax, options);
    if (options.newMetaGroup)
        writer.AddMetaGroup(*m_dataset);
    else
        writer.AddPreamble(m_preamble);
    writer.AddDataset(*m_dataset);
    writer.WriteTo(stream);
}

// After the file of the pixel data was replaced: its values have moved.
void TDicomObject::TakeFileLayout(const QString& fileName)
{
    TDicomObject saved;
    saved.LoadFromFile(fileName);
    m_transferSyntax = saved.m_transferSyntax;
    m_pixels = saved.m_pixels;
    m_numberOfFrames = saved.m_numberOfFrames;
    m_encapsulated = saved.m_encapsulated;
    m_compressed = saved.m_compressed;
    m_frames = std::move(saved.m_frames);
    m_pixelDataOffset = saved.m_pixelDataOffset;
    m_pixelDataSource = saved.m_pixelDataSource;
    m_frameSwapSize = saved.m_frameSwapSize;

    TElement* pixelData = m_dataset->Find(tag::PixelData);
    const TElement* savedPixelData = saved.m_dataset->Find(tag::PixelData);
    if (!pixelData || pixelData->IsLoaded() || !savedPixelData)
        return;
    pixelData->m_source = savedPixelData->m_source;
    pixelData->m_fileOffset = savedPixelData->m_fileOffset;
    pixelData->m_fileLength = savedPixelData->m_fileLength;
}

QByteArray TDicomObject::ReadFrameBytes(int frame) const
{
    if (frame < 0 || std::size_t(frame) >= m_frames.size())
        return {};
    QByteArray bytes(m_frames[frame].Length(), Qt::Uninitialized);
    const std::uint64_t size =
        ReadFrameBytes(frame, {reinterpret_cast<std::uint8_t*>(bytes.data()), std::size_t(bytes.size())});
    return size == std::uint64_t(bytes.size()) ? bytes : QByteArray();
}

std::uint64_t TDicomObject::ReadFrameBytes(int frame, std::span<std::uint8_t> target) const
{
    if (frame < 0 || std::size_t(frame) >= m_frames.size())
        return 0;

    std::uint64_t size = 0;
    try {
        // Words of big-endian files may reach over the ends of odd frames: then all are turned round at once.
        const FrameLocation& location = m_frames[frame];
        const bool isAligned = std::ranges::all_of(location.ranges, [&](const ByteRange& range) {
            return (range.offset - m_pixelDataOffset) % m_frameSwapSize == 0
                && range.length % m_frameSwapSize == 0;
        });
        const bool fromFile = m_pixelDataSource && isAligned;
        std::unique_ptr<QIODevice> device;
        if (fromFile) {
            device = m_pixelDataSource->Open(tag::PixelData, m_pixelDataOffset);
        } else if (const TElement* element = m_dataset->Find(tag::PixelData)) {
            const auto copy = element->Clone();
            copy->GetRawData();
            device = copy->OpenValue();
        }
        for (const ByteRange& range : location.ranges) {
            const std::uint64_t wanted = std::min<std::uint64_t>(range.length, target.size() - size);
            if (!device || !device->seek(range.offset - (fromFile ? 0 : m_pixelDataOffset)))
                break;
            const qint64 got = device->read(reinterpret_cast<char*>(target.data()) + size, wanted);
            size += std::max<qint64>(got, 0);
            if (got != qint64(wanted))
                break;
        }
        if (fromFile)
            SwapNumbers(reinterpret_cast<char*>(target.data()), size, m_frameSwapSize);
    } catch (const Exception& error) {
        LogWarning(QStringLiteral("DICOM"), error.Message());
    }
    return size;
}
