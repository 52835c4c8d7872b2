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

bool TTypingGuard::eventFilter(QObject*, QEvent* event)
{
    switch (event->type()) {
    case QEvent::MouseButtonPress:
        m_isWriting = false;
        m_pause.stop();
        return false;
    case QEvent::ShortcutOverride: // comes before each key press; taken, it is no shortcut
    case QEvent::KeyPress:
        if (!m_pause.isActive()) {
            NoteKey(static_cast<const QKeyEvent&>(*event));
            return false;
        }
        m_pause.start();
        event->accept();
        return true;
    default:
        return false;
    }
}

void TTypingGuard::NoteKey(const QKeyEvent& key)
{
    constexpr int kLeaving[] = {Qt::Key_Return, Qt::Key_Enter, Qt::Key_Tab, Qt::Key_Backtab, Qt::Key_Escape};
    if (key.key() == Qt::Key_Shift || key.key() == Qt::Key_AltGr)
        return; // a letter follows
    m_isWriting = !key.text().isEmpty() && std::ranges::count(kLeaving, key.key()) == 0
        && !(key.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier))
        && IsInTextField(key);
}
