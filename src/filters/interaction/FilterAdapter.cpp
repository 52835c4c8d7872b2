/*
 * Chooses one receiver for a press and sends it the mouse until the button goes up. MouseDown asks
 * the bindings first, then the drawings, then the tool of the plain button, and keeps the answer
 * in m_capture, even when it is null. MouseMove and MouseUp go by that capture; without one, a
 * movement goes to the drawing under the pointer. LoseCapture ends it early, with MouseLost for
 * the holder. Keys and clicks go straight to m_filter.
 */
#include "filters/interaction/FilterAdapter.h"

#include "filters/framework/FilterList.h"
#include "frame/actions/PluginManager.h"
#include "frame/services/ServiceAccessors.h"

#include <ranges>

namespace {

// The key that is held. Several together are as good as none.
Qt::KeyboardModifier KeyOf(Qt::KeyboardModifiers modifiers)
{
    // Other modifiers, such as that of the keypad, are masked away first. Shift with Ctrl equals
    // none of the three keys and so counts as NoModifier, like a plain press.
    const auto keys = modifiers & (Qt::ShiftModifier | Qt::AltModifier | Qt::ControlModifier);
    for (const auto key : {Qt::ShiftModifier, Qt::AltModifier, Qt::ControlModifier})
        if (keys == key)
            return key;
    return Qt::NoModifier;
}

bool Draws(const IFilter& filter)
{
    return filter.GetCategoryID() == filtercategory::Overlays
        || filter.GetCategoryID() == filtercategory::Annotations;
}

}

void TFilterAdapter::Initialize()
{
    if (const auto gui = FindService<IGUIManager>())
        m_subscription = gui->AddObserver(this);
}

void TFilterAdapter::Finalize()
{
    // The holder of the mouse hears MouseLost and the picked tool is switched off while the
    // references to them still stand.
    LoseCapture();
    SetFilter(nullptr);
    m_subscription.End();
    m_pressed = nullptr;
    m_hovered = nullptr;
    m_bindings.clear();
}

void TFilterAdapter::SetFilter(const std::shared_ptr<IFilter>& filter)
{
    if (filter == m_filter)
        return;
    // A drag ends before its tool is switched off. The holder may also be the handler of a
    // binding, which then loses the mouse too.
    LoseCapture();
    if (const auto former = std::exchange(m_filter, filter))
        former->SetActive(false);
    if (filter)
        filter->SetActive(true);
}

void TFilterAdapter::Bind(
    std::shared_ptr<IUserEvents> handler, Qt::MouseButton button, Qt::KeyboardModifier key)
{
    // Keeps one binding for a pair of button and key, so FindBinding can stop at the first match.
    std::erase_if(m_bindings, [&](const Binding& b) { return b.button == button && b.key == key; });
    m_bindings.push_back({button, key, std::move(handler)});
}

// Drawings with a handle under the pointer: that of the picked tool comes first, then the one on top.
std::shared_ptr<IUserEvents> TFilterAdapter::FindDrawing(IViewPort& viewPort, const MouseInput& input) const
{
    // The picked tool needn't be a drawing to be asked here; Draws is a condition for the others
    // only.
    if (m_filter && m_filter->IsApplicable(viewPort, input))
        return Supports<IUserEvents>(m_filter);
    const auto list = FindService<TFilterList>();
    if (!list)
        return nullptr;
    // Backwards, because the last filter in the list counts as the one on top.
    for (const auto& filter : list->Filters() | std::views::reverse)
        if (filter != m_filter && Draws(*filter) && filter->GetEnabled()
            && filter->IsApplicable(viewPort, input))
            return Supports<IUserEvents>(filter);
    return nullptr;
}

std::shared_ptr<IUserEvents> TFilterAdapter::FindBinding(const MouseInput& input) const
{
    const Qt::KeyboardModifier key = KeyOf(input.modifiers);
    for (const Binding& binding : m_bindings)
        if (binding.button == input.button && binding.key == key)
            return binding.handler;
    return nullptr;
}

std::shared_ptr<IUserEvents> TFilterAdapter::FindButtonTool(const MouseInput& input) const
{
    // Goes by KeyOf, so Shift and Ctrl held together still reach the tool of the button.
    const bool isPlain = KeyOf(input.modifiers) == Qt::NoModifier
        && (input.button == Qt::LeftButton || input.button == Qt::RightButton
            || input.button == Qt::MiddleButton);
    const auto manager = FindService<TPluginManager>();
    const MouseTool* tool = isPlain && manager ? manager->FindMouseTool(input.button) : nullptr;
    return tool ? tool->handler : nullptr;
}

void TFilterAdapter::MouseDown(IViewPort& sender, const MouseInput& input)
{
    // While one button is held, a press of another is dropped. MouseUp ignores its release as
    // well, since the button differs from that of the capture.
    if (m_capture || !sender.GetViewItem())
        return;
    auto handler = FindBinding(input);
    if (!handler)
        handler = FindDrawing(sender, input);
    // Set before the button tools are asked: a press that only such a tool takes doesn't count as
    // used, one taken by a binding does.
    m_hasUsedPress = handler != nullptr;
    if (!handler)
        handler = FindButtonTool(input);
    m_pressed = handler;
    m_pressedButton = input.button;
    // Must come before the handler runs. The handler may call GoOnIn, and a capture made
    // afterwards would overwrite the new viewport with the old one.
    CaptureFor(sender);
    if (handler)
        handler->MouseDown(sender, input);
}

void TFilterAdapter::GoOnIn(const IViewPort& viewPort)
{
    // Builds on m_pressed and not on the capture, which may already be lost when the tile was
    // removed.
    CaptureFor(viewPort);
}

