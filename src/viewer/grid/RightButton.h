// The right button of the mouse is a menu and a tool.
#pragma once

#include "interfaces/UserEvents.h"

#include <QTimer>

#include <functional>
#include <optional>

// A click opens the menu. A press that is held, or moved further than a hand slips, is handed on as it was;
// with Shift or Ctrl at once.
class TRightButton
{
public:
    using Event = std::function<void(const MouseInput&)>;

    TRightButton(Event press, Event click);

    // True when the press waits here.
    bool TakesPress(const MouseInput& input);
    void Move(const MouseInput& input);
    // True when it was a click.
    bool TakesRelease(const MouseInput& input);

private:
    void HandOn();

    const Event m_press;
    const Event m_click;
    std::optional<MouseInput> m_waiting;
    QTimer m_timer;
};
