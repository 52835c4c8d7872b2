#include "frame/gui/DoubleClickGuard.h"

#include <QApplication>
#include <QMouseEvent>

namespace {

// Neither a menu nor a panel or a tool tip.
bool IsWindow(const QObject& object)
{
    const auto* const widget = qobject_cast<const QWidget*>(&object);
    return widget && (widget->windowType() == Qt::Window || widget->windowType() == Qt::Dialog);
}

}

TDoubleClickGuard::TDoubleClickGuard()
{
    qApp->installEventFilter(this);
}

// The window hears of a click before anything in it takes the focus.
bool TDoubleClickGuard::eventFilter(QObject* watched, QEvent* event)
{
    switch (event->type()) {
    case QEvent::WindowActivate: // stood behind; the next one is the second click's
    case QEvent::Show:
        if (IsWindow(*watched) && (!m_opened || event->type() == QEvent::Show))
            m_opened = static_cast<QWidget*>(watched);
        return false;
    case QEvent::MouseButtonPress:
        if (watched->isWindowType())
            NoteFirst(static_cast<const QMouseEvent&>(*event));
        return false;
    case QEvent::MouseButtonDblClick:
        if (watched->isWindowType())
            m_isRefused = !MayHearSecond(static_cast<const QMouseEvent&>(*event));
        return m_isRefused;
    case QEvent::MouseMove: // held and drawn, it would mark rows
        return m_isRefused && watched->isWidgetType()
            && static_cast<const QMouseEvent&>(*event).buttons() != Qt::NoButton;
    case QEvent::MouseButtonRelease:
        return watched->isWidgetType() && std::exchange(m_isRefused, false);
    default:
        return false;
    }
}

void TDoubleClickGuard::NoteFirst(const QMouseEvent& click)
{
    if (click.flags().testFlag(Qt::MouseEventCreatedDoubleClick))
        return; // comes beside the second one
    m_clicked = QApplication::widgetAt(click.globalPosition().toPoint());
    m_menu = QApplication::activePopupWidget();
    m_opened = nullptr;
    m_isRefused = false;
}

bool TDoubleClickGuard::MayHearSecond(const QMouseEvent& click)
{
    if (m_opened && m_opened->isVisible()) {
        m_opened->raise(); // the click has brought the one behind it to the front
        m_opened->activateWindow();
    }
    const QWidget* const menu = QApplication::activePopupWidget();
    return QApplication::widgetAt(click.globalPosition().toPoint()) == m_clicked && (!menu || menu == m_menu);
}
