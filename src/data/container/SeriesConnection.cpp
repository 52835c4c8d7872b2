/*
 * Makes the views of a series and holds them for the area that shows it. A view comes from the
 * first registered factory that accepts the item, is given its placement, its stored state and the
 * shared settings, and then joins the list. Settings shared later go to the views at hand and are
 * remembered by filter for those still to come. The connection must be held by a shared pointer
 * before it is attached or detached, and it doesn't own the area. The functions at the end lead
 * from an image back to its view.
 */
#include "data/container/SeriesConnection.h"

#include "data/items/DicomKinds.h"
#include "foundation/frames/RawFetch.h"
#include "foundation/identity/IDService.h"
#include "foundation/services/Log.h"
#include "foundation/services/PluginServices.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "interfaces/ViewItem.h"
#include "interfaces/Viewer.h"

namespace {

// The first factory that answers above 0 wins, not the highest: with answers 0, 1 and 5 the second
// one is taken. Null means that none accepts the item, whereas having no factories at all throws,
// also out of the functions that only ask.
std::shared_ptr<IViewFactory> FindViewFactory(const IDataItem& item)
{
    const auto factories = TPluginServices::Instance().All<IViewFactory>();
    if (factories.empty())
        throw Exception(QStringLiteral("No ViewFactories registered."));
    const auto accepting =
        std::ranges::find_if(factories, [&](const auto& factory) { return factory->Accepts(item) > 0; });
    return accepting == factories.end() ? nullptr : *accepting;
}

// Images that were turned and stored have a series of their own, but stay among the others until they are
// closed. Settings of the others don't fit them, as their pixels lie otherwise.
bool WasStoredTurned(const IDataItem& item)
{
    const auto* const image = dynamic_cast<const IImageItem*>(&item);
    // Suffixes are dropped on both sides, so a series that was merely split doesn't count as
    // turned. Items that aren't images or have no stored series UID don't either.
    const QString stored = image ? StripSeriesUIDSuffix(image->GetStoredSeriesInstanceUID()) : QString();
    return !stored.isEmpty() && StripSeriesUIDSuffix(image->GetSeriesInstanceUID()) != stored;
}

QString WhyNotViewed(const IDataItem& item)
{
    const auto* const image = dynamic_cast<const IImageItem*>(&item);
    const QString reason = image ? WhyNotShown(image->GetPixelDescription()) : QString();
    return (reason.isEmpty() ? QStringLiteral("Cannot create View from Dataitem.") : reason) + " - "
        + item.GetFileName();
}

// Not every view takes every setting: a colour picture among grey ones has no window.
void GiveSetting(IViewItem& view, const std::shared_ptr<IFilterSetting>& setting)
{
    if (setting->GetFilter().CanHandle(view))
        view.GetFilterSettings().PutSetting(setting);
}

}

bool CanBeViewed(const IDataItem& item)
{
    return FindViewFactory(item) != nullptr;
}

std::shared_ptr<IViewItem> CreateViewItem(const std::shared_ptr<IDataItem>& item, int frame)
{
    const auto factory = item ? FindViewFactory(*item) : nullptr;
    return factory ? factory->CreateViewItem(item, frame) : nullptr;
}

TSeries2SAConnection::TSeries2SAConnection(
    const std::shared_ptr<TSeries>& series, ISeriesArea* area, bool active)
    : m_series(series)
    , m_area(area)
    , m_active(active)
{
}

void TSeries2SAConnection::Attach()
{
    m_views.SetSeriesArea(m_area);
    m_area->AttachConnection(shared_from_this());
}

void TSeries2SAConnection::Detach()
{
    // Everything below runs on members of this object, which would be gone once the area lets go
    // of it.
    const auto self = shared_from_this(); // the area may be the last one that holds this object
    m_views.SetSeriesArea(nullptr);
    // The pointer is cleared before the area is called, so detaching again, even from within that
    // call, doesn't reach the area a second time.
    if (ISeriesArea* area = std::exchange(m_area, nullptr))
        area->AttachConnection(nullptr);
    m_views.Clear();
    m_series.reset();
}

void TSeries2SAConnection::AddSeriesViews()
{
    const ViewsUpdate update(m_views);
    if (const auto series = GetSeries())
        for (const auto& instance : series->GetReadAccess())
            AddInstanceView(*instance);
}

int TSeries2SAConnection::AddInstanceView(const TInstance& instance)
{
    // The result is -1 both for a localizer left out here and for an instance that no view could
    // be made for.
    if (!m_active && GUIConfig().SkipLocalizersInMR && !IsNotLocalizerImage(*instance.GetDataItem()))
        return -1;
    const std::shared_ptr<IViewItem> view = MakeView(instance);
    return view ? m_views.AddView(instance.GetKey(), view) : -1;
}

