#include "filters/scout/StackEnds.h"

std::vector<SliceFrame> TStackEnds::GetEnds(const std::shared_ptr<TSeries>& series)
{
    std::erase_if(m_stacks, [](const auto& entry) { return entry.first.expired(); });
    Stack& stack = m_stacks[series];
    stack.Update(*series);

    std::vector<SliceFrame> ends;
    for (const End& end : {stack.first, stack.last}) {
        const SliceFrame slice{end.image.lock(), end.frame};
        if (slice.image && std::ranges::find(ends, slice) == ends.end())
            ends.push_back(slice);
    }
    return ends;
}

void TStackEnds::Stack::Update(const TSeries& series)
{
    const int changes = series.GetChangeCount();
    if (changes == changeCount)
        return;
    const auto instances = series.GetReadAccess();
    const bool onlyAdded =
        newest && changes - changeCount == instances.Count() - count && instances[count - 1].get() == newest;
    if (!onlyAdded)
        *this = {};
    for (int i = count; i < instances.Count(); ++i)
        if (const auto image = Supports<IImageItem>(instances[i]->GetDataItem()))
            Add(image);
    changeCount = changes;
    count = instances.Count();
    newest = count > 0 ? instances[count - 1].get() : nullptr;
}

void TStackEnds::Stack::Add(const std::shared_ptr<IImageItem>& image)
{
    for (int frame = 0; frame < image->GetFrameCount(); ++frame) {
        const auto plane = image->GetImagePlane(frame);
        if (!plane)
            continue;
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
