// Moving the planes of a reconstruction by hand.
#pragma once

#include "viewer/mpr/CrossPlanes.h"

enum class CrossHandle
{
    None,
    Crossing,
    FirstLine, // where the first of the other two planes cuts this one
    SecondLine,
    Ring
};

// Turns the movements of one drag into new places of the planes. Points lie in the patient, on the plane
// under the pointer.
class CrossDrag
{
public:
    CrossDrag(const CrossPlanes& planes, PlaneKind on, CrossHandle handle, const Vector3& grabbed)
        : m_planes(planes)
        , m_on(on)
        , m_handle(handle)
        , m_grabbed(grabbed)
    {
    }

    CrossPlanes To(const Vector3& point) const;

private:
    CrossPlanes m_planes; // as they were when the drag began
    PlaneKind m_on;
    CrossHandle m_handle;
    Vector3 m_grabbed;
};
