#include "browser/list/RowTree.h"

#include <QMouseEvent>
#include <QScopedValueRollback>
#include <QScrollBar>

TRowTree::TRowTree(QWidget* parent)
    : QTreeView(parent)
{
    setMouseTracking(true);
}

void TRowTree::KeepInPlace()
{
    if (m_kept || !isVisible())
        return;
    const bool isAimed = m_isAimed && viewport()->underMouse();
    const QModelIndex aimedAt = isAimed ? indexAt(viewport()->mapFromGlobal(QCursor::pos())) : QModelIndex();
    // At the top of a list that nobody points at no row is kept in its place: new ones shall be in sight.
    const QModelIndex row =
        aimedAt.isValid() || verticalScrollBar()->value() == 0 ? aimedAt : indexAt({0, 0});
    if (row.isValid())
        m_kept = {row, visualRect(row).top()};
}

void TRowTree::ReturnToPlace()
{
    const auto kept = std::exchange(m_kept, {});
    if (!kept || !kept->row.isValid())
        return;
    const QRect now = visualRect(kept->row);
    if (now.top() == kept->top || now.isEmpty())
        return;
    QScrollBar& bar = *verticalScrollBar();
    bar.setValue(bar.value() + (now.top() - kept->top) / now.height());
    if (visualRect(kept->row).top() != kept->top)
        m_sinceMoved.start();
}

// Whether rows have moved just now: a user who clicks so soon has aimed at the row that was there before.
bool TRowTree::HasJustMoved() const
{
    constexpr int kAimingTime = 300; // milliseconds
    return m_sinceMoved.isValid() && !m_sinceMoved.hasExpired(kAimingTime);
}

void TRowTree::keyPressEvent(QKeyEvent* event)
{
    const QScopedValueRollback inHand(m_isInHand, true);
    QTreeView::keyPressEvent(event);
}

void TRowTree::mousePressEvent(QMouseEvent* event)
{
    const QScopedValueRollback inHand(m_isInHand, true);
    if (!HasJustMoved())
        QTreeView::mousePressEvent(event);
}

void TRowTree::mouseDoubleClickEvent(QMouseEvent* event)
{
    const QScopedValueRollback inHand(m_isInHand, true);
    if (!HasJustMoved())
        QTreeView::mouseDoubleClickEvent(event);
}

void TRowTree::mouseMoveEvent(QMouseEvent* event)
{
    m_isAimed = true;
    const QScopedValueRollback inHand(m_isInHand, true);
    QTreeView::mouseMoveEvent(event);
}

// Without a current row, a tree that gets the keyboard would turn to its first one: the series of a patient
// whom nobody selected would stand below the list.
void TRowTree::focusInEvent(QFocusEvent* event)
{
    if (currentIndex().isValid())
        return QTreeView::focusInEvent(event);
    const QSignalBlocker quiet(selectionModel());
    QTreeView::focusInEvent(event);
    selectionModel()->clearCurrentIndex();
}
