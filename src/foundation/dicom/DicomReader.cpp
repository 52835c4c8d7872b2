/*
 * Turns a stream into the elements of a DICOM object and works out where the frames of its main
 * image lie. Read takes the preamble and group 0002, then either follows the transfer syntax named
 * there or tries the uncompressed ones in turn. ReadDataset walks the elements of one level and
 * ReadSequence calls it again for each item, with a Scope that says where the item ends and how it
 * is encoded. The position of the one shared stream carries the state between methods, so looking
 * ahead must be undone. Faults travel as EDicomException, and what was read before them can stay
 * in the object.
 */
#include "foundation/dicom/DicomReader.h"

#include "foundation/dicom/ByteOrder.h"
#include "foundation/dicom/DatasetRules.h"
#include "foundation/dicom/DicomFileValue.h"
#include "foundation/dicom/Inflate.h"

#include <QBuffer>
#include <QtEndian>

#include <algorithm>
#include <span>

namespace {

// A length field with this value means that a delimiter ends the contents. It has to be tested
// before a length is added to a position.
constexpr std::uint32_t kUndefinedLength = 0xFFFFFFFF;
constexpr int kMaxDepth = 64; // reports are nested
constexpr std::uint16_t kDelimiterGroup = 0xFFFE;
constexpr DicomTag kVeterinaryCreator = 0x301F0010;

// One false for each member of DicomReadChecks. Members left out here would take their default of
// true, so a new check needs another false or it would also bind lenient reading.
constexpr DicomReadChecks kNoChecks = {false, false, false, false, false, false, false, false};

// The elements of a file meta group, in their order.
struct MetaElement
{
    // The lower half of the tag. The group is 2 throughout the table.
    std::uint16_t element;
    QByteArrayView vr;
};
// clang-format off
constexpr MetaElement kMetaElements[] = {
    {0x0000, "UL"}, {0x0001, "OB"}, {0x0002, "UI"}, {0x0003, "UI"}, {0x0010, "UI"}, {0x0012, "UI"}, {0x0013, "SH"},
    {0x0016, "AE"}, {0x0017, "AE"}, {0x0018, "AE"}, {0x0026, "UR"}, {0x0027, "UR"}, {0x0028, "UR"}, {0x0031, "OB"},
    {0x0032, "UI"}, {0x0033, "UI"}, {0x0035, "OB"}, {0x0036, "OB"}, {0x0037, "UL"}, {0x0038, "FD"}, {0x0100, "UI"},
    {0x0102, "OB"},
};

// Representations that came later to the standard. They are kept as UN.
struct LaterVR
{
    std::string_view name;
    // How many bytes are turned round together in big endian. The element itself is stored as UN
    // and can't tell, so ReadHeader passes this on in the header; 1 leaves the bytes in their
    // order.
    int numberSize;
};
// ReadHeader takes the 32-bit length form for each entry here.
constexpr LaterVR kLaterVRs[] = {
    {"OD", 8}, {"OL", 4}, {"OV", 8}, {"SV", 8}, {"UC", 1}, {"UR", 1}, {"UV", 8},
};
// clang-format on

QString InvalidLengthMessage(DicomTag tag)
{
    return QString::asprintf("(%04X,%04X) Invalid Element Length!", TagGroup(tag), TagElement(tag));
}

}

// With a lenient reader the caller's own checks are not looked at. Unreadable elements are kept in
// that mode too, though ReadByTrying turns this off for a while.
TDicomReader::TDicomReader(
    TDicomObject& object, QIODevice& device, QFile* file, const DicomReadOptions& options)
    : m_object(object)
    , m_stream(device)
    , m_file(file)
    , m_options(options)
    , m_checks(options.lenient ? kNoChecks : options.checks)
    , m_keepsUnreadable(options.lenient)
{
}

// Only the reading behind a named transfer syntax has its faults noted in m_readError and held
// back. Those from ReadMetaGroup and ReadByTrying leave this method even when raiseErrors is
// false.
void TDicomReader::Read()
{
    constexpr int kPreambleSize = 132;
    const qint64 start = m_stream.GetPosition();
    QByteArray preamble(kPreambleSize, Qt::Uninitialized);
    // 128 free bytes and the four letters. Without them the stream goes back, because the bytes
    // just taken already belong to elements.
    if (m_stream.Read(preamble.data(), kPreambleSize) == kPreambleSize && preamble.endsWith("DICM"))
        m_object.m_preamble = preamble;
    else
        m_stream.Seek(start);

    const bool hasMetaGroup = ReadMetaGroup();
    // Behind a good meta group this is the first element after it; otherwise ReadMetaGroup has put
    // the stream back, and it is the place where that group would begin.
    m_object.m_storedDataset = m_stream.GetPosition();
    if (!hasMetaGroup)
        return ReadByTrying(m_options.transferSyntax);

    const QString transferSyntax = m_object.Data().GetString(tag::TransferSyntaxUID);
    // The elements of group 0002 that were read stay in the object while the encodings are tried.
    if (transferSyntax.isEmpty())
        return ReadByTrying({});
    m_object.m_transferSyntax = transferSyntax;
    // The first element shows another encoding than the one named, so the stored bytes can't be
    // passed on under that name.
    if (FindEncoding(EncodingOf(transferSyntax)) != EncodingOf(transferSyntax))
        m_object.m_storedDataset.reset();
    try {
        if (transferSyntax == QLatin1String(syntax::DeflatedLittleEndian))
            return ReadDeflated();
        ReadObject(FindEncoding(EncodingOf(transferSyntax)));
    } catch (const Exception& error) {
        // The message is set before the fault is passed on, so it is there in both cases.
        m_object.m_readError = error.Message();
        if (m_options.raiseErrors)
            throw;
    }
}

