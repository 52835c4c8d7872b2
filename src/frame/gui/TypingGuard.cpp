#include "frame/gui/TypingGuard.h"

#include <QApplication>
#include <QComboBox>
#include <QKeyEvent>
#include <QWidget>

namespace {

// Or in a list, where letters choose an entry. A blank opens that.
bool IsInTextField(const QKeyEvent& key)
{
    const QWidget* const widget = QApplication::focusWidget();
    const bool isInList = qobject_cast<const QComboBox*>(widget) && key.key() != Qt::Key_Space;
    return widget && (isInList || widget->inputMethodQuery(Qt::ImCursorPosition).isValid());
}

}

TTypingGuard::TTypingGuard()
{
    constexpr std::chrono::milliseconds kPause(700);
    m_pause.setSingleShot(true);
    m_pause.setInterval(kPause);
    qApp->installEventFilter(this);
    connect(qApp, &QApplication::focusChanged, this, [this] {
        if (std::exchange(m_isWriting, false))
            m_pause.start();
    });
}

bool TTypingGuard::eventFilter(QObject* watched, QEvent* event)
{
    switch (event->type()) {
    case QEvent::MouseButtonPress:
        m_isWriting = m_isMoving = false;
        m_pause.stop();
        return false;
    case QEvent::ShortcutOverride: // comes before each key press; taken, it is no shortcut
    case QEvent::KeyPress:
        if (!m_pause.isActive()) {
            const auto& key = static_cast<const QKeyEvent&>(*event);
            NoteKey(key);
            return event->type() == QEvent::KeyPress && PressReached(*watched, key.key());
        }
        m_pause.start();
        event->accept();
        return true;
    case QEvent::FocusIn:
        // Not when the button that was pressed has gone grey and this is the next one.
        if (auto* const button = qobject_cast<QPushButton*>(watched);
            button && static_cast<const QFocusEvent&>(*event).reason() != Qt::ActiveWindowFocusReason)
            m_reached = m_isMoving ? button : nullptr;
        return false;
    default:
        return false;
    }
}

bool TTypingGuard::PressReached(const QObject& widget, int key)
{
    if (!m_reached || &widget != m_reached || (key != Qt::Key_Return && key != Qt::Key_Enter))
        return false;
    m_reached->click();
    return true;
}

void TTypingGuard::NoteKey(const QKeyEvent& key)
{
    constexpr int kMoving[] = {
        Qt::Key_Tab, Qt::Key_Backtab, Qt::Key_Left, Qt::Key_Right, Qt::Key_Up, Qt::Key_Down};
    m_isMoving = std::ranges::count(kMoving, key.key()) > 0;
    constexpr int kLeaving[] = {Qt::Key_Return, Qt::Key_Enter, Qt::Key_Tab, Qt::Key_Backtab, Qt::Key_Escape};
    if (key.key() == Qt::Key_Shift || key.key() == Qt::Key_AltGr)
        return; // a letter follows
    m_isWriting = !key.text().isEmpty() && std::ranges::count(kLeaving, key.key()) == 0
        && !(key.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier))
        && IsInTextField(key);
}
