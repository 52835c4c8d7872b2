// The first and the last slice of a series.
#pragma once

#include "data/container/PatientTree.h"
#include "interfaces/DataItem.h"

#include <map>

// A frame that may be drawn as a line.
struct SliceFrame
{
    std::shared_ptr<IImageItem> image;
    int frame = 0;

    friend bool operator==(const SliceFrame&, const SliceFrame&) = default;
};

// Finds the outermost slices along the stack, whatever their order in the series is. Images that come are
// looked at once, so that asking costs the same for series of any length. Main thread only.
class TStackEnds
{
public:
    // Two; one for a single slice, none where no image has a plane.
    std::vector<SliceFrame> GetEnds(const std::shared_ptr<TSeries>& series);

private:
    struct End
    {
        std::weak_ptr<IImageItem> image;
        int frame = 0;
        double position = 0; // along the normal
    };
    struct Stack
    {
        std::optional<Vector3> normal; // of the first slice
        End first;
        End last;
        // What was looked at
        int changeCount = 0;
        int count = 0;
        const TInstance* newest = nullptr;

        void Update(const TSeries& series);
        void Add(const std::shared_ptr<IImageItem>& image);
    };

    std::map<std::weak_ptr<TSeries>, Stack, std::owner_less<>> m_stacks;
};