// The object is a plain one from then on, wholly in memory: nothing of it can be found again in its file.
void TDicomReader::ReadDeflated()
{
    // Everything up to the end of the stream belongs to the deflated data, since it has no length
    // of its own.
    QByteArray deflated(m_stream.GetSize() - m_stream.GetPosition(), Qt::Uninitialized);
    ReadExactly(deflated.data(), deflated.size());
    const Inflated inflated = Inflate(deflated);

    // From here on the object bears the syntax of the inflated bytes, which are explicit little
    // endian.
    m_object.m_transferSyntax = QLatin1String(syntax::ExplicitLittleEndian);
    m_object.m_storedDataset.reset();
    QBuffer buffer;
    buffer.setData(inflated.data);
    buffer.open(QIODevice::ReadOnly);
    // A second reader fills the same object. It gets no file, and so AddValue loads the pixel data
    // into memory instead of noting an offset that would count in the buffer and not in the file.
    TDicomReader(m_object, buffer, nullptr, m_options).ReadObject(DicomEncoding::ExplicitLittle);
    // Tested last, so that the elements that could be inflated are in the object before the fault
    // is raised.
    if (!inflated.isWhole)
        Fail(QStringLiteral("The deflated data is damaged."));
}

// Answers false, and leaves the stream where it was, when there is no group 0002 or when it breaks the rules.
bool TDicomReader::ReadMetaGroup()
{
    TDataset& dataset = m_object.Data();
    // The meta group is in explicit little endian whatever transfer syntax it names for the rest.
    const Scope scope = {DicomEncoding::ExplicitLittle, m_stream.GetSize()};
    const qint64 start = m_stream.GetPosition();
    // Stays -1 when the group has no length element, and then there is nothing to compare at the
    // end.
    qint64 groupEnd = -1;
    const MetaElement* next = std::begin(kMetaElements);

    // Eight bytes are the shortest header there is: tag, representation and a 16-bit length.
    while (scope.end - m_stream.GetPosition() >= 8) {
        const qint64 position = m_stream.GetPosition();
        const DicomTag tag = ReadTag(scope.encoding);
        char letters[2];
        ReadExactly(letters, 2);
        m_stream.Seek(position);
        if (TagGroup(tag) != 2)
            break;

        if (!m_options.anyMetaGroup) {
            // The search goes on from the last match, so elements may be left out but must ascend.
            // After (0002,0010) a second (0002,0010) or a later (0002,0002) isn't found any more,
            // and the whole group is given up.
            next = std::find_if(next, std::end(kMetaElements),
                [&](const MetaElement& meta) { return meta.element == TagElement(tag); });
            if (next == std::end(kMetaElements) || next->vr != QByteArrayView(letters, 2)) {
                // What was read so far is dropped as well, because the same bytes will be read
                // again as part of the data set.
                dataset.Clear();
                m_stream.Seek(start);
                return false;
            }
            ++next;
        }

        // ReadHeader expects the stream just behind the tag.
        m_stream.Seek(position + 4);
        const Header header = ReadHeader(tag, dataset, scope);
        // Has to be asked before ReadElement appends the new element, which would otherwise be
        // found itself.
        const bool doubled = dataset.Find(tag) != nullptr;
        ReadElement(dataset, header, scope);
        // The later one goes and the first one counts. It had to be read all the same to get the
        // stream behind it.
        if (doubled)
            dataset.m_elements.pop_back();
        // The length counts from behind its own value. With a preamble of 132 bytes and 12 bytes
        // for this element, a value of 190 puts the end of the group at 144 + 190 = 334.
        if (TagElement(tag) == 0)
            groupEnd = m_stream.GetPosition() + dataset.GetInt(tag);
    }
    // The stated length is only compared. The group ends where a tag of another group stands.
    if (m_checks.groupLengths && groupEnd >= 0 && groupEnd != m_stream.GetPosition())
        Fail(GroupLengthMessage(2));
    return dataset.GetCount() > 0;
}

// Some writers name an explicit transfer syntax and write without representations, or the other way round.
// The first element shows which it is.
DicomEncoding TDicomReader::FindEncoding(DicomEncoding declared)
{
    const qint64 start = m_stream.GetPosition();
    // Zeros stand in for what a short stream lacks, which leads to the declared encoding below.
    char head[6] = {};
    m_stream.Read(head, sizeof head);
    m_stream.Seek(start);
    // Bytes 4 and 5 hold the letters of the representation in explicit encoding and the lower half
    // of the length in implicit encoding. Two zeros decide nothing, as an empty implicit element
    // has them too. Big endian is taken at its word.
    if (declared == DicomEncoding::ExplicitBig || (head[4] == 0 && head[5] == 0))
        return declared;
    const auto isLetter = [](char c) { return c >= 'A' && c <= 'Z'; };
    // 08 00 05 00 followed by "CS" is explicit; followed by 0A 00 it is implicit with a length of
    // 10.
    return isLetter(head[4]) && isLetter(head[5]) ? DicomEncoding::ExplicitLittle
                                                  : DicomEncoding::ImplicitLittle;
}

