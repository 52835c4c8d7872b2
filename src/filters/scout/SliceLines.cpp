#include "filters/scout/SliceLines.h"

#include <array>

namespace {

// Sine of an angle that two parallel slices may have by the rounding of their headers.
constexpr double kParallel = 1e-4;

// Where the way from one corner to the next passes the plane, as a part of that way. The corners are given by
// their distance from the plane. Nothing when both lie on one side.
std::optional<double> CrossingOf(double from, double to, double length)
{
    if (std::abs(to - from) <= kParallel * length)
        return std::nullopt;
    const double part = from / (from - to);
    return part >= 0 && part <= 1 ? std::optional(part) : std::nullopt;
}

}

std::optional<QLineF> CutSlice(const Slice& slice, const Slice& other)
{
    if (slice.plane.spacing.isEmpty() || other.plane.spacing.isEmpty())
        return std::nullopt;

    const double width = other.pixels.width();
    const double height = other.pixels.height();
    const std::array corners{other.plane.ToPatient({0, 0}), other.plane.ToPatient({width, 0}),
        other.plane.ToPatient({width, height}), other.plane.ToPatient({0, height})};
    const Vector3 normal = slice.plane.Normal();
    const auto distance = [&](const Vector3& point) { return (point - slice.plane.position).Dot(normal); };

    QLineF line;
    int count = 0;
    for (std::size_t i = 0; i < corners.size(); ++i) {
        const Vector3 from = corners[i];
        const Vector3 edge = corners[(i + 1) % corners.size()] - from;
        const auto crossing = CrossingOf(distance(from), distance(from + edge), edge.Length());
        if (!crossing)
            continue;
        // A line through corners crosses up to four edges: the points that lie farthest apart count.
        const QPointF point = slice.plane.ToImage(from + edge * *crossing);
        if (count++ == 0)
            line = {point, point};
        else if (QLineF(line.p1(), point).length() > line.length())
            line.setP2(point);
    }
    return count > 1 ? std::optional(line) : std::nullopt;
}
