// Hands the input of a viewport to those who listen to it.
#pragma once

#include "interfaces/UserEvents.h"

#include <map>

// Every viewport owns one and calls the events on it. Listeners are told in the order in which they came; who
// was added before keeps the kinds given then. Entering and leaving reach everyone, a new size those who hear
// of all. Main thread only.
class TUserEventsObserver : public IUserEventsObserver, public IUserEvents
{
public:
    Subscription AddListener(IUserEvents* listener, UserEventKinds kinds) override;

    void MouseEnter(IViewPort& sender) override;
    void MouseLeave(IViewPort& sender) override;
    void Enter(IViewPort& sender) override;
    void Exit(IViewPort& sender) override;
    void MouseDown(IViewPort& sender, const MouseInput& input) override;
    void MouseMove(IViewPort& sender, const MouseInput& input) override;
    void MouseUp(IViewPort& sender, const MouseInput& input) override;
    void MouseWheelDown(IViewPort& sender, const MouseInput& input, bool& handled) override;
    void MouseWheelUp(IViewPort& sender, const MouseInput& input, bool& handled) override;
    void Click(IViewPort& sender, const MouseInput& input) override;
    void DblClick(IViewPort& sender, const MouseInput& input) override;
    void KeyDown(IViewPort& sender, QKeyEvent& event) override;
    void KeyUp(IViewPort& sender, QKeyEvent& event) override;
    void Resize(IViewPort& sender) override;

private:
    // Tells the listeners of those kinds; without a kind, all of them.
    template <auto Event, class... Arguments> void Forward(UserEventKinds kinds, Arguments&... arguments);

    ObserverList<IUserEvents> m_listeners;
    std::map<IUserEvents*, UserEventKinds> m_kinds;
};
