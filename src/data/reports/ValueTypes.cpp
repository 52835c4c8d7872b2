/*
 * Joins each value type to a function that reads its value from a dataset and one that gives it as
 * HTML. Both stand in one table whose index is the ValueType, so GetRow and ToValueType convert
 * between the two by position alone. Readers fill the fields of a ContentItem, and the show
 * functions later work from those fields without the dataset. What a field such as text means
 * therefore depends on the type, and the two functions of a row must agree on it.
 */
#include "data/reports/ValueTypes.h"

#include "data/reports/SOPClassNames.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/frames/ImageNumbers.h"
#include "foundation/identity/PersonName.h"
#include "foundation/texts/DisplayText.h"

#include <QRegularExpression>

namespace {

// Null both when the sequence is missing and when it has no items, so callers need one test. The
// result points into the dataset and must not outlive it.
const TDataset* FirstItem(const TDataset& data, DicomTag tag)
{
    const TSequence* sequence = data.GetSequence(tag);
    return sequence && sequence->GetCount() > 0 ? &sequence->GetItem(0) : nullptr;
}

// Blanks around a text belong to it, so it isn't read by GetString.
bool ReadText(const TDataset& data, ContentItem& item)
{
    const TElement* element = data.Find(tag::TextValue);
    item.text = element ? element->GetAsString() : QString();
    return true;
}

template <DicomTag tag> bool ReadString(const TDataset& data, ContentItem& item)
{
    item.text = data.GetString(tag);
    return true;
}

// Keeps all codes for ShowCode, and the first one also by itself for those who need just one.
bool ReadCodeValue(const TDataset& data, ContentItem& item)
{
    item.codes = ReadCodes(data, tag::ConceptCodeSequence);
    item.code = item.codes.empty() ? BasicCode() : item.codes.front();
    return true;
}

// The sequence is empty when the measurement failed.
bool ReadNumber(const TDataset& data, ContentItem& item)
{
    // Without a measured value, text and unit stay empty and ShowNumber gives nothing. The result
    // is still true, so a failed measurement doesn't make the report incomplete.
    if (const TDataset* value = FirstItem(data, tag::MeasuredValueSequence)) {
        item.text = value->GetString(tag::NumericValue);
        item.code = ReadCode(*value, tag::MeasurementUnitsCodeSequence);
    }
    return true;
}

// The numbers are pairs of x and y. With five numbers the loop stops after two points, as the
// fifth has no partner. A number that can't be read becomes 0.
bool ReadCoordinates(const TDataset& data, ContentItem& item)
{
    item.text = data.GetString(tag::GraphicType);
    const TElement* element = data.Find(tag::GraphicData);
    for (int i = 0; element && i + 1 < element->GetVM(); i += 2)
        item.points.emplace_back(element->AsFloat(i).value_or(0), element->AsFloat(i + 1).value_or(0));
    if (std::ranges::all_of(item.points, [](auto p) { return CanImageHave(imagenumber::Place, p); }))
        return true;
    // One impossible point drops them all, since a shape with some of its points missing would be
    // a different shape. The kind in item.text stays, so it can still be shown.
    item.points.clear();
    return false;
}

bool ReadReference(const TDataset& data, ContentItem& item)
{
    const TDataset* object = FirstItem(data, tag::ReferencedSOPSequence);
    if (!object)
        return true;
    item.sopClassUID = object->GetString(tag::ReferencedSOPClassUID);
    item.sopInstanceUID = object->GetString(tag::ReferencedSOPInstanceUID);
    // The same tag is used on two levels: the outer sequence names the image, and the one within
    // its item names the presentation state.
    const TDataset* state = FirstItem(*object, tag::ReferencedSOPSequence);
    item.hasPresentationState = state && state->HasValue(tag::ReferencedSOPInstanceUID);
    return true;
}

bool ReadContainer(const TDataset& data, ContentItem& item)
{
    item.text = data.GetString(tag::ContinuityOfContent);
    return true;
}

// An entry that can't be read becomes 0. Places count from 1, so FindItem later refuses such a
// path instead of finding a wrong item.
bool ReadPosition(const TDataset& data, ContentItem& item)
{
    const TElement* element = data.Find(tag::ReferencedContentItemIdentifier);
    for (int i = 0; element && i < element->GetVM(); ++i)
        item.position.push_back(static_cast<int>(element->AsInt(i).value_or(0)));
    return true; // the item at that place is looked up when all are read
}

// "Head (T-D1100, SRT)"
QString FullCode(const BasicCode& code)
{
    QStringList details{code.value, code.scheme, code.version};
    // Removes empty parts, so a code without a version doesn't end in a stray comma.
    details.removeAll(QString());
    return ToMarkup(code.meaning)
        + (details.isEmpty() ? QString()
                             : QStringLiteral(" (%1)").arg(ToMarkup(details.join(QStringLiteral(", ")))));
}

QString Underlined(const QString& markup)
{
    return QStringLiteral("<u>%1</u>").arg(markup);
}

QString UnderlinedInText(const QString& markup, ValueForm form)
{
    return form.isSeparate ? markup : Underlined(markup);
}

// Within a line the text is put in quotes and its line breaks become paragraph marks; otherwise
// they stay real breaks. An empty text gets no quotes.
QString ShowText(const ContentItem& item, ValueForm form)
{
    return form.isInline && !item.text.isEmpty() ? QStringLiteral("&quot;%1&quot;").arg(ToMarkup(item.text))
                                                 : ToMarkup(item.text, true);
}

// In a paragraph of its own a code is given in full, elsewhere just its meaning. Codes that are
// wholly empty are left out, so they leave no commas behind.
QString ShowCode(const ContentItem& item, ValueForm form)
{
    QStringList codes;
    for (const BasicCode& code : item.codes)
        if (!code.IsEmpty())
            codes << (form.isSeparate ? FullCode(code) : Underlined(ToMarkup(code.meaning)));
    return codes.join(QStringLiteral(", "));
}

// Plain counts have the unit 1.
QString ShowNumber(const ContentItem& item, ValueForm)
{
    // The unit is the value of its code, such as "mm", not its meaning: "5" with "mm" gives "5
    // mm", and "3" with the unit 1 gives "3". Trimming removes the blank when either part is
    // missing.
    const QString unit = item.code.value == u'1' ? QString() : item.code.value;
    if (item.text.isEmpty() && unit.isEmpty())
        return {};
    return Underlined(ToMarkup((item.text + u' ' + unit).trimmed()));
}

// The converter is a template argument, so each use is a plain function that fits the show pointer
// of a row. It isn't called for empty texts.
template <QString (*toDisplayText)(const QString&)>
QString ShowString(const ContentItem& item, ValueForm form)
{
    return item.text.isEmpty() ? QString() : UnderlinedInText(ToMarkup(toDisplayText(item.text)), form);
}

QString AsItIs(const QString& text)
{
    return text;
}

// "POLYLINE" as "Polyline".
QString ShowKind(const ContentItem& item, ValueForm)
{
    static const std::pair<const char*, const char*> kinds[] = {{"POINT", "Point"},
        {"MULTIPOINT", "MultiPoint"}, {"POLYLINE", "Polyline"}, {"POLYGON", "Polygon"}, {"CIRCLE", "Circle"},
        {"ELLIPSE", "Ellipse"}, {"ELLIPSOID", "Ellipsoid"}};
    for (const auto& [term, name] : kinds)
        if (item.text == QLatin1String(term))
            return QLatin1String(name);
    // A kind that isn't listed is shown as "Unknown", while ShowTimes gives nothing for one.
    return item.text.isEmpty() ? QString() : QStringLiteral("Unknown");
}

QString ShowTimes(const ContentItem& item, ValueForm)
{
    static const std::pair<const char*, const char*> kinds[] = {{"POINT", "Point"},
        {"MULTIPOINT", "Multiple Points"}, {"SEGMENT", "Segment"}, {"MULTISEGMENT", "Multiple Segments"},
        {"BEGIN", "Begin"}, {"END", "End"}};
    for (const auto& [term, name] : kinds)
        if (item.text == QLatin1String(term))
            return QLatin1String(name);
    return {};
}

QString ShowObject(const ContentItem& item, ValueForm)
{
    return item.sopClassUID.isEmpty() ? QString() : Underlined(UIDToName(item.sopClassUID).toHtmlEscaped());
}

QString ShowImage(const ContentItem& item, ValueForm)
{
    // Either UID is enough to show something. With the instance alone the result is "unknown
    // image".
    if (item.sopClassUID.isEmpty() && item.sopInstanceUID.isEmpty())
        return {};
    const QString modality = UIDToModalityCode(item.sopClassUID);
    return Underlined((modality.isEmpty() ? QStringLiteral("unknown") : modality) + QStringLiteral(" image")
        + (item.hasPresentationState ? QStringLiteral(" with GSPS") : QString()));
}

QString ShowNothing(const ContentItem&, ValueForm)
{
    return {};
}

QString ShowUnknown(const ContentItem&, ValueForm)
{
    return QStringLiteral("<i>Unknown Value Type</i>");
}

// The link leads somewhere only if the page marks the target with the same name, content_item_ and
// the item's number.
QString ShowLink(const ContentItem& item, ValueForm)
{
    return item.referencedNumber == 0
        ? QStringLiteral("<i>Content Item is missing</i>")
        : QStringLiteral("Content Item <a href=\"#content_item_%1\">by-reference</a>")
              .arg(item.referencedNumber);
}

// The rows stand in the order of ValueType.
constexpr ValueTypeRow kRows[] = {
    {"", "Unknown Value Type", [](const TDataset&, ContentItem&) { return false; }, ShowUnknown},
    {"TEXT", "Text", ReadText, ShowText},
    {"CODE", "Code", ReadCodeValue, ShowCode},
    {"NUM", "Number", ReadNumber, ShowNumber},
    {"DATETIME", "Date/Time", ReadString<tag::DateTime>, ShowString<DateTimeToDisplayText>},
    {"DATE", "Date", ReadString<tag::Date>, ShowString<DicomDateToDisplayText>},
    {"TIME", "Time", ReadString<tag::Time>, ShowString<DicomTimeToDisplayText>},
    {"UIDREF", "UID Reference", ReadString<tag::UID>, ShowString<AsItIs>},
    {"PNAME", "Person Name", ReadString<tag::PersonName>, ShowString<PersonNameToDisplayText>},
    {"SCOORD", "Spatial Coordinates", ReadCoordinates, ShowKind},
    {"SCOORD3D", "Spatial Coordinates", ReadString<tag::GraphicType>, ShowKind},
    {"TCOORD", "Temporal Coordinates", ReadString<tag::TemporalRangeType>, ShowTimes},
    {"COMPOSITE", "Composite Object", ReadReference, ShowObject},
    {"IMAGE", "Image", ReadReference, ShowImage},
    {"WAVEFORM", "Waveform", ReadReference, ShowObject},
    {"CONTAINER", "Container", ReadContainer, ShowNothing},
    {"", "", ReadPosition, ShowLink},
};

}

