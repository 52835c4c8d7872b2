// Turns a DICOM stream into the data set of an object.
#pragma once

#include "foundation/dicom/BufferedFileStream.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/dicom/StoredPixels.h"

#include <QFile>

class TDicomReader
{
public:
    // Pixel data is left in the file when the device is one that stays.
    TDicomReader(TDicomObject& object, QIODevice& device, QFile* file, const DicomReadOptions& options);

    void Read();

private:
    // What is known of an element before its value.
    struct Header
    {
        DicomTag tag;
        VR vr = VR::UN;
        std::uint32_t length = 0;
        DicomEncoding encoding; // of the value
        int swapSize = 0;       // bytes of each number, where the representation doesn't tell
        bool isUnknown = false; // no representation that we know was given
    };
    // The data set or item that is being read.
    struct Scope
    {
        DicomEncoding encoding;
        qint64 end;
        int depth = 0;
        bool undefinedLength = false;
        bool isBounded = false;  // the end is that of a length, not just of the stream
        bool veterinary = false; // its private elements of group 301F are known
    };

    bool ReadMetaGroup();
    void ReadDeflated();
    DicomEncoding FindEncoding(DicomEncoding declared);
    void ReadByTrying(const QString& transferSyntax);
    std::optional<EDicomException> Try(const QString& transferSyntax, int metaCount);
    void ReadObject(DicomEncoding encoding);
    void ReadDataset(TDataset& dataset, Scope scope);
    Header ReadHeader(DicomTag tag, const TDataset& dataset, const Scope& scope);
    bool EndsItem(DicomTag tag, qint64 position, const Scope& scope);
    bool HasLongLengthField(const Scope& scope);
    bool ContinuesAt(qint64 position, const Scope& scope);
    VR GetKnownVR(DicomTag tag, const TDataset& dataset, const Scope& scope) const;
    void ReadOrKeepElement(TDataset& dataset, const Header& header, const Scope& scope);
    void ReadElement(TDataset& dataset, const Header& header, const Scope& scope);
    void ReadNativePixels(TDataset& dataset, const Header& header, const Scope& scope);
    void ReadSequence(TDataset& dataset, const Header& header, const Scope& scope);
    void ReadFragments(TDataset& dataset, const Header& header, const Scope& scope);
    void WalkFragments(const Header& header, const Scope& scope, FragmentList& list, qint64& end);
    TElement& AddValue(TDataset& dataset, const Header& header, qint64 length, const Scope& scope);
    void SetPixels(const StoredPixels& pixels);
    bool StartsPicture(const ByteRange& fragment);
    void TakeSignOfStream(const ByteRange& fragment);
    bool EndsPicture(const ByteRange& fragment);
    bool HasAllFrames(const FragmentList& list);
    int GetItemOverrun(const Scope& scope) const;
    void CheckLength(const Header& header, const Scope& scope);
    bool SkipPadding(const TDataset& dataset, qint64 end);

    void ReadExactly(char* target, qint64 count);
    std::uint16_t ReadUInt16(DicomEncoding encoding);
    std::uint32_t ReadUInt32(DicomEncoding encoding);
    DicomTag ReadTag(DicomEncoding encoding);
    [[noreturn]] void Fail(const QString& message) const;

    TDicomObject& m_object;
    TBufferedFileStream m_stream;
    QFile* const m_file;
    const DicomReadOptions m_options;
    const DicomReadChecks m_checks;
    bool m_keepsUnreadable;       // elements that can't be read are kept as bytes
    bool m_hasWholeImage = false; // the main image was read to its end
};
