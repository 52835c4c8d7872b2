// What of a view goes into the pixels of a new object.
#pragma once

#include "filters/measurements/MeasurementSetting.h"
#include "filters/windowlevel/WindowLevelSetting.h"
#include "frame/config/ExportOptions.h"

class IImageItem;

struct ViewParts
{
    // In the order in which they run
    std::vector<std::shared_ptr<IFilterSetting>> enhancements{};
    bool withWindow = false;    // with its curve, and black and white exchanged when the view does so
    bool needsNewGreys = false; // since the curve isn't straight, or black and white are exchanged
    Orientation orientation{};
    bool isTurned = false; // by that orientation, which may be none
    std::vector<Graphic> markers{};
    std::vector<Graphic> measurements{};
    bool isCovered = false; // outside its shutters

    bool NeedNewPixels() const
    {
        return NeedGreys() || orientation != Orientation() || !measurements.empty() || isCovered;
    }
    // Some parts are computed from grey values; a picture in colours isn't enough for them.
    bool NeedGreys() const { return !enhancements.empty() || needsNewGreys || !markers.empty(); }
};

// Those that the options name and that the view shows.
ViewParts ChooseParts(const IViewItem& view, const DicomExportOptions& options);

// Window and curve as they are on screen. Without a window the view was never shown.
WindowLevelValues GetShownWindow(const IViewItem& view);
// One of the image's own tables is shown in place of window and curve.
bool IsTableShown(IImageItem& image, const WindowLevelValues& window);

// The view becomes one of the new image: what that has in its pixels and its header isn't applied again, and
// the rest lies where it did.
void RemoveParts(IViewItem& view, const ViewParts& parts, const std::optional<GreyWindow>& window);
