/*
 * Works out which slices cut the image of a view and hands the resulting lines to the view's
 * setting. MakeScoutLines filters the candidates by series, study, patient and frame of reference,
 * intersects the rest with the shown plane and adds colour and label. ShowScoutLines then compares
 * the result with what the view has and changes the setting only when they differ.
 */
#include "filters/scout/ScoutLines.h"

#include "filters/scout/SliceLines.h"
#include "foundation/identity/DicomIdfrs.h"
#include "frame/config/viewer/ScoutConfig.h"
#include "frame/config/viewer/ViewerInternalConfig.h"
#include "platform/DataFolder.h"

#include <QFile>

namespace {

// A setting for machines that give every series a frame of reference of its own.
bool IgnoresFrameOfReference()
{
    return QFile::exists(DataPath(kGlobalDataIni))
        && Config<TViewerInternalConfig>().ReadBoolValue(
            QStringLiteral("Overrides"), QStringLiteral("IgnoreFrameOfReferenceUID"), false);
}

// With both numbers switched on, series 3 and image 12 give "3/12"; with one, there is no slash.
// The label may be empty, and then only the line is drawn.
QString LabelOf(const SliceFrame& slice, int number)
{
    const TScoutConfig& config = ScoutConfig();
    QStringList parts;
    if (config.ShowSeriesNo)
        parts << QString::number(slice.image->GetSeriesNumber().toInt());
    if (config.ShowImageNo && number > 0) // a picture made from a series has none
        parts << QString::number(number);
    return parts.join('/');
}

}

SliceFrame SliceOf(const std::shared_ptr<IViewItem>& view)
{
    return view ? SliceFrame{view->GetImageItem(), view->GetFrameIndex()} : SliceFrame();
}

std::vector<ScoutLine> MakeScoutLines(const SliceFrame& shown, const std::vector<CuttingSlice>& slices)
{
    // Read once, at the first call: a change of the file takes effect only after a restart.
    static const bool kIgnoresFrameOfReference = IgnoresFrameOfReference();
    const auto plane = shown.image ? shown.image->GetImagePlane(shown.frame) : std::nullopt;
    if (!plane)
        return {};
    const Slice own{*plane, {shown.image->GetWidth(), shown.image->GetHeight()}};
    const QString series = shown.image->GetStoredSeriesInstanceUID();
    const QString study = shown.image->GetStudyInstanceUID();
    const QString reference = shown.image->GetFrameOfReferenceUID();
    const int patient = GetPatientKey(*shown.image);
    const TScoutConfig& config = ScoutConfig();
    // The list must not be empty here, and its focused slice must be the last. UpdateGrid calls
    // this only with slices, and CollectSlices keeps that order.
    const QString onlySeries = config.OnlySlicesOfFocusedSerie && slices.back().isFocused
        ? slices.back().slice.image->GetStoredSeriesInstanceUID()
        : QString();

    std::vector<ScoutLine> lines;
    for (const auto& [slice, isFocused] : slices) {
        const IImageItem& image = *slice.image;
        const QString otherSeries = image.GetStoredSeriesInstanceUID();
        // Positions can be compared only within one frame of reference. An empty identifier
        // matches nothing, not even another empty one, unless the override is set.
        const bool isComparable =
            kIgnoresFrameOfReference || (!reference.isEmpty() && image.GetFrameOfReferenceUID() == reference);
        if (otherSeries == series || image.GetStudyInstanceUID() != study || GetPatientKey(image) != patient
            || !isComparable || (!onlySeries.isEmpty() && otherSeries != onlySeries))
            continue;
        const auto otherPlane = image.GetImagePlane(slice.frame);
        const auto line =
            otherPlane ? CutSlice(own, {*otherPlane, {image.GetWidth(), image.GetHeight()}}) : std::nullopt;
        if (!line)
            continue;
        // Frames count from 0 but labels from 1. The number also chooses the end for the label:
        // odd ones keep the line's direction, even ones reverse it.
        const int number = image.IsMultiFrame() ? slice.frame + 1 : image.GetInstanceNumber();
        // Labels stand at alternate ends, so that those of neighbours don't cover each other.
        lines.push_back({number % 2 ? *line : QLineF(line->p2(), line->p1()),
            isFocused ? config.FocusedLineColor : config.LineColor, LabelOf(slice, number)});
    }
    return lines;
}

void ShowScoutLines(
    const std::shared_ptr<TScoutFilter>& filter, IViewItem& view, std::vector<ScoutLine> lines)
{
    auto setting = std::dynamic_pointer_cast<TScoutFS>(view.FindFilterSetting(filterid::ScoutLines));
    // A view without a setting counts as having no lines, so an empty list creates no setting for
    // it. An existing setting stays and has its list emptied.
    if (lines == (setting ? setting->GetValues().lines : std::vector<ScoutLine>()))
        return;
    if (!setting) {
        setting = std::make_shared<TScoutFS>(filter);
        setting->Reset(view);
    }
    EditValues(*setting, nullptr, [&](ScoutValues& values) { values.lines = std::move(lines); });
}
