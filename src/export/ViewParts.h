// What of a view goes into the pixels of a new object.
#pragma once

#include "filters/measurements/MeasurementSetting.h"
#include "filters/windowlevel/WindowLevelSetting.h"
#include "frame/config/ExportOptions.h"

class IImageItem;

struct ViewParts
{
    // These filters stand in the order in which they run.
    std::vector<std::shared_ptr<IFilterSetting>> enhancements{};
    bool withWindow = false;    // grey values as the view's window shows them, with its curve and inversion
    bool needsNewGreys = false; // the curve isn't straight, or black and white are exchanged
    Orientation orientation{};
    bool isTurned = false; // the orientation counts, also when it turns nothing
    std::vector<Graphic> markers{};
    std::vector<Graphic> measurements{};
    bool isCovered = false; // what lies outside the shutters is covered

    bool NeedNewPixels() const
    {
        return NeedGreys() || orientation != Orientation() || !measurements.empty() || isCovered;
    }
    // Some parts are computed from grey values; a picture in colours isn't enough for them.
    bool NeedGreys() const { return !enhancements.empty() || needsNewGreys || !markers.empty(); }
};

// Chooses the parts that the options name and that the view shows.
ViewParts ChooseParts(const IViewItem& view, const DicomExportOptions& options);

// Window and curve as they are on screen. A view that was never shown has no window.
WindowLevelValues GetShownWindow(const IViewItem& view);
// Whether one of the image's own tables is shown in place of window and curve.
bool IsTableShown(IImageItem& image, const WindowLevelValues& window);

// Makes the view one of the new image: what this has in its pixels and its header isn't applied again, and
// everything else stays where it was on the picture.
void RemoveParts(IViewItem& view, const ViewParts& parts, const std::optional<GreyWindow>& window);
