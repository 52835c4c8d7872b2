/*
 * Holds one DICOM element and converts its value between stored bytes and numbers, texts, dates or
 * tags. The value is either in memory, in little endian, or a reference into a file that
 * GetRawData resolves on first use. Single values are reached by an index from 0, which counts
 * numbers by their size and texts by their backslashes. The owning data set supplies the character
 * set; an element without an owner carries its own, and SetOwner recodes the text when the two
 * differ.
 */
#include "foundation/dicom/Element.h"

#include "foundation/dicom/ByteOrder.h"
#include "foundation/dicom/CharacterSet.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/dicom/DicomDateTime.h"
#include "foundation/dicom/DicomException.h"
#include "foundation/dicom/DicomFileValue.h"

#include <QBuffer>
#include <QtEndian>

#include <limits>

namespace {

[[noreturn]] void Fail(const char* message)
{
    throw EDicomException(QString::fromLatin1(message));
}

VR RequireDictionaryVR(DicomTag tag)
{
    // Unlike in DicomDictVR, an unknown tag is an error here, so callers have to state the
    // representation of such elements themselves.
    const auto entry = DicomDictLookup(tag);
    if (!entry)
        Fail("Unknown Dicom Tag!");
    return ResolveVR(entry->vr);
}

// Whether a backslash is a character like any other in such a text, and parts no values.
bool IsSingleText(VR vr)
{
    return vr == VR::LT || vr == VR::ST || vr == VR::UT;
}

template <class Number> Number CheckRange(std::int64_t value)
{
    // The comparison is made in 64 bits, so -1 for an unsigned type or 65536 for 16 bits fails
    // instead of wrapping around.
    if (value < std::numeric_limits<Number>::min() || value > std::numeric_limits<Number>::max())
        Fail("Value out of Range!");
    return static_cast<Number>(value);
}

// The number with as many digits as fit into the 16 characters of a DS value.
QByteArray FormatDecimal(double value)
{
    if (!std::isfinite(value))
        Fail("Value out of Range!");
    QByteArray text;
    // A third has 17 characters with 15 digits, "0.333333333333333", so it is stored with 14.
    for (int digits = 15; digits >= 5; --digits) {
        text = QByteArray::number(value, 'g', digits);
        if (text.size() <= 16)
            break;
    }
    return text;
}

// Turns an Exception from a getter into no value, and treats an empty element the same way.
// Exceptions of other kinds pass through.
template <class Read> auto Try(const TElement& element, Read read) -> std::optional<decltype(read())>
{
    if (element.GetValueLength() == 0)
        return {};
    try {
        return read();
    } catch (const Exception&) {
        return {};
    }
}

}

TElement::TElement(DicomTag tag, VR vr)
    : m_tag(tag)
    , m_vr(vr)
{
}

TElement::~TElement() = default;

std::unique_ptr<TElement> TElement::CreateFromData(DicomTag tag, QByteArray data, std::optional<VR> vr)
{
    // An odd number of bytes can't consist of 16-bit words. OB has a unit of one byte and so
    // passes the size check below.
    const bool oddPixels = tag == tag::PixelData && data.size() % 2 != 0;
    std::unique_ptr<TElement> element(new TElement(tag,
        vr              ? *vr
            : oddPixels ? VR::OB
                        : RequireDictionaryVR(tag)));
    // Only whole numbers are accepted: 6 bytes are refused for UL, whose unit is 4. Empty data
    // passes.
    if (data.size() % VRUnit(element->m_vr) != 0)
        Fail("Data Size error!");
    element->m_data = std::move(data);
    return element;
}

std::unique_ptr<TElement> TElement::CreateFromString(DicomTag tag, const QString& text, std::optional<VR> vr)
{
    std::unique_ptr<TElement> element(new TElement(tag, vr ? *vr : RequireDictionaryVR(tag)));
    if (!IsTextVR(element->m_vr))
        Fail("Element is not a string value!");
    // There is no owner yet, so the text is stored as UTF-8 until a data set takes the element.
    element->SetAsString(text);
    return element;
}

