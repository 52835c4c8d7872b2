/*
 * Works out the planes for a dragged point from m_planes and m_grabbed, which stay unchanged, so
 * repeated calls don't add up.
 */
#include "viewer/mpr/CrossDrag.h"

CrossPlanes CrossDrag::To(const Vector3& point) const
{
    CrossPlanes moved = m_planes;
    const Vector3& centre = m_planes.GetCentre();
    const Vector3 way = point - m_grabbed;
    switch (m_handle) {
    case CrossHandle::None:
        break;
    case CrossHandle::Crossing:
        moved.SetCentre(centre + way);
        break;
    case CrossHandle::FirstLine:
    case CrossHandle::SecondLine: {
        const PlaneKind other = OthersOf(m_on)[m_handle == CrossHandle::SecondLine];
        const Vector3 normal = m_planes.Of(other).Normal();
        // Only movement across the line counts; sliding along it changes nothing.
        moved.SetCentre(centre + normal * way.Dot(normal));
        break;
    }
    case CrossHandle::Ring: {
        const Vector3 from = m_grabbed - centre;
        const Vector3 to = point - centre;
        // Sine and cosine carry the same lengths, so the signed angle doesn't depend on the
        // distance from the centre.
        moved.Turn(m_on, std::atan2(from.Cross(to).Dot(m_planes.Of(m_on).Normal()), from.Dot(to)));
        break;
    }
    }
    return moved;
}
