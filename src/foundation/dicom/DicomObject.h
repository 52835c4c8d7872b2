// A DICOM object: its data set, and the file or stream it came from.
#pragma once

#include "foundation/dicom/Dataset.h"
#include "foundation/dicom/DicomException.h"
#include "foundation/dicom/FrameTable.h"
#include "foundation/dicom/TransferSyntax.h"
#include "interfaces/PixelDescription.h"

#include <QIODevice>

#include <span>

// The rules that a stream can be held to.
struct DicomReadChecks
{
    bool evenLengths = true;
    bool groupLengths = true;
    bool itemEnds = true; // else an element may reach up to 4 bytes beyond its item
    bool order = true;
    bool privateCreators = true;
    bool sequenceEnds = true; // else a sequence of undefined length may lack its delimiter
    bool valueSizes = true;   // binary values hold whole numbers
    bool offsetTables = true; // else a wrong one is ignored
};

// What the reader lets pass.
struct DicomReadOptions
{
    bool lenient = true;         // all checks off, as every caller of the workstation reads
    DicomReadChecks checks = {}; // those that count when not lenient
    bool loadPixelData = false;  // false: pixel data of a file stays there until it is asked for
    bool raiseErrors = false;    // true: a damaged object raises instead of being kept as far as it was read
    // Takes file meta elements as they come and drops doubled ones. Otherwise a group that breaks the rules
    // counts as part of a data set without meta group.
    bool anyMetaGroup = false;
    QString transferSyntax = {}; // of a stream without file meta group; empty: found out by trying
};

// How an object is written.
struct DicomWriteOptions
{
    bool newMetaGroup = true; // else the preamble and group 0002 are kept as read
    bool groupLengths = true; // one at the start of each group; else those that are there, made right
    bool noGroupLengths = false;
    bool sorted = true;
    bool keepLengthForms = false; // sequences and items of undefined length stay so
    bool undefinedSequenceLengths = false;
    bool undefinedItemLengths = false;
};

class TDicomObject
{
public:
    TDicomObject(); // empty, to be written in implicit encoding
    ~TDicomObject();
    TDicomObject(const TDicomObject&) = delete;
    TDicomObject& operator=(const TDicomObject&) = delete;

    void LoadFromFile(const QString& fileName, const DicomReadOptions& options = {});
    void LoadFromStream(QIODevice& stream, const DicomReadOptions& options = {});

    // The fault that ended reading early, empty when there was none. The elements before it are there. Saving
    // such an object over its own source would destroy the rest, so SaveToFile refuses.
    const QString& GetReadError() const { return m_readError; }
    // Nothing is missing. An image that was cut off between two elements reads well, but lacks its pixels.
    bool IsComplete() const { return m_readError.isEmpty() && !LacksPixels(); }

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

    // Where the data set begins in the file or stream, when its bytes there can be passed on as they are:
    // nothing when they are encoded otherwise than the transfer syntax says.
    std::optional<std::uint64_t> GetStoredDataset() const { return m_storedDataset; }

    // The main image's description and frames, as found when the pixel data was read; no frames without pixel
    // data.
    const PixelDescription& GetPixelDescription() const { return m_image.pixels; }
    int GetNumberOfFrames() const { return m_image.frameCount; }
    const std::vector<FrameLocation>& GetFrames() const { return m_image.frames; }
    bool IsEncapsulated() const { return m_image.isEncapsulated; }
    // The frames need a decoder: they are encapsulated, or shorter than the pixels that they stand for.
    bool IsCompressed() const { return m_image.isCompressed; }

    // The pixels can be read: they are in memory, or the file is still the one that was opened.
    bool IsSourceIntact() const;
    // Makes sure that the source can be read from now on, whatever becomes of its file.
    void KeepSource() const;
    // Another name of the source when its own doesn't lead there any more, else empty.
    QString FindKeptSource() const;
    // The stored bytes of a frame, fragments joined, from the file or from memory. Empty when they can't be
    // read.
    QByteArray ReadFrameBytes(int frame) const;
    // The same into memory that is there; answers how much was read.
    std::uint64_t ReadFrameBytes(int frame, std::span<std::uint8_t> target) const;

private:
    friend class TDicomReader;
    friend class TDicomWriter;

    // The main image as its file or stream holds it.
    struct StoredImage
    {
        PixelDescription pixels;
        int frameCount = 0;
        bool isEncapsulated = false;
        bool isCompressed = false;
        std::vector<FrameLocation> frames;
        std::uint64_t offset = 0;                   // of the pixel data that the frames are part of
        std::shared_ptr<const DicomFileValue> file; // null when the pixel data was read into memory
        int swapSize = 1;                           // of the numbers that are still to be turned round
    };

    void Clear();
    bool LacksPixels() const;
    void ReadFrame(const FrameLocation& frame, std::span<std::uint8_t> target, std::uint64_t& size) const;

    std::unique_ptr<TDataset> m_dataset;
    QString m_fileName;
    QString m_transferSyntax;
    QString m_readError;
    std::optional<std::uint64_t> m_storedDataset;
    QByteArray m_preamble; // the first 132 bytes when the file had them
    StoredImage m_image;
};

// Writes an object as the program writes nearly all files: with a new meta group, group lengths and in order.
inline void SaveDicomObjectToFile(TDicomObject& object, const QString& fileName)
{
    object.SaveToFile(fileName);
}
