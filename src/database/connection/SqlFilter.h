#pragma once

#include "database/connection/SqlQuery.h"

#include <vector>

// False in a database that keeps the bytes of texts without knowing their letters: it can't tell which ones
// are alike.
bool KnowsLetters(const IConnection& connection);

enum class Wildcards
{
    None,
    Any,      // "*" and "%" stand for any text
    AnyAndOne // "?" for one character too
};

// The conditions of a WHERE clause, with the values that belong to them.
class TSqlFilter
{
public:
    // Filters that are part of one statement need names of their own.
    explicit TSqlFilter(const QString& name = QStringLiteral("filter"))
        : m_name(name)
    {
    }

    // "%1" in the condition is the place of the value: Add("dicpatid = %1", 7).
    void Add(const QString& condition, const QVariant& value);
    void Add(const QString& condition);
    void Add(const TSqlFilter& other);

    // Texts are compared without regard to case. A pattern of only a wildcard at its end is found by an index
    // on UPPER(column); an empty one takes empty values.
    void AddText(const QString& column, const QString& pattern, Wildcards wildcards);

    // The same for names that somebody typed: Turkish has an I with and one without a dot, in both cases, and
    // all four are alike here. Not for whose an image is.
    void AddTypedName(const QString& column, const QString& pattern, Wildcards wildcards);

    // "%1" is the place of the other conditions: "EXISTS (SELECT id FROM dicseries WHERE %1)".
    void AddNested(const QString& condition, const TSqlFilter& other);

    bool IsEmpty() const { return m_conditions.isEmpty(); }
    QString Where() const; // empty, or " WHERE ... AND ..."
    TSqlQuery& BindTo(TSqlQuery& query) const;

private:
    void AddPattern(const QString& expression, const QString& text, Wildcards wildcards);

    QString m_name;
    QStringList m_conditions;
    std::vector<std::pair<QString, QVariant>> m_values;
};
