/*
 * Filters the events of the whole application and swallows mouse moves and releases that are still
 * close to the last press. The press is noted when it reaches the native window, before a widget
 * reacts to it. Once the pointer has gone far enough, moves and releases pass until the next
 * press.
 */
#include "frame/gui/SlipGuard.h"

#include "platform/ValueText.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QHeaderView>
#include <QLineEdit>
#include <QMenu>
#include <QMouseEvent>

namespace {

bool IsOfRows(const QObject& widget)
{
    const auto* const list = qobject_cast<const QAbstractItemView*>(widget.parent());
    return list && list->viewport() == &widget && !qobject_cast<const QHeaderView*>(list);
}

bool MarkNumber(QObject& widget, QEvent& doubleClick)
{
    auto* const field = qobject_cast<QLineEdit*>(&widget);
    if (!field || !FloatFromText(field->text()))
        return false;
    field->event(&doubleClick); // or a third click would take the mark away
    field->selectAll();
    // The field has handled the event above; true keeps it from getting it twice.
    return true;
}

}

TSlipGuard::TSlipGuard()
{
    qApp->installEventFilter(this);
}

bool TSlipGuard::eventFilter(QObject* watched, QEvent* event)
{
    const auto mouse = [event]() -> const QMouseEvent& { return static_cast<const QMouseEvent&>(*event); };
    switch (event->type()) {
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonDblClick:
        if (watched->isWindowType()) {
            m_place = mouse().globalPosition().toPoint();
            m_isStill = true;
            m_isSecond = event->type() == QEvent::MouseButtonDblClick;
            // Asked before the widget gets the press: a menu that this click opens isn't there
            // yet.
            m_isInMenu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
            return false;
        }
        return event->type() == QEvent::MouseButtonDblClick && MarkNumber(*watched, *event);
    case QEvent::MouseMove:
        return mouse().buttons() != Qt::NoButton && IsSlip(*watched, mouse());
    case QEvent::MouseButtonRelease:
        // The release sent by ReleaseInPlace comes through this filter too. It lies exactly on
        // m_place, so it passes and isn't replaced again.
        if (IsOfRows(*watched) && mouse().globalPosition().toPoint() != m_place
            && IsSlip(*watched, mouse())) {
            ReleaseInPlace(static_cast<QWidget&>(*watched), mouse());
            return true;
        }
        return mouse().button() == Qt::RightButton && qobject_cast<QMenu*>(watched)
            && IsSlip(*watched, mouse());
    default:
        return false;
    }
}

bool TSlipGuard::IsSlip(const QObject& widget, const QMouseEvent& event)
{
    constexpr int kLetter = 4; // pixels: less than most have
    const bool isText = qobject_cast<const QLineEdit*>(&widget);
    const bool isOpenedMenu = qobject_cast<const QMenu*>(&widget) && !m_isInMenu;
    if (!m_isStill || (!isText && !IsOfRows(widget) && !isOpenedMenu))
        return false;
    const QPoint way = event.globalPosition().toPoint() - m_place;
    // With a drag distance of 10, 3 pixels right and 2 down make 5, a slip everywhere. 5 pixels
    // right are a slip in a list, but in a text only after a double click. Once false, it stays so
    // until the next press, even if the pointer comes back.
    m_isStill = way.manhattanLength() < QApplication::startDragDistance()
        && (!isText || m_isSecond || std::abs(way.x()) < kLetter);
    return m_isStill;
}

// Over the next row, the click would leave all rows marked that were so before.
void TSlipGuard::ReleaseInPlace(QWidget& rows, const QMouseEvent& event) const
{
    QMouseEvent release(event.type(), rows.mapFromGlobal(QPointF(m_place)), m_place, event.button(),
        event.buttons(), event.modifiers());
    QApplication::sendEvent(&rows, &release);
}
