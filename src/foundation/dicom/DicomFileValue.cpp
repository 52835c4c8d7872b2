#include "foundation/dicom/DicomFileValue.h"

#include "platform/Exception.h"

std::unique_ptr<QFile> DicomFileValue::Open() const
{
    auto file = std::make_unique<QFile>(fileName);
    if (!file->open(QIODevice::ReadOnly | QIODevice::Unbuffered))
        throw EStreamError(
            QStringLiteral("The file %1 can't be opened: %2").arg(fileName, file->errorString()));
    // Another program may have put the image of another patient there.
    if (!mark.IsSameFile(*file) || !file->seek(offset))
        throw EStreamError(QStringLiteral("The file %1 has changed since it was opened.").arg(fileName));
    return file;
}
