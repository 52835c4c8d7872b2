/*
 * Stores each plane as a row and a column axis around one shared centre. A turn carries the axes
 * of two planes around the normal of the third and then makes them exact unit vectors at right
 * angles again.
 */
#include "viewer/mpr/CrossPlanes.h"

namespace {

// The axis must have length 1. A quarter turn of {1, 0, 0} about {0, 0, 1} gives {0, 1, 0}.
Vector3 Turned(const Vector3& v, const Vector3& axis, double radians)
{
    const Vector3 along = axis * v.Dot(axis);
    return along + (v - along) * std::cos(radians) + axis.Cross(v) * std::sin(radians);
}

}

CrossPlanes::CrossPlanes(const Vector3& centre)
    : m_centre(centre)
    , m_axes{{{{1, 0, 0}, {0, 1, 0}}, {{0, 1, 0}, {0, 0, -1}}, {{1, 0, 0}, {0, 0, -1}}}}
{
}

void CrossPlanes::Turn(PlaneKind about, double radians)
{
    const Vector3 axis = Of(about).Normal();
    for (const PlaneKind kind : OthersOf(about)) {
        Axes& axes = m_axes[static_cast<int>(kind)];
        // The row comes first, because the column is then straightened against it.
        axes.row = Turned(axes.row, axis, radians).Normalized();
        const Vector3 column = Turned(axes.column, axis, radians);
        axes.column = (column - axes.row * column.Dot(axes.row)).Normalized(); // else errors would add up
    }
}

std::array<PlaneKind, 2> OthersOf(PlaneKind kind)
{
    switch (kind) {
    case PlaneKind::Axial:
        return {PlaneKind::Sagittal, PlaneKind::Coronal};
    case PlaneKind::Sagittal:
        return {PlaneKind::Axial, PlaneKind::Coronal};
    default:
        return {PlaneKind::Axial, PlaneKind::Sagittal};
    }
}
