/*
 * Renders a view into a picture of a given size without touching the view: changes are made to the
 * settings of a clone. MakePicture checks the options, clones the view, then places the image,
 * drops enhancements and switches drawings before it renders. RenderCopy and RenderWhole take a
 * clone that the caller already has; RenderWhole leaves even the settings of that one alone and
 * hands over a changed placement beside them. All three end in Render, which raises when no
 * picture comes out.
 */
#include "viewer/exchange/MakePicture.h"

#include "data/items/FollowFile.h"
#include "data/items/FrameInMemory.h"
#include "filters/enhancement/ChosenEnhancements.h"
#include "filters/measurements/MeasurementSetting.h"
#include "filters/measurements/Shutter.h"
#include "filters/transform/TransformationFilter.h"
#include "filters/windowlevel/WindowLevelSetting.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/texts/Texts.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/MadePicture.h"
#include "platform/Exception.h"
#include "viewer/views/ViewItemCloner.h"

namespace {

constexpr int kLongestSide = 10'000;
constexpr float kLeastZoom = 0.2F;
constexpr float kMostZoom = 5;

// The picture uses the buffer's own pixels: to copy those of a film would take long.
QImage KeepPicture(const std::shared_ptr<IBitmapBuffer>& buffer)
{
    using Holder = std::shared_ptr<IBitmapBuffer>;
    const QImage& picture = buffer->GetImage();
    // The QImage only wraps the memory of the buffer, so a shared pointer on the heap travels with
    // it and is deleted when the last QImage that shares these pixels goes. Without it the pixels
    // would vanish under the picture. As they are passed as constant, a write to the picture
    // copies them first.
    return {picture.constBits(), picture.width(), picture.height(), picture.bytesPerLine(), picture.format(),
        [](void* holder) { delete static_cast<Holder*>(holder); }, new Holder(buffer)};
}

// Views lose their image when they are closed.
std::shared_ptr<IImageItem> ImageOf(const IViewItem& view)
{
    if (auto image = view.GetImageItem())
        return image;
    throw Exception(QStringLiteral("The image can't be rendered."));
}

// Null when the view has no such setting. ChangeValues then does nothing, and GetPictureSize takes
// the orientation of the options.
std::shared_ptr<TLTransformationFS> FindPlace(const IViewItem& view)
{
    return std::dynamic_pointer_cast<TLTransformationFS>(view.FindFilterSetting(filterid::Transformation));
}

void Check(const IViewItem* view, const BitmapExportOptions& options)
{
    const auto isSide = [](int length) { return length >= 1 && length <= kLongestSide; };
    if (!view)
        throw Exception(QStringLiteral("ViewItem to export is not assigned."));
    const auto item = view->GetDataItem();
    if (!item)
        throw Exception(QStringLiteral("ViewItem.DataItem to export is not assigned."));
    if (!Supports<IImageItem>(item))
        throw Exception(QStringLiteral("ViewItem.DataItem does not support IImageItem."));
    if (!isSide(options.width) || !isSide(options.height))
        throw Exception(QStringLiteral("BitmapExportOptions.SizeOfContent is not valid."));
    // Written as a negated range so that NaN is refused too: every comparison with it is false.
    if (options.setZoom && !(options.zoomFactor >= kLeastZoom && options.zoomFactor <= kMostZoom))
        throw Exception(
            QStringLiteral("BitmapExportOptions.SizeOfContent is not valid. Valid values are 0.2 .. 5."));
    // A made picture needs no file of its own, so it leaves before the file is looked for.
    if (Supports<IMadePicture>(item))
        return;
    FollowFile(*item);
    if (!IsExistingFile(item->GetFileName()))
        throw Exception(Text(text::ImageFileMissing));
}

// Nobody else has the copy: its changes needn't be told.
template <class Setting, class Change>
void ChangeValues(const std::shared_ptr<Setting>& setting, Change change)
{
    if (!setting)
        return;
    // The change runs on a local copy of the values, which is then set as a whole. Callers needn't
    // test whether the setting exists.
    auto values = setting->GetValues();
    change(values);
    setting->SetValues(values);
}

// What a picture shows that was made of others, without its margins, in millimetres. Empty for other images.
QSizeF RoomOf(const IViewItem& view)
{
    const auto image = view.GetImageItem();
    const QSizeF content = GetContentSize(*image);
    const QSizeF spacing = image->GetFrameFacts(view.GetFrameIndex()).pixelSpacing;
    // Content as large as the image means that there are no margins. Otherwise pixels become
    // millimetres: a content of 2000 x 1000 with a spacing of 0.15 gives 300 x 150.
    return content == QSizeF(image->GetWidth(), image->GetHeight())
        ? QSizeF()
        : QSizeF(content.width() * spacing.width(), content.height() * spacing.height());
}

// All of the image that its tile shows, as large as it fits into a picture of the image's shape. What isn't
// enlarged there is shown whole, without the room for what hangs beside it.
void ShowVisiblePart(const IViewItem& copy, TransformationValues& values)
{
    const auto image = copy.GetImageItem();
    const QSizeF content = GetContentSize(*image);
    QRectF whole({}, content);
    // The content lies around the middle of the image, and offsets are measured from there.
    whole.moveCenter(QPointF(image->GetWidth(), image->GetHeight()) / 2);
    const TTransformInfo tile = PlaceInView(copy, values, copy.GetRenderSize());
    const QRectF seen = tile.GetImageRect() & whole;
    // The larger share decides, so that the seen part fits in both directions. Of a content of
    // 2000 x 1000, a seen part of 500 x 400 has the shares 0.25 and 0.4: part is 0.4 and the zoom
    // becomes 2.5.
    const double part = std::max(seen.width() / content.width(), seen.height() / content.height());
    // Nothing of the content is on the tile: zoom and centre stay as they were.
    if (part <= 0)
        return;
    values.zoomFactor = 1 / part;
    const QSizeF margin = content * ((1 - part) / 2); // how far the picture can be moved
    const QPointF centre = seen.center() - whole.center();
    // In the example the margin is 600 x 300. A seen part whose centre lies 700 to the right is
    // moved to 600, else the picture would show empty room beside the content.
    values.centre = {std::clamp(centre.x(), -margin.width(), margin.width()),
        std::clamp(centre.y(), -margin.height(), margin.height())};
}

void PlaceAnew(const IViewItem& copy, const BitmapExportOptions& options)
{
    ChangeValues(FindPlace(copy), [&](TransformationValues& values) {
        // Comes first, because it needs the placement as the tile has it, with its old
        // orientation. What the options set afterwards replaces the results. A view without a
        // render size has no visible part, and keeps its zoom and centre.
        if (!copy.GetRenderSize().isEmpty())
            ShowVisiblePart(copy, values);
        if (options.setMirrorRotate)
            values.orientation = options.mirrorRotateState;
        if (options.setZoom)
            values.zoomFactor = options.zoomFactor;
        if (options.setCenter)
            values.centre = {options.centerX, options.centerY};
        values.lean = Lean::None;
        // Must follow the orientation, since the room is turned with it.
        values.room = values.orientation.Map(RoomOf(copy));
    });
}

void KeepEnhancements(const IViewItem& copy, const BitmapExportOptions& options)
{
    // Only settings of the enhancement category that aren't in this list are removed; those of
    // other categories stay whatever the options say.
    const auto chosen =
        ChooseEnhancements(copy, options.includePreprocessingFilter, options.includeStandardFilter);
    for (const auto& setting : copy.GetFilterSettings().GetSettings())
        if (const IFilter& filter = setting->GetFilter();
            filter.GetCategoryID() == filtercategory::Enhancement
            && std::ranges::find(chosen, setting) == chosen.end())
            copy.GetFilterSettings().RemoveSetting(filter.GetFilterID());
    if (!options.includeStandardFilter)
        ChangeValues(std::dynamic_pointer_cast<TWindowLevelFS>(copy.FindFilterSetting(filterid::WindowLevel)),
            [](WindowLevelValues& values) {
                // The setting itself stays in the copy; without the standard filter it just loses
                // its curve and its dynamic.
                UseNoCurve(values);
                values.dynamic = 0;
            });
}

void KeepDrawings(const IViewItem& copy, const BitmapExportOptions& options)
{
    for (const auto& setting : copy.GetFilterSettings().GetSettings()) {
        const IFilter& filter = setting->GetFilter();
        if (filter.GetCategoryID() != filtercategory::Overlays
            && filter.GetCategoryID() != filtercategory::Annotations)
            continue;
        // The order of the cases matters. Measurements stay active even when they aren't wanted,
        // because the side markers are drawn with them; onlyMarkers below leaves out the rest. A
        // shutter keeps the state it has. Other drawings are switched off without
        // includeMeasurements, and are left as they are with it.
        if (filter.GetFilterID() == filterid::Annotation)
            setting->SetActive(options.includeAnnotations);
        else if (filter.GetFilterID() == filterid::ImageOverlay)
            setting->SetActive(options.includeDicomOverlays);
        else if (filter.GetFilterID() == filterid::Measurements)
            setting->SetActive(true);
        else if (!options.includeMeasurements && !dynamic_cast<const TShutterFilter*>(&filter))
            setting->SetActive(false);
    }
    ChangeValues(FindMeasurements(copy),
        [&](MeasurementValues& values) { values.onlyMarkers = !options.includeMeasurements; });
}

// By how much letters grow in a picture that is seen whole.
double EnlargementOf(QSize size)
{
    // The direction that is enlarged more decides, and small pictures never shrink their letters:
    // 2000 x 2100 gives 3, from 2100 / 700, while 500 x 350 gives 1.
    return std::max(
        {1.0, size.width() / double(kSeenWhole.width()), size.height() / double(kSeenWhole.height())});
}

QImage Render(
    IViewItem& copy, QSize size, int dpi, const std::vector<std::shared_ptr<IFilterSetting>>& settings)
{
    const auto image = ImageOf(copy);
    FollowFile(*image);
    // Has a name so that it lives until the rendering is over; a temporary would be gone before
    // FilterInto.
    const FrameInMemory frame(image, copy.GetFrameIndex());
    const auto target = GetBufferAllocator()->AllocBitmapBuffer(size.width(), size.height());
    if (!target || copy.FilterInto(*target, true, settings, dpi) != RenderResult::Done)
        throw Exception(QStringLiteral("The image can't be rendered."));
    return KeepPicture(target);
}

}

