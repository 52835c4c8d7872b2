/*
 * Collects conditions and their values separately, so that texts reach the engine as bound
 * parameters and not as part of the statement. The Add methods number the parameters, Where()
 * joins the conditions with AND, and BindTo() hands over the values. AddText and AddTypedName both
 * end in AddPattern, which picks the simplest comparison that fits the pattern.
 */
#include "database/connection/SqlFilter.h"

namespace {

constexpr QChar kDottedI = u'\u0130';

bool IsAnyWildcard(QChar character)
{
    return character == u'*' || character == u'%';
}

// The pattern as LIKE takes it, with "\" before characters that mean themselves.
QString LikePattern(const QString& pattern, Wildcards wildcards)
{
    QString like;
    for (const QChar character : pattern) {
        if (IsAnyWildcard(character))
            like += u'%';
        else if (character == u'?' && wildcards == Wildcards::AnyAndOne)
            like += u'_';
        else if (character == u'_' || character == u'\\')
            like += QString(u'\\') + character;
        else
            like += character;
    }
    return like;
}

bool HasWildcard(const QString& text, Wildcards wildcards)
{
    return wildcards != Wildcards::None && std::ranges::any_of(text, [wildcards](QChar character) {
        return IsAnyWildcard(character) || (character == u'?' && wildcards == Wildcards::AnyAndOne);
    });
}

}

bool KnowsLetters(const IConnection& connection)
{
    TSqlQuery query(connection, QStringLiteral("SELECT rdb$character_set_name FROM rdb$database"));
    // The engine pads the names in its system tables with blanks, which would spoil the
    // comparisons below.
    const QString name = query.ExecFirst() ? query.GetText(0).trimmed() : QString();
    return !name.isEmpty() && name != QLatin1String("NONE") && name != QLatin1String("OCTETS");
}

void TSqlFilter::Add(const QString& condition, const QVariant& value)
{
    // Two values in "filter" are :filter0 and :filter1, and the next is :filter2. Values taken
    // over from other filters count too, so no number comes twice.
    const QString name = m_name + QString::number(m_values.size());
    m_conditions << condition.arg(u':' + name);
    m_values.emplace_back(name, value);
}

void TSqlFilter::Add(const QString& condition)
{
    m_conditions << condition;
}

void TSqlFilter::Add(const TSqlFilter& other)
{
    // The conditions already contain their parameter names, so the values keep theirs.
    m_conditions << other.m_conditions;
    m_values.insert(m_values.end(), other.m_values.begin(), other.m_values.end());
}

void TSqlFilter::AddNested(const QString& condition, const TSqlFilter& other)
{
    // The other filter must have a condition, or nothing would follow its WHERE.
    m_conditions << condition.arg(other.m_conditions.join(QStringLiteral(" AND ")));
    m_values.insert(m_values.end(), other.m_values.begin(), other.m_values.end());
}

void TSqlFilter::AddText(const QString& column, const QString& pattern, Wildcards wildcards)
{
    AddPattern(QStringLiteral("UPPER(%1)").arg(column), DbUpper(pattern), wildcards);
}

void TSqlFilter::AddTypedName(const QString& column, const QString& pattern, Wildcards wildcards)
{
    const QString text = DbUpper(pattern).replace(kDottedI, u'I');
    const qsizetype place = text.indexOf(u'I');
    if (place < 0)
        return AddText(column, pattern, wildcards);
    // These are found by an index. Databases in the character set of one language can't hold, nor compare,
    // the dotted letter: it comes after all others that names usually begin with.
    const QString start = text.left(place);
    if (start.isEmpty())
        Add(QStringLiteral("(UPPER(%1) STARTING WITH 'I' OR UPPER(%1) > 'ZZ')").arg(column));
    else if (!HasWildcard(start, wildcards))
        Add(QStringLiteral("UPPER(%1) STARTING WITH ").arg(column) + "%1", start);
    // Turns the stored dotted letters into I, as was done with the typed ones above.
    AddPattern(QStringLiteral("REPLACE(UPPER(CAST(%1 AS VARCHAR(255) CHARACTER SET UTF8)), '%2', 'I')")
                   .arg(column, QString(kDottedI)),
        text, wildcards);
}

void TSqlFilter::AddPattern(const QString& upper, const QString& text, Wildcards wildcards)
{
    if (text.isEmpty())
        return Add(QStringLiteral("(%1 = '' OR %1 IS NULL)").arg(upper));
    if (!HasWildcard(text, wildcards))
        return Add(upper + QStringLiteral(" = %1"), text);

    // "MUS*" becomes STARTING WITH 'MUS', and "*" alone adds no condition, so it takes NULL too.
    // "M*S*" still has a wildcard inside and "MUS?" ends in one that can't be cut off: both need
    // LIKE.
    QString start = text;
    while (!start.isEmpty() && IsAnyWildcard(start.back()))
        start.chop(1);
    if (start.isEmpty())
        return; // the pattern takes every text
    if (start.size() < text.size() && !HasWildcard(start, wildcards))
        return Add(upper + QStringLiteral(" STARTING WITH %1"), start);
    Add(upper + QStringLiteral(" LIKE %1 ESCAPE '\\'"), LikePattern(text, wildcards));
}

QString TSqlFilter::Where() const
{
    return m_conditions.isEmpty() ? QString()
                                  : QStringLiteral(" WHERE ") + m_conditions.join(QStringLiteral(" AND "));
}

TSqlQuery& TSqlFilter::BindTo(TSqlQuery& query) const
{
    // The query's text must already contain these conditions, as the values find their places by
    // name.
    for (const auto& [name, value] : m_values)
        query.BindValue(name, value);
    return query;
}
