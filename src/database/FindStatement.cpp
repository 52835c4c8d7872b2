/*
 * Turns a DICOM query into an SQL statement, and the rows that it returns into DICOM answers. The
 * constructor reads the request twice: each element asks for a column, and each one with a value
 * may also restrict the rows. Text then writes the statement, and ReadAnswer reads a row by
 * position, so the order of the selected columns must match the order of the fields. Attributes
 * that the database can't answer are remembered and returned empty.
 */
#include "database/FindStatement.h"

#include "database/Schema.h"
#include "foundation/dicom/DicomDateTime.h"
#include "foundation/identity/IDService.h"
#include "interfaces/ImageNames.h"

#include <map>

namespace {

constexpr DicomTag kLevel = 0x00080052;
constexpr DicomTag kModalities = 0x00080061;
constexpr DicomTag kIcons = 0x00880200;
constexpr DicomTag kStudyState = 0x79270100;
constexpr DicomTag kImageFile = 0x79270003;

// Indexed by ImageLevel from patient to image, as are kTables and the lists of links and orders
// further down. All of them must keep that order.
const char* const kAliases[] = {"pat", "stud", "ser", "inst"};
const char* const kTables[] = {"dicpat", "dicstud", "dicseries", "dicinstance"};

// Where the database keeps an attribute. Name() gives the column with the alias of its table, such
// as "stud.tag00080020", so it is valid only in a statement that uses these aliases.
struct AttributeColumn
{
    ImageLevel level;
    SchemaColumn column;