void TSeries2SAConnection::ReplaceView(const IViewItem& former, const TInstance& instance)
{
    const std::shared_ptr<IViewItem> view = MakeView(instance);
    // Without a new view the former one goes too, or the area would still show an instance that
    // has left the series.
    if (!view) {
        m_views.RemoveView(former);
        return;
    }
    view->SetFrameIndex(former.GetFrameIndex());
    view->SetSelected(former.GetSelected());
    m_views.ReplaceView(former, instance.GetKey(), view);
}

void TSeries2SAConnection::ShareSetting(const std::shared_ptr<IFilterSetting>& setting)
{
    const auto filter = setting->GetFilter().GetFilterID();
    const auto views = m_views.GetReadAccess();
    // Looks for the view that the setting came from by the object itself, not by equal values.
    // None is found when the change was made in another series.
    const auto source = std::ranges::find_if(
        views, [&](const auto& view) { return view->FindFilterSetting(filter) == setting; });
    // Only a transformation from a view of this series is kept apart. Of ten images with two
    // stored turned, rotating a turned one reaches those two and rotating another reaches the
    // other eight, while any other filter's setting is offered to all ten.
    const bool isForAll = filter != filterid::Transformation || source == views.end();
    // The source may be read here only because a setting that isn't for all has one.
    const bool isTurned = !isForAll && WasStoredTurned(*(*source)->GetDataItem());
    // What holds for turned images isn't remembered, as later views that aren't turned would get
    // it.
    if (!isTurned)
        m_shared[filter] = setting;
    for (const auto& view : views)
        if (isForAll || WasStoredTurned(*view->GetDataItem()) == isTurned)
            GiveSetting(*view, setting);
}

// An instance that can't be shown stays in the tree without a view.
std::shared_ptr<IViewItem> TSeries2SAConnection::MakeView(const TInstance& instance) const
{
    // What comes later prevails: first the placement of the first image, then the state stored for
    // this one, then the settings shared since the series was connected. A turned image gets its
    // stored state alone. Errors end here as a warning, so one bad image doesn't keep the rest of
    // the series from being shown.
    try {
        std::shared_ptr<IViewItem> view = CreateViewItem(instance.GetDataItem());
        if (!view)
            throw Exception(WhyNotViewed(*instance.GetDataItem()));
        view->SetOwner(m_area);
        const bool isLikeOthers = !WasStoredTurned(*instance.GetDataItem());
        if (isLikeOthers)
            PlaceAsOthers(*view);
        view->LoadState(); // the state in which the user left this image
        if (isLikeOthers)
            for (const auto& [filter, setting] : m_shared)
                GiveSetting(*view, setting);
        return view;
    } catch (const std::exception& error) {
        LogWarning(QStringLiteral("TSeries2SAConnection"), QString::fromUtf8(error.what()));
        return nullptr;
    }
}

// When the user has only the settings of the first slice stored, they hold for the whole series. Otherwise
// each image opens as it was left: one that nobody mirrored must not be mirrored.
void TSeries2SAConnection::PlaceAsOthers(IViewItem& view) const
{
    const auto image = view.GetImageItem();
    const QString modality = image ? image->GetModality() : QString();
    if (!GUIConfig().OnlyWritePFilesForCTorMRFirstImage
        || (modality != QLatin1String("CT") && modality != QLatin1String("MR")))
        return;
    const auto views = m_views.GetReadAccess();
    // The first image finds the list empty and is placed by its own state alone; with the option
    // on, the second one of a CT series starts with the rotation of the first.
    const auto placement = views.IsEmpty() ? nullptr : views[0]->FindFilterSetting(filterid::Transformation);
    // The copy gives this view a setting object of its own, apart from that of the first view.
    if (placement)
        view.GetFilterSettings().PutSetting(placement->Clone());
}

// Null when the image has left its series, when no area shows that series, or when the image has
// no view there.
std::shared_ptr<IViewItem> FindView(const TInstance& image)
{
    const auto series = image.GetSeries();
    const auto connection = series ? series->GetConnection() : nullptr;
    return connection ? connection->GetViews().Find(image.GetKey()) : nullptr;
}

std::shared_ptr<IViewItem> FindView(const IDataItem& image)
{
    const auto container = FindService<IDataContainer2>();
    // Compares addresses, so a second object loaded from the same file isn't taken for this one.
    // The search asks every selected instance and costs more than the one by key.
    const auto instances = container ? container->SelectInstances([&](const TInstance& instance) {
        return instance.GetDataItem().get() == &image;
    })
                                     : std::vector<std::shared_ptr<TInstance>>();
    return instances.empty() ? nullptr : FindView(*instances.front());
}
