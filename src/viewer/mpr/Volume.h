// A block of the patient, made from a stack of slices.
#pragma once

#include "interfaces/FrameFacts.h"
#include "platform/PixelBlock.h"

#include <span>
#include <vector>

// Grey values at even distances. It never changes once it is built, so any thread may read it. Places count
// in voxels: the centre of the first one is (0, 0, 0), and each reaches half way to its neighbours.
struct Volume
{
    int columns = 0;
    int rows = 0;
    std::vector<ConstPixelBlockPtr> slices; // 16-bit words; null where nobody scanned

    Vector3 origin; // of the first voxel, in the patient
    Vector3 columnStep;
    Vector3 rowStep;
    Vector3 sliceStep; // leans when the gantry was tilted

    Rescale rescale;           // of the words
    std::uint16_t nothing = 0; // the word that stands for places beside the volume

    int GetSliceCount() const { return static_cast<int>(slices.size()); }
    Vector3 ToPatient(const Vector3& voxel) const
    {
        return origin + columnStep * voxel.x + rowStep * voxel.y + sliceStep * voxel.z;
    }
    // Turns a direction in millimetres into one in voxels.
    Vector3 ToVoxels(const Vector3& direction) const;
    Vector3 ToVoxel(const Vector3& point) const { return ToVoxels(point - origin); }
};

// Writes the values of a plane, row by row. Between voxels they are interpolated.
void CutPlane(const Volume& volume, const ImagePlane& plane, QSize size, std::span<std::uint16_t> target);
