#include "data/container/MeantImages.h"

#include "data/container/DataContainer.h"
#include "data/container/SeriesConnection.h"
#include "foundation/identity/DicomIdfrs.h"
#include "foundation/identity/IDService.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/ViewItem.h"

#include <set>

namespace {

using Views = std::vector<std::shared_ptr<IViewItem>>;

QString StoredSeriesOf(const IDataItem& item)
{
    const auto* const image = dynamic_cast<const IImageItem*>(&item);
    const QString stored = image ? image->GetStoredSeriesInstanceUID() : QString();
    return stored.isEmpty() ? StripSeriesUIDSuffix(item.GetSeriesInstanceUID()) : stored;
}

std::vector<MeantImage> ImagesOf(const Views& views)
{
    std::vector<MeantImage> images;
    for (const auto& view : views)
        images.push_back({view->GetDataItem(), view});
    return images;
}

std::vector<MeantImage> SelectImages(const std::function<bool(const TInstance&)>& isMeant)
{
    std::vector<MeantImage> images;
    for (const auto& image : GetDataContainer2().SelectInstances(isMeant))
        images.push_back({image->GetDataItem(), FindView(*image)});
    return images;
}

// All of the series in one area, or in all. An area may show pictures in place of the images that they were
// made from: then these are meant.
std::vector<MeantImage> FindShownSeries(const ISeriesArea* only = nullptr)
{
    std::set<std::pair<int, QString>> series; // of each patient
    GetDataContainer2().SelectInstances([&](const TInstance& image) {
        const auto view = FindView(image);
        if (view && (!only || view->GetOwner() == only))
            series.emplace(image.GetKeys().patient, StoredSeriesOf(*image.GetDataItem()));
        return false;
    });
    std::vector<MeantImage> images;
    std::set<const ISeriesArea*> areas;
    for (MeantImage& image : SelectImages([&](const TInstance& image) {
             return series.contains({image.GetKeys().patient, StoredSeriesOf(*image.GetDataItem())});
         })) {
        ISeriesArea* const area = image.view ? image.view->GetOwner() : nullptr;
        if (!area)
            images.push_back(std::move(image));
        else if (areas.insert(area).second)
            std::ranges::move(ImagesOf(area->GetViews()), std::back_inserter(images));
    }
    return images;
}

}

std::vector<MeantImage> FindMeantImages(ImageScope scope)
{
    const auto gui = GetGUIManager();
    switch (scope) {
    case ImageScope::Selected:
        return ImagesOf(gui->CollectViewItems());
    case ImageScope::ActiveSeries: {
        const ISeriesArea* const area = gui->GetActiveSeriesArea();
        return area ? FindShownSeries(area) : std::vector<MeantImage>();
    }
    case ImageScope::ShownSeries:
        return FindShownSeries();
    case ImageScope::Unsaved:
        return SelectImages([](const TInstance& image) { return IsUnsaved(*image.GetDataItem()); });
    case ImageScope::Open:
        return SelectImages([](const TInstance&) { return true; });
    }
    return {};
}

std::vector<std::shared_ptr<IViewItem>> GetViewsOf(const std::vector<MeantImage>& images)
{
    Views views;
    for (const auto& [item, view] : images) {
        if (view && view->GetDataItem()) {
            views.push_back(view);
        } else if (const auto made = CreateViewItem(item)) {
            made->LoadState();
            views.push_back(made);
        }
    }
    return views;
}
