// The bytes of one data set on its way to or from the network.
#pragma once

#include "foundation/dicom/DicomObject.h"

#include <QFile>

#include <memory>

// What a data set is, for the header of a file.
struct DatasetIdentity
{
    QString sopClassUID;
    QString sopInstanceUID;
    QString transferSyntaxUID;
};

// The bytes lie in memory up to a limit, then in a temporary file that is deleted with the stream. With an
// identity this is a complete DICOM file; positions are those in the data set all the same.
class TDicomStream : public QIODevice
{
public:
    // Without a folder the file lies in the program's own one for such files.
    explicit TDicomStream(
        qint64 memoryLimit = 64 * 1024, const DatasetIdentity& identity = {}, const QString& folder = {});
    ~TDicomStream() override;

    bool isSequential() const override { return false; }
    qint64 size() const override;

    // The file that holds it all; made when it isn't there yet. Raises Exception when that fails.
    QString MoveToFile();

protected:
    qint64 readData(char* target, qint64 size) override;
    qint64 writeData(const char* bytes, qint64 size) override;

private:
    const qint64 m_memoryLimit;
    const DatasetIdentity m_identity;
    const QString m_folder;
    QByteArray m_memory;
    std::unique_ptr<QFile> m_file;
    qint64 m_headerSize = 0;
};

// Writes the data set alone, without preamble and meta group, as it goes over the network.
void WriteDataset(TDataset& dataset, const QString& transferSyntax, QIODevice& stream,
    const DicomWriteOptions& options = {});
