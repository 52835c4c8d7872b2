/*
 * Fills the destination with the decoded pixels of the view's current frame, as the start of a
 * filter chain. Pixels not yet in memory are requested from the data loader, and the call returns
 * false.
 */
#include "filters/RawFetchFilter.h"

#include "foundation/frames/RawFetch.h"
#include "foundation/services/PluginServices.h"
#include "interfaces/DataContainer.h"
#include "interfaces/ViewItem.h"

TRawFetchFilter::TRawFetchFilter()
    : TFilter(filterid::RawFetch, filtercategory::RawFetch, QStringLiteral("Raw-Fetch Filter"))
{
}

bool TRawFetchFilter::ApplyFilter(IViewItem* view, IImgBuffer*, IImgBuffer& destination, IFilterSetting*)
{
    const auto image = view ? view->GetImageItem() : nullptr;
    if (!image)
        return false;
    const int frame = view->GetFrameIndex();
    const ConstPixelBlockPtr pixels = image->AcquireBuffer(frame);
    if (!pixels) {
        if (const auto container = FindService<IDataContainer2>())
            container->GetDataLoader().LoadPixels(image, frame);
        return false;
    }

    // The result is kept until the end, because the image's buffer is settled below even when
    // fetching fails.
    const bool fetched = FetchPixels(*image, frame, *pixels, destination);
    // The frames of a film are wanted again soon; the pixels of a single image live on in the buffer.
    if (image->IsMultiFrame())
        image->LoadBuffer(frame);
    else
        image->AdoptBuffer(frame);
    return fetched;
}
