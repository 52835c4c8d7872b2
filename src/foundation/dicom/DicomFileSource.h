// The file in which values were left when an object was read.
#pragma once

#include "foundation/dicom/Dictionary.h"

#include <QFile>

#include <memory>

class DicomFileSource
{
public:
    DicomFileSource(const QString& fileName, bool bigEndian)
        : m_fileName(fileName)
        , m_bigEndian(bigEndian)
    {
    }

    const QString& GetFileName() const { return m_fileName; }
    bool IsBigEndian() const { return m_bigEndian; }

    // The file at the value of an element. Raises EStreamError when the element isn't there any more.
    std::unique_ptr<QFile> Open(DicomTag tag, std::uint64_t offset) const;

private:
    QString m_fileName;
    bool m_bigEndian;
};