std::unique_ptr<TElement> TElement::CreateFromInteger(DicomTag tag, std::int64_t value, std::optional<VR> vr)
{
    if (!vr) {
        const auto entry = DicomDictLookup(tag);
        // Where the dictionary leaves the sign open, the value decides: -5 gives SS and 5 gives
        // US.
        vr = entry && entry->vr == VR::CT ? ResolveVR(VR::CT, value < 0) : RequireDictionaryVR(tag);
    }
    std::unique_ptr<TElement> element(new TElement(tag, *vr));
    // The casts keep the lower bits, which are the same with and without a sign: -5 is stored as
    // FFFB and read back from SS as -5.
    if (vr == VR::SL || vr == VR::UL)
        element->WriteNumber(static_cast<std::uint32_t>(value), 0);
    else if (vr == VR::SS || vr == VR::US)
        element->WriteNumber(static_cast<std::uint16_t>(value), 0);
    else
        Fail("Element is not an integer value!");
    return element;
}

std::unique_ptr<TElement> TElement::CreateFromSequence(DicomTag tag, std::unique_ptr<TSequence> sequence)
{
    std::unique_ptr<TElement> element(new TElement(tag, VR::SQ));
    element->SetSequence(std::move(sequence));
    return element;
}

std::unique_ptr<TElement> TElement::Clone() const
{
    std::unique_ptr<TElement> copy(new TElement(m_tag, m_vr));
    copy->m_undefinedLength = m_undefinedLength;
    // The copy has no owner, so it must take along the character set of its bytes. Without it,
    // SetOwner couldn't recode them for another data set.
    if (m_owner || m_characterSet)
        copy->m_characterSet =
            std::make_unique<QByteArray>(m_owner ? m_owner->GetCharacterSet() : *m_characterSet);
    copy->m_data = m_data;
    // A value that is still in the file is not loaded; the copy refers to the same place.
    copy->m_fileValue = m_fileValue;
    if (m_sequence)
        copy->m_sequence = m_sequence->Clone();
    return copy;
}

QString TElement::GetDescription() const
{
    const auto entry = DicomDictLookup(m_tag);
    return entry ? QString::fromLatin1(entry->name.data(), entry->name.size()) : QString();
}

std::uint64_t TElement::GetValueLength() const
{
    // The length of a value in a file is known without loading it.
    return m_fileValue ? m_fileValue->length : m_data.size();
}

int TElement::GetVM() const
{
    // These count as one value whatever their length, even when they are empty.
    if (m_vr == VR::SQ || m_vr == VR::UN || m_vr == VR::OB || m_vr == VR::OW || m_vr == VR::OF)
        return 1;
    if (GetValueLength() == 0)
        return 0;
    if (!IsTextVR(m_vr))
        return static_cast<int>(GetValueLength() / VRUnit(m_vr));
    // Counted in the decoded text, because in some character sets, such as GB18030, the byte of a
    // backslash can be the second half of a character.
    return IsSingleText(m_vr) ? 1 : static_cast<int>(GetAsString().count(u'\\')) + 1;
}

// Although const, the first call for a value in a file stores the loaded bytes and drops the
// reference to the file. The result refers to the member, so it changes with the next value that
// is set.
const QByteArray& TElement::GetRawData() const
{
    if (!m_fileValue)
        return m_data;

    QByteArray data = m_fileValue->Open()->read(m_fileValue->length);
    // Nothing has been changed yet, so after this failure the element still refers to the file.
    if (std::uint64_t(data.size()) != m_fileValue->length)
        throw EStreamError(QStringLiteral("The file %1 ends too early.").arg(m_fileValue->fileName));
    if (m_fileValue->isBigEndian) {
        // Encapsulated pixels have item headers among them and can't be swapped as one run of
        // numbers.
        if (m_undefinedLength)
            SwapFragments(data, GetSwapSize(), true);
        else
            SwapNumbers(data.data(), data.size(), GetSwapSize());
    }
    m_data = std::move(data);
    m_fileValue.reset();
    return m_data;
}

