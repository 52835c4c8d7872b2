// Leads the input on images to the tools.
#pragma once

#include "interfaces/Filter.h"
#include "interfaces/GUIManager.h"
#include "interfaces/ViewItem.h"
#include "interfaces/Viewer.h"

// Hears the input of all viewports. A press goes to the tool that the user picked, else to a drawing that has
// a handle under the pointer, else to what the settings give the mouse button. Whoever takes it keeps the
// mouse until that button goes up. Main thread only.
class TFilterAdapter : public IRegisteredInterface, public IUserEvents, private IGUIListener
{
public:
    static constexpr char IID[] = "{B9B35C4F-B10C-4B26-9AE9-28015C46639B}";

    QString GetServiceName() const override { return QStringLiteral("Filter Adapter"); }
    void Initialize() override;
    void Finalize() override;

    // The picked tool; it also gets wheel, keys, clicks and whatever else happens on an image. Null: none.
    void SetFilter(const std::shared_ptr<IFilter>& filter);
    std::shared_ptr<IFilter> GetFilter() const { return m_filter; }

    // Called by the tool that is taking a press and by that removes the tile: its drag goes on in this one.
    void GoOnIn(const IViewPort& viewPort);
    // The last press went to the picked tool or to a drawing, for which a click may mean something.
    bool HasUsedPress() const { return m_hasUsedPress; }

    // Gives the handler a button that is pressed together with one of Shift, Alt and Ctrl, whatever tool is
    // picked. Takes the place of a former binding.
    void Bind(std::shared_ptr<IUserEvents> handler, Qt::MouseButton button, Qt::KeyboardModifier key);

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
    struct Binding
    {
        Qt::MouseButton button;
        Qt::KeyboardModifier key;
        std::shared_ptr<IUserEvents> handler;
    };
    // Who has the mouse, from a press on.
    struct Capture
    {
        std::shared_ptr<IUserEvents> handler; // null: nobody took the press
        Qt::MouseButton button;
        std::weak_ptr<IViewItem> view;
        const IViewPort* viewPort;
        std::weak_ptr<ISeries2SAConnection> series;
    };

    bool FollowsUpdates() const override { return true; }
    void ActiveViewPortChanged(IViewPort* oldViewPort, IViewPort* newViewPort) override;

    std::shared_ptr<IUserEvents> FindDrawing(IViewPort& viewPort, const MouseInput& input) const;
    std::shared_ptr<IUserEvents> FindBinding(const MouseInput& input) const;
    std::shared_ptr<IUserEvents> FindButtonTool(const MouseInput& input) const;
    void CaptureFor(const IViewPort& viewPort);
    bool GoesOnIn(const IViewPort* viewPort) const;
    std::shared_ptr<IUserEvents> HeldBy() const { return m_capture ? m_capture->handler : nullptr; }
    void LoseCapture();
    template <auto Event, class... Arguments> void ToPickedTool(Arguments&... arguments);

    std::shared_ptr<IFilter> m_filter;
    std::vector<Binding> m_bindings;
    std::optional<Capture> m_capture;
    std::shared_ptr<IUserEvents> m_hovered; // who got the last movement
    std::shared_ptr<IUserEvents> m_pressed; // who got the last press
    Qt::MouseButton m_pressedButton = Qt::NoButton;
    bool m_hasUsedPress = false;
    Subscription m_subscription;
};
