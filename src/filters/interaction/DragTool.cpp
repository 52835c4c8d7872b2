/*
 * Turns press, movement and release into the Begin, Move and End of a derived tool. A press only
 * stores its place in m_drag; Follow calls Begin once the pointer has gone further than
 * kClickDistance, and Finish calls End only for a drag that has begun.
 */
#include "filters/interaction/DragTool.h"

void DragTool::MouseDown(IViewPort& viewPort, const MouseInput& input)
{
    Finish();
    if (viewPort.GetViewItem())
        m_drag = Drag{input.position, viewPort.GetWidget()->mapToGlobal(input.position),
            PointerWrap(viewPort, input.position)};
}

void DragTool::MouseMove(IViewPort& viewPort, const MouseInput& input)
{
    if (Follow(viewPort, input) && m_wrapsPointer)
        m_drag->wrapped += m_drag->wrap.Move(viewPort, input.position);
}

void DragTool::MouseUp(IViewPort& viewPort, const MouseInput& input)
{
    Follow(viewPort, input);
    Finish();
}

bool DragTool::Follow(IViewPort& viewPort, const MouseInput& input)
{
    if (!m_drag)
        return false;
    // Measured on screen, less the way the pointer was put back, so a wrap by -1911 doesn't count
    // as movement.
    const QPoint moved =
        viewPort.GetWidget()->mapToGlobal(input.position) - m_drag->pressedOnScreen - m_drag->wrapped;
    if (!m_drag->hasBegun) {
        if (std::hypot(moved.x(), moved.y()) <= kClickDistance)
            return false;
        if (!Begin({viewPort, viewPort.GetViewItem(), m_drag->pressed, input.modifiers})) {
            m_drag.reset();
            return false;
        }
        m_drag->hasBegun = true;
        m_cursor.Show(viewPort, MakeToolCursor(m_toolCursor));
    }
    Move(m_drag->pressed + moved);
    return true;
}

void DragTool::Finish()
{
    // m_drag is empty before End runs, so a Finish called from there doesn't call End again.
    const auto drag = std::exchange(m_drag, std::nullopt);
    m_cursor.Restore();
    if (drag && drag->hasBegun)
        End();
}