void TElement::SetRawData(QByteArray data)
{
    // A reference left standing would win over the new bytes in GetRawData.
    m_fileValue.reset();
    m_data = std::move(data);
    // Decoded pixels may take the place of their fragments.
    m_undefinedLength = m_undefinedLength && m_data.startsWith(TagBytes(tag::Item, false));
}

QByteArrayView TElement::GetStoredText() const
{
    const QByteArrayView text(GetRawData());
    // Zero bytes that pad a text, as in UIDs, are cut off here. The view points into the element's
    // bytes and ends with the next SetRawData.
    const qsizetype end = text.indexOf('\0');
    return end < 0 ? text : text.first(end);
}

QString TElement::GetAsString() const
{
    // Binary values give an empty text here, whereas GetTextValue throws for them.
    if (!IsTextVR(m_vr))
        return {};
    const QByteArrayView text = GetStoredText();
    if (IsPlainText(text))
        return QString::fromLatin1(text);
    if (m_owner)
        return DecodeDicomText(text, m_owner->GetCharacterSet());
    return DecodeDicomText(text, m_characterSet ? *m_characterSet : QByteArray());
}

void TElement::SetAsString(const QString& text)
{
    if (!IsTextVR(m_vr))
        Fail("Conversion Failure");
    if (!m_owner) {
        SetRawData(text.toUtf8());
        // Noted so that SetOwner can decode the text later.
        m_characterSet = std::make_unique<QByteArray>(kUtf8CharacterSet);
    } else if (m_tag == tag::SpecificCharacterSet) {
        // Other texts of the data set depend on the character set named here, so the owner makes
        // the change and returns the bytes to store.
        SetRawData(m_owner->ChangeCharacterSet(text.toLatin1()));
    } else {
        SetRawData(m_owner->EncodeText(text));
    }
}

QByteArrayView TElement::GetTextPart(int index) const
{
    QByteArrayView text = GetStoredText();
    // Each round drops one part: of "10\20\30", index 2 leaves "30", and index 3 fails. The bytes
    // are not decoded, which is enough for the numbers and dates that are read this way.
    for (; index > 0; --index) {
        const qsizetype end = text.indexOf('\\');
        if (end < 0)
            Fail("Element not found!");
        text = text.sliced(end + 1);
    }
    const qsizetype end = text.indexOf('\\');
    return (end < 0 ? text : text.first(end)).trimmed();
}

void TElement::SetTextPart(const QByteArray& part, int index)
{
    QList<QByteArray> parts = GetStoredText().toByteArray().split('\\');
    // Parts that are missing in between become empty: setting index 3 of "1\2" to 9 gives
    // "1\2\\9". The callers have already ruled out a negative index.
    if (index >= parts.size())
        parts.resize(index + 1);
    parts[index] = part;
    SetRawData(parts.join('\\'));
}

template <class Number> Number TElement::ReadNumber(int index) const
{
    const QByteArray& data = GetRawData();
    // An incomplete number at the end doesn't count, so 6 bytes hold a single UL and index 1
    // fails.
    if (index < 0 || index >= data.size() / qsizetype(sizeof(Number)))
        Fail("Element out of Range!");
    return qFromLittleEndian<Number>(data.data() + index * sizeof(Number));
}

template <class Number> void TElement::WriteNumber(Number value, int index)
{
    QByteArray data = GetRawData();
    // Setting index 2 of a US value of 2 bytes gives an end of 6, so four zero bytes are appended
    // and the number goes to bytes 4 and 5. Index 1 then reads as 0.
    const auto end = (qsizetype(index) + 1) * qsizetype(sizeof(Number));
    if (data.size() < end)
        data.append(end - data.size(), '\0');
    qToLittleEndian(value, data.data() + end - sizeof(Number));
    SetRawData(std::move(data));
}

