/*
 * Derives one square size and pixel spacing from a volume's diagonal and voxel steps, then lays
 * such squares on the planes of the cross. The constructor does the measuring once; Place() only
 * shifts a square along the normal of its plane.
 */
#include "viewer/mpr/PlanePicture.h"

#include <algorithm>

namespace {

// Of a small detail in a long series the pictures get coarser than its pixels, else each would take long.
constexpr int kLargestSide = 2047;

}

Extent ExtentOf(const Volume& volume, const Vector3& direction)
{
    // Each edge of the block lengthens one end only, by its sign: 101 slices with a step of -2 mm
    // in this direction move the start back by 200 mm.
    const double start = volume.origin.Dot(direction);
    Extent extent{start, start};
    const std::pair<Vector3, int> edges[] = {{volume.columnStep, volume.columns},
        {volume.rowStep, volume.rows}, {volume.sliceStep, volume.GetSliceCount()}};
    for (const auto& [step, count] : edges) {
        const double length = step.Dot(direction) * (count - 1);
        (length < 0 ? extent.from : extent.to) += length;
    }
    return extent;
}

Vector3 MiddleOf(const Volume& volume)
{
    // Whole-number division picks a real voxel, not a point between two: of 512 columns, number
    // 255.
    return volume.ToPatient({double((volume.columns - 1) / 2), double((volume.rows - 1) / 2),
        double((volume.GetSliceCount() - 1) / 2)});
}

double VoxelSize(const Volume& volume, const Vector3& direction)
{
    // For a direction of length 1 this is the inverse of the voxels passed in one millimetre.
    return 1 / volume.ToVoxels(direction).Length();
}

PlanePicture::PlanePicture(const Volume& volume)
    : m_middle(MiddleOf(volume))
    , m_spacing(std::min(volume.columnStep.Length(), volume.rowStep.Length()))
{
    const Vector3 x = volume.columnStep * volume.columns;
    const Vector3 y = volume.rowStep * volume.rows;
    const Vector3 z = volume.sliceStep * volume.GetSliceCount();
    // In a leaning stack the four diagonals through the block differ, so the longest one counts.
    const double diagonal =
        std::max({(x + y + z).Length(), (x + y - z).Length(), (x - y + z).Length(), (x - y - z).Length()});
    m_spacing = std::max(m_spacing, diagonal / kLargestSide);
    // An odd number: the middle pixel lies on the middle voxel, and so all others on voxels too.
    m_side = static_cast<int>(std::ceil(diagonal / m_spacing)) / 2 * 2 + 1;

    const double width = ExtentOf(volume, {1, 0, 0}).Length();
    const double depth = ExtentOf(volume, {0, 1, 0}).Length();
    const double height = ExtentOf(volume, {0, 0, 1}).Length();
    // Extents run between voxel centres; one pixel more makes room for the outer halves.
    m_largestFace = QSizeF(std::max(width, depth) + m_spacing, std::max(depth, height) + m_spacing);
}

ImagePlane PlanePicture::Place(const CrossPlanes& planes, PlaneKind kind) const
{
    const CrossPlanes::Axes& axes = planes.Of(kind);
    const Vector3 normal = axes.Normal();
    // Only the part of the offset along the normal counts, which needs a normal of length 1.
    const Vector3 middle = m_middle + normal * (planes.GetCentre() - m_middle).Dot(normal);
    // Measured between pixel centres: 501 pixels of 1 mm reach 250 mm to each side of the middle.
    const double half = m_spacing * (m_side - 1) / 2;
    return {middle - axes.row * half - axes.column * half, axes.row, axes.column, {m_spacing, m_spacing}};
}
