/*
 * Builds a second view of what a source view shows, for printing or export. The data item is
 * checked, replaced by a copy if it is a made picture, and given a new view; the render size and
 * then the filter settings are carried over one by one. Each setting is cloned before it is
 * changed, so the source keeps its own values throughout.
 */
#include "viewer/views/ViewItemCloner.h"

#include "data/container/SeriesConnection.h"
#include "filters/framework/FilterSetting.h"
#include "filters/transform/TransformationSetting.h"
#include "frame/gui/OpenViews.h"
#include "interfaces/MadePicture.h"
#include "platform/Exception.h"

namespace {

// Dialogs for printing and export have a check box for what these filters draw.
bool IsAskedAnew(const IFilter& filter)
{
    static constexpr std::string_view kFilters[] = {
        filterid::Annotation, filterid::Measurements, filterid::ImageOverlay};
    return std::ranges::find(kFilters, filter.GetFilterID()) != std::end(kFilters);
}

// The program opens small images pixel for pixel, and a large monitor leaves much room around them.
void ShowWhole(TLTransformationFS& place)
{
    TransformationValues values = place.GetValues();
    // Only an enlargement with a user revision other than 0 stays. A factor of 2 with revision 3
    // is kept; a factor of 0.5, or any factor with revision 0, becomes 1 with the centre reset.
    if (values.zoomFactor >= 1 && place.GetUserRevision() != 0)
        return;
    values.zoomFactor = 1;
    values.centre = {};
    place.SetValues(values);
}

}

std::shared_ptr<IViewItem> TViewItemCloner::CloneViewItem(
    const std::shared_ptr<IViewItem>& source, std::optional<int> frame)
{
    if (!source)
        throw Exception(QStringLiteral("Source view item is not assigned."));
    auto item = RequireOpen(*source);
    if (const auto made = Supports<IMadePicture>(item))
        item = made->MakeCopy();
    auto copy = CreateViewItem(item, frame.value_or(source->GetFrameIndex()));
    if (!copy)
        throw Exception(QStringLiteral("Cannot create View from Dataitem."));

    copy->SetStateLoaded(false);
    if (const QSize size = source->GetRenderSize(); !size.isEmpty())
        copy->SetRenderSize(size);
    const AutomaticChanges automatic; // copying settings isn't the user's doing
    IFilterSettingsList& settings = copy->GetFilterSettings();
    settings.IgnoreSwitches();
    for (const auto& setting : source->GetFilterSettings().GetSettings()) {
        const IFilter& filter = setting->GetFilter();
        if (filter.GetFilterID() == filterid::ScoutLines)
            continue;
        // A disabled filter loses its setting in the copy. The three that the dialogs ask about
        // are copied even when disabled, so that their values are there if they are wanted.
        if (!filter.GetEnabled() && !IsAskedAnew(filter)) {
            settings.RemoveSetting(filter.GetFilterID());
            continue;
        }
        const auto own = setting->Clone();
        own->SetActive(setting->GetActive());
        if (const auto place = std::dynamic_pointer_cast<TLTransformationFS>(own))
            ShowWhole(*place);
        settings.PutSetting(own);
    }
    return copy;
}
