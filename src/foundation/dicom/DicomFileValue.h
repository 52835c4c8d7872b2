// A value that was left in the file when its object was read.
#pragma once

#include "foundation/files/FileMark.h"

#include <QFile>

#include <memory>

// An open file. Its content stays as long as this lives, also when the file is deleted.
class KeptFile
{
public:
    explicit KeptFile(const QString& fileName);
    ~KeptFile();
    KeptFile(const KeptFile&) = delete;
    KeptFile& operator=(const KeptFile&) = delete;

    // The name by which this program can open the file again; empty when it couldn't be opened at first.
    QString GetName() const;

private:
    int m_file = -1;
};

struct DicomFileValue
{
    QString fileName;
    TFileMark mark;
    std::uint64_t offset;
    std::uint64_t length;
    bool isBigEndian;
    mutable std::shared_ptr<const KeptFile> kept = nullptr;

    // The file at the value. Raises EStreamError when it is gone or isn't the one that was read.
    std::unique_ptr<QFile> Open() const;
    // The kept file when the name leads there no more, else empty.
    QString FindKept() const;

private:
    std::unique_ptr<QFile> OpenAs(const QString& name) const; // null when the name leads to another file now
};