// Tries the uncompressed syntaxes, unless one is named, and reports the fault of the attempt that got
// farthest.
void TDicomReader::ReadByTrying(const QString& transferSyntax)
{
    QStringList candidates = {transferSyntax.trimmed()};
    if (candidates.first().isEmpty())
        candidates = {QLatin1String(syntax::ImplicitLittleEndian),
            QLatin1String(syntax::ExplicitLittleEndian), QLatin1String(syntax::ExplicitBigEndian)};

    // Elements up to this count come from the meta group and survive a failed attempt.
    const int metaCount = m_object.Data().GetCount();
    std::optional<EDicomException> farthest;
    QString likeliest;
    m_keepsUnreadable = false; // else a wrong syntax might pass
    for (const QString& candidate : candidates) {
        const auto fault = Try(candidate, metaCount);
        if (!fault)
            return;
        // A tie goes to the earlier candidate, and so implicit encoding wins over explicit when
        // both stop at the same place.
        if (!farthest || fault->Position() > farthest->Position()) {
            farthest = fault;
            likeliest = candidate;
        }
    }
    m_keepsUnreadable = m_options.lenient;
    // Once more with the likeliest syntax, this time keeping elements that can't be read. Now that
    // the syntax is settled, a damaged element no longer speaks against it.
    if (m_keepsUnreadable && !Try(likeliest, metaCount))
        return;
    // The list of candidates is not empty, so a fault has been noted. It is the one from the
    // strict round, not from the last attempt.
    throw *farthest;
}

// Answers the fault that ended the attempt, with the stream back at its start.
std::optional<EDicomException> TDicomReader::Try(const QString& transferSyntax, int metaCount)
{
    const qint64 start = m_stream.GetPosition();
    m_object.m_transferSyntax = transferSyntax;
    try {
        ReadObject(EncodingOf(transferSyntax));
        // A meta group that breaks the rules is among the elements, and tells how the pixels are compressed.
        const QString named = m_object.Data().GetString(tag::TransferSyntaxUID);
        if (m_object.IsEncapsulated() && !named.isEmpty())
            m_object.m_transferSyntax = named;
        return {};
    } catch (const EDicomException& error) {
        // Everything the attempt left behind has to go, or the next candidate would append its
        // elements to wrong ones and inherit frames that it didn't find.
        m_object.Data().m_elements.resize(metaCount);
        m_object.m_image = {};
        m_stream.Seek(start);
        return error;
    }
}

// What can't be read behind a whole image was added by transport or storage: nothing of the image is missing.
void TDicomReader::ReadObject(DicomEncoding encoding)
{
    TDataset& dataset = m_object.Data();
    // An earlier attempt on the same object may have set it.
    m_hasWholeImage = false;
    try {
        ReadDataset(dataset, {encoding, m_stream.GetSize()});
    } catch (const EDicomException&) {
        // The flag is tested first because back() needs an element, and a whole image means that
        // one was added. A last tag at or above the pixel data shows that the fault lies behind
        // the image.
        const bool isBehindImage = m_hasWholeImage && dataset.m_elements.back()->GetTag() >= tag::PixelData;
        if (!m_options.lenient || !isBehindImage)
            throw;
    }
}

// Reads one level, the main data set or an item, up to the end of the scope or to a delimiter. The
// scope is a copy, as the creator of private tags changes it for the rest of this level alone.
void TDicomReader::ReadDataset(TDataset& dataset, Scope scope)
{
    // The main data set has depth 0, so an item at depth 64 is still read and one at depth 65 is
    // refused.
    if (scope.depth > kMaxDepth)
        Fail(QStringLiteral("Too many Recursion Levels"));

    DatasetRules rules(m_checks);
    while (m_stream.GetPosition() < scope.end) {
        // Padding is looked for at the top level alone. Inside items zeros are read as elements.
        if (scope.depth == 0 && SkipPadding(dataset, scope.end))
            return;
        const qint64 position = m_stream.GetPosition();
        // A header takes 8 bytes. Where an item may be up to 4 bytes short, 5 remaining bytes pass
        // this test and 3 don't.
        if (scope.isBounded && scope.end - position < 8 - GetItemOverrun(scope))
            Fail(QStringLiteral("Unexpected End of File!")); // what is left can't hold an element
        const DicomTag tag = ReadTag(scope.encoding);
        if (TagGroup(tag) == kDelimiterGroup) {
            if (EndsItem(tag, position, scope))
                return;
            // A delimiter without effect: its 8 bytes have been read, and the next element
            // follows.
            continue;
        }
        if (const QString fault = rules.CheckNext(tag, position); !fault.isEmpty())
            Fail(fault);

        // The header is read with the elements before it at hand, as their values can decide the
        // representation of this one.
        ReadOrKeepElement(dataset, ReadHeader(tag, dataset, scope), scope);
        // The value of a group length counts from the byte behind it, where the stream stands now.
        // A value that isn't a number counts as 0.
        if (TagElement(tag) == 0)
            rules.ExpectGroupEnd(m_stream.GetPosition() + dataset.m_elements.back()->AsInt().value_or(0));
        // From here on GetKnownVR looks private tags up in the dictionary. ReadSequence doesn't
        // hand this on to the items.
        if (tag == kVeterinaryCreator) {
            const QString creator = dataset.m_elements.back()->GetAsString().trimmed();
            scope.veterinary = creator == u"Veterinary Private Tags" || creator == u"Molvek Private Tags";
        }
    }
    // An item that nothing ends has taken in what stands behind its sequence.
    if (scope.undefinedLength && !scope.isBounded)
        Fail(QStringLiteral("Unexpected End of File!"));
}

