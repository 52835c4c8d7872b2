// A value that was left in the file when its object was read.
#pragma once

#include "foundation/dicom/Tag.h"

#include <QFile>

#include <memory>

struct DicomFileValue
{
    QString fileName;
    DicomTag tag;
    std::uint64_t offset;
    std::uint64_t length;
    bool isBigEndian;

    // The file at the value. Raises EStreamError when the element isn't there any more.
    std::unique_ptr<QFile> Open() const;
};
