// One attribute of a DICOM object: its tag, value representation and value.
#pragma once

#include "foundation/dicom/Dictionary.h"

#include <QByteArray>
#include <QDateTime>
#include <QString>

#include <memory>
#include <optional>

class QIODevice;
class TDataset;
class TSequence;
struct DicomFileValue;

// Values are kept as the bytes of the file, numbers with their low byte first. Texts become QString by the
// character set of the data set that holds the element. A value of several parts is reached by index.
//
// The Get...Value functions raise EDicomException when there is no such value, and EConvertError for a text
// that is no number; the As... functions answer nothing.
class TElement
{
public:
    // Without a representation the dictionary decides; a tag that it doesn't know raises.
    static std::unique_ptr<TElement> CreateFromData(DicomTag tag, QByteArray data, std::optional<VR> vr = {});
    static std::unique_ptr<TElement> CreateFromString(
        DicomTag tag, const QString& text, std::optional<VR> vr = {});
    static std::unique_ptr<TElement> CreateFromInteger(
        DicomTag tag, std::int64_t value, std::optional<VR> vr = {});
    static std::unique_ptr<TElement> CreateFromSequence(DicomTag tag, std::unique_ptr<TSequence> sequence);

    ~TElement();
    TElement(const TElement&) = delete;
    TElement& operator=(const TElement&) = delete;

    // A copy with its own values; what was left in the file stays there.
    std::unique_ptr<TElement> Clone() const;

    DicomTag GetTag() const { return m_tag; }
    VR GetVR() const { return m_vr; }
    QString GetDescription() const;
    std::uint64_t GetValueLength() const; // bytes; 0 for a sequence
    int GetVM() const;                    // number of values

    // The value's bytes. Reads them now when they were left in the file; raises when it is gone or changed.
    const QByteArray& GetRawData() const;
    void SetRawData(QByteArray data);
    bool IsLoaded() const { return !m_fileValue; }
    // A sequence of compressed fragments in their item headers.
    bool IsEncapsulated() const { return m_undefinedLength && m_vr != VR::SQ; }

    // The whole text with its backslashes; SetAsString is for text representations only.
    QString GetAsString() const;
    void SetAsString(const QString& text);

    std::int64_t GetIntValue(int index = 0) const;
    double GetFloatValue(int index = 0) const;
    DicomTag GetTagValue(int index = 0) const;
    QDateTime GetDateTimeValue(int index = 0) const;
    QString GetTextValue(int index = 0) const; // trimmed

    std::optional<std::int64_t> AsInt(int index = 0) const;
    std::optional<double> AsFloat(int index = 0) const;
    std::optional<QDateTime> AsDateTime(int index = 0) const;

    void SetIntValue(std::int64_t value, int index = 0);
    void SetFloatValue(double value, int index = 0);
    void SetTagValue(DicomTag value, int index = 0);

    // Null unless this is a sequence.
    TSequence* GetSequence() const { return m_sequence.get(); }
    void SetSequence(std::unique_ptr<TSequence> sequence);

private:
    friend class TDataset;
    friend class TDicomObject;
    friend class TDicomReader;
    friend class TDicomWriter;

    TElement(DicomTag tag, VR vr);

    QByteArrayView GetStoredText() const; // without what follows a zero byte
    QByteArrayView GetTextPart(int index) const;
    void SetTextPart(const QByteArray& part, int index);
    template <class Number> Number ReadNumber(int index) const;
    template <class Number> void WriteNumber(Number value, int index);
    void SetOwner(TDataset* owner);
    std::unique_ptr<QIODevice> OpenValue() const; // in memory or in the file
    int GetSwapSize() const;                      // of the numbers whose bytes big-endian files turn round

    DicomTag m_tag;
    VR m_vr;
    bool m_undefinedLength = false; // as read, and so written again: encapsulated pixel data
    std::unique_ptr<TSequence> m_sequence;
    TDataset* m_owner = nullptr;
    std::unique_ptr<QByteArray> m_characterSet; // of a text that no data set holds

    mutable QByteArray m_data;
    mutable std::shared_ptr<const DicomFileValue> m_fileValue; // while the value is still in the file
};
