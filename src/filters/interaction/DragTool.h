// The base of every tool that works by dragging.
#pragma once

#include "filters/interaction/PointerWrap.h"
#include "filters/interaction/ToolCursors.h"
#include "interfaces/UserEvents.h"

#include <optional>

// A press alone does nothing, so that clicks stay free for others. Once the pointer has gone further than a
// click, the drag begins; it ends with the release, or when that was lost. Main thread only.
class DragTool : public IUserEvents
{
public:
    void MouseDown(IViewPort& viewPort, const MouseInput& input) override;
    void MouseMove(IViewPort& viewPort, const MouseInput& input) override;
    void MouseUp(IViewPort& viewPort, const MouseInput& input) override;
    void MouseLost() override { Finish(); }
    // The wheel turns to other images, which ends the drag.
    void MouseWheelDown(IViewPort&, const MouseInput&, bool&) override { Finish(); }
    void MouseWheelUp(IViewPort&, const MouseInput&, bool&) override { Finish(); }

protected:
    struct Start
    {
        IViewPort& viewPort;
        std::shared_ptr<IViewItem> view;
        QPoint position; // where the button went down
        Qt::KeyboardModifiers modifiers;
    };

    explicit DragTool(ToolCursor cursor, bool wrapsPointer = true)
        : m_toolCursor(cursor)
        , m_wrapsPointer(wrapsPointer)
    {
    }

    // False when there is nothing to drag at that place.
    virtual bool Begin(const Start& start) = 0;
    // The position counts in the viewport, like that of Start. It goes on beyond the edges of the screen when
    // the pointer is wrapped.
    virtual void Move(QPoint position) = 0;
    virtual void End() = 0;

private:
    struct Drag
    {
        QPoint pressed;
        QPoint pressedOnScreen; // the tile may move under the pointer
        PointerWrap wrap;
        QPoint wrapped{}; // how far the pointer was put back
        bool hasBegun = false;
    };

    bool Follow(IViewPort& viewPort, const MouseInput& input); // true while dragging
    void Finish();

    const ToolCursor m_toolCursor;
    const bool m_wrapsPointer;
    std::optional<Drag> m_drag;
    TCursorSaver m_cursor;
};
