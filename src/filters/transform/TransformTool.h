// Panning and zooming with the mouse.
#pragma once

#include "filters/interaction/DragTool.h"
#include "filters/transform/TransformDrag.h"
#include "filters/transform/TransformationSetting.h"

// The whole series follows. While the drag goes on its pictures are made quickly, at its end beautifully.
class TTransformTool : public DragTool
{
public:
    enum Kind
    {
        Pan, // the image follows the pointer
        Zoom // larger upwards; the point where the button went down stays there
    };
    explicit TTransformTool(Kind kind)
        : DragTool(kind == Zoom ? ToolCursor::Zoom : ToolCursor::GrabbedHand, kind == Zoom)
        , m_kind(kind)
    {
    }

protected:
    bool Begin(const Start& start) override;
    void Move(QPoint position) override;
    void End() override;

private:
    const Kind m_kind;
    std::optional<TransformDrag> m_movement;
    std::shared_ptr<TLTransformationFS> m_setting;
};
