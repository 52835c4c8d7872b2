/*
 * Hands the source picture on unchanged, and returns false without writing when there is no source
 * or its size or pixel depth differs.
 */
#include "filters/NullFilter.h"

TNULLFilter::TNULLFilter()
    : TFilter(filterid::Null, filtercategory::FinalCopy, QStringLiteral("Null Filter"))
{
}

bool TNULLFilter::ApplyFilter(IViewItem*, IImgBuffer* source, IImgBuffer& destination, IFilterSetting*)
{
    if (!source || source->GetWidth() != destination.GetWidth()
        || source->GetHeight() != destination.GetHeight()
        || source->GetBytesPerPixel() != destination.GetBytesPerPixel())
        return false;
    const auto from = source->GetMemory();
    const auto to = destination.GetMemory();
    // Equal dimensions don't prove equal memory, and the copy checks no bounds.
    if (from.size() != to.size())
        return false;
    std::ranges::copy(from, to.begin());
    return true;
}