// Whether a tag of group FFFE, found where an element could stand, ends the item.
bool TDicomReader::EndsItem(DicomTag tag, qint64 position, const Scope& scope)
{
    const bool isItemEnd = tag == tag::ItemDelimitationItem && scope.undefinedLength;
    // Reading the length also takes the stream behind the 8 bytes of the delimiter, where
    // ReadDataset goes on.
    const bool isEmpty = ReadUInt32(scope.encoding) == 0;
    // A strict reader accepts a single case: an item delimiter of length 0 in an item of undefined
    // length.
    if (m_checks.sequenceEnds && (!isEmpty || !isItemEnd))
        Fail(QStringLiteral("Item Delimitation Error!"));
    if (isItemEnd)
        return true;
    if (scope.undefinedLength) {
        // The next item, or the end of the sequence: the item lacks its own end.
        m_stream.Seek(position);
        // The tag is left for ReadSequence, which has to see it to begin the next item or to end
        // the sequence.
        return true;
    }
    // Contents behind any other tag of this group, such as the start of an item, have no place
    // among elements. A delimiter passes whatever its length field says.
    if (!isEmpty && tag != tag::ItemDelimitationItem && tag != tag::SequenceDelimitationItem)
        Fail(QStringLiteral("Item Delimitation Error!"));
    return false; // some writers end items and sequences of known length with a delimiter too
}

// Takes the stream from behind the tag to the first byte of the value. The header has an encoding
// of its own, because an unknown value can be encoded otherwise than the stream around it.
TDicomReader::Header TDicomReader::ReadHeader(DicomTag tag, const TDataset& dataset, const Scope& scope)
{
    Header header = {tag, VR::UN, 0, scope.encoding};
    // Implicit encoding has no letters: the 32-bit length follows the tag at once.
    if (scope.encoding == DicomEncoding::ImplicitLittle) {
        header.vr = GetKnownVR(tag, dataset, scope);
        header.length = ReadUInt32(scope.encoding);
        return header;
    }

    char letters[2];
    ReadExactly(letters, 2);
    const std::string_view name(letters, 2);
    bool longLength = false;
    if (const auto vr = FindVR(name)) {
        header.vr = ResolveVR(*vr);
        // The form of the length follows the letters as written, not the representation that they
        // resolve to.
        longLength = HasLongLength(*vr);
    } else if (const auto later = std::ranges::find(kLaterVRs, name, &LaterVR::name);
               later != std::end(kLaterVRs)) {
        // The representation stays UN, so the size of the numbers has to travel in the header for
        // AddValue to turn them round.
        header.swapSize = later->numberSize;
        longLength = true;
    } else if (name == std::string_view("\0\0", 2)) {
        // Two zero bytes in place of the letters: the representation is found as in implicit
        // encoding, and the form of the length follows from it.
        header.vr = GetKnownVR(tag, dataset, scope);
        longLength = HasLongLength(header.vr);
    } else {
        longLength = HasLongLengthField(scope);
        header.isUnknown = true;
    }

    const std::uint16_t shortLength = ReadUInt16(scope.encoding);
    // In the long form the two bytes just read are a gap before the real length. "US" 02 00 makes
    // a header of 8 bytes, "OB" 00 00 and four more bytes one of 12.
    header.length = longLength ? ReadUInt32(scope.encoding) : shortLength;
    if (name == "UN" || header.isUnknown) {
        // The value should be in implicit encoding, and the dictionary may know what it is.
        header.isUnknown = true;
        // This also keeps AddValue from turning the bytes round in a big endian stream.
        header.encoding = DicomEncoding::ImplicitLittle;
        header.vr = GetKnownVR(tag, dataset, scope);
    }
    return header;
}

// Behind a representation that nobody knows, both forms of the length occur. The right one leads to the next
// element.
bool TDicomReader::HasLongLengthField(const Scope& scope)
{
    const qint64 start = m_stream.GetPosition();
    const std::uint16_t shortLength = ReadUInt16(scope.encoding);
    bool isLong = false;
    // The long form begins with two zero bytes, so any other short length rules it out.
    if (shortLength == 0 && scope.end - start >= 6) {
        const std::uint32_t length = ReadUInt32(scope.encoding);
        // With the bytes 00 00 0A 00 00 00 in little endian, the next element should stand at
        // start + 6 + 10. For an undefined length the first item should follow the length field
        // directly.
        isLong = ContinuesAt(start + 6 + (length == kUndefinedLength ? 0 : length), scope);
    }
    m_stream.Seek(start);
    // When both forms lead somewhere, the long one wins. Without m_keepsUnreadable, as in the
    // first round of ReadByTrying, even a good match is refused, because unknown letters may mean
    // that the syntax is wrong.
    if (!m_keepsUnreadable || (!isLong && !ContinuesAt(start + 2 + shortLength, scope)))
        Fail(QStringLiteral("Unknown Value Representation!"));
    return isLong;
}

// Whether the scope ends there, or what follows looks like an element or a delimiter.
bool TDicomReader::ContinuesAt(qint64 position, const Scope& scope)
{
    if (position == scope.end)
        return true;
    // Also catches a position beyond the scope, where the difference is negative.
    if (scope.end - position < 8)
        return false;
    const qint64 start = m_stream.GetPosition();
    m_stream.Seek(position);
    const DicomTag tag = ReadTag(scope.encoding);
    char letters[2];
    ReadExactly(letters, 2);
    // The four bytes behind the tag are read twice: as letters for explicit encoding and as a
    // length for implicit encoding. Each result is used only in its own case below.
    m_stream.Seek(position + 4);
    const std::uint32_t length = ReadUInt32(scope.encoding);
    m_stream.Seek(start);
    if (tag == tag::Item || tag == tag::ItemDelimitationItem || tag == tag::SequenceDelimitationItem)
        return true;
    // Without letters there is little to go by, so the dictionary must know the tag and its value
    // must fit into the scope.
    if (scope.encoding == DicomEncoding::ImplicitLittle)
        return DicomDictLookup(tag) && (length == kUndefinedLength || length <= scope.end - position - 8);
    const std::string_view name(letters, 2);
    return FindVR(name) || std::ranges::find(kLaterVRs, name, &LaterVR::name) != std::end(kLaterVRs);
}

