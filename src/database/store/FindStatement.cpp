/*
 * Turns a request into one SELECT and its rows back into datasets. The constructor sorts the
 * elements of the request into fields to read, tags to return empty, and filters kept by level.
 * BeginWithFew may then choose a table to start from, Text builds the statement, and BindTo
 * supplies the values, in that order. The statement has two layers: the inner one picks and sorts
 * ids under the conditions, the outer one fetches the requested columns for these ids. ReadAnswer
 * relies on the column order that AddFields laid down.
 */
#include "database/store/FindStatement.h"

#include "database/connection/Schema.h"
#include "foundation/dicom/DicomDateTime.h"
#include "foundation/identity/IDService.h"
#include "interfaces/ImageNames.h"

#include <map>

namespace {

struct AttributeColumn
{
    ImageLevel level;
    SchemaColumn column;

    QString Name() const { return TableOf(level).alias + u'.' + QLatin1String(column.name); }
};

// Goes from the patient down, and try_emplace keeps the first entry: a tag that several tables
// have belongs to the highest of them.
std::map<DicomTag, AttributeColumn> MakeColumns()
{
    std::map<DicomTag, AttributeColumn> columns;
    for (const ImageLevel level :
        {ImageLevel::Patient, ImageLevel::Study, ImageLevel::Series, ImageLevel::Image})
        for (const SchemaColumn& column : FindSchemaTable(TableOf(level).name).columns)
            if (const auto tag = column.Tag())
                columns.try_emplace(*tag, AttributeColumn{level, column});
    // A condition on the modalities of a study is thus one on the modality of its series. The
    // answer doesn't come from this column, as ExpressionOf looks at the computed attributes
    // first.
    columns.try_emplace(tag::ModalitiesInStudy, columns.at(tag::Modality));
    return columns;
}

// The map is built once and not changed afterwards, so the pointer stays valid. Null means that no
// table has a column for the tag.
const AttributeColumn* FindColumn(DicomTag tag)
{
    static const std::map<DicomTag, AttributeColumn> columns = MakeColumns();
    const auto found = columns.find(tag);
    return found == columns.end() ? nullptr : &found->second;
}

// "@" and the label of the disc, when the images of the series are nowhere else.
QString MediumOf(const char* series)
{
    // A status of NULL counts as 0 and so as different from 80. One such image is enough for an
    // empty result. The outer COALESCE turns a missing label into '', because NULL would wipe out
    // the whole text that this is appended to.
    return QStringLiteral("IIF(EXISTS (SELECT 1 FROM dicinstance i WHERE i.dicserid = %1.id "
                          "AND COALESCE(i.archivestatus, 0) <> 80), '', "
                          "COALESCE((SELECT FIRST 1 '@' || j.medialabel FROM dicinstance i "
                          "JOIN archivejob j ON j.id = i.archivejobid WHERE i.dicserid = %1.id), ''))")
        .arg(QLatin1String(series));
}

// Attributes that are found out when they are asked for.
struct ComputedAttribute
{
    DicomTag tag;
    ImageLevel level; // the highest level that has the attribute
    // Uses the aliases of the outer query, such as pat or ser. Text joins the tables from the
    // level of the answers up to the patient, so the expression works at its own level and below.
    QString expression;
};

const std::vector<ComputedAttribute>& ComputedAttributes()
{
    static const std::vector<ComputedAttribute> attributes = {
        {tag::NumberOfPatientRelatedStudies, ImageLevel::Patient,
            "(SELECT COUNT(*) FROM dicstud s WHERE s.dicpatid = pat.id)"},
        {tag::NumberOfPatientRelatedSeries, ImageLevel::Patient,
            "(SELECT COUNT(*) FROM dicstud s JOIN dicseries x ON x.dicstudid = s.id WHERE s.dicpatid = "
            "pat.id)"},
        {tag::NumberOfPatientRelatedInstances, ImageLevel::Patient,
            "(SELECT COUNT(*) FROM dicstud s JOIN dicinstance x ON x.dicstudid = s.id WHERE s.dicpatid = "
            "pat.id)"},
        {tag::NumberOfStudyRelatedSeries, ImageLevel::Study,
            "(SELECT COUNT(*) FROM dicseries x WHERE x.dicstudid = stud.id)"},
        {tag::NumberOfStudyRelatedInstances, ImageLevel::Study,
            "(SELECT COUNT(*) FROM dicinstance x WHERE x.dicstudid = stud.id)"},
        {tag::NumberOfSeriesRelatedInstances, ImageLevel::Series,
            "(SELECT COUNT(*) FROM dicinstance x WHERE x.dicserid = ser.id)"},
        {tag::ModalitiesInStudy, ImageLevel::Study,
            "(SELECT LIST(DISTINCT x.tag00080060, '\\') FROM dicseries x WHERE x.dicstudid = stud.id)"},
        {tag::StudyFiles, ImageLevel::Study,
            "(SELECT LIST(x.seriesfilename || " + MediumOf("x")
                + ") FROM dicseries x WHERE x.dicstudid = stud.id)"},
        {tag::SeriesFile, ImageLevel::Series, "ser.seriesfilename || " + MediumOf("ser")},
        {tag::ImageFile, ImageLevel::Image,
            "ser.seriesfilename || '.' || inst.fileext || IIF(inst.archivestatus = 80, "
            "COALESCE((SELECT '@' || j.medialabel FROM archivejob j WHERE j.id = inst.archivejobid), ''), "
            "'')"},
    };
    return attributes;
}

// What rows show without being asked: their requests leave binary numbers out.
const std::pair<DicomTag, ImageLevel> kAlwaysAnswered[] = {
    {tag::StudyState, ImageLevel::Study}, {tag::Rows, ImageLevel::Image}, {tag::Columns, ImageLevel::Image}};

// Empty when the attribute can't be told at this level: a study has no single series description,
// while a series can name its patient.
QString ExpressionOf(DicomTag tag, ImageLevel level)
{
    for (const ComputedAttribute& attribute : ComputedAttributes())
        if (attribute.tag == tag && attribute.level <= level)
            return attribute.expression;
    const AttributeColumn* column = FindColumn(tag);
    return column && column->level <= level ? column->Name() : QString();
}

// "I0001267.26" has the number of the image in decimal figures.
QString ImageFileName(const QString& text)
{
    const QString number = text.section(u'.', 1).section(u'@', 0, 0);
    return InstanceFileName(text.section(u'.', 0, 0), number.toInt())
        + text.section(u'.', 1).mid(number.size());
}

// Midnight in UTC, so that no local time zone or change of clocks shifts the day.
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
    try {
        const QString from = text.section(u'-', 0, 0).trimmed();
        // Without a hyphen both ends are the same, so "20240105" becomes >= and <= that day.
        // "20240101-" leaves the second end empty and adds only the lower bound.
        const QString to = text.contains(u'-') ? text.section(u'-', 1).trimmed() : from;
        if (!from.isEmpty())
            filter.Add(column + QStringLiteral(" >= %1"), convert(from));
        if (!to.isEmpty())
            filter.Add(column + QStringLiteral(" <= %1"), convert(to));
    } catch (const EDicomDateTimeException&) {
        filter.Add(QStringLiteral("1 = 0")); // nothing has such a date
    }
}

