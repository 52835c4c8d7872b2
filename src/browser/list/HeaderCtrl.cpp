/*
 * Keeps a horizontal header in step with a list of columns. ShowColumns fills both the captions
 * and m_columns; from then on clicks, drags and keys act on the sections of QHeaderView, and its
 * signals bring widths and sort orders back into m_columns. That list is indexed by logical column
 * and isn't reordered by a move, so GetColumns asks the header for the present places. m_place is
 * a place on the screen, too, and needs logicalIndex before it can be used on m_columns.
 */
#include "browser/list/HeaderCtrl.h"

#include "browser/list/RowDelegate.h"
#include "foundation/texts/DisplayText.h"

#include <QKeyEvent>
#include <QScopedValueRollback>

THeaderCtrl::THeaderCtrl(QWidget* parent)
    : QHeaderView(Qt::Horizontal, parent)
{
    setModel(&m_captions);
    setFocusPolicy(Qt::TabFocus);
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
    // Filling the model, hiding and resizing all make the header report new widths. Resize ignores
    // them while this flag is set; otherwise it would write into m_columns and emit ColumnsChanged
    // for changes that no user made.
    const QScopedValueRollback filling(m_isFilling, true);
    m_columns = columns;
    m_options = options;
    // Emptying the model first makes the header forget sections that were moved, so that place and
    // index agree again for the new columns.
    m_captions.clear();
    m_captions.setColumnCount(static_cast<int>(columns.size()));
    for (int i = 0; i < count(); ++i) {
        m_captions.setHeaderData(i, Qt::Horizontal, columns[i].description);
        m_captions.setHeaderData(i, Qt::Horizontal, ToolTipText(columns[i].description), Qt::ToolTipRole);
        setSectionHidden(i, !columns[i].visible);
        if (columns[i].visible)
            resizeSection(i, TRowDelegate::CellWidth(columns[i], font()));
    }
    setSectionsMovable(options.testFlag(dsDragReorder));
    setSectionsClickable(options.testFlag(dsAllowSorting));
    setSectionResizeMode(options.testFlag(dsColumnSizing) ? Interactive : Fixed);
}

void THeaderCtrl::focusInEvent(QFocusEvent* event)
{
    QHeaderView::focusInEvent(event);
    // The place may stem from an earlier set: with place 4 and only three columns now, it starts
    // anew. From -1, GoToNext(1) finds the first visible column.
    if (m_place >= count() || isSectionHidden(logicalIndex(m_place)))
        m_place = -1;
    if (m_place < 0)
        GoToNext(1);
}

// Goes to the next column that isn't hidden, and stays at the last one.
void THeaderCtrl::GoToNext(int step)
{
    int place = m_place + step;
    while (place >= 0 && place < count() && isSectionHidden(logicalIndex(place)))
        place += step;
    // Past either end m_place stays as it was. If all columns are hidden it remains -1, and
    // keyPressEvent leaves the keys to the base class.
    if (place >= 0 && place < count())
        m_place = place;
    viewport()->update();
}

void THeaderCtrl::keyPressEvent(QKeyEvent* event)
{
    constexpr int kWidthStep = 10; // pixels
    const int step = event->key() == Qt::Key_Left ? -1 : event->key() == Qt::Key_Right ? 1 : 0;
    const int column = logicalIndex(m_place);
    if (column < 0 || (step == 0 && event->key() != Qt::Key_Space))
        return QHeaderView::keyPressEvent(event);
    if (step == 0) {
        if (sectionsClickable())
            ChangeOrder(column);
    } else if (event->modifiers().testFlag(Qt::ControlModifier)) {
        // A section of 12 pixels made narrower gets max(5, 2) = 5. The new width reaches m_columns
        // through sectionResized, as after a drag.
        if (sectionResizeMode(column) == Interactive)
            resizeSection(column, std::max(minimumSectionSize(), sectionSize(column) + step * kWidthStep));
    } else if (event->modifiers().testFlag(Qt::ShiftModifier)) {
        const int from = m_place;
        // GoToNext skips hidden columns and so finds the target first. With place 1 hidden, a step
        // right from 0 gives moveSection(0, 2), and m_place already names the new place of the
        // moved column.
        GoToNext(step);
        if (sectionsMovable() && m_place != from)
            moveSection(from, m_place);
    } else {
        GoToNext(step);
    }
    event->accept();
}

void THeaderCtrl::Resize(int column, int width)
{
    // A section that is being hidden reports the width 0, which mustn't replace the stored one.
    if (m_isFilling || width == 0)
        return;
    m_columns[column].headerWidth = TRowDelegate::ColumnWidth(width, font());
    Q_EMIT ColumnsChanged();
}

TTagItems THeaderCtrl::GetColumns() const
{
    TTagItems columns;
    // Hidden columns are included, so none is lost when the result is stored.
    for (int place = 0; place < count(); ++place)
        columns.push_back(m_columns[logicalIndex(place)]);
    return columns;
}

void THeaderCtrl::ChangeOrder(int column)
{
    TSortOrder& order = m_columns[column].sortOrder;
    // Counts 0, 1, 2 and back to 0. The other columns keep their orders, so several can be sorted
    // at once.
    order = static_cast<TSortOrder>((order + 1) % 3);
    viewport()->update();
    Q_EMIT ColumnsChanged();
}

void THeaderCtrl::initStyleOptionForIndex(QStyleOptionHeader* option, int logicalIndex) const
{
    QHeaderView::initStyleOptionForIndex(option, logicalIndex);
    if (hasFocus() && visualIndex(logicalIndex) == m_place)
        option->state |= QStyle::State_Sunken;
    const TSortOrder order = m_columns[logicalIndex].sortOrder;
    // Set for each column by itself, as the header's own indicator can mark only one.
    option->sortIndicator = order == soAscending ? QStyleOptionHeader::SortDown
        : order == soDescending                  ? QStyleOptionHeader::SortUp
                                                 : QStyleOptionHeader::None;
    // The arrow needs room too.
    const int margins = 2 * style()->pixelMetric(QStyle::PM_HeaderMargin, option, this);
    const int arrow =
        order == soNone ? 0 : style()->pixelMetric(QStyle::PM_HeaderMarkSize, option, this) + margins;
    // With a section of 100 pixels, margins of 8 in all and a mark of 12, the arrow takes 20 and
    // the text gets 72.
    option->text = fontMetrics().elidedText(
        m_columns[logicalIndex].description, Qt::ElideRight, sectionSize(logicalIndex) - margins - arrow);
}