void TFilterAdapter::CaptureFor(const IViewPort& viewPort)
{
    // The view and the series are held weakly, and the viewport's address is only compared, never
    // followed, so a capture may outlive all three.
    const ISeriesArea* area = viewPort.GetSeriesArea();
    m_capture = Capture{m_pressed, m_pressedButton, viewPort.GetViewItem(), &viewPort,
        area ? area->GetConnection() : nullptr};
}

void TFilterAdapter::MouseMove(IViewPort& sender, const MouseInput& input)
{
    if (m_capture && !input.buttons.testFlag(m_capture->button))
        LoseCapture(); // the release may have gone to a message window
    if (!sender.GetViewItem())
        return;
    // During a capture without a handler nobody gets the movement, not even a drawing under the
    // pointer.
    const auto handler = m_capture ? m_capture->handler : FindDrawing(sender, input);
    // The former receiver hears MouseLeave once, also when nothing takes its place.
    if (const auto former = std::exchange(m_hovered, handler); former && former != handler)
        former->MouseLeave(sender);
    if (handler)
        handler->MouseMove(sender, input);
}

void TFilterAdapter::MouseUp(IViewPort& sender, const MouseInput& input)
{
    if (!m_capture || input.button != m_capture->button)
        return;
    // Cleared before the handler runs, so that a LoseCapture from within MouseUp doesn't add a
    // MouseLost.
    const auto capture = std::exchange(m_capture, std::nullopt);
    if (capture->handler)
        capture->handler->MouseUp(sender, input);
}

void TFilterAdapter::LoseCapture()
{
    const auto capture = std::exchange(m_capture, std::nullopt);
    if (capture && capture->handler)
        capture->handler->MouseLost();
}

// The images of a series share their settings: a tool works on while the series plays.
bool TFilterAdapter::GoesOnIn(const IViewPort* viewPort) const
{
    // Needs a capture. The same image will do in any viewport; another image must be in the same
    // viewport and of the same series, as when play goes from image 5 to image 6. A viewport that
    // is null or without an image ends the work, and so does a series that is gone.
    const auto view = viewPort ? viewPort->GetViewItem() : nullptr;
    if (!view || m_capture->view.lock() == view)
        return view != nullptr;
    const ISeriesArea* area = viewPort->GetSeriesArea();
    const auto series = m_capture->series.lock();
    return viewPort == m_capture->viewPort && series && area && area->GetConnection() == series;
}

void TFilterAdapter::ActiveViewPortChanged(IViewPort*, IViewPort* newViewPort)
{
    if (m_capture && !GoesOnIn(newViewPort))
        LoseCapture();
}

template <auto Event, class... Arguments> void TFilterAdapter::ToPickedTool(Arguments&... arguments)
{
    // The call through the member pointer is virtual and reaches the tool's own override. Without
    // a picked tool nothing happens.
    if (const auto tool = Supports<IUserEvents>(m_filter))
        (tool.get()->*Event)(arguments...);
}

void TFilterAdapter::MouseEnter(IViewPort& sender)
{
    ToPickedTool<&IUserEvents::MouseEnter>(sender);
}

void TFilterAdapter::MouseLeave(IViewPort& sender)
{
    // The picked tool is left out here because it gets its MouseLeave below, and would otherwise
    // hear it twice.
    if (const auto former = std::exchange(m_hovered, nullptr);
        former && former != Supports<IUserEvents>(m_filter))
        former->MouseLeave(sender);
    ToPickedTool<&IUserEvents::MouseLeave>(sender);
}

void TFilterAdapter::Enter(IViewPort& sender)
{
    ToPickedTool<&IUserEvents::Enter>(sender);
}

void TFilterAdapter::Exit(IViewPort& sender)
{
    LoseCapture();
    ToPickedTool<&IUserEvents::Exit>(sender);
}

void TFilterAdapter::MouseWheelDown(IViewPort& sender, const MouseInput& input, bool& handled)
{
    // The holder of the mouse hears the wheel too, which is how a DragTool on a binding or a
    // button ends its drag. If it is also the picked tool, the call below is enough.
    if (const auto handler = HeldBy(); handler && handler != Supports<IUserEvents>(m_filter))
        handler->MouseWheelDown(sender, input, handled);
    ToPickedTool<&IUserEvents::MouseWheelDown>(sender, input, handled);
}

void TFilterAdapter::MouseWheelUp(IViewPort& sender, const MouseInput& input, bool& handled)
{
    if (const auto handler = HeldBy(); handler && handler != Supports<IUserEvents>(m_filter))
        handler->MouseWheelUp(sender, input, handled);
    ToPickedTool<&IUserEvents::MouseWheelUp>(sender, input, handled);
}

void TFilterAdapter::Click(IViewPort& sender, const MouseInput& input)
{
    ToPickedTool<&IUserEvents::Click>(sender, input);
}

void TFilterAdapter::DblClick(IViewPort& sender, const MouseInput& input)
{
    ToPickedTool<&IUserEvents::DblClick>(sender, input);
}

void TFilterAdapter::KeyDown(IViewPort& sender, QKeyEvent& event)
{
    ToPickedTool<&IUserEvents::KeyDown>(sender, event);
}

void TFilterAdapter::KeyUp(IViewPort& sender, QKeyEvent& event)
{
    ToPickedTool<&IUserEvents::KeyUp>(sender, event);
}

void TFilterAdapter::Resize(IViewPort& sender)
{
    ToPickedTool<&IUserEvents::Resize>(sender);
}
