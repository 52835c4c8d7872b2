// The first and the last slice of a series that is shown.
#pragma once

#include "interfaces/DataContainer.h"
#include "interfaces/DataItem.h"

#include <map>

// A frame that may be drawn as a line.
struct SliceFrame
{
    std::shared_ptr<IImageItem> image;
    int frame = 0;

    friend bool operator==(const SliceFrame&, const SliceFrame&) = default;
};

// Finds the outermost slices among the views of an area, whatever their order is. They are looked at only
// when views have come or gone. Main thread only.
class TStackEnds
{
public:
    // Two; one for a single slice, none where no image has a plane.
    std::vector<SliceFrame> GetEnds(const std::shared_ptr<ISeries2SAConnection>& shown);

private:
    struct End
    {
        std::weak_ptr<IImageItem> image;
        int frame = 0;
        double position = 0; // along the normal
    };
    struct Stack
    {
        int changeCount = -1;            // of the views, when the ends were looked for
        std::optional<Vector3> normal{}; // of the first slice
        End first{};
        End last{};

        void Add(const std::shared_ptr<IImageItem>& image);
    };

    std::map<std::weak_ptr<ISeries2SAConnection>, Stack, std::owner_less<>> m_stacks;
};
