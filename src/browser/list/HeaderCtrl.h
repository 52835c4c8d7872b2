// The headers above the rows of a study browser.
#pragma once

#include "browser/rows/Columns.h"

#include <QHeaderView>
#include <QStandardItemModel>

// Shows one set of columns. A click on a column changes its order from none to ascending to descending;
// columns are dragged to another place or width.
class THeaderCtrl : public QHeaderView
{
    Q_OBJECT
public:
    explicit THeaderCtrl(QWidget* parent);

    void ShowColumns(const TTagItems& columns, TDSOptions options);
    // The columns as the user has arranged them.
    TTagItems GetColumns() const;

Q_SIGNALS:
    void ColumnsChanged();

protected:
    // Arrows go from column to column and Space sorts; with Ctrl arrows change the width, with Shift the
    // place.
    void keyPressEvent(QKeyEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void initStyleOptionForIndex(QStyleOptionHeader* option, int logicalIndex) const override;

private:
    void GoToNext(int step);
    void Resize(int column, int width);
    void ChangeOrder(int column);

    TTagItems m_columns; // in the order in which they were shown first
    TDSOptions m_options;
    QStandardItemModel m_captions;
    int m_place = 0; // of the column that the keyboard works on
    bool m_isFilling = false;
};