    QString Name() const
    {
        return QLatin1String(kAliases[static_cast<int>(level)]) + u'.' + QLatin1String(column.name);
    }
};

std::map<DicomTag, AttributeColumn> MakeColumns()
{
    std::map<DicomTag, AttributeColumn> columns;
    // Goes from the patient down, and try_emplace keeps the first entry. A tag that several tables
    // have therefore belongs to the highest level.
    for (int level = 0; level < 4; ++level)
        for (const SchemaColumn& column : FindSchemaTable(kTables[level]).columns)
            if (const auto tag = column.Tag())
                columns.try_emplace(*tag, AttributeColumn{static_cast<ImageLevel>(level), column});
    // Lets a condition on the modalities of a study test the modality of its series. For answers,
    // ExpressionOf finds the computed list of modalities first.
    columns.try_emplace(kModalities, columns.at(tag::Modality));
    return columns;
}

const AttributeColumn* FindColumn(DicomTag tag)
{
    // Built at the first call and never changed afterwards, so the pointers that are handed out
    // stay valid.
    static const std::map<DicomTag, AttributeColumn> columns = MakeColumns();
    const auto found = columns.find(tag);
    return found == columns.end() ? nullptr : &found->second;
}

// "@" and the label of the disc, when the images of the series are nowhere else.
#define MEDIUM_OF(series)                                                                                    \
    "IIF(EXISTS (SELECT 1 FROM dicinstance i WHERE i.dicserid = " series                                     \
    ".id AND COALESCE(i.archivestatus, 0) <> 80), '', "                                                      \
    "COALESCE((SELECT FIRST 1 '@' || j.medialabel FROM dicinstance i JOIN archivejob j ON j.id = "           \
    "i.archivejobid "                                                                                        \
    "WHERE i.dicserid = " series ".id), ''))"

// Attributes that are found out when they are asked for.
struct ComputedAttribute
{
    // Looked up before the columns of the schema, so an entry here takes precedence over a column
    // with the same tag.
    DicomTag tag;
    ImageLevel level; // and below
    const char* expression;
};

// The expressions use the aliases of the statement around them. The level of an entry is the
// highest one at which its alias is there: a count that uses stud.id can't be asked for at patient
// level. The modalities are joined by a backslash, which separates multiple values in DICOM.
const ComputedAttribute kComputed[] = {
    {0x00201200, ImageLevel::Patient, "(SELECT COUNT(*) FROM dicstud s WHERE s.dicpatid = pat.id)"},
    {0x00201202, ImageLevel::Patient,
        "(SELECT COUNT(*) FROM dicstud s JOIN dicseries x ON x.dicstudid = s.id WHERE s.dicpatid = pat.id)"},
    {0x00201204, ImageLevel::Patient,
        "(SELECT COUNT(*) FROM dicstud s JOIN dicinstance x ON x.dicstudid = s.id WHERE s.dicpatid = "
        "pat.id)"},
    {0x00201206, ImageLevel::Study, "(SELECT COUNT(*) FROM dicseries x WHERE x.dicstudid = stud.id)"},
    {0x00201208, ImageLevel::Study, "(SELECT COUNT(*) FROM dicinstance x WHERE x.dicstudid = stud.id)"},
    {0x00201209, ImageLevel::Series, "(SELECT COUNT(*) FROM dicinstance x WHERE x.dicserid = ser.id)"},
    {kModalities, ImageLevel::Study,
        "(SELECT LIST(DISTINCT x.tag00080060, '\\') FROM dicseries x WHERE x.dicstudid = stud.id)"},
    {0x79270001, ImageLevel::Study,
        "(SELECT LIST(x.seriesfilename || " MEDIUM_OF("x") ") FROM dicseries x WHERE x.dicstudid = stud.id)"},
    {0x79270002, ImageLevel::Series, "ser.seriesfilename || " MEDIUM_OF("ser")},
    {kImageFile, ImageLevel::Image,
        "ser.seriesfilename || '.' || inst.fileext || IIF(inst.archivestatus = 80, COALESCE((SELECT '@' || "
        "j.medialabel "
        "FROM archivejob j WHERE j.id = inst.archivejobid), ''), '')"},
};

// What rows show without being asked: their requests leave binary numbers out.
const std::pair<DicomTag, ImageLevel> kAlwaysAnswered[] = {
    {kStudyState, ImageLevel::Study}, {tag::Rows, ImageLevel::Image}, {tag::Columns, ImageLevel::Image}};

// Empty when the attribute is unknown or belongs to a lower level than the one asked for, since a
// patient has no single value for something of its studies.
QString ExpressionOf(DicomTag tag, ImageLevel level)
{
    for (const ComputedAttribute& attribute : kComputed)
        if (attribute.tag == tag && attribute.level <= level)
            return QLatin1String(attribute.expression);
    const AttributeColumn* column = FindColumn(tag);
    return column && column->level <= level ? column->Name() : QString();
}

// "I0001267.26" has the number of the image in decimal figures.
QString ImageFileName(const QString& text)
{
    // For "I0001267.26@A1" this is "26". The name is made from "I0001267" and 26, and the rest,
    // "@A1", is put back unchanged. Only the first dot divides, so dots in a label survive.
    const QString number = text.section(u'.', 1).section(u'@', 0, 0);
    return InstanceFileName(text.section(u'.', 0, 0), number.toInt())
        + text.section(u'.', 1).mid(number.size());
}

QVariant DateOf(const QString& text)
{
    return QDateTime(DicomDateToDate(text), QTime(0, 0), Qt::UTC);
}

QVariant TimeOf(const QString& text)
{
    return TimeToDicomTime(DicomTimeToTime(text));
}

// A value, "from-", "-to" or "from-to".
void AddRange(
    TSqlFilter& filter, const QString& column, const QString& text, QVariant (*convert)(const QString&))
{
    // "20240101-20240131" gives both bounds and "20240101-" just the lower one. A single value is
    // used for both, which amounts to equality. A lone "-" adds no condition.
    try {
        const QString from = text.section(u'-', 0, 0).trimmed();
        const QString to = text.contains(u'-') ? text.section(u'-', 1).trimmed() : from;
        if (!from.isEmpty())
            filter.Add(column + QStringLiteral(" >= %1"), convert(from));
        if (!to.isEmpty())
            filter.Add(column + QStringLiteral(" <= %1"), convert(to));
    } catch (const EDicomDateTimeException&) {
        // Without this, a date that can't be read would widen the search rather than find nothing.
        filter.Add(QStringLiteral("1 = 0")); // nothing has such a date
    }
}

void AddCondition(TSqlFilter& filter, const AttributeColumn& attribute, const TElement& element)
{
    const QString column = attribute.Name();
    if (attribute.column.type == ColumnType::Integer) {
        // A value that isn't a number adds no condition.
        if (const auto number = element.AsInt())
            filter.Add(column + QStringLiteral(" = %1"), static_cast<int>(*number));
        return;
    }
    const QString text = element.GetAsString().trimmed();
    // Wildcards rule out exact comparison and ranges, so such values are matched as text. The
    // exception is a date column, for which a pattern adds no condition.
    const bool isPattern = text.contains(u'*') || text.contains(u'%') || text.contains(u'?');
    if (attribute.column.type == ColumnType::Uid && !isPattern)
        filter.Add(column + QStringLiteral(" = %1"),
            element.GetTag() == tag::SeriesInstanceUID ? StripSeriesUIDSuffix(text) : text);
    else if (attribute.column.type == ColumnType::Date && !isPattern)
        AddRange(filter, column, text, DateOf);
    else if (attribute.column.type == ColumnType::Time && !isPattern)
        AddRange(filter, column, text, TimeOf);
    else if (attribute.column.type != ColumnType::Date)
        filter.AddText(column, text, Wildcards::AnyAndOne);
}

// The dictionary of the standard doesn't cover the private group, so its types are decided here.
VR AnswerVR(DicomTag tag)
{
    if (TagGroup(tag) == 0x7927)
        return tag == kStudyState ? VR::SL : VR::LO;
    return DicomDictVR(tag);
}

std::unique_ptr<TElement> MakeElement(DicomTag tag, const TSqlQuery& row, int column)
{
    const VR vr = AnswerVR(tag);
    // A null stays an empty element; read as a number it could pass for a real 0.
    if (!IsTextVR(vr))
        return row.IsNull(column) ? TElement::CreateFromData(tag, {}, vr)
                                  : TElement::CreateFromInteger(tag, row.GetInt(column), vr);
    if (vr == VR::DA)
        return TElement::CreateFromString(tag, DateToDicomDate(row.GetDateTime(column).date()), vr);
    const QString text = row.GetText(column);
    return TElement::CreateFromString(tag, tag == kImageFile ? ImageFileName(text) : text, vr);
}

}

