/*
 * Cuts a plane out of a volume, with linear interpolation in all three directions. CutPlane turns
 * the plane's start and steps into voxels once, so that a row of pixels becomes a straight line
 * through the voxel grid. CutRow works out which stretch of that line lies inside, fills the rest
 * with the volume's word for nothing, and has ValueAt mix the voxels around each pixel between.
 * The cutter doesn't change once it is constructed, so the bands of rows can share it.
 */
#include "viewer/mpr/Volume.h"

#include "platform/ParallelRows.h"

#include <algorithm>
#include <array>

namespace {

// One direction of the volume along a row of the plane.
struct Axis
{
    double start; // voxels, at the first pixel
    double step;
    int count;

    // The pixels that lie in the volume, from the first to behind the last.
    std::pair<double, double> Inside() const
    {
        // Solves -0.5 <= start + step * i <= count - 0.5 for the pixel i. With start 2, step 0.5
        // and count 10 that is -5 to 15. A negative step swaps the ends, and minmax puts them in
        // order.
        const double low = -0.5 - start;
        const double high = count - 0.5 - start;
        // A row parallel to the slabs of this axis never crosses their ends: it is inside for its
        // whole length, or the reversed pair leaves no pixel.
        if (std::abs(step) < 1e-12)
            return low <= 0 && high >= 0 ? std::pair(0.0, 1e9) : std::pair(1.0, 0.0);
        return std::minmax({low / step, high / step});
    }
};

// The voxels on both sides of a place, and how far it lies towards the second.
struct Between
{
    Between(float place, int count)
    {
        // A place in the outer half voxel, such as 9.4 of 10, becomes voxel 9 with part 0, so no
        // index leaves the volume.
        const float inside = std::clamp(place, 0.0F, static_cast<float>(count - 1));
        first = static_cast<int>(inside);
        second = std::min(first + 1, count - 1);
        part = inside - static_cast<float>(first);
    }

    int first;
    int second;
    float part;
};

float Mix(float a, float b, float part)
{
    return a + (b - a) * part;
}

class PlaneCutter
{
public:
    explicit PlaneCutter(const Volume& volume)
        : m_volume(volume)
    {
        for (const auto& slice : volume.slices)
            m_slices.push_back(slice ? slice->Words().data() : nullptr);
    }

    void CutRow(const Vector3& start, const Vector3& step, std::span<std::uint16_t> target) const
    {
        const std::array<Axis, 3> axes = {{{start.x, step.x, m_volume.columns},
            {start.y, step.y, m_volume.rows}, {start.z, step.z, m_volume.GetSliceCount()}}};
        double first = 0;
        double end = static_cast<double>(target.size());
        for (const Axis& axis : axes) {
            const auto [enters, leaves] = axis.Inside();
            // The tolerance keeps a pixel on the edge that rounding puts just outside; Between
            // clamps its place.
            first = std::max(first, std::ceil(enters - 1e-6));
            end = std::min(end, std::floor(leaves + 1e-6) + 1);
        }
        // Limited before the conversion, because a negative or huge double has no defined value as
        // size_t. When the row misses the volume, from equals to and the two fills cover it.
        const auto from = static_cast<std::size_t>(std::min(first, static_cast<double>(target.size())));
        const auto to = std::max(from, static_cast<std::size_t>(std::max(end, 0.0)));
        std::ranges::fill(target.first(from), m_volume.nothing);
        for (std::size_t i = from; i < to; ++i) {
            const auto pixel = static_cast<double>(i);
            target[i] = ValueAt(static_cast<float>(start.x + step.x * pixel),
                static_cast<float>(start.y + step.y * pixel), static_cast<float>(start.z + step.z * pixel));
        }
        std::ranges::fill(target.subspan(to), m_volume.nothing);
    }

private:
    std::uint16_t ValueAt(float x, float y, float z) const
    {
        const Between slices(z, m_volume.GetSliceCount());
        const std::uint16_t* first = m_slices[slices.first];
        const std::uint16_t* second = m_slices[slices.second];
        if (!first || !second) { // at the edge of a gap the nearer slice counts
            first = second = slices.part < 0.5F ? first : second;
            if (!first)
                return m_volume.nothing;
        }
        const Between columns(x, m_volume.columns);
        const Between rows(y, m_volume.rows);
        const int top = rows.first * m_volume.columns;
        const int bottom = rows.second * m_volume.columns;
        const auto inSlice = [&](const std::uint16_t* slice) {
            return Mix(Mix(slice[top + columns.first], slice[top + columns.second], columns.part),
                Mix(slice[bottom + columns.first], slice[bottom + columns.second], columns.part), rows.part);
        };
        return static_cast<std::uint16_t>(Mix(inSlice(first), inSlice(second), slices.part) + 0.5F);
    }

    const Volume& m_volume;
    std::vector<const std::uint16_t*> m_slices;
};

}

Vector3 Volume::ToVoxels(const Vector3& d) const
{
    const Vector3 normal = columnStep.Cross(rowStep);
    // The slice step may lean, so the slice comes from the part along the normal, and what the
    // lean adds is taken off before the projection. With steps (0.5,0,0), (0,0.5,0) and (0,1,5),
    // the direction (0,0,10) is 2 slices and -4 rows.
    const double slice = d.Dot(normal) / sliceStep.Dot(normal);
    const Vector3 inSlice = d - sliceStep * slice;
    return {inSlice.Dot(columnStep) / columnStep.Dot(columnStep), inSlice.Dot(rowStep) / rowStep.Dot(rowStep),
        slice};
}

void CutPlane(const Volume& volume, const ImagePlane& plane, QSize size, std::span<std::uint16_t> target)
{
    const PlaneCutter cutter(volume);
    const Vector3 step = volume.ToVoxels(plane.row * plane.spacing.width());
    const Vector3 nextRow = volume.ToVoxels(plane.column * plane.spacing.height());
    const Vector3 start = volume.ToVoxel(plane.position);
    const auto width = static_cast<std::size_t>(size.width());
    ForRowBands(size.height(), std::int64_t{size.width()} * size.height(), [&](int begin, int end) {
        for (int y = begin; y < end; ++y)
            cutter.CutRow(start + nextRow * y, step, target.subspan(y * width, width));
    });
}
