// Paints the rows of a study browser, each with the columns of its own level.
#pragma once

#include "browser/rows/StudyRows.h"

#include <QIcon>
#include <QStyledItemDelegate>

class TRowDelegate : public QStyledItemDelegate
{
    Q_OBJECT
public:
    TRowDelegate(const TStudyRows& rows, QObject* parent);

    // Sizes follow the font of the view.
    static int IconSize(const QFont& font);
    static int RowHeight(const QFont& font);
    static int CellWidth(const TTagItem& column, const QFont& font); // 0 for a hidden one
    // From the width on the screen to that of the column.
    static int ColumnWidth(int cellWidth, const QFont& font);

    // Rows of other levels are dimmed when the layout says so.
    void SetCurrentHeader(THeaderIndex header) { m_currentHeader = header; }
    // Icons of rows that are at work come and go.
    void SetBlinkPhase(bool isShown) { m_isBlinkShown = isShown; }
    bool GetBlinkPhase() const { return m_isBlinkShown; }

    void paint(
        QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override;
    QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override;
    bool helpEvent(QHelpEvent* event, QAbstractItemView* view, const QStyleOptionViewItem& option,
        const QModelIndex& index) override;

private:
    const TTagItems& ColumnsOf(const TQuerySet& row) const;
    QFont FontOf(const TQuerySet& row, const QFont& font) const;
    QColor TextColour(const TQuerySet& row, const QStyleOptionViewItem& option) const;
    // Paints the icon of the row, and whether something is going on or went wrong below it.
    void PaintLevel(QPainter& painter, const QRect& place, const TQuerySet& row,
        const QStyleOptionViewItem& option) const;

    const TStudyRows& m_rows;
    THeaderIndex m_currentHeader = PatientStudyHeader;
    bool m_isBlinkShown = true;
};
