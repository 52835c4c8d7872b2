/*
 * Builds a DICOM stream in memory and then sends it to a device. Headers and values are appended
 * to one byte buffer; a length that isn't known yet is appended as a placeholder and overwritten
 * once its content has been added. Pixel data leaves only its header and a note of its place in
 * the buffer, and WriteTo weaves the values in between. The notes hold bare pointers, so the data
 * set must stay alive and unchanged until WriteTo is done. Bytes leave in the order of the calls,
 * so a preamble or meta group has to be added before the data set.
 */
#include "foundation/dicom/DicomWriter.h"

#include "foundation/dicom/ByteOrder.h"
#include "foundation/dicom/DicomFileValue.h"
#include "foundation/dicom/DicomUID.h"
#include "foundation/files/CommitFile.h"

#include <QtEndian>

namespace {

// As a length, it says that a delimiter ends the content. The largest length that can be stated is
// therefore FFFFFFFE.
constexpr std::uint32_t kUndefinedLength = 0xFFFFFFFF;
// A full block holds a whole number of 2-, 4- or 8-byte numbers, so none of them is split between
// two full blocks when they are swapped.
constexpr qint64 kCopyBlock = 1024 * 1024;

// Odd values get a byte more, or lose a useless one.
QByteArray PadValue(QByteArray value, VR vr)
{
    if (value.size() % 2 == 0)
        return value;
    // "AB" with one blank loses the blank, while "ABC" gets one. UIDs and binary values are filled
    // with a zero byte instead.
    if (IsTextVR(vr) && (value.endsWith(' ') || value.endsWith('\0')))
        value.chop(1);
    else
        value.append(IsTextVR(vr) && vr != VR::UI ? ' ' : '\0');
    return value;
}

void WriteBytes(QIODevice& device, const QByteArray& bytes)
{
    if (!WriteWhole(device, bytes))
        throw EInOutError(QStringLiteral("The DICOM object can't be written: %1").arg(device.errorString()));
}

}

TDicomWriter::TDicomWriter(const QString& transferSyntax, const DicomWriteOptions& options)
    : m_transferSyntax(transferSyntax)
    , m_encoding(EncodingOf(transferSyntax))
    , m_options(options)
{
}

void TDicomWriter::AddPreamble(const QByteArray& preamble)
{
    m_bytes.append(preamble);
}

void TDicomWriter::AddMetaGroup(const TDataset& dataset)
{
    // A DICOMDIR names itself in its meta group only.
    const QString sopClass =
        dataset.GetString(tag::SOPClassUID, dataset.GetString(tag::MediaStorageSOPClassUID));
    const QString sopInstance =
        dataset.GetString(tag::SOPInstanceUID, dataset.GetString(tag::MediaStorageSOPInstanceUID));

    // The elements are added in the ascending order of their tags.
    TDataset group;
    group.Add(TElement::CreateFromData(tag::FileMetaInformationVersion, QByteArray("\0\1", 2)));
    group.Add(TElement::CreateFromString(tag::MediaStorageSOPClassUID, sopClass));
    group.Add(TElement::CreateFromString(tag::MediaStorageSOPInstanceUID, sopInstance));
    group.Add(TElement::CreateFromString(tag::TransferSyntaxUID, m_transferSyntax));
    group.Add(TElement::CreateFromString(
        tag::ImplementationClassUID, QLatin1String(kUidRoot) + QStringLiteral("20030101.5.0.0.0")));
    group.Add(TElement::CreateFromString(tag::ImplementationVersionName, QStringLiteral("KESTRIVO_DICOM_5")));

    m_bytes.append(128, '\0').append("DICM");
    // The meta group is in explicit little endian whatever the syntax of the rest, because readers
    // learn that syntax only from it.
    const OpenLength length = AddGroupLength(2, DicomEncoding::ExplicitLittle);
    for (const auto& element : group)
        AddElement(*element, DicomEncoding::ExplicitLittle);
    CloseLength(length);
}

