/*
 * Narrows the filter settings of a view down to the enhancements that run and that the caller
 * asked for, without changing their order.
 */
#include "filters/enhancement/ChosenEnhancements.h"

#include "filters/enhancement/ContextVisionFilter.h"
#include "interfaces/DataItem.h"

std::vector<std::shared_ptr<IFilterSetting>> ChooseEnhancements(
    const IViewItem& view, bool withPreprocessing, bool withOthers)
{
    // The view must have an image; this isn't checked.
    const int bitsStored = view.GetImageItem()->GetPixelDescription().bitsStored;
    const auto isChosen = [&](const IFilterSetting& setting) {
        const auto* preprocessing = dynamic_cast<const TContextVisionFilterSetting*>(&setting);
        if (!preprocessing)
            return withOthers;
        // Preprocessing counts only when its name yields a parameter file for these bits;
        // otherwise the filter would merely copy the pixels.
        return withPreprocessing
            && ParameterFileFor(preprocessing->GetValues().parameterFile, bitsStored).has_value();
    };
    auto settings = view.GetFilterSettings().GetSettings();
    std::erase_if(settings, [&](const auto& setting) {
        const IFilter& filter = setting->GetFilter();
        return filter.GetCategoryID() != filtercategory::Enhancement
            || !view.GetFilterSettings().Runs(filter.GetFilterID()) || !isChosen(*setting);
    });
    return settings;
}