// The representation where the stream doesn't tell it.
VR TDicomReader::GetKnownVR(DicomTag tag, const TDataset& dataset, const Scope& scope) const
{
    if (IsPrivate(tag) && TagElement(tag) == 0)
        return VR::UL;
    // These elements name the owner of a private block: (0009,0010) is LO, whereas (0009,1001)
    // goes on to the next test.
    if (IsPrivate(tag) && TagElement(tag) >= 0x10 && TagElement(tag) <= 0xFF)
        return VR::LO;
    if (IsPrivate(tag) && !scope.veterinary)
        return VR::UN;

    const auto fromData = [&](DicomTag other) {
        // An item's own value comes first, then that of the main data set as far as it has been
        // read.
        return dataset.GetInt(other, m_object.Data().GetInt(other));
    };
    const VR vr = DicomDictVR(tag);
    if (vr == VR::CT)
        return ResolveVR(vr, fromData(tag::PixelRepresentation) == 1);
    if (vr == VR::OT) {
        const std::int64_t bits = fromData(tag::BitsAllocated);
        // 8 allocated bits give OB and 16 give OW. A value of 0 falls to OW as well.
        return bits > 0 && bits <= 8 ? VR::OB : VR::OW;
    }
    return ResolveVR(vr);
}

// An element that can't be read keeps its bytes, and what stands behind it can be read all the same.
void TDicomReader::ReadOrKeepElement(TDataset& dataset, const Header& header, const Scope& scope)
{
    const qint64 start = m_stream.GetPosition();
    // ReadSequence appends its element before it reads the items, so a failed read may have left
    // one behind.
    const std::size_t count = dataset.m_elements.size();
    try {
        return ReadElement(dataset, header, scope);
    } catch (const EDicomException&) {
        const bool isTooLong = scope.isBounded && start + header.length > scope.end;
        // A value that overruns its item is cut to it: from 480 with length 100 in an item that
        // ends at 500, the 20 bytes up to 500 are kept.
        const qint64 end = isTooLong ? scope.end : start + header.length;
        // Without a known end within the stream there is no place to go on from. The end can lie
        // before the start when the header itself reached beyond its item.
        if (!m_keepsUnreadable || header.length == kUndefinedLength || end > m_stream.GetSize()
            || end < start)
            throw;
        // In implicit encoding any bytes look like an element: one that the dictionary lacks is probably
        // none.
        if (isTooLong && scope.encoding == DicomEncoding::ImplicitLittle && !DicomDictLookup(header.tag))
            throw;
        // When nothing stands behind the sequence, the items that could be read are worth more than its
        // bytes.
        const TSequence* sequence = dataset.GetSequence(header.tag);
        if (end == m_stream.GetSize() && sequence && sequence->GetCount() > 1)
            throw;
        // The half-read element is replaced by one that holds the raw bytes, and reading goes on
        // behind it.
        dataset.m_elements.resize(count);
        m_stream.Seek(start);
        AddValue(dataset, {header.tag, VR::UN, header.length, header.encoding}, end - start, scope);
    }
}

void TDicomReader::ReadElement(TDataset& dataset, const Header& header, const Scope& scope)
{
    const bool undefinedLength = header.length == kUndefinedLength;
    // UN of undefined length is read as a sequence, since its end can only be found by walking its
    // items.
    if (header.vr == VR::SQ || (header.vr == VR::UN && undefinedLength))
        return ReadSequence(dataset, header, scope);
    if (undefinedLength && (header.vr == VR::OB || header.vr == VR::OW || header.vr == VR::OF))
        return ReadFragments(dataset, header, scope);

    // Pixel data inside an item, such as that of an icon, is an ordinary value and leaves the main
    // image alone.
    if (header.tag == tag::PixelData && scope.depth == 0)
        return ReadNativePixels(dataset, header, scope);
    // Comes before AddValue, which allocates as many bytes as it is told.
    CheckLength(header, scope);
    AddValue(dataset, header, header.length, scope);
}

void TDicomReader::ReadNativePixels(TDataset& dataset, const Header& header, const Scope& scope)
{
    // What is there of a cut-off image is worth seeing.
    const std::uint64_t offset = m_stream.GetPosition();
    const std::uint64_t available = scope.end - offset;
    // With nothing there at all the value isn't treated as cut off, and CheckLength raises the
    // fault.
    const bool isCutOff = header.length > available && available > 0;
    if (!isCutOff)
        CheckLength(header, scope);
    const TElement& element = AddValue(dataset, header, isCutOff ? available : header.length, scope);
    // The description comes from elements that are already in the data set. It gets the full
    // stated length even when bytes are missing, so that the size of a frame comes out right.
    const StoredPixels stored = DescribePixels(dataset, header.length);
    SetPixels(stored);
    const std::int64_t frameSize = stored.layout.StoredFrameSize(header.length / stored.frameCount);

    auto& frames = m_object.m_image.frames;
    frames = LocateNativeFrames({offset, header.length}, frameSize, stored.frameCount);
    // Frames that take fewer bytes than their pixels need can't be used as they are stored.
    m_object.m_image.isCompressed = !frames.empty() && std::int64_t(frames.front().Length()) < frameSize;
    m_object.m_image.offset = offset;
    // Pixels that stay in the file are still in its byte order, so whoever reads a frame has to
    // turn them round. Loaded ones were turned round by AddValue.
    if (header.encoding == DicomEncoding::ExplicitBig && !element.IsLoaded())
        m_object.m_image.swapSize = element.GetSwapSize();

    m_hasWholeImage = !isCutOff;
    if (!isCutOff)
        return;
    // The frames were placed as if the value were whole. With an offset of 1000, three frames of
    // 100 bytes and 150 bytes available, the one at 1200 goes, and the one at 1100 is shortened to
    // 50 below.
    std::erase_if(
        frames, [&](const FrameLocation& frame) { return frame.ranges[0].offset >= offset + available; });
    ByteRange& last = frames.back().ranges[0];
    last.length = std::min(last.length, offset + available - last.offset);
    // Raised last, when the element and the frames that are there have been stored.
    Fail(InvalidLengthMessage(header.tag));
}