void TDicomWriter::AddDataset(TDataset& dataset)
{
    dataset.NameCharacterSet();
    // Sorting works on the caller's own data set, not on a copy.
    if (m_options.sorted)
        dataset.SortAll();
    AddElements(dataset, true);
}

// Stored group lengths are not copied but counted anew: a placeholder takes their place and is
// filled in when the group changes or the data set ends. Items of sequences, where isTop is false,
// get a group length only if they had one.
void TDicomWriter::AddElements(const TDataset& dataset, bool isTop)
{
    std::optional<OpenLength> groupLength;
    std::optional<std::uint16_t> currentGroup;
    const auto closeGroup = [&] {
        if (groupLength)
            CloseLength(*groupLength);
        // Without the reset the next group would get no length of its own, and the old one would
        // be made to span both.
        groupLength.reset();
    };

    for (const auto& element : dataset) {
        const std::uint16_t group = TagGroup(element->GetTag());
        // Group 0004 is the directory of a DICOMDIR.
        if (isTop && m_options.newMetaGroup && group < 8 && group != 4)
            continue;
        // A group 0002 that comes from the data set itself stays in explicit little endian too.
        const DicomEncoding encoding = group == 2 ? DicomEncoding::ExplicitLittle : m_encoding;
        const bool isNewGroup = group != currentGroup;
        const bool isStoredLength = TagElement(element->GetTag()) == 0;
        // The old group must be closed before anything of the new one is appended, or its length
        // would count those bytes as well.
        if (isNewGroup)
            closeGroup();
        currentGroup = group;
        if (isStoredLength && m_options.noGroupLengths && group != 2)
            continue;
        if (isStoredLength || (isNewGroup && isTop && m_options.groupLengths)) {
            // A group gets one length at most. A stored one that turns up while a length is open
            // is dropped.
            if (!groupLength)
                groupLength = AddGroupLength(group, encoding);
            if (isStoredLength)
                continue;
        }
        AddElement(*element, encoding);
    }
    closeGroup();
}

void TDicomWriter::AddElement(const TElement& element, DicomEncoding encoding)
{
    if (element.GetVR() == VR::SQ)
        AddSequence(element, encoding);
    else
        AddValue(element, encoding);
}

void TDicomWriter::AddSequence(const TElement& element, DicomEncoding encoding)
{
    const auto close = [&](const OpenLength& length, bool undefined, bool wasUndefined, DicomTag delimiter) {
        // FFFFFFFF already stands in the header, so an undefined length needs only the delimiter.
        // The same form serves when CloseLength finds the content too long, as it then leaves the
        // placeholder alone.
        if ((m_options.keepLengthForms ? wasUndefined : undefined) || !CloseLength(length))
            AddDelimiter(delimiter, encoding);
    };

    AddHeader(element.GetTag(), VR::SQ, kUndefinedLength, encoding);
    const OpenLength length = OpenLastLength(encoding);
    // An element without a sequence is written like one without items.
    const TSequence* sequence = element.GetSequence();
    for (int i = 0; sequence && i < sequence->GetCount(); ++i) {
        const TDataset& item = sequence->GetItem(i);
        m_bytes.append(TagBytes(tag::Item, encoding == DicomEncoding::ExplicitBig));
        AddUInt32(kUndefinedLength, encoding);
        const OpenLength itemLength = OpenLastLength(encoding);
        AddElements(item, false);
        close(itemLength, m_options.undefinedItemLengths, item.m_undefinedLength, tag::ItemDelimitationItem);
    }
    // Without representations, only the undefined length shows readers that a private element is a sequence.
    const bool isHidden =
        encoding == DicomEncoding::ImplicitLittle && DicomDictVR(element.GetTag()) != VR::SQ;
    // isHidden stands in both conditions, so that keepLengthForms can't bring back a defined
    // length.
    close(length, isHidden || m_options.undefinedSequenceLengths,
        isHidden || (sequence && sequence->m_undefinedLength), tag::SequenceDelimitationItem);
}

