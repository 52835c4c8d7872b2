/*
 * Keeps the bytes of a data set in memory and moves them to a temporary file once a write would
 * pass the limit, or when MoveToFile is called. The switch goes one way: whether m_file is set
 * decides where sizes, reads and writes go. With a transfer syntax in the identity a header
 * precedes the bytes in the file, and m_headerSize converts between positions in the data set and
 * in the file.
 */
#include "network/messages/DicomStream.h"

#include "foundation/dicom/DicomWriter.h"
#include "foundation/files/CommitFile.h"
#include "platform/DataFolder.h"
#include "platform/TempFile.h"

#include <cstring>

namespace {

void WriteHeader(QIODevice& file, const DatasetIdentity& identity)
{
    TDataset dataset;
    dataset.SetString(tag::SOPClassUID, identity.sopClassUID);
    dataset.SetString(tag::SOPInstanceUID, identity.sopInstanceUID);
    TDicomWriter writer(identity.transferSyntaxUID, {});
    writer.AddMetaGroup(dataset);
    writer.WriteTo(file);
}

void WriteAll(QIODevice& file, const QByteArray& bytes)
{
    if (!WriteWhole(file, bytes))
        throw EStreamError(QStringLiteral("A temporary file can't be written: %1").arg(file.errorString()));
}

}

TDicomStream::TDicomStream(qint64 memoryLimit, const DatasetIdentity& identity, const QString& folder)
    : m_memoryLimit(memoryLimit)
    , m_identity(identity)
    , m_folder(folder.isEmpty() ? DataPath(kTempFolder) : folder)
{
    open(ReadWrite | Unbuffered);
}

TDicomStream::~TDicomStream()
{
    // Also after MoveToFile has given the name away, so the stream must outlive the use of the
    // file.
    if (m_file)
        m_file->remove();
}

qint64 TDicomStream::size() const
{
    return m_file ? m_file->size() - m_headerSize : m_memory.size();
}

QString TDicomStream::MoveToFile()
{
    if (!m_file) {
        auto file = std::make_unique<QFile>(GetTempFileNameIn(m_folder, QStringLiteral("Network*.~dcm")));
        try {
            if (!file->open(ReadWrite | Unbuffered))
                throw EStreamError(
                    QStringLiteral("A temporary file can't be opened: %1").arg(file->errorString()));
            if (!m_identity.transferSyntaxUID.isEmpty())
                WriteHeader(*file, m_identity);
            m_headerSize = file->pos();
            WriteAll(*file, m_memory);
        } catch (...) {
            // m_file and m_memory are still untouched here, so the bytes aren't lost and stay
            // readable from memory.
            file->remove();
            throw;
        }
        m_file = std::move(file);
        m_memory = {};
    }
    return m_file->fileName();
}

qint64 TDicomStream::readData(char* target, qint64 size)
{
    // The seek skips the header: behind one of 400 bytes, position 0 is at 400 in the file.
    if (m_file)
        return m_file->seek(pos() + m_headerSize) ? m_file->read(target, size) : -1;
    const qint64 count = std::clamp<qint64>(m_memory.size() - pos(), 0, size);
    std::memcpy(target, m_memory.constData() + pos(), count);
    return count;
}

qint64 TDicomStream::writeData(const char* bytes, qint64 size)
{
    const qint64 end = pos() + size;
    // With the limit at 65536 a write may end exactly there; 1000 bytes at 65000 move everything
    // to the file first.
    if (!m_file && end > m_memoryLimit) {
        try {
            MoveToFile();
        } catch (const Exception& error) {
            setErrorString(error.Message());
            return -1;
        }
    }
    if (m_file)
        return m_file->seek(pos() + m_headerSize) ? m_file->write(bytes, size) : -1;
    // Writing inside the data overwrites and keeps the size: 20 bytes at position 10 of 100 leave
    // 100.
    if (end > m_memory.size())
        m_memory.resize(end);
    std::memcpy(m_memory.data() + pos(), bytes, size);
    return size;
}

void WriteDataset(
    TDataset& dataset, const QString& transferSyntax, QIODevice& stream, const DicomWriteOptions& options)
{
    TDicomWriter writer(transferSyntax, options);
    writer.AddDataset(dataset);
    writer.WriteTo(stream);
}
