// Keeps what the user writes from being taken for commands, and Enter from pressing another button.
#pragma once

#include <QObject>
#include <QPointer>
#include <QPushButton>
#include <QTimer>

// A message or an arriving image may take the focus from a field while the user writes there. What he goes on
// writing presses no button and runs no command, until he has paused. What he does himself, by Enter, another
// key of its kind or the mouse, is heard at once. Enter presses the button that Tab or an arrow has
// reached, where the toolkit would take "Save" in place of "Cancel".
class TTypingGuard : public QObject
{
public:
    TTypingGuard();

    bool IsWaitingForPause() const { return m_pause.isActive(); }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void NoteKey(const QKeyEvent& key);
    bool PressReached(const QObject& widget, int key);

    bool m_isWriting = false; // the last input was text for a field
    bool m_isMoving = false;  // the last key was Tab or an arrow
    QPointer<QPushButton> m_reached;
    QTimer m_pause;
};
