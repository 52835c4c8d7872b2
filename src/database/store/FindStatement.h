#pragma once

#include "database/store/ImageSelection.h"
#include "foundation/dicom/Dataset.h"

// The value of a condition that finds what has none.
inline constexpr QLatin1String kWithoutValue("\"\"");

// The SQL of one search: the attributes asked for become columns, those with a value become conditions.
class TFindStatement
{
public:
    // For a database that doesn't know letters, names are compared as they are typed.
    TFindStatement(ImageLevel level, const TDataset& request, bool knowsLetters = true);

    // Where conditions on what lies below the level hold for few, the search begins there.
    // Else it would try every row of the level.
    void BeginWithFew(const IConnection& connection);

    // Sorted, and no more than the given number of rows; 0 for all.
    QString Text(int limit) const;
    void BindTo(TSqlQuery& query) const;

    // The attributes of the query's row. (0088,0200) isn't among them: it needs a look of its own.
    std::unique_ptr<TDataset> ReadAnswer(const TSqlQuery& row) const;
    // The row's id on its level.
    int ReadId(const TSqlQuery& row) const { return row.GetInt(0); }

private:
    QString Selection(int limit) const;
    void AddFields(const TDataset& request);
    void AddConditions(const TDataset& request);

    ImageLevel m_level;
    bool m_knowsLetters;
    std::vector<DicomTag> m_fields; // in the order of the columns after the id
    QStringList m_expressions;
    std::vector<std::pair<DicomTag, VR>> m_unknown; // asked for, but not in the database
    TSqlFilter m_above{QStringLiteral("above")};    // on the tables above the level
    TSqlFilter m_filter;
    TSqlFilter m_below{QStringLiteral("below")};
    ImageLevel m_deepest; // on which there are conditions
    bool m_beginsBelow = false;
};