void AddCondition(
    TSqlFilter& filter, const AttributeColumn& attribute, const TElement& element, bool knowsLetters)
{
    // The order of the cases below matters: the value for "without value" has to be caught before
    // the text is taken for a date or a UID, and wildcards rule out exact comparison and ranges.
    const QString column = attribute.Name();
    if (attribute.column.type == ColumnType::Integer) {
        // Without a readable number there is no condition, and the element doesn't narrow the
        // search.
        if (const auto number = element.AsInt())
            filter.Add(column + QStringLiteral(" = %1"), static_cast<int>(*number));
        return;
    }
    const QString text = element.GetAsString().trimmed();
    // Appending '' makes a text of dates and times too, so that one comparison finds both NULL and
    // empty values in a column of another type.
    if (text == kWithoutValue)
        return filter.Add(QStringLiteral("COALESCE(%1 || '', '') = ''").arg(column));
    // UIDs and times with wildcards are compared as text further down. A date with wildcards, such
    // as "*", adds no condition.
    const bool isPattern = text.contains(u'*') || text.contains(u'%') || text.contains(u'?');
    if (attribute.column.type == ColumnType::Uid && !isPattern)
        filter.Add(column + QStringLiteral(" = %1"),
            element.GetTag() == tag::SeriesInstanceUID ? StripSeriesUIDSuffix(text) : text);
    else if (attribute.column.type == ColumnType::Date && !isPattern)
        AddRange(filter, column, text, DateOf);
    else if (attribute.column.type == ColumnType::Time && !isPattern)
        AddRange(filter, column, text, TimeOf);
    else if (DicomDictVR(element.GetTag()) == VR::PN && knowsLetters)
        filter.AddTypedName(column, text, Wildcards::AnyAndOne);
    else if (attribute.column.type != ColumnType::Date)
        filter.AddText(column, text, Wildcards::AnyAndOne);
}

