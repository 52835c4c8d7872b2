/*
 * Opens the file of an object again at a value, after comparing the tag in front of it.
 */
#include "foundation/dicom/DicomFileSource.h"

#include "foundation/dicom/ByteOrder.h"
#include "platform/Exception.h"

std::unique_ptr<QFile> DicomFileSource::Open(DicomTag tag, std::uint64_t offset) const
{
    auto file = std::make_unique<QFile>(m_fileName);
    if (!file->open(QIODevice::ReadOnly | QIODevice::Unbuffered))
        throw EStreamError(
            QStringLiteral("The file %1 can't be opened: %2").arg(m_fileName, file->errorString()));

    // The header before the value has 8 or 12 bytes. Another program may have written the file anew.
    const qint64 start = std::max<qint64>(qint64(offset) - 12, 0);
    const QByteArray header = file->seek(start) ? file->read(qint64(offset) - start) : QByteArray();
    const QByteArray expected = TagBytes(tag, m_bigEndian);
    // For offset 1000, bytes 988 to 999 are read: a header of 12 bytes has its tag at 988, one of
    // 8 bytes at 992. The read leaves the file at the value.
    if (header.size() < 8 || (header.last(8).first(4) != expected && header.first(4) != expected))
        throw EStreamError(QStringLiteral("The file %1 has changed since it was opened.").arg(m_fileName));
    return file;
}
