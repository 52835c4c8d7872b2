/*
 * Finds the outermost slices of a series by measuring each frame's position along one common
 * normal. The ends are kept per connection together with the change count of its views, so a call
 * with unchanged views skips the search. Images are held weakly, so an end whose image has gone is
 * left out of the answer.
 */
#include "filters/scout/StackEnds.h"

#include "data/container/ViewsList.h"
#include "interfaces/ViewItem.h"

std::vector<SliceFrame> TStackEnds::GetEnds(const std::shared_ptr<ISeries2SAConnection>& shown)
{
    std::erase_if(m_stacks, [](const auto& entry) { return entry.first.expired(); });
    Stack& stack = m_stacks[shown];
    const TViewsList& views = shown->GetViews();
    if (const int changes = views.GetChangeCount(); changes != stack.changeCount) {
        stack = {.changeCount = changes};
        for (const auto& view : views.GetReadAccess())
            if (const auto image = view->GetImageItem())
                stack.Add(image);
    }

    std::vector<SliceFrame> ends;
    // A single slice is both first and last; the comparison drops the second.
    for (const End& end : {stack.first, stack.last}) {
        const SliceFrame slice{end.image.lock(), end.frame};
        if (slice.image && std::ranges::find(ends, slice) == ends.end())
            ends.push_back(slice);
    }
    return ends;
}

void TStackEnds::Stack::Add(const std::shared_ptr<IImageItem>& image)
{
    for (int frame = 0; frame < image->GetFrameCount(); ++frame) {
        const auto plane = image->GetImagePlane(frame);
        if (!plane)
            continue;
        // The first frame with a plane sets the normal for the whole stack and fills both ends.
        // Without that, the initial position 0 would stay the first end of slices at 5 to 9.
        const bool isOnly = !normal;
        if (isOnly)
            normal = plane->Normal();
        const End slice{image, frame, plane->position.Dot(*normal)};
        if (isOnly || slice.position < first.position)
            first = slice;
        if (isOnly || slice.position > last.position)
            last = slice;
    }
}
