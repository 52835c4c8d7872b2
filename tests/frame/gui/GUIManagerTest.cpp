/*
 * Exercises the manager of the active view port and the observer that hands on user events, using
 * listeners that merely record what reaches them. The fixture subscribes one such listener to a
 * fresh manager; its tests then change the active view port and look at the recorded pairs of old
 * and new, or at what the manager reports as active or focused. The observer is tested apart, by
 * sending it one event of each kind and comparing the logs of listeners with different kinds.
 */
#include "frame/gui/GUIManager.h"

#include "frame/gui/UserEventsObserver.h"
#include "platform/Exception.h"
#include "support/ScopedService.h"
#include "support/TestViews.h"

#include <gtest/gtest.h>

namespace {

using Change = std::pair<IViewPort*, IViewPort*>;

class Listener : public IGUIListener
{
public:
    explicit Listener(bool followsUpdates = false)
        : m_followsUpdates(followsUpdates)
    {
    }

    std::vector<Change> changes;
    // Runs after the change has been recorded, so that a test can act from within the
    // notification.
    std::function<void()> onChange = [] {};

    void ActiveViewPortChanged(IViewPort* oldViewPort, IViewPort* newViewPort) override
    {
        changes.push_back({oldViewPort, newViewPort});
        onChange();
    }
    bool FollowsUpdates() const override { return m_followsUpdates; }

private:
    bool m_followsUpdates;
};

class ActiveViewPort : public testing::Test
{
protected:
    TestSeriesArea m_area;
    TestViewPort m_first{&m_area};
    TestViewPort m_second{&m_area};
    TGUIManager m_manager;
    Listener m_listener;
    // Declared last and therefore destroyed first, which ends the subscription while the manager
    // and the listener still exist.
    Subscription m_subscription = m_manager.AddObserver(&m_listener);
};

}

TEST_F(ActiveViewPort, FollowsTheMouseAndIsAnnouncedOnce)
{
    m_manager.MouseDown(m_first, {});
    // A repeated press on the active view port must not be recorded: three presses make two
    // changes.
    m_manager.MouseDown(m_first, {});
    m_manager.MouseDown(m_second, {});
    EXPECT_EQ(m_listener.changes, (std::vector<Change>{{nullptr, &m_first}, {&m_first, &m_second}}));
    EXPECT_FALSE(m_first.active);
    EXPECT_TRUE(m_second.active);
    EXPECT_EQ(m_manager.GetActiveSeriesArea(), &m_area);

    m_listener.changes.clear();
    // The view port stays the same but shows another item. The first call announces it with the
    // same port on both sides, the second finds nothing new.
    m_second.item = std::make_shared<TestView>();
    m_manager.SetActiveViewPort(&m_second);
    m_manager.SetActiveViewPort(&m_second);
    EXPECT_EQ(m_listener.changes, (std::vector<Change>{{&m_second, &m_second}})) << "it shows another view";
}

TEST_F(ActiveViewPort, IsNotAnnouncedBetweenBeginAndEnd)
{
    EXPECT_EQ(m_manager.BeginUpdate(), 1);
    // The port becomes active at once, but its change is not made up for after EndUpdate either.
    m_manager.SetActiveViewPort(&m_first);
    EXPECT_EQ(m_manager.EndUpdate(), 0);
    EXPECT_TRUE(m_first.active);
    EXPECT_TRUE(m_listener.changes.empty());
    // The count is already 0, so one more end throws. The change after it is announced, which
    // shows that the count has not gone wrong.
    EXPECT_THROW(m_manager.EndUpdate(), Exception);
    m_manager.SetActiveViewPort(&m_second);
    EXPECT_EQ(m_listener.changes.size(), 1u);
}

TEST_F(ActiveViewPort, WhileAnAreaStepsThroughImagesOnlyItsFollowersHear)
{
    Listener follower(true);
    const Subscription following = m_manager.AddObserver(&follower);
    m_manager.SetActiveViewPort(&m_first);
    // The second change comes while the area is updating: the plain listener stays at one change,
    // the one that follows updates has two.
    m_area.updating = true;
    m_manager.SetActiveViewPort(&m_second);
    EXPECT_EQ(m_listener.changes.size(), 1u);
    EXPECT_EQ(follower.changes.size(), 2u);
}

TEST_F(ActiveViewPort, IsNoneWhenItWasDestroyed)
{
    auto viewPort = std::make_unique<TestViewPort>();
    viewPort->item = std::make_shared<TestView>();
    m_manager.SetActiveViewPort(viewPort.get());
    viewPort.reset();
    EXPECT_FALSE(m_manager.GetActiveViewPort());
    EXPECT_FALSE(m_manager.GetActiveViewItem());
    m_manager.SetActiveViewPort(&m_first);
    // The old side has to be null, not the address of the destroyed view port.
    EXPECT_EQ(m_listener.changes.back(), (Change{nullptr, &m_first}));
}

