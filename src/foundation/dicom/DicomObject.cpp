#include "foundation/dicom/DicomObject.h"

#include "foundation/dicom/ByteOrder.h"
#include "foundation/dicom/DicomFileSource.h"
#include "foundation/dicom/DicomReader.h"
#include "foundation/services/Log.h"

#include <QBuffer>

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
        std::unique_ptr<QIODevice> device;
        std::uint64_t start = 0;
        if (m_pixelDataSource) {
            device = m_pixelDataSource->Open(tag::PixelData, m_pixelDataOffset);
        } else {
            const TElement* element = m_dataset->Find(tag::PixelData);
            auto buffer = std::make_unique<QBuffer>();
            buffer->setData(element ? element->GetRawData() : QByteArray());
            buffer->open(QIODevice::ReadOnly);
            device = std::move(buffer);
            start = m_pixelDataOffset;
        }
        for (const ByteRange& range : m_frames[frame].ranges) {
            const std::uint64_t wanted = std::min<std::uint64_t>(range.length, target.size() - size);
            if (!device->seek(range.offset - start))
                break;
            const qint64 got = device->read(reinterpret_cast<char*>(target.data()) + size, wanted);
            size += std::max<qint64>(got, 0);
            if (got != qint64(wanted))
                break;
        }
    } catch (const Exception& error) {
        LogWarning(QStringLiteral("DICOM"), error.Message());
    }
    SwapNumbers(reinterpret_cast<char*>(target.data()), size, m_frameSwapSize);
    return size;
}