// What the rows of a level are sorted by. The newest patients and studies come first.
QStringList SortKeysOf(ImageLevel level)
{
    // Indexed by level. The numbers of series and images are texts: the cast puts 10 after 9, and
    // NULLIF keeps blank ones from failing in it. The second key settles the order among equal
    // numbers.
    static const QStringList keys[] = {{"pat.id"}, {"stud.tag00080020", "stud.tag00080030"},
        {"CAST(NULLIF(TRIM(ser.tag00200011), '') AS INTEGER)", "ser.id"},
        {"CAST(NULLIF(TRIM(inst.tag00200013), '') AS INTEGER)", "inst.fileext"}};
    return keys[static_cast<int>(level)];
}

QString OrderBy(const QStringList& keys, ImageLevel level)
{
    // Each key needs its own direction, as DESC holds for one key only: two study keys a and b
    // give "a DESC, b DESC".
    const QString direction = level <= ImageLevel::Study ? QStringLiteral(" DESC") : QString();
    return QStringLiteral(" ORDER BY ") + keys.join(direction + QStringLiteral(", ")) + direction;
}

constexpr ImageLevel kLevels[] = {
    ImageLevel::Patient, ImageLevel::Study, ImageLevel::Series, ImageLevel::Image};

// One step up or down. The two levels must differ: with equal ones it would step up, and from the
// patient out of the range.
ImageLevel Next(ImageLevel level, ImageLevel towards)
{
    return static_cast<ImageLevel>(static_cast<int>(level) + (towards > level ? 1 : -1));
}

// "ser.dicstudid = stud.id"
QString Link(ImageLevel level, ImageLevel neighbour)
{
    // The lower table has the reference to its parent, whichever way the join goes.
    const LevelTable& lower = TableOf(std::max(level, neighbour));
    return QStringLiteral("%1.%2 = %3.id")
        .arg(lower.alias, lower.parentColumn, TableOf(std::min(level, neighbour)).alias);
}

// " LEFT JOIN dicstud stud ON ...": all tables from the one after the first level to that of the last. Outer
// joins keep the engine from beginning with another table.
QString JoinTables(ImageLevel first, ImageLevel last)
{
    QString joins;
    // The first table is left to the caller's FROM. From series to patient this joins dicstud and
    // then the patients; with equal levels the result is empty.
    for (ImageLevel level = first; level != last; level = Next(level, last)) {
        const ImageLevel next = Next(level, last);
        joins += QStringLiteral(" LEFT JOIN %1 %2 ON %3")
                     .arg(TableOf(next).name, TableOf(next).alias, Link(level, next));
    }
    return joins;
}

VR AnswerVR(DicomTag tag)
{
    // An odd group is private in DICOM, so its types are settled here and not by the dictionary.
    if (TagGroup(tag) == 0x7927)
        return tag == tag::StudyState ? VR::SL : VR::LO;
    return DicomDictVR(tag);
}

std::unique_ptr<TElement> MakeElement(DicomTag tag, const TSqlQuery& row, int column)
{
    const VR vr = AnswerVR(tag);
    // NULL becomes an element without a value, since a 0 would pass for a real number.
    if (!IsTextVR(vr))
        return row.IsNull(column) ? TElement::CreateFromData(tag, {}, vr)
                                  : TElement::CreateFromInteger(tag, row.GetInt(column), vr);
    if (vr == VR::DA)
        return TElement::CreateFromString(tag, DateToDicomDate(row.GetDateTime(column).date()), vr);
    const QString text = row.GetText(column);
    return TElement::CreateFromString(tag, tag == tag::ImageFile ? ImageFileName(text) : text, vr);
}

}

