// Input on a viewport, as every listener gets it.
#pragma once

#include "platform/ObserverList.h"

#include <QKeyEvent>
#include <QPoint>

class IViewPort;

struct MouseInput
{
    QPoint position;                       // in the viewport
    Qt::MouseButton button = Qt::NoButton; // the one that changed
    Qt::MouseButtons buttons;              // all that are down now
    Qt::KeyboardModifiers modifiers;
};

// A pointer that moved no further than this between press and release has clicked.
inline constexpr int kClickDistance = 3; // pixels

// Handlers do nothing unless a listener overrides them.
class IUserEvents
{
public:
    virtual ~IUserEvents() = default;

    virtual void MouseEnter(IViewPort&) { }
    virtual void MouseLeave(IViewPort&) { }
    virtual void Enter(IViewPort&) { } // got the input focus
    virtual void Exit(IViewPort&) { }
    virtual void MouseDown(IViewPort&, const MouseInput&) { }
    virtual void MouseMove(IViewPort&, const MouseInput&) { }
    virtual void MouseUp(IViewPort&, const MouseInput&) { }
    // Told to the listener that took a press, when the release will never come or the image under it has
    // gone.
    virtual void MouseLost() { }
    // Later listeners see what earlier ones left in handled.
    virtual void MouseWheelDown(IViewPort&, const MouseInput&, bool& /*handled*/) { }
    virtual void MouseWheelUp(IViewPort&, const MouseInput&, bool& /*handled*/) { }
    virtual void Click(IViewPort&, const MouseInput&) { } // of any button; follows the release
    virtual void DblClick(IViewPort&, const MouseInput&) { }
    virtual void KeyDown(IViewPort&, QKeyEvent&) { } // an accepted event is handled
    virtual void KeyUp(IViewPort&, QKeyEvent&) { }
    virtual void Resize(IViewPort&) { }
};

// Which events a listener gets besides entering and leaving.
enum class UserEventKind : std::uint8_t
{
    All = 1,
    MouseButtons = 2,
    MouseMoves = 4,
    Wheel = 8,
    Keys = 16
};
Q_DECLARE_FLAGS(UserEventKinds, UserEventKind)
Q_DECLARE_OPERATORS_FOR_FLAGS(UserEventKinds)

class IUserEventsObserver
{
public:
    virtual ~IUserEventsObserver() = default;
    virtual Subscription AddListener(IUserEvents* listener, UserEventKinds kinds) = 0;
};