std::int64_t TElement::GetIntValue(int index) const
{
    if (GetValueLength() == 0)
        Fail("Element is empty!");
    switch (m_vr) {
    case VR::IS: {
        bool ok = false;
        const QByteArrayView text = GetTextPart(index);
        const std::int64_t value = text.toLongLong(&ok);
        // An empty part, such as the second of "1\\3", is no number either and ends here.
        if (!ok)
            throw EConvertError(QStringLiteral("'%1' is not a whole number.").arg(QString::fromLatin1(text)));
        return value;
    }
    // The type decides about the sign: the bytes FFFF are -1 as SS and 65535 as US.
    case VR::SL:
        return ReadNumber<std::int32_t>(index);
    case VR::UL:
        return ReadNumber<std::uint32_t>(index);
    case VR::SS:
        return ReadNumber<std::int16_t>(index);
    case VR::US:
        return ReadNumber<std::uint16_t>(index);
    default:
        Fail("Conversion Failure");
    }
}

double TElement::GetFloatValue(int index) const
{
    if (GetValueLength() == 0)
        Fail("Element is empty!");
    switch (m_vr) {
    case VR::DS:
    case VR::IS: {
        bool ok = false;
        // A decimal comma is accepted too, so "1,5" reads as 1.5.
        const QByteArray text = GetTextPart(index).toByteArray().replace(',', '.');
        const double value = text.toDouble(&ok);
        if (!ok || !std::isfinite(value))
            throw EConvertError(QStringLiteral("'%1' is not a number.").arg(QString::fromLatin1(text)));
        return value;
    }
    case VR::FD:
        return ReadNumber<double>(index);
    case VR::FL:
        return ReadNumber<float>(index);
    default:
        Fail("Conversion Failure");
    }
}

DicomTag TElement::GetTagValue(int index) const
{
    if (m_vr != VR::AT)
        Fail("Conversion Failure");
    const auto words = ReadNumber<std::uint32_t>(index);
    // A tag is stored as two 16-bit words, the group first. 00280010 has the bytes 28 00 10 00,
    // which read as 00100028 until the halves are exchanged.
    return words << 16 | words >> 16;
}

QDateTime TElement::GetDateTimeValue(int index) const
{
    if (GetValueLength() == 0)
        Fail("Element is empty!");
    if (m_vr != VR::DA && m_vr != VR::TM && m_vr != VR::DT)
        Fail("DateTime Conversion Failure - unkown VR");
    const QString text = QString::fromLatin1(GetTextPart(index));
    // Letters and inner blanks are refused before the text is parsed. Blanks at its ends are
    // already gone.
    if (!std::ranges::all_of(text, [](QChar c) { return QStringView(u"0123456789.:&+-").contains(c); }))
        Fail("Invalid Data Format!");
    try {
        if (m_vr == VR::DA)
            return DicomDateToDate(text).startOfDay();
        // A time has no date of its own, so all times get the same fixed day and can be compared
        // with each other.
        if (m_vr == VR::TM)
            return {QDate(1899, 12, 30), DicomTimeToTime(text)};
        return DicomDateTimeToDateTime(text);
    } catch (const Exception& error) {
        // What the conversions throw reaches the caller as EDicomException, like the other
        // failures of this method.
        throw EDicomException(error.Message());
    }
}

QString TElement::GetTextValue(int index) const
{
    if (!IsTextVR(m_vr))
        Fail("Conversion Failure");
    // Decoded before it is split, for the same reason as in GetVM.
    const QString text = GetAsString();
    // The index is ignored for these, as the whole text is their single value.
    if (IsSingleText(m_vr))
        return text.trimmed();
    const QList<QStringView> parts = QStringView(text).split(u'\\');
    if (index < 0 || index >= parts.size())
        Fail("Element not found!");
    return parts[index].trimmed().toString();
}

std::optional<std::int64_t> TElement::AsInt(int index) const
{
    return Try(*this, [&] { return GetIntValue(index); });
}

std::optional<double> TElement::AsFloat(int index) const
{
    return Try(*this, [&] { return GetFloatValue(index); });
}

std::optional<QDateTime> TElement::AsDateTime(int index) const
{
    return Try(*this, [&] { return GetDateTimeValue(index); });
}

