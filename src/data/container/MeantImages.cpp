/*
 * Collects data items, with their views where there are any, for the scope that a command names.
 * Selected images come from the windows, unsaved and open ones from the data container. For series
 * on the screen both are combined: the container is walked, and each area found on the way adds
 * its views in its own order. A command can then check with RequireOpen that the result still
 * holds, and get views for all that can be shown with GetViewsOf.
 */
#include "data/container/MeantImages.h"

#include "data/container/DataContainer.h"
#include "data/container/SeriesConnection.h"
#include "data/items/DicomDataFactory.h"
#include "data/items/ImageFacts.h"
#include "foundation/identity/DicomIdfrs.h"
#include "foundation/identity/IDService.h"
#include "foundation/texts/Texts.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/ViewItem.h"
#include "platform/Exception.h"

#include <set>

namespace {

using Views = std::vector<std::shared_ptr<IViewItem>>;

// X-rays are shown as a series each, whatever series they are stored in. Nothing for other images.
std::optional<std::pair<int, QString>> SeriesOfLoneImage(const TInstance& instance)
{
    const auto* const image = dynamic_cast<const IImageItem*>(instance.GetDataItem().get());
    if (!image || !IsShownAlone(image->GetModality(), ConfiguredSplitting()))
        return {};
    // The stored series ties X-rays together again that are shown apart. The patient belongs to
    // the key, so that one series under two patients stays two.
    const QString stored = image->GetStoredSeriesInstanceUID();
    return std::pair(instance.GetKeys().patient,
        stored.isEmpty() ? StripSeriesUIDSuffix(image->GetSeriesInstanceUID()) : stored);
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

// What an area shows, in its order, without images that the user has removed from it. X-rays of its series
// belong to it, also those without a place.
std::vector<MeantImage> FindShownSeries(
    const std::function<Views(const ISeriesArea&)>& viewsOf, const ISeriesArea* only = nullptr)
{
    std::set<std::pair<int, QString>> shown; // series of X-rays
    const auto isMeant = [&](const IViewItem* view) { return view && (!only || view->GetOwner() == only); };
    // Nothing is selected here, the walk only fills the set. It has to be complete before the
    // second walk, as an X-ray without a place may come before the one of its series that is
    // shown.
    GetDataContainer2().SelectInstances([&](const TInstance& image) {
        if (isMeant(FindView(image).get()))
            if (const auto series = SeriesOfLoneImage(image))
                shown.insert(*series);
        return false;
    });
    std::vector<MeantImage> images;
    std::set<const ISeriesArea*> areas;
    for (const auto& instance : GetDataContainer2().SelectInstances([](const TInstance&) { return true; })) {
        const auto view = FindView(*instance);
        const auto series = instance->GetSeries();
        const auto lone = SeriesOfLoneImage(*instance);
        if (isMeant(view.get())) {
            // The first view of an area brings all views of that area, the others add nothing.
            // With three views in one area, the first instance adds three images and the next two
            // none.
            if (areas.insert(view->GetOwner()).second)
                std::ranges::move(ImagesOf(viewsOf(*view->GetOwner())), std::back_inserter(images));
        } else if (lone && shown.contains(*lone) && (view || !series || !series->GetConnection())) {
            // An X-ray of a shown series that has no view itself gets here only if its series has
            // no connection. With a connection, the missing view means that the user has removed
            // it.
            images.push_back({instance->GetDataItem(), view});
        }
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
        const auto viewsOf = [](const ISeriesArea& shown) { return shown.GetViews(); };
        return area ? FindShownSeries(viewsOf, area) : std::vector<MeantImage>();
    }
    case ImageScope::ShownSeries:
        return FindShownSeries([](const ISeriesArea& shown) {
            // Kept in a variable, because begin and end must belong to the same list.
            const auto views = shown.GetConnection()->GetViews().GetReadAccess();
            return Views(views.begin(), views.end());
        });
    case ImageScope::Unsaved:
        return SelectImages([](const TInstance& image) { return IsUnsaved(*image.GetDataItem()); });
    case ImageScope::Open:
        return SelectImages([](const TInstance&) { return true; });
    }
    return {};
}

void RequireOpen(const std::vector<MeantImage>& images)
{
    // Compared by pointer: an item that was loaded anew in place of a former one doesn't count as
    // the same.
    std::set<std::shared_ptr<IDataItem>> open;
    for (const MeantImage& image : FindMeantImages(ImageScope::Open))
        open.insert(image.item);
    for (const auto& [item, view] : images) // what was computed from a series is only in its view
        if (!open.contains(item) && (!view || view->GetDataItem() != item))
            throw Exception(Text(text::ImagesClosedMeanwhile));
}

std::vector<std::shared_ptr<IViewItem>> GetViewsOf(const std::vector<MeantImage>& images)
{
    Views views;
    for (const auto& [item, view] : images) {
        // A view without a data item has ended and is replaced by a new one. The result may be
        // shorter than the input, so an index in one doesn't fit the other.
        if (view && view->GetDataItem()) {
            views.push_back(view);
        } else if (const auto made = CreateViewItem(item)) {
            // Only new views load their state; one that still exists is passed on as it is.
            made->LoadState();
            views.push_back(made);
        }
    }
    return views;
}
