// Turns data sets into a DICOM stream.
#pragma once

#include "foundation/dicom/DicomObject.h"

// Collects what is to be written before the first byte leaves, so that all lengths are known. Pixel data is
// only named, and copied from where it is.
class TDicomWriter
{
public:
    TDicomWriter(const QString& transferSyntax, const DicomWriteOptions& options);

    void AddPreamble(const QByteArray& preamble);
    // A new preamble and group 0002 for the data set.
    void AddMetaGroup(const TDataset& dataset);
    void AddDataset(TDataset& dataset);

    void WriteTo(QIODevice& device) const;

private:
    struct PixelValue
    {
        qsizetype position; // among the collected bytes
        const TElement* element;
        bool bigEndian;
    };
    // The place of a length that is known when what it counts has been added.
    struct OpenLength
    {
        qsizetype position;
        qint64 start;
        bool bigEndian;
    };

    void AddElements(const TDataset& dataset, bool isTop);
    void AddElement(const TElement& element, DicomEncoding encoding);
    void AddSequence(const TElement& element, DicomEncoding encoding);
    void AddValue(const TElement& element, DicomEncoding encoding);
    void AddPixelData(const TElement& element, DicomEncoding encoding);

    void AddHeader(DicomTag tag, VR vr, std::uint32_t length, DicomEncoding encoding);
    void AddUInt32(std::uint32_t number, DicomEncoding encoding);
    void AddDelimiter(DicomTag tag, DicomEncoding encoding);
    OpenLength AddGroupLength(std::uint16_t group, DicomEncoding encoding);
    // The length that was added last, to be corrected later.
    OpenLength OpenLastLength(DicomEncoding encoding) const;
    // False when the length is too much for its 32 bits.
    bool CloseLength(const OpenLength& length);
    qint64 GetSize() const { return m_bytes.size() + m_pixelSize; }
    static void WritePixels(QIODevice& device, const PixelValue& value);

    const QString m_transferSyntax;
    const DicomEncoding m_encoding;
    const DicomWriteOptions m_options;
    QByteArray m_bytes;
    std::vector<PixelValue> m_pixelValues;
    qint64 m_pixelSize = 0;
};
