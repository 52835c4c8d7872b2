// The rows of the study browser: patients, studies, series and images with the values of their columns.
#pragma once

#include "browser/retrieves/Retrieves.h"
#include "browser/rows/Columns.h"

#include <QCollator>

#include <variant>

enum class FindState
{
    None, // nobody asked for the rows below yet
    Running,
    Done,
    Failed // also when the search broke off; the problem tells why
};

// One for each sorted column, in their order.
using SortKeys = std::vector<std::variant<double, QCollatorSortKey>>;

// A row. Rows belong to the main thread; threads get copies of their values.
struct TQuerySet
{
    TQuerySet* parent = nullptr; // null for the root, which no one sees
    int index = 0;               // among the parent's children
    std::vector<std::unique_ptr<TQuerySet>> children;

    TQueryItems items;
    SortKeys sortKeys;
    std::shared_ptr<const TJPEGList> thumbnails; // thumbnails of the series below

    bool isLeaf = false;    // nothing lies below
    bool isEntered = false; // the user has added the row since the search
    FindState findState = FindState::None;
    TMoveState moveState = msNone;
    MoveCounts counts; // as last reported
    QString problem;   // why something failed
};

// 0 for the root, 1 for the top rows.
int RowDepth(const TQuerySet& row);

// The values that name a row when it is retrieved or deleted: those of its key columns and file names, and of
// the rows above it, from the top down.
TQueryItems RowKeys(const TQuerySet& row, const BrowserLayout& layout);

// Orders rows by the columns that are sorted, of which the first one counts most. Values that can't be read
// come first. Of studies that are equal there, the newest comes first.
class RowOrder
{
public:
    explicit RowOrder(const TTagItems& columns);

    SortKeys MakeKeys(const TQueryItems& items) const;
    bool IsBefore(const TQuerySet& a, const TQuerySet& b) const;

private:
    struct SortedColumn
    {
        DicomTag tag;
        VR vr;
        bool isDescending;
    };
    std::vector<SortedColumn> m_columns;
    QCollator m_collator;
};

// Dates, times and names as the user reads them, other values as they are.
QString FormatItem(const TQueryItem& item);
// The text that a cell shows.
QString CellText(const TQuerySet& row, const TTagItem& column);

// Whether all files of the row lie on archive media.
bool IsArchived(const TQuerySet& row);
