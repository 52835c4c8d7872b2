// A DICOM object: its data set, and the file or stream it came from.
#pragma once

#include "foundation/dicom/Dataset.h"
#include "foundation/dicom/DicomException.h"
#include "interfaces/ByteRange.h"
#include "interfaces/PixelDescription.h"

#include <QIODevice>

#include <vector>

namespace syntax {
inline constexpr char ImplicitLittleEndian[] = "1.2.840.10008.1.2";
inline constexpr char ExplicitLittleEndian[] = "1.2.840.10008.1.2.1";
inline constexpr char ExplicitBigEndian[] = "1.2.840.10008.1.2.2";
}

// What the reader lets pass.
struct DicomReadOptions
{
    bool lenient = true; // all checks off, as every caller of the workstation reads; else each fault raises
    bool loadPixelData = false; // false: pixel data stays in the file until it is asked for
    bool raiseErrors = false;   // true: a damaged object raises instead of being kept as far as it was read
    QString transferSyntax;     // of a stream without file meta group; empty: found out by trying
};

// How an object is written.
struct DicomWriteOptions
{
    bool newMetaGroup = true; // else the preamble and group 0002 are kept as read
    bool groupLengths = true; // one at the start of each group
    bool sorted = true;
    bool keepLengthForms = false; // sequences and items of undefined length stay so
    bool undefinedSequenceLengths = false;
    bool undefinedItemLengths = false;
};

// Where the bytes of a frame lie: one range when uncompressed, else its fragments, to be joined for the
// decoder.
struct FrameLocation
{
    std::vector<ByteRange> ranges;
    std::uint64_t Length() const;
};

class TDicomObject
{
public:
    TDicomObject();
    ~TDicomObject();
    TDicomObject(const TDicomObject&) = delete;
    TDicomObject& operator=(const TDicomObject&) = delete;

    void LoadFromFile(const QString& fileName, const DicomReadOptions& options = {});
    void LoadFromStream(QIODevice& stream, const DicomReadOptions& options = {});

    // The fault that ended reading early, empty for a whole object. The elements before it are there. Saving
    // such an object over its own source would destroy the rest, so SaveToFile refuses.
    const QString& GetReadError() const { return m_readError; }
    bool IsComplete() const { return m_readError.isEmpty(); }

    // Writes beside the target and replaces it when all is written; raises and leaves the target as it was
    // otherwise. Pixel data that is still in the source file is copied from there, also when the target is
    // the source.
    void SaveToFile(const QString& fileName, const DicomWriteOptions& options = {});
    void SaveToFileAs(
        const QString& fileName, const QString& transferSyntax, const DicomWriteOptions& options = {});
    void SaveToStream(QIODevice& stream, const DicomWriteOptions& options = {});
    void SaveToStreamAs(
        QIODevice& stream, const QString& transferSyntax, const DicomWriteOptions& options = {});

    TDataset& Data() { return *m_dataset; }
    const TDataset& Data() const { return *m_dataset; }

    const QString& GetFileName() const { return m_fileName; }
    const QString& GetTransferSyntax() const { return m_transferSyntax; }
    void SetTransferSyntax(const QString& uid) { m_transferSyntax = uid; }

    // The main image's description and frames, as found when the pixel data was read; no frames without pixel
    // data.
    const PixelDescription& GetPixelDescription() const { return m_pixels; }
    int GetNumberOfFrames() const { return m_numberOfFrames; }
    const std::vector<FrameLocation>& GetFrames() const { return m_frames; }
    bool IsEncapsulated() const { return m_encapsulated; }

    // The stored bytes of a frame, fragments joined, from the file or from memory. Empty when they can't be
    // read.
    QByteArray ReadFrameBytes(int frame) const;

private:
    friend class TDicomReader;
    friend class TDicomWriter;

    std::unique_ptr<TDataset> m_dataset;
    QString m_fileName;
    QString m_transferSyntax;
    QString m_readError;
    QByteArray m_preamble; // the first 132 bytes when the file had them
    PixelDescription m_pixels;
    int m_numberOfFrames = 0;
    bool m_encapsulated = false;
    std::vector<FrameLocation> m_frames;
};
