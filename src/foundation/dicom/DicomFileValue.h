// A value that was left in the file when its object was read.
#pragma once

#include "foundation/files/FileMark.h"

#include <QFile>

#include <memory>

struct DicomFileValue
{
    QString fileName;
    TFileMark mark;
    std::uint64_t offset;
    std::uint64_t length;
    bool isBigEndian;

    // The file at the value. Raises EStreamError when it is gone or isn't the one that was read.
    std::unique_ptr<QFile> Open() const;
};
