#include "foundation/dicom/DicomFileValue.h"

#include "foundation/dicom/ByteOrder.h"
#include "platform/Exception.h"

std::unique_ptr<QFile> DicomFileValue::Open() const
{
    auto file = std::make_unique<QFile>(fileName);
    if (!file->open(QIODevice::ReadOnly | QIODevice::Unbuffered))
        throw EStreamError(
            QStringLiteral("The file %1 can't be opened: %2").arg(fileName, file->errorString()));

    // The header before the value has 8 or 12 bytes. Another program may have written the file anew.
    const qint64 start = std::max<qint64>(qint64(offset) - 12, 0);
    const QByteArray header = file->seek(start) ? file->read(qint64(offset) - start) : QByteArray();
    const QByteArray expected = TagBytes(tag, isBigEndian);
    if (header.size() < 8 || (header.last(8).first(4) != expected && header.first(4) != expected))
        throw EStreamError(QStringLiteral("The file %1 has changed since it was opened.").arg(fileName));
    return file;
}