TEST_F(ActiveViewPort, InAPreviewIsNotFocused)
{
    m_first.item = std::make_shared<TestView>();
    m_manager.SetActiveViewPort(&m_first);
    EXPECT_EQ(m_manager.GetFocusedViewItem(), m_first.item);
    // Without its connection the view port keeps the active item, but that item no longer counts
    // as focused.
    m_first.connected = false;
    EXPECT_FALSE(m_manager.GetFocusedViewItem());
    EXPECT_EQ(m_manager.GetActiveViewItem(), m_first.item);
}

TEST_F(ActiveViewPort, ListenersMayLeaveWhileTheyAreTold)
{
    Listener last;
    Subscription lastSubscription = m_manager.AddObserver(&last);
    // The first notification ends both subscriptions while the manager is still telling its
    // listeners. The one added later must not be told any more, not even in this round.
    m_listener.onChange = [&] {
        m_subscription.End();
        lastSubscription.End();
    };
    m_manager.SetActiveViewPort(&m_first);
    m_manager.SetActiveViewPort(&m_second);
    EXPECT_EQ(m_listener.changes.size(), 1u);
    EXPECT_TRUE(last.changes.empty());
}

TEST(GUIManager, CollectsSelectedAndActiveViews)
{
    TestSeriesArea area;
    TestViewPort viewPort(&area);
    const auto plain = std::make_shared<TestView>();
    const auto selected = std::make_shared<TestView>();
    const auto active = std::make_shared<TestView>();
    selected->selected = true;
    viewPort.item = active;
    area.views = {plain, selected, active};

    TGUIManager manager;
    manager.SetActiveViewPort(&viewPort);
    // Without the filter the views come in the order of the area. With it, "active" is taken as
    // well although its selected flag is not set, and "plain" drops out.
    EXPECT_EQ(manager.CollectViewItems(area, false), area.views);
    EXPECT_EQ(
        manager.CollectViewItems(area, true), (std::vector<std::shared_ptr<IViewItem>>{selected, active}));
}

namespace {

class InputLog : public IUserEvents
{
public:
    QStringList events;

    void Enter(IViewPort&) override { events << "enter"; }
    void MouseDown(IViewPort&, const MouseInput& input) override
    {
        events << QStringLiteral("down %1").arg(input.position.x());
    }
    void MouseMove(IViewPort&, const MouseInput&) override { events << "move"; }
    void DblClick(IViewPort&, const MouseInput&) override { events << "double"; }
    void MouseWheelUp(IViewPort&, const MouseInput&, bool& handled) override
    {
        // Logs the flag as it comes in before setting it, so the log tells whether an earlier
        // listener has handled the wheel.
        events << (handled ? "handled wheel" : "wheel");
        handled = true;
    }
    void KeyDown(IViewPort&, QKeyEvent&) override { events << "key"; }
    void Resize(IViewPort&) override { events << "resize"; }
};

}

TEST(UserEventsObserver, ListenersGetTheKindsTheyAskedFor)
{
    using enum UserEventKind;
    struct Case
    {
        UserEventKinds kinds;
        QStringList events;
    };
    // The listeners are told in this order, so the first logs "wheel" and sets the flag, and the
    // third logs "handled wheel". Enter reaches even the listener with no kinds, while Resize goes
    // only to the one with all of them.
    const Case cases[] = {
        {All, {"enter", "down 7", "move", "double", "wheel", "key", "resize"}},
        {MouseButtons, {"enter", "down 7", "double"}},
        {MouseMoves | Wheel, {"enter", "move", "handled wheel"}},
        {Keys, {"enter", "key"}},
        {{}, {"enter"}},
    };
    TUserEventsObserver observer;
    // Sized once and declared before the subscriptions, so the addresses handed to the observer
    // stay valid until these have ended.
    std::vector<InputLog> logs(std::size(cases));
    std::vector<Subscription> subscriptions;
    for (std::size_t i = 0; i < logs.size(); ++i) {
        subscriptions.push_back(observer.AddListener(&logs[i], cases[i].kinds));
        subscriptions.push_back(observer.AddListener(&logs[i], All)); // the first kinds stay
    }

    TestViewPort viewPort;
    MouseInput input;
    input.position = {7, 8};
    bool handled = false;
    QKeyEvent key(QEvent::KeyPress, Qt::Key_A, Qt::NoModifier);
    observer.Enter(viewPort);
    observer.MouseDown(viewPort, input);
    observer.MouseMove(viewPort, input);
    observer.DblClick(viewPort, input);
    observer.MouseWheelUp(viewPort, input, handled);
    observer.KeyDown(viewPort, key);
    observer.Resize(viewPort);
    for (std::size_t i = 0; i < logs.size(); ++i)
        EXPECT_EQ(logs[i].events, cases[i].events) << "listener " << i;
    EXPECT_TRUE(handled);
}