// Doesn't check the index, so a new ValueType needs a row at the same position.
const ValueTypeRow& GetRow(ValueType type)
{
    return kRows[static_cast<int>(type)];
}

// The first and last rows have no term. Refusing an empty term keeps it from matching them, and an
// item without a type becomes Unknown.
ValueType ToValueType(const QString& term)
{
    const auto row = std::ranges::find_if(kRows,
        [&](const ValueTypeRow& known) { return !term.isEmpty() && term == QLatin1String(known.term); });
    return row == std::end(kRows) ? ValueType::Unknown : static_cast<ValueType>(row - kRows);
}

BasicCode ReadCode(const TDataset& data, std::uint32_t sequence)
{
    const std::vector<BasicCode> codes = ReadCodes(data, sequence);
    return codes.empty() ? BasicCode() : codes.front();
}

std::vector<BasicCode> ReadCodes(const TDataset& data, std::uint32_t sequence)
{
    std::vector<BasicCode> codes;
    if (const TSequence* const items = data.GetSequence(sequence))
        for (const auto& item : *items) {
            // Long codes stand under tags of their own. The ordinary tag is tried first, then the
            // others until one has a value. Items without any code still get an entry, so the
            // result has one for each item.
            QString value = item->GetString(tag::CodeValue);
            for (const DicomTag longer : {tag::LongCodeValue, tag::URNCodeValue})
                if (value.isEmpty())
                    value = item->GetString(longer);
            codes.push_back({value, item->GetString(tag::CodingSchemeDesignator),
                item->GetString(tag::CodingSchemeVersion), item->GetString(tag::CodeMeaning)});
        }
    return codes;
}