void TElement::SetIntValue(std::int64_t value, int index)
{
    // Neither SetTextPart nor WriteNumber checks for this.
    if (index < 0)
        Fail("Element out of Range!");
    switch (m_vr) {
    case VR::IS:
        // IS is text, but the standard limits it to the range of a signed 32-bit number.
        return SetTextPart(QByteArray::number(CheckRange<std::int32_t>(value)), index);
    case VR::SL:
        return WriteNumber(CheckRange<std::int32_t>(value), index);
    case VR::UL:
        return WriteNumber(CheckRange<std::uint32_t>(value), index);
    case VR::SS:
        return WriteNumber(CheckRange<std::int16_t>(value), index);
    case VR::US:
        return WriteNumber(CheckRange<std::uint16_t>(value), index);
    default:
        Fail("Conversion Failure");
    }
}

void TElement::SetFloatValue(double value, int index)
{
    if (index < 0)
        Fail("Element Out of Range!");
    // IS is missing here: GetFloatValue reads it, but whole numbers are set with SetIntValue.
    switch (m_vr) {
    case VR::DS:
        return SetTextPart(FormatDecimal(value), index);
    case VR::FD:
        return WriteNumber(value, index);
    case VR::FL:
        return WriteNumber(static_cast<float>(value), index);
    default:
        Fail("Conversion Failure");
    }
}

void TElement::SetTagValue(DicomTag value, int index)
{
    if (index < 0)
        Fail("Element Out of Range!");
    if (m_vr != VR::AT)
        Fail("Conversion Failure");
    // Exchanging the halves is its own inverse, so GetTagValue undoes it in the same way.
    WriteNumber(std::uint32_t(value << 16 | value >> 16), index);
}

void TElement::SetSequence(std::unique_ptr<TSequence> sequence)
{
    if (m_vr != VR::SQ)
        Fail("Conversion Failure");
    // Null is allowed and leaves the element without a sequence.
    m_sequence = std::move(sequence);
    if (m_sequence)
        m_sequence->SetOwner(m_owner);
}

std::unique_ptr<QIODevice> TElement::OpenValue() const
{
    // The bytes come in the order of the file, not in little endian as from GetRawData, so callers
    // have to swap them where needed.
    if (m_fileValue)
        return m_fileValue->Open();
    auto buffer = std::make_unique<QBuffer>();
    // The buffer shares the bytes by Qt's copy on write, so it keeps them even if the element gets
    // another value.
    buffer->setData(m_data);
    buffer->open(QIODevice::ReadOnly);
    return buffer;
}

int TElement::GetSwapSize() const
{
    // A tag has 4 bytes but consists of two 16-bit words, which are swapped one by one.
    if (m_vr == VR::AT)
        return 2;
    // Pixels of 32 bits bear the representation of 16-bit words, as no other is allowed.
    if (m_tag == tag::PixelData && m_vr == VR::OW && m_owner && m_owner->GetInt(tag::BitsAllocated) == 32)
        return 4;
    // Pixels without an owner come here as well, since BitsAllocated can't be looked up, and OW
    // then counts as 16-bit words.
    return VRUnit(m_vr);
}

void TElement::SetOwner(TDataset* owner)
{
    // The bytes stay as they are when the element leaves its data set, so it has to remember how
    // they are encoded.
    if (m_owner && !owner)
        m_characterSet = std::make_unique<QByteArray>(m_owner->GetCharacterSet());
    m_owner = owner;
    if (m_sequence)
        m_sequence->SetOwner(owner);
    // Only an element that brings its own character set may need recoding.
    if (!owner || !m_characterSet)
        return;
    if (IsTextVR(m_vr) && !IsPlainText(m_data) && *m_characterSet != owner->GetCharacterSet())
        m_data = owner->EncodeText(DecodeDicomText(m_data, *m_characterSet));
    // From now on the owner's set counts. One kept here would be taken for the present encoding if
    // the element went straight to another owner.
    m_characterSet.reset();
}
