// How the three planes of a reconstruction lie in the patient.
#pragma once

#include "interfaces/Geometry.h"

#include <array>

// The planes as they are seen from the feet, from the left, and from the front.
enum class PlaneKind
{
    Axial,
    Sagittal,
    Coronal
};
inline constexpr std::array kPlaneKinds = {PlaneKind::Axial, PlaneKind::Sagittal, PlaneKind::Coronal};

// Three planes at right angles to each other, through one point.
class CrossPlanes
{
public:
    struct Axes
    {
        Vector3 row; // to the right on the picture
        Vector3 column;

        // Points away from whoever looks at the picture.
        Vector3 Normal() const { return row.Cross(column); }
        friend bool operator==(const Axes&, const Axes&) = default;
    };

    explicit CrossPlanes(const Vector3& centre);

    const Vector3& GetCentre() const { return m_centre; }
    void SetCentre(const Vector3& centre) { m_centre = centre; }
    const Axes& Of(PlaneKind kind) const { return m_axes[static_cast<int>(kind)]; }

    // Turns the other two planes about the normal of this one, whose picture stands still.
    void Turn(PlaneKind about, double radians);

private:
    Vector3 m_centre;
    std::array<Axes, 3> m_axes;
};

// The other two planes.
std::array<PlaneKind, 2> OthersOf(PlaneKind kind);