void TDicomReader::ReadSequence(TDataset& dataset, const Header& header, const Scope& scope)
{
    const bool undefinedLength = header.length == kUndefinedLength;
    // Without a length the sequence may reach to the end of what surrounds it.
    const qint64 end = undefinedLength ? scope.end : m_stream.GetPosition() + header.length;

    std::unique_ptr<TElement> element(new TElement(header.tag, VR::SQ));
    element->m_owner = &dataset;
    element->m_sequence = std::make_unique<TSequence>();
    TSequence& sequence = *element->m_sequence;
    sequence.m_owner = &dataset;
    sequence.m_undefinedLength = undefinedLength;
    // Appended before any item is read, so that the items before a fault stay in the object. The
    // reference to the sequence holds, because the element doesn't move when the list grows.
    dataset.m_elements.push_back(std::move(element));

    // Fewer than 4 bytes can't even hold a tag, so a lenient reader skips them.
    if (!undefinedLength && header.length < 4 && !m_checks.sequenceEnds)
        return m_stream.Seek(end);

    // A strict reader goes on looking for the delimiter at the end of the scope, and fails if it
    // isn't there.
    while (m_stream.GetPosition() < end || (undefinedLength && m_checks.sequenceEnds)) {
        const qint64 position = m_stream.GetPosition();
        const DicomTag tag = ReadTag(header.encoding);
        if (undefinedLength && tag == tag::SequenceDelimitationItem) {
            if (ReadUInt32(header.encoding) != 0 && m_checks.sequenceEnds)
                Fail(QStringLiteral("Item Delimitation Error!"));
            return;
        }
        if (tag != tag::Item) {
            if (!undefinedLength || m_checks.sequenceEnds)
                Fail(QStringLiteral("Sequence Error!"));
            // The sequence lacks its delimiter. The tag is given back, to be read as the next
            // element behind the sequence.
            return m_stream.Seek(position);
        }

        const std::uint32_t length = ReadUInt32(header.encoding);
        // The item joins the sequence before its contents are read, and so keeps its elements if
        // they break off.
        TDataset& item = *sequence.m_items.emplace_back(std::make_unique<TDataset>());
        item.m_parent = &dataset;
        item.m_filePosition = position;
        item.m_undefinedLength = length == kUndefinedLength;
        const qint64 itemEnd = m_stream.GetPosition() + length;
        // Items of an unknown value are asked one by one for their encoding. An item that claims
        // to reach 420 in a sequence ending at 400 is held to 400. It counts as unbounded only
        // when the item, its sequence and everything around them lack a length; then its end is
        // merely that of the stream.
        ReadDataset(item,
            {.encoding = header.isUnknown ? FindEncoding(header.encoding) : header.encoding,
                .end = item.m_undefinedLength || (!undefinedLength && itemEnd > end) ? end : itemEnd,
                .depth = scope.depth + 1,
                .undefinedLength = item.m_undefinedLength,
                .isBounded = !item.m_undefinedLength || !undefinedLength || scope.isBounded});
    }
    // The stream ends within the sequence, of which further items may be missing.
    if (undefinedLength && !scope.isBounded)
        Fail(QStringLiteral("Unexpected End of File!"));
}

void TDicomReader::ReadFragments(TDataset& dataset, const Header& header, const Scope& scope)
{
    const bool isMainImage = header.tag == tag::PixelData && scope.depth == 0;
    // Must come before the walk, which measures the offset table by the number of frames.
    if (isMainImage)
        SetPixels(DescribePixels(dataset));

    FragmentList list;
    const qint64 start = m_stream.GetPosition();
    qint64 end = start;
    std::optional<EDicomException> fault;
    try {
        // Notes where the fragments lie and skips their contents. The end is kept up to date item
        // by item, so it is right after a fault too.
        WalkFragments(header, scope, list, end);
    } catch (const EDicomException& error) {
        // The whole frames of a cut-off value are worth keeping.
        if (list.fragments.empty())
            throw;
        fault = error;
    }

    // Kept now, because adding the value and looking into fragments move the stream.
    qint64 next = m_stream.GetPosition();
    m_stream.Seek(start);
    // The value runs from the offset table to the end of the last item, without the sequence
    // delimiter.
    AddValue(dataset, header, end - start, scope);
    if (isMainImage) {
        const int frameCount = m_object.m_image.frameCount;
        if (m_checks.offsetTables && !IsOffsetTableValid(list, frameCount))
            Fail(QStringLiteral("Frame Offset Table is invalid"));
        // Lets the search for frames look at the first bytes of a fragment in the stream.
        list.startsPicture = [this](const ByteRange& fragment) { return StartsPicture(fragment); };
        m_object.m_image.isEncapsulated = m_object.m_image.isCompressed = true;
        m_object.m_image.offset = start;
        m_object.m_image.frames = LocateCompressedFrames(list, frameCount);
        if (!list.fragments.empty())
            TakeSignOfStream(list.fragments.front());
        // With all frames there the value counts as whole, and the elements are read on from the
        // end of the last fragment.
        if (fault && m_options.lenient && HasAllFrames(list)) {
            fault.reset(); // only the delimiter is missing
            next = end;
        }
        m_hasWholeImage = !fault;
    }
    m_stream.Seek(next);
    if (fault)
        throw *fault;
}

