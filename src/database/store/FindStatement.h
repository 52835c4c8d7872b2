#pragma once

#include "database/store/ImageSelection.h"
#include "foundation/dicom/Dataset.h"

#include <array>

// The value of a condition that finds what has none.
inline constexpr QLatin1String kWithoutValue("\"\"");

// The SQL of one search: the attributes asked for become columns, those with a value become conditions.
class TFindStatement
{
public:
    // For a database that doesn't know letters, names are compared as they are typed.
    TFindStatement(ImageLevel level, const TDataset& request, bool knowsLetters = true);

    // Where the conditions of some level hold for few of its rows, the search begins with those. Else it goes
    // through the rows of its own level, the newest first, until it has enough of them.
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
    QString FewRows() const;
    void AddRelated(TSqlFilter& filter, ImageLevel last) const;
    void AddFields(const TDataset& request);
    void AddConditions(const TDataset& request);
    std::pair<ImageLevel, ImageLevel> GetRange() const;
    TSqlFilter& FilterOf(ImageLevel level) { return m_filters[static_cast<int>(level)]; }
    const TSqlFilter& FilterOf(ImageLevel level) const { return m_filters[static_cast<int>(level)]; }

    ImageLevel m_level;
    bool m_knowsLetters;
    std::vector<DicomTag> m_fields; // in the order of the columns after the id
    QStringList m_expressions;
    std::vector<std::pair<DicomTag, VR>> m_unknown; // asked for, but not in the database
    std::array<TSqlFilter, 4> m_filters{TSqlFilter(QStringLiteral("patient")),
        TSqlFilter(QStringLiteral("study")), TSqlFilter(QStringLiteral("series")),
        TSqlFilter(QStringLiteral("image"))};
    std::optional<ImageLevel> m_begin; // the level where few rows fit
};
