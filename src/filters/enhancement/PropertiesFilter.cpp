/*
 * Holds what the tunable filters share: their list of properties, the test for grey images and the
 * running of several steps with a single spare buffer.
 */
#include "filters/enhancement/PropertiesFilter.h"

#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataItem.h"
#include "interfaces/ViewItem.h"

TPropertiesFilter::TPropertiesFilter(
    std::string_view filterID, const QString& serviceName, FilterProperties properties)
    : TFilter(filterID, filtercategory::Enhancement, serviceName)
    , m_properties(std::move(properties))
{
}

bool TPropertiesFilter::CanHandle(IViewItem& view) const
{
    const auto image = view.GetImageItem();
    return image && !image->GetPixelDescription().IsColour();
}

void CopyPixels(IImgBuffer& source, IImgBuffer& destination)
{
    for (int y = 0; y < source.GetHeight(); ++y)
        std::ranges::copy(source.GetWords(y), destination.GetWords(y).begin());
}

bool ApplyInTurn(int steps, IImgBuffer& source, IImgBuffer& destination,
    const std::function<bool(int, IImgBuffer&, IImgBuffer&)>& apply)
{
    if (steps == 0)
        CopyPixels(source, destination);
    // One step goes straight to the destination and needs no spare buffer. If none can be had, the
    // destination is still untouched.
    const auto scratch =
        steps > 1 ? GetBufferAllocator()->AllocImgBuffer(source.GetWidth(), source.GetHeight(), 2) : nullptr;
    if (steps > 1 && !scratch)
        return false;
    IImgBuffer* from = &source;
    for (int step = 0; step < steps; ++step) {
        // Counted from the end, so that the last step meets the destination: three steps write
        // destination, scratch, destination, and two write scratch, destination.
        IImgBuffer& to = (steps - step) % 2 ? destination : *scratch;
        if (!apply(step, *from, to))
            return false;
        from = &to;
    }
    return true;
}
