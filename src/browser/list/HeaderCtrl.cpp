#include "browser/list/HeaderCtrl.h"

#include "browser/list/RowDelegate.h"

#include <QScopedValueRollback>

THeaderCtrl::THeaderCtrl(QWidget* parent)
    : QHeaderView(Qt::Horizontal, parent)
{
    setModel(&m_captions);
    setFocusPolicy(Qt::NoFocus);
    setDefaultAlignment(Qt::AlignLeft | Qt::AlignVCenter);
    setHighlightSections(false);
    setMinimumSectionSize(5);
    connect(this, &QHeaderView::sectionResized, this,
        [this](int column, int, int width) { Resize(column, width); });
    connect(this, &QHeaderView::sectionClicked, this, &THeaderCtrl::ChangeOrder);
    connect(this, &QHeaderView::sectionMoved, this, &THeaderCtrl::ColumnsChanged);
}

void THeaderCtrl::ShowColumns(const TTagItems& columns, TDSOptions options)
{
    const QScopedValueRollback filling(m_isFilling, true);
    m_columns = columns;
    m_options = options;
    m_captions.clear();
    m_captions.setColumnCount(static_cast<int>(columns.size()));
    for (int i = 0; i < count(); ++i) {
        m_captions.setHeaderData(i, Qt::Horizontal, columns[i].description);
        m_captions.setHeaderData(i, Qt::Horizontal, columns[i].description.toHtmlEscaped(), Qt::ToolTipRole);
        setSectionHidden(i, !columns[i].visible);
        if (columns[i].visible)
            resizeSection(i, TRowDelegate::CellWidth(columns[i], font()));
    }
    setSectionsMovable(options.testFlag(dsDragReorder));
    setSectionsClickable(options.testFlag(dsAllowSorting));
    setSectionResizeMode(options.testFlag(dsColumnSizing) ? Interactive : Fixed);
}

void THeaderCtrl::Resize(int column, int width)
{
    if (m_isFilling || width == 0)
        return;
    m_columns[column].headerWidth = TRowDelegate::ColumnWidth(width, font());
    Q_EMIT ColumnsChanged();
}

TTagItems THeaderCtrl::GetColumns() const
{
    TTagItems columns;
    for (int place = 0; place < count(); ++place)
        columns.push_back(m_columns[logicalIndex(place)]);
    return columns;
}

void THeaderCtrl::ChangeOrder(int column)
{
    TSortOrder& order = m_columns[column].sortOrder;
    order = static_cast<TSortOrder>((order + 1) % 3);
    viewport()->update();
    Q_EMIT ColumnsChanged();
}

void THeaderCtrl::initStyleOptionForIndex(QStyleOptionHeader* option, int logicalIndex) const
{
    QHeaderView::initStyleOptionForIndex(option, logicalIndex);
    const TSortOrder order = m_columns[logicalIndex].sortOrder;
    option->sortIndicator = order == soAscending ? QStyleOptionHeader::SortDown
        : order == soDescending                  ? QStyleOptionHeader::SortUp
                                                 : QStyleOptionHeader::None;
    // The arrow needs room too.
    const int margins = 2 * style()->pixelMetric(QStyle::PM_HeaderMargin, option, this);
    const int arrow =
        order == soNone ? 0 : style()->pixelMetric(QStyle::PM_HeaderMarkSize, option, this) + margins;
    option->text = fontMetrics().elidedText(
        m_columns[logicalIndex].description, Qt::ElideRight, sectionSize(logicalIndex) - margins - arrow);
}
