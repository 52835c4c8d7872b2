// A window chosen by a rectangle on the image.
#pragma once

#include "filters/interaction/DragTool.h"

#include <QRubberBand>

// The window reaches from the lowest to the highest value inside.
class TValueRectangle : public DragTool
{
public:
    TValueRectangle()
        : DragTool(ToolCursor::WindowLevel, false)
    {
    }

protected:
    bool Begin(const Start& start) override;
    void Move(QPoint position) override;
    void End() override;

private:
    std::weak_ptr<IViewItem> m_view;
    QPoint m_pressed;
    QPointer<QRubberBand> m_frame; // belongs to the viewport
};