void TDicomWriter::AddValue(const TElement& element, DicomEncoding encoding)
{
    if (element.GetTag() == tag::PixelData)
        return AddPixelData(element, encoding);

    // The syntax of this stream replaces the one in the element, which may come from an object
    // stored in another syntax.
    const bool isSyntax = element.GetTag() == tag::TransferSyntaxUID;
    VR vr = ResolveVR(element.GetVR());
    QByteArray value = isSyntax ? m_transferSyntax.toLatin1() : element.GetRawData();
    if (!element.IsEncapsulated())
        value = PadValue(std::move(value), vr);
    // A value that is too long for its representation becomes one of unknown representation.
    if (encoding != DicomEncoding::ImplicitLittle && !HasLongLength(vr) && value.size() > 0xFFFF)
        vr = VR::UN;
    if (value.size() >= kUndefinedLength)
        throw EDicomException(QStringLiteral("A value is too long for a DICOM file."));

    // Raw data is in little endian and is turned only for a big-endian stream. What became UN
    // above stays as it is, since readers couldn't tell the size of its numbers.
    if (encoding == DicomEncoding::ExplicitBig && vr != VR::UN) {
        if (element.IsEncapsulated())
            SwapFragments(value, element.GetSwapSize(), false);
        else
            SwapNumbers(value.data(), value.size(), element.GetSwapSize());
    }
    AddHeader(element.GetTag(), vr, element.IsEncapsulated() ? kUndefinedLength : value.size(), encoding);
    m_bytes.append(value);
    if (element.IsEncapsulated())
        AddDelimiter(tag::SequenceDelimitationItem, encoding);
}

void TDicomWriter::AddPixelData(const TElement& element, DicomEncoding encoding)
{
    const VR vr = ResolveVR(element.GetVR());
    const qint64 length = element.GetValueLength();
    // Readers look for the delimiter right behind the last fragment, whatever its length.
    const int padding = element.IsEncapsulated() ? 0 : int(length % 2);
    // The header of encapsulated pixels states no length, so the limit doesn't concern them.
    if (length + padding >= kUndefinedLength && !element.IsEncapsulated())
        throw EDicomException(QStringLiteral("The pixel data is too long for a DICOM file."));

    AddHeader(element.GetTag(), vr, element.IsEncapsulated() ? kUndefinedLength : length + padding, encoding);
    // The place is noted before the padding and the delimiter are appended. With 5 bytes of pixels
    // the header says 6; WriteTo puts the 5 bytes at this place, and the zero byte from the buffer
    // follows them.
    m_pixelValues.push_back(
        {m_bytes.size(), &element, encoding == DicomEncoding::ExplicitBig && vr != VR::UN});
    // GetSize adds this, so the lengths of enclosing items also count pixels that are not in the
    // buffer.
    m_pixelSize += length;
    m_bytes.append(padding, '\0');
    if (element.IsEncapsulated())
        AddDelimiter(tag::SequenceDelimitationItem, encoding);
}

// Implicit headers have 8 bytes: the tag and a 32-bit length. Explicit ones put two letters behind
// the tag, followed by a 16-bit length or by two zero bytes and a 32-bit length, which makes 8 or
// 12 bytes.
void TDicomWriter::AddHeader(DicomTag tag, VR vr, std::uint32_t length, DicomEncoding encoding)
{
    const bool bigEndian = encoding == DicomEncoding::ExplicitBig;
    m_bytes.append(TagBytes(tag, bigEndian));
    if (encoding == DicomEncoding::ImplicitLittle)
        return AddUInt32(length, encoding);

    m_bytes.append(VRName(vr).data(), 2);
    if (HasLongLength(vr)) {
        m_bytes.append(2, '\0');
        return AddUInt32(length, encoding);
    }
    // Only the lower 16 bits of a length would survive here, which is why AddValue turns longer
    // values into UN first.
    char bytes[2];
    bigEndian ? qToBigEndian<quint16>(length, bytes) : qToLittleEndian<quint16>(length, bytes);
    m_bytes.append(bytes, sizeof bytes);
}