QSize GetPictureSize(const IViewItem& view, const BitmapExportOptions& options)
{
    const auto image = ImageOf(view);
    const auto place = FindPlace(view);
    // The options decide when they set an orientation, and also when the view has no placement to
    // ask.
    const Orientation orientation =
        options.setMirrorRotate || !place ? options.mirrorRotateState : place->GetValues().orientation;
    const QPointF aspect = GetPixelAspect(*image, view.GetFrameIndex());
    // Divided by the smaller aspect, so that one direction keeps its number of pixels and the
    // other grows: no pixel is lost. With 1000 x 800 pixels and an aspect of 0.5 to 1 this gives
    // 2000 x 1600, and the next line makes 1000 x 1600 of it.
    const QSizeF content = GetContentSize(*image) / std::min(aspect.x(), aspect.y());
    return orientation.Map({content.width() * aspect.x(), content.height() * aspect.y()}).toSize();
}

QImage MakePicture(
    const std::shared_ptr<IViewItem>& view, const BitmapExportOptions& options, std::optional<int> frame)
{
    // Before the clone is made, as the view may be null.
    Check(view.get(), options);
    const auto copy = TViewItemCloner::CloneViewItem(view, frame);
    PlaceAnew(*copy, options);
    KeepEnhancements(*copy, options);
    KeepDrawings(*copy, options);
    const QSize size(options.width, options.height);
    // Letters follow the resolution: a picture of 2000 x 1400 is rendered at twice that of the
    // copy.
    const QImage picture = RenderCopy(*copy, size, qRound(copy->GetRenderDPI() * EnlargementOf(size)));
    return options.grayscale ? picture.convertToFormat(QImage::Format_Grayscale8) : picture;
}

QImage RenderCopy(IViewItem& copy, QSize size, int dpi)
{
    return Render(copy, size, dpi, {});
}

QImage RenderWhole(IViewItem& copy, QSize size)
{
    std::vector<std::shared_ptr<IFilterSetting>> settings;
    if (const auto shown = FindPlace(copy)) {
        // A clone of the setting, so that the copy still shows its own part when it is rendered
        // again.
        const auto whole = std::dynamic_pointer_cast<TLTransformationFS>(shown->Clone());
        ChangeValues(whole, [&](TransformationValues& values) {
            // Zoom 1 without an offset shows the whole image. The orientation isn't changed, and
            // the room is turned to match it.
            values.zoomFactor = 1;
            values.centre = {};
            values.lean = Lean::None;
            values.room = values.orientation.Map(RoomOf(copy));
        });
        settings.push_back(whole);
    }
    // Starts from kMonitorDPI and not from the resolution of the copy. Without a placement the
    // list is empty, and the copy is rendered as RenderCopy does it.
    return Render(copy, size, qRound(kMonitorDPI * EnlargementOf(size)), settings);
}