TFindStatement::TFindStatement(ImageLevel level, const TDataset& request)
    : m_level(level)
{
    AddFields(request);
    AddConditions(request);
}

void TFindStatement::AddFields(const TDataset& request)
{
    const auto add = [this](DicomTag tag) {
        // m_fields and m_expressions grow together, so the same index means the same attribute in
        // both. A tag that is already there isn't added again but still counts as known, so it
        // doesn't land among the unknown ones.
        const QString expression = ExpressionOf(tag, m_level);
        if (!expression.isEmpty() && std::ranges::find(m_fields, tag) == m_fields.end()) {
            m_fields.push_back(tag);
            m_expressions << expression;
        }
        return !expression.isEmpty();
    };
    for (const auto& element : request)
        if (!add(element->GetTag()))
            m_unknown.emplace_back(element->GetTag(), element->GetVR());
    for (const auto& [tag, level] : kAlwaysAnswered)
        if (level <= m_level)
            add(tag);
}

void TFindStatement::AddConditions(const TDataset& request)
{
    // Those of lower levels must hold together: a study of that date with a series of that modality.
    TSqlFilter below(QStringLiteral("below"));
    int deepest = static_cast<int>(m_level);
    for (const auto& element : request) {
        const AttributeColumn* column = FindColumn(element->GetTag());
        // An empty value only asks for the attribute, which AddFields has dealt with. Attributes
        // that are merely computed have no column and can't restrict the search.
        if (!column || element->GetValueLength() == 0)
            continue;
        // Columns of this level or above are part of the main statement. Those below go into a
        // nested one, where they don't multiply the rows: a study with three matching series is
        // still found once.
        AddCondition(column->level > m_level ? below : m_filter, *column, *element);
        deepest = std::max(deepest, static_cast<int>(column->level));
    }
    // At image level nothing is lower, so this return also keeps "first" from going past the end
    // of the tables.
    if (below.IsEmpty())
        return;

    static const char* const links[] = {
        "", "stud.dicpatid = pat.id", "ser.dicstudid = stud.id", "inst.dicserid = ser.id"};
    const int first = static_cast<int>(m_level) + 1;
    QString tables =
        QStringLiteral("%1 %2").arg(QLatin1String(kTables[first]), QLatin1String(kAliases[first]));
    // A patient query with a modality has its first table at the studies and its deepest at the
    // series, so dicseries is joined to dicstud. For a study query dicseries is the first table
    // itself and nothing is joined.
    for (int i = first + 1; i <= deepest; ++i)
        tables += QStringLiteral(" JOIN %1 %2 ON %3")
                      .arg(QLatin1String(kTables[i]), QLatin1String(kAliases[i]), QLatin1String(links[i]));
    // The last "%1" is appended after arg() has run, as arg() would otherwise take it for one of
    // its own. It is the place where AddNested puts the lower conditions.
    m_filter.AddNested(
        QStringLiteral("EXISTS (SELECT 1 FROM %1 WHERE %2 AND ").arg(tables, QLatin1String(links[first]))
            + "%1)",
        below);
}

