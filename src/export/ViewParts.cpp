/*
 * Decides which parts of a view go into the pixels of an exported image, and afterwards takes the
 * same parts out of the view. ChooseParts copies them into a ViewParts and RenderView draws from
 * that. RemoveParts must come last and get the same object, since RenderView may have emptied its
 * measurements. Choosing and removing both ask GetShownWindow and IsTableShown, so they agree on
 * whether a table or a curve is on screen.
 */
#include "export/ViewParts.h"

#include "filters/enhancement/ChosenEnhancements.h"
#include "filters/macros/FilterMakroFilter.h"
#include "filters/measurements/Shutter.h"
#include "filters/measurements/SideMarker.h"
#include "filters/transform/TransformationSetting.h"
#include "interfaces/DataItem.h"

namespace {

std::shared_ptr<TLTransformationFS> FindPlace(const IViewItem& view)
{
    return std::dynamic_pointer_cast<TLTransformationFS>(view.FindFilterSetting(filterid::Transformation));
}

std::shared_ptr<TWindowLevelFS> FindWindow(const IViewItem& view)
{
    return std::dynamic_pointer_cast<TWindowLevelFS>(view.FindFilterSetting(filterid::WindowLevel));
}

// An inversion counts even with a table, a bent curve only without one, because the table then
// stands in for it. A plain window gives false: its two numbers fit into the header.
bool NeedsNewGreys(const IViewItem& view)
{
    const WindowLevelValues window = GetShownWindow(view);
    const bool isBent = window.dynamic != 0 || !window.curve.IsStraight();
    return window.inverse || (isBent && !IsTableShown(*view.GetImageItem(), window));
}

}

WindowLevelValues GetShownWindow(const IViewItem& view)
{
    const auto setting = FindWindow(view);
    // A copy, with default values if the view has no setting, so that ShowMakroCurve leaves the
    // setting itself alone.
    WindowLevelValues values = setting ? setting->GetValues() : WindowLevelValues();
    ShowMakroCurve(view, values);
    return values;
}

bool IsTableShown(IImageItem& image, const WindowLevelValues& window)
{
    const TDataset* dataset = DatasetOf(&image);
    return dataset && ReadVoiLut(*dataset, window.voiLut, image.GetPixelDescription().isSigned);
}

ViewParts ChooseParts(const IViewItem& view, const DicomExportOptions& options)
{
    ViewParts parts;
    if (!view.GetImageItem())
        return parts;
    parts.enhancements =
        ChooseEnhancements(view, options.includePreprocessingFilter, options.includeStandardFilter);
    parts.withWindow = options.includeStandardFilter;
    parts.needsNewGreys = options.includeStandardFilter && NeedsNewGreys(view);
    parts.isTurned = options.includeMirrorRotate;
    // A custom orientation replaces that of the view; the two aren't added up.
    if (const auto place = FindPlace(view); place && parts.isTurned)
        parts.orientation = options.applyCustomMirrorRotate ? options.customMirrorRotateState
                                                            : place->GetValues().orientation;
    parts.isCovered = options.includeShutter && HasShutter(view);
    if (const auto drawn = FindMeasurements(view))
        for (const Graphic& graphic : drawn->GetValues().graphics) {
            // isCovered stands for the shutters. In the list they would be drawn as measurements,
            // too.
            if (graphic.kind == ShutterKind())
                continue;
            const bool isMarker = graphic.kind == SideMarkerKind();
            if (isMarker ? options.includeMarkers : options.includeMeasurementsOverlay)
                (isMarker ? parts.markers : parts.measurements).push_back(graphic);
        }
    return parts;
}

void RemoveParts(IViewItem& view, const ViewParts& parts, const std::optional<GreyWindow>& window)
{
    // Asked before anything is changed, because the answer depends on the settings that are edited
    // below.
    const bool isTableShown = IsTableShown(*view.GetImageItem(), GetShownWindow(view));
    for (const auto& setting : parts.enhancements)
        view.GetFilterSettings().RemoveSetting(setting->GetFilter().GetFilterID());

    if (const auto setting = FindWindow(view); setting && parts.withWindow)
        EditValues(*setting, nullptr, [&](WindowLevelValues& values) {
            // The header has black and white exchanged already; a second inversion would undo
            // that.
            values.inverse = false;
            if (isTableShown)
                return;
            // The curve is in the pixels now. Without a table, the view goes on with the straight
            // window that belongs to them.
            UseNoCurve(values);
            values.dynamic = 0;
            if (window) {
                values.window = window->width;
                values.level = window->centre;
            }
        });
    if (const auto place = FindPlace(view); place && parts.isTurned)
        EditValues(*place, nullptr, [&](TransformationValues& values) {
            values.centre = parts.orientation.MapDirection(values.centre);
            values.orientation = {};
        });

    const auto drawn = FindMeasurements(view);
    if (!drawn)
        return;
    const auto image = view.GetImageItem();
    EditValues(*drawn, nullptr, [&](MeasurementValues& values) {
        // Compares by value with the copies in the parts. Measurements that found no overlay are
        // no longer there, so they stay in the view as graphics.
        std::erase_if(values.graphics, [&](const Graphic& graphic) {
            return (parts.isCovered && graphic.kind == ShutterKind())
                || std::ranges::count(parts.markers, graphic)
                    + std::ranges::count(parts.measurements, graphic)
                > 0;
        });
        // Turned only after the comparison above, since the copies in the parts have their old
        // places.
        for (Graphic& graphic : values.graphics)
            TurnGraphic(graphic, parts.orientation, QSizeF(image->GetWidth(), image->GetHeight()));
    });
}
