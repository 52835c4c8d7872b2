/*
 * Builds the four commands that turn and mirror the image of a view. They share one recipe and
 * differ in their identity, texts, icon and the filter method that they call, which is kept as a
 * member pointer. None is possible while the view must keep its orientation.
 */
#include "filters/transform/OrientationCommands.h"

#include "filters/FiltersTexts.h"
#include "filters/transform/TransformationFilter.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "interfaces/DataItem.h"
#include "interfaces/ViewItem.h"

namespace {

using Turn = void (TLTransformationFilter::*)(IViewItem&);

// Mammograms are hung as readers expect them, and stay so.
bool KeepsOrientation(const IViewItem& view)
{
    // The image is read without a check, so a view must have one once the module is active.
    return GUIConfig().IsMammoModuleActive() && view.GetImageItem()->GetModality() == QLatin1String("MG");
}

Command OrientationCommand(std::string_view guid, const char* name, text::Number caption, text::Number hint,
    const char* icon, Turn turn)
{
    // The filter is looked up at each run, not here, so the list can be built before the filter is
    // registered.
    return {.guid = guid,
        .name = name,
        .category = "GUI",
        .caption = caption,
        .hint = hint,
        .icon = icon,
        .needs = CommandNeeds::Image,
        .run = [turn](const CommandContext& c) { ((*GetLTransformFilter()).*turn)(*c.view); },
        .isPossible = [](const CommandContext& c) { return !KeepsOrientation(*c.view); }};
}

}

std::vector<Command> OrientationCommands()
{
    // The crossed names belong together: FlipHorizontal exchanges top and bottom, FlipVertical
    // left and right.
    return {
        OrientationCommand("{53C70B8E-264A-4477-90B7-A5D1CCF97DBF}", "actRotLeft", text::RotateLeft,
            text::None, "object-rotate-left", &TLTransformationFilter::RotateLeft),
        OrientationCommand("{BAFA9965-A8B7-4F6E-9F89-D6AF63717D1B}", "actRotRight", text::RotateRight,
            text::None, "object-rotate-right", &TLTransformationFilter::RotateRight),
        OrientationCommand("{66427943-4632-44F0-814E-9B9339F50504}", "actMirrorV", text::MirrorTopAndBottom,
            text::MirrorHint, "object-flip-vertical", &TLTransformationFilter::FlipHorizontal),
        OrientationCommand("{2B6B4BF3-93D3-4862-AEC7-3268152C99F3}", "actMirrorH", text::MirrorLeftAndRight,
            text::MirrorLeftRightHint, "object-flip-horizontal", &TLTransformationFilter::FlipVertical),
    };
}
