/*
 * Passes each event of a viewport on to the listeners that asked for its kind. Each handler only
 * names the method to call and the kind; Forward goes through the list and looks up in the map
 * what each listener wants. AddListener fills both, and the map first.
 */
#include "frame/gui/UserEventsObserver.h"

namespace {

const UserEventKinds kEveryone = {};

}

Subscription TUserEventsObserver::AddListener(IUserEvents* listener, UserEventKinds kinds)
{
    // Has to be asked before Add, after which the answer would be yes in any case. A listener that
    // left and comes back gets its new kinds, as the entry from before is overwritten.
    if (!m_listeners.Contains(listener))
        m_kinds[listener] = kinds;
    return m_listeners.Add(listener);
}

// The arguments go by reference, so that what one listener writes reaches the next one and the
// caller.
template <auto Event, class... Arguments>
void TUserEventsObserver::Forward(UserEventKinds kinds, Arguments&... arguments)
{
    m_listeners.Notify([&](IUserEvents& listener) {
        // For a key the mask is Keys together with All, and one common bit is enough. An empty set
        // skips the check.
        if (!kinds || m_kinds[&listener] & (kinds | UserEventKind::All))
            (listener.*Event)(arguments...);
    });
}

void TUserEventsObserver::MouseEnter(IViewPort& sender)
{
    Forward<&IUserEvents::MouseEnter>(kEveryone, sender);
}

void TUserEventsObserver::MouseLeave(IViewPort& sender)
{
    Forward<&IUserEvents::MouseLeave>(kEveryone, sender);
}

void TUserEventsObserver::Enter(IViewPort& sender)
{
    Forward<&IUserEvents::Enter>(kEveryone, sender);
}

void TUserEventsObserver::Exit(IViewPort& sender)
{
    Forward<&IUserEvents::Exit>(kEveryone, sender);
}

void TUserEventsObserver::MouseDown(IViewPort& sender, const MouseInput& input)
{
    Forward<&IUserEvents::MouseDown>(UserEventKind::MouseButtons, sender, input);
}

void TUserEventsObserver::MouseMove(IViewPort& sender, const MouseInput& input)
{
    Forward<&IUserEvents::MouseMove>(UserEventKind::MouseMoves, sender, input);
}

void TUserEventsObserver::MouseUp(IViewPort& sender, const MouseInput& input)
{
    Forward<&IUserEvents::MouseUp>(UserEventKind::MouseButtons, sender, input);
}

// A listener that sets handled doesn't end the round: those after it are still called and see the
// flag.
void TUserEventsObserver::MouseWheelDown(IViewPort& sender, const MouseInput& input, bool& handled)
{
    Forward<&IUserEvents::MouseWheelDown>(UserEventKind::Wheel, sender, input, handled);
}

void TUserEventsObserver::MouseWheelUp(IViewPort& sender, const MouseInput& input, bool& handled)
{
    Forward<&IUserEvents::MouseWheelUp>(UserEventKind::Wheel, sender, input, handled);
}

void TUserEventsObserver::Click(IViewPort& sender, const MouseInput& input)
{
    Forward<&IUserEvents::Click>(UserEventKind::MouseButtons, sender, input);
}

void TUserEventsObserver::DblClick(IViewPort& sender, const MouseInput& input)
{
    Forward<&IUserEvents::DblClick>(UserEventKind::MouseButtons, sender, input);
}

void TUserEventsObserver::KeyDown(IViewPort& sender, QKeyEvent& event)
{
    Forward<&IUserEvents::KeyDown>(UserEventKind::Keys, sender, event);
}

void TUserEventsObserver::KeyUp(IViewPort& sender, QKeyEvent& event)
{
    Forward<&IUserEvents::KeyUp>(UserEventKind::Keys, sender, event);
}

void TUserEventsObserver::Resize(IViewPort& sender)
{
    // Not the same as kEveryone: All is compared with the kinds of each listener, the empty set is
    // not.
    Forward<&IUserEvents::Resize>(UserEventKind::All, sender);
}
