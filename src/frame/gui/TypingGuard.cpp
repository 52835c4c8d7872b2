#include "frame/gui/TypingGuard.h"

#include <QApplication>
#include <QComboBox>
#include <QKeyEvent>
#include <QPushButton>
#include <QWidget>

namespace {

constexpr char kIsReached[] = "isReached"; // a button, by Tab or an arrow

// Or in a list, where letters choose an entry. A blank opens that.
bool IsInTextField(const QKeyEvent& key)
{
    const QWidget* const widget = QApplication::focusWidget();
    const bool isInList = qobject_cast<const QComboBox*>(widget) && key.key() != Qt::Key_Space;
    return widget && (isInList || widget->inputMethodQuery(Qt::ImCursorPosition).isValid());
}

// As the space bar does, when the key is up again: one that is held would also answer the window that opens.
bool PressReached(QObject& widget, const QKeyEvent& key)
{
    if (!widget.property(kIsReached).toBool() || (key.key() != Qt::Key_Return && key.key() != Qt::Key_Enter))
        return false;
    QKeyEvent space(key.type(), Qt::Key_Space, key.modifiers(), {}, key.isAutoRepeat());
    return widget.event(&space);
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
        if (qobject_cast<QPushButton*>(watched))
            watched->setProperty(kIsReached, false);
        return false;
    case QEvent::ShortcutOverride: // comes before each key press; taken, it is no shortcut
    case QEvent::KeyPress:
        if (!m_pause.isActive()) {
            const auto& key = static_cast<const QKeyEvent&>(*event);
            NoteKey(key);
            return event->type() == QEvent::KeyPress && PressReached(*watched, key);
        }
        m_pause.start();
        event->accept();
        return true;
    case QEvent::KeyRelease:
        m_isMoving = false;
        return PressReached(*watched, static_cast<const QKeyEvent&>(*event));
    case QEvent::FocusIn:
        // Not when the button before has gone grey and this is the next one.
        if (qobject_cast<QPushButton*>(watched)
            && static_cast<const QFocusEvent&>(*event).reason() != Qt::ActiveWindowFocusReason)
            watched->setProperty(kIsReached, m_isMoving);
        return false;
    default:
        return false;
    }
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