// Collects the items up to the delimiter. The first one is the offset table.
void TDicomReader::WalkFragments(const Header& header, const Scope& scope, FragmentList& list, qint64& end)
{
    for (bool isTable = true;; isTable = false) {
        const DicomTag tag = ReadTag(header.encoding);
        // Bears the tag of the pixel data, so that a message from CheckLength names that element
        // and not the item.
        const Header item = {header.tag, VR::OB, ReadUInt32(header.encoding), header.encoding};
        if (tag == tag::SequenceDelimitationItem && (item.length == 0 || !m_checks.sequenceEnds))
            return;
        if (tag != tag::Item)
            Fail(QStringLiteral("Invalid Stream!"));
        CheckLength(item, scope);

        const qint64 offset = m_stream.GetPosition();
        // Set after the length was checked, so a fragment that is cut off doesn't count towards
        // the end.
        end = offset + item.length;
        if (!isTable) {
            list.fragments.push_back({std::uint64_t(offset), item.length});
        } else if (header.tag == tag::PixelData && item.length > 0) {
            // One 32-bit offset per frame: 10 frames need exactly 40 bytes. A table of another
            // size leaves the list of offsets empty when reading leniently.
            const bool complete = item.length == std::uint64_t(m_object.m_image.frameCount) * 4;
            if (!complete && m_checks.offsetTables)
                Fail(InvalidLengthMessage(header.tag));
            for (int i = 0; complete && i < m_object.m_image.frameCount; ++i)
                list.frameOffsets.push_back(ReadUInt32(header.encoding));
        }
        // Skips the fragment, or a table that wasn't read.
        m_stream.Seek(end);
    }
}

bool TDicomReader::StartsPicture(const ByteRange& fragment)
{
    // Zeros take the place of bytes that the stream lacks, and so match neither marker. The stream
    // isn't put back here; ReadFragments does that at its end.
    char marker[4] = {};
    m_stream.Seek(fragment.offset);
    m_stream.Read(marker, sizeof marker);
    const QByteArrayView bytes(marker, sizeof marker);
    return bytes.startsWith("\xFF\xD8") || bytes.startsWith("\xFF\x4F\xFF\x51"); // JPEG, JPEG 2000
}

// Some writers compress signed samples, and describe them as unsigned: values below zero would be the highest
// ones. A stream of as many bits as are described, though, holds unsigned samples under a wrong name.
void TDicomReader::TakeSignOfStream(const ByteRange& fragment)
{
    constexpr int kPrecision = 42; // place of the bits per sample in the stream
    char begin[kPrecision + 1] = {};
    m_stream.Seek(fragment.offset);
    m_stream.Read(begin, std::min<qint64>(fragment.length, sizeof begin));
    PixelDescription& pixels = m_object.m_image.pixels;
    // The lower 7 bits hold the number of bits less one, and the top bit is the sign: 0x8B means
    // 12 bits, signed.
    const int bits = (begin[kPrecision] & 0x7F) + 1;
    const bool isSigned = QByteArrayView(begin, 4) == "\xFF\x4F\xFF\x51" && (begin[kPrecision] & 0x80);
    // A signed stream of 16 bits for 12 stored and 16 allocated ones is taken over. One of 12 bits
    // for 12 stored ones isn't. From 16 bits on the sign counts even when the numbers of bits
    // agree.
    if (!isSigned || pixels.isSigned || pixels.samplesPerPixel != 1 || bits > pixels.bitsAllocated
        || (bits <= pixels.bitsStored && bits < 16))
        return;
    pixels.isSigned = true;
    pixels.bitsStored = bits;
    pixels.highBit = bits - 1;
    TDataset& header = m_object.Data(); // other elements have the sign of the pixels, too
    // The data set has to say the same as the pixel description.
    header.SetInt(tag::BitsStored, pixels.bitsStored);
    header.SetInt(tag::HighBit, pixels.highBit);
    header.SetInt(tag::PixelRepresentation, 1);
}

bool TDicomReader::EndsPicture(const ByteRange& fragment)
{
    // Four bytes leave room for the two of the end marker and two zeros of padding, as in FF D9 00
    // 00.
    QByteArray tail(std::min<qint64>(fragment.length, 4), Qt::Uninitialized);
    m_stream.Seek(fragment.offset + fragment.length - tail.size());
    ReadExactly(tail.data(), tail.size());
    while (tail.endsWith('\0'))
        tail.chop(1);
    return tail.endsWith("\xFF\xD9"); // JPEG of all kinds
}

// Whether all frames are there of a value that ends without its delimiter.
bool TDicomReader::HasAllFrames(const FragmentList& list)
{
    // Needs at least one fragment, which ReadFragments ensures by passing on a fault that came
    // before the first. A picture with a known start must also have its end marker; for other
    // kinds each frame must be one fragment.
    const auto frameCount = static_cast<std::size_t>(m_object.m_image.frameCount);
    return m_object.m_image.frames.size() == frameCount
        && (StartsPicture(list.fragments.front()) ? EndsPicture(list.fragments.back())
                                                  : list.fragments.size() == frameCount);
}

