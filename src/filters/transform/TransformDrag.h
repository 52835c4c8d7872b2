// Zooming and panning with the mouse.
#pragma once

#include "filters/transform/TransformationSetting.h"
#include "interfaces/TransformInfo.h"

// Turns the movements of one drag into changes of a transformation. A pan moves the image with the pointer; a
// zoom enlarges it upwards and keeps the image point under the place where the button went down.
class TransformDrag
{
public:
    TransformDrag(const TTransformInfo& transform, QPoint pressed, bool zooms);

    void Move(TransformationValues& values, QPoint position);

private:
    TTransformInfo Place(const TransformationValues& values) const;

    TTransformInfo::Placement m_placement;
    QPoint m_pressed;
    QPointF m_pressedOnImage;
    QPoint m_last;
    bool m_zooms;
};
