/*
 * Draws an image's overlay planes over the destination picture. StartSetting reads the planes and
 * keeps them in the setting; ApplyFilter takes them from there, asks for their pictures on the
 * view's frame and draws each one.
 */
#include "filters/overlay/OverlayFilter.h"

TImgOverlayFilter::TImgOverlayFilter()
    : TFilter(filterid::ImageOverlay, filtercategory::Overlays, QStringLiteral("ImageOverlay"))
{
}

std::shared_ptr<IFilterSetting> TImgOverlayFilter::CreateFilterSetting()
{
    // This setting has no planes yet: ApplyFilter returns false until it gets some.
    return std::make_shared<TImgOverlayFS>(shared_from_this());
}

std::shared_ptr<IFilterSetting> TImgOverlayFilter::StartSetting(IViewItem& view)
{
    const auto image = view.GetImageItem();
    const auto planes = image ? TOverlayPlanes::Read(*image) : nullptr;
    if (!planes)
        return nullptr;
    const auto setting = std::make_shared<TImgOverlayFS>(shared_from_this());
    setting->SetValues({planes});
    setting->Reset(view);
    return setting;
}

bool TImgOverlayFilter::ApplyFilter(
    IViewItem* view, IImgBuffer*, IImgBuffer& destination, IFilterSetting* setting)
{
    auto* own = dynamic_cast<TImgOverlayFS*>(setting);
    auto* bitmap = Supports<IBitmapBuffer>(&destination);
    const auto image = view ? view->GetImageItem() : nullptr;
    const auto planes = own ? own->GetValues().planes : nullptr;
    if (!bitmap || !image || !planes)
        return false;
    const auto pictures = planes->GetPictures(*image, view->GetFrameIndex());
    // Null means that the pixels holding embedded bits couldn't be had yet. An empty list, for a
    // frame that no plane covers, still counts as applied.
    if (!pictures)
        return false;
    const auto transform = view->GetTransformInfo();
    for (const auto& picture : *pictures)
        picture.bits.Draw(bitmap->GetImage(), *transform, picture.place);
    return true;
}
