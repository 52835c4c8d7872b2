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

std::map<DicomTag, AttributeColumn> MakeColumns()
{
    std::map<DicomTag, AttributeColumn> columns;
    for (const ImageLevel level :
        {ImageLevel::Patient, ImageLevel::Study, ImageLevel::Series, ImageLevel::Image})
        for (const SchemaColumn& column : FindSchemaTable(TableOf(level).name).columns)
            if (const auto tag = column.Tag())
                columns.try_emplace(*tag, AttributeColumn{level, column});
    columns.try_emplace(tag::ModalitiesInStudy, columns.at(tag::Modality));
    return columns;
}

const AttributeColumn* FindColumn(DicomTag tag)
{
    static const std::map<DicomTag, AttributeColumn> columns = MakeColumns();
    const auto found = columns.find(tag);
    return found == columns.end() ? nullptr : &found->second;
}

// "@" and the label of the disc, when the images of the series are nowhere else.
QString MediumOf(const char* series)
{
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
    ImageLevel level; // and below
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
    const QString column = attribute.Name();
    if (attribute.column.type == ColumnType::Integer) {
        if (const auto number = element.AsInt())
            filter.Add(column + QStringLiteral(" = %1"), static_cast<int>(*number));
        return;
    }
    const QString text = element.GetAsString().trimmed();
    if (text == kWithoutValue)
        return filter.Add(QStringLiteral("COALESCE(%1 || '', '') = ''").arg(column));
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

struct Order
{
    QString key1;
    QString key2;
    QString direction;
};

const Order& OrderOf(ImageLevel level)
{
    static const Order orders[] = {{"pat.id", "pat.id", "DESC"},
        {"stud.tag00080020", "stud.tag00080030", "DESC"},
        {"CAST(NULLIF(TRIM(ser.tag00200011), '') AS INTEGER)", "ser.id", "ASC"},
        {"CAST(NULLIF(TRIM(inst.tag00200013), '') AS INTEGER)", "inst.fileext", "ASC"}};
    return orders[static_cast<int>(level)];
}

// "dicseries ser JOIN dicinstance inst ON ..." for what lies below a study.
QString TablesBelow(ImageLevel level, ImageLevel deepest)
{
    QString tables;
    for (int i = static_cast<int>(level) + 1; i <= static_cast<int>(deepest); ++i) {
        const LevelTable& table = TableOf(static_cast<ImageLevel>(i));
        tables += tables.isEmpty() ? table.name + u' ' + table.alias
                                   : QStringLiteral(" JOIN %1 %2 ON %2.%3 = %4.id")
                                         .arg(table.name, table.alias, table.parentColumn,
                                             TableOf(static_cast<ImageLevel>(i - 1)).alias);
    }
    return tables;
}

// "ser.dicstudid" for a study.
QString LinkFromBelow(ImageLevel level)
{
    const LevelTable& table = TableOf(static_cast<ImageLevel>(static_cast<int>(level) + 1));
    return table.alias + u'.' + table.parentColumn;
}

VR AnswerVR(DicomTag tag)
{
    if (TagGroup(tag) == 0x7927)
        return tag == tag::StudyState ? VR::SL : VR::LO;
    return DicomDictVR(tag);
}

std::unique_ptr<TElement> MakeElement(DicomTag tag, const TSqlQuery& row, int column)
{
    const VR vr = AnswerVR(tag);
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
    , m_deepest(level)
{
    AddFields(request);
    AddConditions(request);
}

void TFindStatement::AddFields(const TDataset& request)
{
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

void TFindStatement::AddConditions(const TDataset& request)
{
    for (const auto& element : request) {
        const AttributeColumn* column = FindColumn(element->GetTag());
        if (!column || element->GetValueLength() == 0)
            continue;
        TSqlFilter& filter = column->level > m_level ? m_below : column->level < m_level ? m_above : m_filter;
        AddCondition(filter, *column, *element, m_knowsLetters);
        m_deepest = std::max(m_deepest, column->level);
    }
}

void TFindStatement::BeginWithFew(const IConnection& connection)
{
    constexpr int kFew = 2000;
    if (m_below.IsEmpty() || !m_above.IsEmpty())
        return;
    TSqlQuery count(connection,
        QStringLiteral("SELECT COUNT(*) FROM (SELECT FIRST %1 1 AS hit FROM %2%3)")
            .arg(QString::number(kFew + 1), TablesBelow(m_level, m_deepest), m_below.Where()));
    m_beginsBelow = m_below.BindTo(count).ExecFirst() && count.GetInt(0) <= kFew;
}

// The ids of the rows, with what they are sorted by. The engine sorts whole records of all tables that it
// sees, and texts are long: so the tables above are behind a GROUP BY, and the rows are read when they are
// chosen.
QString TFindStatement::Selection(int limit) const
{
    const LevelTable& table = TableOf(m_level);
    QString tables = table.name + u' ' + table.alias;
    if (!m_above.IsEmpty())
        tables = QStringLiteral("(SELECT %1.id%2%3 GROUP BY %1.id) above JOIN %4 ON %5.%6 = above.id")
                     .arg(TableOf(Above(m_level)).alias, JoinedTables(Above(m_level)), m_above.Where(),
                         tables, table.alias, table.parentColumn);
    TSqlFilter filter = m_filter;
    if (m_beginsBelow)
        tables = QStringLiteral("(SELECT %1 AS id FROM %2%3 GROUP BY %1) below JOIN %4 ON %5.id = below.id")
                     .arg(LinkFromBelow(m_level), TablesBelow(m_level, m_deepest), m_below.Where(), tables,
                         table.alias);
    else if (!m_below.IsEmpty()) // together: a study of that date with a series of that modality
        filter.AddNested(QStringLiteral("EXISTS (SELECT 1 FROM %1 WHERE %2 = %3.id AND ")
                             .arg(TablesBelow(m_level, m_deepest), LinkFromBelow(m_level), table.alias)
                + "%1)",
            m_below);
    const auto& [key1, key2, direction] = OrderOf(m_level);
    return QStringLiteral("SELECT %1 %2.id, %3 AS key1, %4 AS key2 FROM %5%6 ORDER BY %3 %7, %4 %7")
        .arg(limit > 0 ? QStringLiteral("FIRST %1").arg(limit) : QString(), table.alias, key1, key2, tables,
            filter.Where(), direction);
}

QString TFindStatement::Text(int limit) const
{
    // Outer joins keep the engine from beginning with another table.
    QString tables;
    QString child = QStringLiteral("top.id");
    for (ImageLevel level = m_level; level >= ImageLevel::Patient; level = Above(level)) {
        const LevelTable& table = TableOf(level);
        tables += QStringLiteral(" LEFT JOIN %1 %2 ON %2.id = %3").arg(table.name, table.alias, child);
        child = table.alias + u'.' + table.parentColumn;
    }
    return QStringLiteral("SELECT %1 FROM (%2) top%3 ORDER BY top.key1 %4, top.key2 %4")
        .arg((QStringList(QStringLiteral("top.id")) + m_expressions).join(QStringLiteral(", ")),
            Selection(limit), tables, OrderOf(m_level).direction);
}

void TFindStatement::BindTo(TSqlQuery& query) const
{
    m_above.BindTo(query);
    m_filter.BindTo(query);
    m_below.BindTo(query);
}

std::unique_ptr<TDataset> TFindStatement::ReadAnswer(const TSqlQuery& row) const
{
    auto answer = std::make_unique<TDataset>();
    answer->SetString(tag::SpecificCharacterSet, QStringLiteral("ISO_IR 192"));
    answer->SetString(tag::QueryRetrieveLevel, TableOf(m_level).levelName);
    for (std::size_t i = 0; i < m_fields.size(); ++i)
        answer->Put(MakeElement(m_fields[i], row, static_cast<int>(i) + 1));
    for (const auto& [tag, vr] : m_unknown)
        if (!answer->Find(tag) && tag != tag::IconImageSequence)
            answer->Put(TElement::CreateFromData(tag, {}, vr));
    return answer;
}