TFindStatement::TFindStatement(ImageLevel level, const TDataset& request, bool knowsLetters)
    : m_level(level)
    , m_knowsLetters(knowsLetters)
{
    AddFields(request);
    AddConditions(request);
}

// Keeps m_fields and m_expressions in step: the field at index i is read from column i + 1, behind
// the id.
void TFindStatement::AddFields(const TDataset& request)
{
    // Answers whether the level has the attribute, also when it is already in the list. So a
    // repeated tag is neither selected twice nor taken for unknown.
    const auto add = [this](DicomTag tag) {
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

// The filter is that of the column's level, not of the answers: a search for patients may have
// conditions on series. Elements without a value only ask for the attribute and add no condition.
void TFindStatement::AddConditions(const TDataset& request)
{
    for (const auto& element : request) {
        const AttributeColumn* column = FindColumn(element->GetTag());
        if (column && element->GetValueLength() > 0)
            AddCondition(FilterOf(column->level), *column, *element, m_knowsLetters);
    }
}

// Counts the hits of each level's own conditions and starts from the level with the fewest. Say
// 3000 patients fit: the studies are then counted up to 3000 only, and if 80 fit, they become the
// start and the search for a better one ends. When no level has fewer than 5000 hits, m_begin
// isn't set here, and Selection works with EXISTS.
void TFindStatement::BeginWithFew(const IConnection& connection)
{
    constexpr int kFew = 5000;
    constexpr int kVeryFew = 100; // there is no need to look for fewer
    int fewest = kFew;
    for (const ImageLevel level : kLevels) {
        const TSqlFilter& filter = FilterOf(level);
        if (filter.IsEmpty())
            continue;
        const LevelTable& table = TableOf(level);
        // FIRST in the inner query ends the count as soon as this level can't be better than the
        // best so far, which bounds the cost of vague conditions.
        TSqlQuery query(connection,
            QStringLiteral("SELECT COUNT(*) FROM (SELECT FIRST %1 1 AS hit FROM %2 %3%4)")
                .arg(QString::number(fewest), table.name, table.alias, filter.Where()));
        const int count = filter.BindTo(query).ExecFirst() ? query.GetInt(0) : fewest;
        // Reaching the bound means "at least as many", so only a smaller count is a gain.
        if (count < fewest) {
            fewest = count;
            m_begin = level;
        }
        if (fewest <= kVeryFew)
            return;
    }
}

// From the level where few rows fit to all others with conditions.
QString TFindStatement::FewRows() const
{
    const auto [highest, lowest] = GetRange();
    const LevelTable& begin = TableOf(*m_begin);
    TSqlFilter filter;
    for (const ImageLevel level : kLevels)
        filter.Add(FilterOf(level));
    // The joins are outer ones and would keep rows that have nothing at the lowest level. This
    // drops them.
    filter.Add(TableOf(lowest).alias + QStringLiteral(".id IS NOT NULL"));
    // GROUP BY leaves one row for each id: a patient with three fitting series would otherwise
    // appear three times. The starting level has conditions and so lies within the range, and the
    // two chains of joins lead from it up and down.
    return QStringLiteral("SELECT %1.id FROM %2 %3%4%5%6 GROUP BY %1.id")
        .arg(TableOf(m_level).alias, begin.name, begin.alias, JoinTables(*m_begin, highest),
            JoinTables(*m_begin, lowest), filter.Where());
}

// The conditions on what lies above or below the level, up to the last level that has some. They hold
// together: a patient has a study of that date with a series of that modality.
void TFindStatement::AddRelated(TSqlFilter& filter, ImageLevel last) const
{
    // Nothing lies beyond the level itself in this direction.
    if (last == m_level)
        return;
    const ImageLevel first = Next(m_level, last);
    TSqlFilter related;
    // Ties the subquery to the row of the outer query; without it, a fitting row of anyone would
    // do.
    related.Add(Link(m_level, first));
    for (ImageLevel level = m_level; level != last; level = Next(level, last))
        related.Add(FilterOf(Next(level, last)));
    related.Add(TableOf(last).alias + QStringLiteral(".id IS NOT NULL"));
    // For patients with a condition on series: EXISTS (SELECT 1 FROM dicstud stud LEFT JOIN
    // dicseries ser ON ser.dicstudid = stud.id WHERE ...). The last "%1" is added after arg() has
    // run, so that it is still there for AddNested to fill.
    filter.AddNested(QStringLiteral("EXISTS (SELECT 1 FROM %1 %2%3 WHERE ")
                         .arg(TableOf(first).name, TableOf(first).alias, JoinTables(first, last))
            + "%1)",
        related);
}

// The ids of the rows, with what they are sorted by. The engine sorts whole records of all tables that it
// sees, and texts are long: so the other tables are behind a GROUP BY or an EXISTS, and the rows are read
// when they are chosen.
QString TFindStatement::Selection(int limit) const
{
    const LevelTable& table = TableOf(m_level);
    QString tables = table.name + u' ' + table.alias;
    TSqlFilter filter;
    // FewRows already has the conditions of all levels, so the filter stays empty here. Repeating
    // them would be of no use.
    if (m_begin) {
        tables = QStringLiteral("(%1) few JOIN %2 ON %3.id = few.id").arg(FewRows(), tables, table.alias);
    } else {
        // One of the two ends may be the level itself, and then AddRelated adds nothing for it.
        filter = FilterOf(m_level);
        const auto [highest, lowest] = GetRange();
        AddRelated(filter, highest);
        AddRelated(filter, lowest);
    }
    const QStringList keys = SortKeysOf(m_level);
    QStringList columns(table.alias + QStringLiteral(".id"));
    // The size is 1 before the first key, because of the id, so the names run from key1. Text
    // sorts by these names.
    for (const QString& key : keys)
        columns << key + QStringLiteral(" AS key%1").arg(columns.size());
    return QStringLiteral("SELECT %1 %2 FROM %3%4%5")
        .arg(limit > 0 ? QStringLiteral("FIRST %1").arg(limit) : QString(),
            columns.join(QStringLiteral(", ")), tables, filter.Where(), OrderBy(keys, m_level));
}

// The levels with conditions, and that of the answers.
std::pair<ImageLevel, ImageLevel> TFindStatement::GetRange() const
{
    // Starts with the level of the answers, so that it is within the range even without a
    // condition of its own.
    std::pair range{m_level, m_level};
    for (const ImageLevel level : kLevels)
        if (!FilterOf(level).IsEmpty())
            range = {std::min(range.first, level), std::max(range.second, level)};
    return range;
}

QString TFindStatement::Text(int limit) const
{
    const LevelTable& table = TableOf(m_level);
    // The outer query has to sort again, since a join doesn't promise to keep the order of the
    // subquery. The limit belongs inside, where it cuts the sorted ids before any long columns are
    // read.
    QStringList keys;
    for (int i = 1; i <= SortKeysOf(m_level).size(); ++i)
        keys << QStringLiteral("top.key%1").arg(i);
    return QStringLiteral("SELECT %1 FROM (%2) top LEFT JOIN %3 %4 ON %4.id = top.id%5%6")
        .arg((QStringList(QStringLiteral("top.id")) + m_expressions).join(QStringLiteral(", ")),
            Selection(limit), table.name, table.alias, JoinTables(m_level, ImageLevel::Patient),
            OrderBy(keys, m_level));
}

void TFindStatement::BindTo(TSqlQuery& query) const
{
    // Binds the values of all levels, so the conditions of each must be in the text. Both ways
    // through Selection see to that.
    for (const TSqlFilter& filter : m_filters)
        filter.BindTo(query);
}

std::unique_ptr<TDataset> TFindStatement::ReadAnswer(const TSqlQuery& row) const
{
    auto answer = std::make_unique<TDataset>();
    answer->SetString(tag::SpecificCharacterSet, QStringLiteral("ISO_IR 192"));
    answer->SetString(tag::QueryRetrieveLevel, TableOf(m_level).levelName);
    // Column 0 is the id.
    for (std::size_t i = 0; i < m_fields.size(); ++i)
        answer->Put(MakeElement(m_fields[i], row, static_cast<int>(i) + 1));
    // Tags that can't be answered come back empty with the type from the request. Those already
    // set, such as the character set, must not be overwritten, and the icons are left to the
    // caller, who asks for them separately.
    for (const auto& [tag, vr] : m_unknown)
        if (!answer->Find(tag) && tag != tag::IconImageSequence)
            answer->Put(TElement::CreateFromData(tag, {}, vr));
    return answer;
}