QString ToMarkup(const QString& text, bool withLines)
{
    // The pairs come before the single characters, so "\r\n" counts as one break and not two.
    static const QRegularExpression lineBreak(QStringLiteral("\r\n|\n\r|\r|\n"));
    // Escaping has to come first; otherwise the inserted tags would be escaped as well and appear
    // as text.
    return text.toHtmlEscaped().replace(
        lineBreak, withLines ? QStringLiteral("<br>\n") : QStringLiteral("&para;"));
}

QString DateTimeToDisplayText(const QString& dateTime)
{
    constexpr int kDateLength = 8;
    // Up to eight characters can only be a date, perhaps without day or month.
    if (dateTime.size() <= kDateLength)
        return DicomDateToDisplayText(dateTime);
    static const QRegularExpression zone(QStringLiteral("[+-]\\d{4}$"));
    const auto match = zone.match(dateTime);
    // For "20240302120500+0100" the rest after the date is "120500+0100"; taking off the five
    // characters of the zone leaves "120500". Without a zone the captured length is 0 and nothing
    // is taken off.
    const QString time = dateTime.mid(kDateLength).chopped(match.capturedLength());
    QStringList parts{
        DicomDateToDisplayText(dateTime.first(kDateLength)), DicomTimeToDisplayText(time), match.captured()};
    // Removes empty parts, so that a missing zone leaves no blank at the end.
    parts.removeAll(QString());
    return parts.join(u' ');
}