// The length is given apart from the header, whose own may be undefined or reach beyond the bytes
// that are there. The element joins the data set only after its bytes were read, so a fault in
// here adds nothing.
TElement& TDicomReader::AddValue(TDataset& dataset, const Header& header, qint64 length, const Scope& scope)
{
    std::unique_ptr<TElement> element(new TElement(header.tag, header.vr));
    element->m_owner = &dataset;
    element->m_undefinedLength = header.length == kUndefinedLength;
    const bool isBigEndian = header.encoding == DicomEncoding::ExplicitBig;
    const bool isMainImage = header.tag == tag::PixelData && scope.depth == 0;

    if (isMainImage && m_file && !m_options.loadPixelData) {
        const qint64 offset = m_stream.GetPosition();
        element->m_fileValue = std::make_shared<DicomFileValue>(
            m_file->fileName(), TFileMark(*m_file, offset), offset, length, isBigEndian);
        // The object shares the value with the element, to read frames from the file later.
        m_object.m_image.file = element->m_fileValue;
        m_stream.Seek(m_stream.GetPosition() + length);
    } else {
        // The size from the header goes first: it is set for representations that are stored as
        // UN.
        const int swapSize = header.swapSize ? header.swapSize : element->GetSwapSize();
        QByteArray& data = element->m_data;
        data = QByteArray(length, Qt::Uninitialized);
        ReadExactly(data.data(), length);
        if (m_checks.valueSizes && length % VRUnit(header.vr) != 0)
            Fail(QStringLiteral("Data Size error!"));
        // Between the numbers of a fragmented value stand the tags and lengths of its items, so it
        // can't be turned round in one run.
        if (isBigEndian && element->m_undefinedLength)
            SwapFragments(data, swapSize, true);
        else if (isBigEndian)
            SwapNumbers(data.data(), length, swapSize);
    }
    // Pixel data of odd length has its pad byte all the same.
    if (isMainImage && length % 2 != 0 && m_stream.GetPosition() < scope.end)
        m_stream.Seek(m_stream.GetPosition() + 1);
    return *dataset.m_elements.emplace_back(std::move(element));
}

// WalkFragments and HasAllFrames rely on the number of frames set here.
void TDicomReader::SetPixels(const StoredPixels& pixels)
{
    m_object.m_image.pixels = pixels.layout;
    m_object.m_image.frameCount = pixels.frameCount;
}

// How many bytes of its last element an item may lack: some writers count too few.
int TDicomReader::GetItemOverrun(const Scope& scope) const
{
    // The main data set gets no such tolerance, as there is no item length that could be wrong.
    return scope.depth > 0 && !m_checks.itemEnds ? 4 : 0;
}

void TDicomReader::CheckLength(const Header& header, const Scope& scope)
{
    if (header.length % 2 != 0 && m_checks.evenLengths)
        Fail(QStringLiteral("Uneven Element Length!"));
    // Added in 64 bits, so that a length close to 4 GB doesn't wrap round to a small position.
    const qint64 end = m_stream.GetPosition() + header.length;
    // In an item that ends at 200, a value up to 202 passes if the bytes at 200 don't look like an
    // element or a delimiter. If they do, the length of the item is right and that of the value is
    // wrong.
    const bool isItemTooShort = end > scope.end && end <= scope.end + GetItemOverrun(scope)
        && !ContinuesAt(scope.end, {scope.encoding, m_stream.GetSize()});
    if (end > m_stream.GetSize() || (end > scope.end && !isItemTooShort))
        Fail(InvalidLengthMessage(header.tag));
}

// Some writers fill the last block of a file with zeros.
bool TDicomReader::SkipPadding(const TDataset& dataset, qint64 end)
{
    const qint64 start = m_stream.GetPosition();
    // Fewer than 8 remaining bytes are judged together with these zeros.
    char bytes[8] = {};
    m_stream.Read(bytes, std::min<qint64>(end - start, sizeof bytes));
    const auto isZero = [](char c) { return c == 0; };
    if (!std::ranges::all_of(bytes, isZero)) {
        m_stream.Seek(start);
        return false;
    }
    while (m_stream.GetPosition() < end) {
        // Cleared in each round, so that a short last block isn't judged by bytes of the one
        // before.
        char block[4096] = {};
        m_stream.Read(block, std::min<qint64>(end - m_stream.GetPosition(), sizeof block));
        if (!std::ranges::all_of(block, isZero))
            Fail(QStringLiteral("Invalid Stream!"));
    }
    // A stream of nothing but zeros is no object, not an empty one.
    if (dataset.GetCount() == 0)
        Fail(QStringLiteral("Invalid Stream!"));
    return true;
}

// A short read is a fault, and its position is behind the bytes that were still there.
void TDicomReader::ReadExactly(char* target, qint64 count)
{
    if (m_stream.Read(target, count) != count)
        Fail(QStringLiteral("Unexpected End of File!"));
}

std::uint16_t TDicomReader::ReadUInt16(DicomEncoding encoding)
{
    char bytes[2];
    ReadExactly(bytes, sizeof bytes);
    return encoding == DicomEncoding::ExplicitBig ? qFromBigEndian<quint16>(bytes)
                                                  : qFromLittleEndian<quint16>(bytes);
}

std::uint32_t TDicomReader::ReadUInt32(DicomEncoding encoding)
{
    char bytes[4];
    ReadExactly(bytes, sizeof bytes);
    return encoding == DicomEncoding::ExplicitBig ? qFromBigEndian<quint32>(bytes)
                                                  : qFromLittleEndian<quint32>(bytes);
}

DicomTag TDicomReader::ReadTag(DicomEncoding encoding)
{
    // Read in a statement of its own, because C++ doesn't fix the order in which arguments are
    // evaluated, and the group comes first in the stream.
    const std::uint16_t group = ReadUInt16(encoding);
    return MakeTag(group, ReadUInt16(encoding));
}

// Records where the stream stands at the call. ReadByTrying ranks its attempts by this position,
// so moving the stream before failing would change which syntax is taken for the likeliest.
void TDicomReader::Fail(const QString& message) const
{
    throw EDicomException(message, m_stream.GetPosition());
}