void TDicomWriter::AddUInt32(std::uint32_t number, DicomEncoding encoding)
{
    char bytes[4];
    encoding == DicomEncoding::ExplicitBig ? qToBigEndian(number, bytes) : qToLittleEndian(number, bytes);
    m_bytes.append(bytes, sizeof bytes);
}

void TDicomWriter::AddDelimiter(DicomTag tag, DicomEncoding encoding)
{
    m_bytes.append(TagBytes(tag, encoding == DicomEncoding::ExplicitBig));
    AddUInt32(0, encoding);
}

// Element 0000 of a group holds the number of bytes that follow it in the group. Its value is the
// placeholder here, not the length in its header, which is always 4.
TDicomWriter::OpenLength TDicomWriter::AddGroupLength(std::uint16_t group, DicomEncoding encoding)
{
    AddHeader(MakeTag(group, 0), VR::UL, 4, encoding);
    AddUInt32(0, encoding);
    return OpenLastLength(encoding);
}

TDicomWriter::OpenLength TDicomWriter::OpenLastLength(DicomEncoding encoding) const
{
    // Has to be called right behind the four bytes of the placeholder, since counting starts at
    // the present end. The place is an index because the buffer may move in memory as it grows.
    return {m_bytes.size() - 4, GetSize(), encoding == DicomEncoding::ExplicitBig};
}

bool TDicomWriter::CloseLength(const OpenLength& length)
{
    // With a start of 100, a buffer of 130 bytes now and 220 bytes of pixels noted, the length is
    // 250.
    const qint64 size = GetSize() - length.start;
    if (size >= kUndefinedLength)
        return false;
    char* const bytes = m_bytes.data() + length.position;
    length.bigEndian ? qToBigEndian<quint32>(size, bytes) : qToLittleEndian<quint32>(size, bytes);
    return true;
}

void TDicomWriter::WriteTo(QIODevice& device) const
{
    qsizetype written = 0;
    // The places ascend, as they were noted while the buffer grew, so each piece of the buffer
    // begins where the last one ended.
    for (const PixelValue& value : m_pixelValues) {
        WriteBytes(device, m_bytes.sliced(written, value.position - written));
        written = value.position;
        WritePixels(device, value);
    }
    WriteBytes(device, m_bytes.sliced(written));
}

void TDicomWriter::WritePixels(QIODevice& device, const PixelValue& value)
{
    const TElement& element = *value.element;
    const int swapSize = element.GetSwapSize();
    const bool storedBig = element.m_fileValue && element.m_fileValue->isBigEndian;
    // Values in memory count as little-endian. Big-endian pixels in a file that go into a
    // big-endian stream are copied unchanged.
    const bool swap = storedBig != value.bigEndian;
    if (swap && element.IsEncapsulated()) {
        // GetRawData has already turned the bytes to little endian, so only a big-endian stream
        // needs another swap. Item headers stand among the numbers, which rules out the plain
        // swapping by blocks below.
        QByteArray bytes = element.GetRawData();
        if (value.bigEndian)
            SwapFragments(bytes, swapSize, false);
        return WriteBytes(device, bytes);
    }

    // The value is copied in pieces, since it may be larger than the free memory.
    const std::unique_ptr<QIODevice> source = element.OpenValue();
    for (qint64 left = element.GetValueLength(); left > 0;) {
        QByteArray block = source->read(std::min(left, kCopyBlock));
        // Bytes are still due, so the source has failed or ended early. Without the exception the
        // loop would go on forever.
        if (block.isEmpty())
            throw EStreamError(QStringLiteral("The pixel data can't be read: %1").arg(source->errorString()));
        if (swap)
            SwapNumbers(block.data(), block.size(), swapSize);
        WriteBytes(device, block);
        left -= block.size();
    }
}