QString TFindStatement::Text(int limit) const
{
    // Series and image numbers are stored as text, where "10" would come before "9", so they are
    // cast. Blank ones become null first, because an empty text can't be cast to a number.
    const char* const orders[] = {"pat.id DESC", "stud.tag00080020 DESC, stud.tag00080030 DESC",
        "CAST(NULLIF(TRIM(ser.tag00200011), '') AS INTEGER), ser.id",
        "CAST(NULLIF(TRIM(inst.tag00200013), '') AS INTEGER), inst.fileext"};
    const int level = static_cast<int>(m_level);
    // The id comes first, which is why ReadAnswer finds field i in column i + 1.
    QStringList columns(QLatin1String(kAliases[level]) + QStringLiteral(".id"));
    return QStringLiteral("SELECT ") + (limit > 0 ? QStringLiteral("FIRST %1 ").arg(limit) : QString())
        + (columns + m_expressions).join(QStringLiteral(", ")) + JoinedTables(m_level) + m_filter.Where()
        + QStringLiteral(" ORDER BY ") + QLatin1String(orders[level]);
}

// The row must come from the statement that Text of this same object wrote.
std::unique_ptr<TDataset> TFindStatement::ReadAnswer(const TSqlQuery& row) const
{
    auto answer = std::make_unique<TDataset>();
    // ISO_IR 192 is UTF-8. The loop over unknown attributes skips this tag, so that an empty one
    // from the request can't replace it.
    answer->SetString(tag::SpecificCharacterSet, QStringLiteral("ISO_IR 192"));
    for (std::size_t i = 0; i < m_fields.size(); ++i)
        answer->Put(MakeElement(m_fields[i], row, static_cast<int>(i) + 1));
    // Icons are left out altogether, while other unknown attributes come back empty with the type
    // that the request gave them.
    for (const auto& [tag, vr] : m_unknown)
        if (tag != tag::SpecificCharacterSet && tag != kIcons)
            answer->Put(TElement::CreateFromData(tag, {}, vr));
    return answer;
}
