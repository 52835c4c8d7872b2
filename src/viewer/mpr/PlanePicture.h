// Where the pictures of the planes lie.
#pragma once

#include "viewer/mpr/CrossPlanes.h"
#include "viewer/mpr/Volume.h"

// From the first to the last voxel in a direction of the patient, in millimetres.
struct Extent
{
    double from;
    double to;

    double Length() const { return to - from; }
};
Extent ExtentOf(const Volume& volume, const Vector3& direction);

// The voxel in the middle of a volume.
Vector3 MiddleOf(const Volume& volume);

// The distance of neighbouring voxels in a direction.
double VoxelSize(const Volume& volume, const Vector3& direction);

// Squares that hold the volume however a plane is turned. They lie around the middle of the volume, not
// around the point where the planes meet: when that moves within a plane, its picture stays as it is.
class PlanePicture
{
public:
    explicit PlanePicture(const Volume& volume);

    int GetSide() const { return m_side; } // pixels
    // The largest face of the volume, in millimetres: planes that show the whole of it have one scale.
    QSizeF GetLargestFace() const { return m_largestFace; }
    ImagePlane Place(const CrossPlanes& planes, PlaneKind kind) const;

private:
    Vector3 m_middle;
    double m_spacing;
    int m_side;
    QSizeF m_largestFace;
};
