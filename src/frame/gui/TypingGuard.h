// Keeps what the user writes from being taken for commands, and Enter from pressing another button.
#pragma once

#include <QObject>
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

    bool m_isWriting = false; // the last input was text for a field
    bool m_isMoving = false;  // by Tab or an arrow that is down
    QTimer m_pause;
};
