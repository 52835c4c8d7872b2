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

    // The pointer went further than a click that shakes.
    bool IsBeyondClick(QPoint position) const;
    void Move(TransformationValues& values, QPoint position);
    // The pointer was put elsewhere, which is no movement of the user.
    void Shift(QPoint distance) { m_last += distance; }
    bool Zooms() const { return m_zooms; }

private:
    TTransformInfo Place(const TransformationValues& values) const;

    TTransformInfo::Placement m_placement;
    QPoint m_pressed;
    QPointF m_pressedOnImage;
    QPoint m_last;
    bool m_zooms;
};
