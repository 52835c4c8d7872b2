/*
 * Draws an image into a buffer of the view's size and changes how it lies when the user asks.
 * ApplyFilter derives a placement from the setting and the sizes of image and view, resamples with
 * it and hands the resulting transform to the view. The user's changes don't draw: they go through
 * ChangeTransform, which replaces the setting for a scope. Zoom factors are relative to the scale
 * at which the whole fits, so pixel for pixel and real size are worked out from the fit scale in
 * the view's last transform.
 */
#include "filters/transform/TransformationFilter.h"

#include "filters/measurements/MeasurementSetting.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/frames/ImageNumbers.h"
#include "foundation/services/PluginServices.h"
#include "interfaces/DataItem.h"
#include "interfaces/MadePicture.h"
#include "interfaces/Viewer.h"

#include <QScreen>

namespace {

constexpr double kLeastScale = 1e-4; // a view that fits at less was never rendered
constexpr double kMostZoom = 512;
constexpr double kZoomStep = 0.1;

bool IsPixelForPixel(const TTransformInfo::Placement& placement)
{
    // The scale is a product such as 1 / fitScale * fitScale and may miss 1 by rounding.
    return std::abs(placement.scale - 1) < 1e-6 && placement.pixelAspect == QPointF(1, 1);
}

Interpolation ChooseInterpolation(
    const TransformationValues& values, const TTransformInfo::Placement& placement, bool isColour)
{
    // Must come first: a scale that rounding leaves just above 1 would otherwise be interpolated
    // as an enlargement.
    if (IsPixelForPixel(placement))
        return Interpolation::Nearest;
    // During a drag, grey images borrow the interpolation of colour images.
    if (placement.scale > 1)
        return isColour || values.preview ? values.colourInterpolation : values.greyInterpolation;
    // Bilinear reads two by two pixels. At a scale of 0.25 a screen pixel covers four by four, so
    // averaging the area keeps fine detail from dropping out.
    return !isColour && placement.scale < 0.5 ? Interpolation::AreaReduction : Interpolation::Bilinear;
}

// What zoom 1 shows, in pixels of the side that isn't stretched.
QSizeF WholeOf(const TransformationValues& values, QSizeF shape, QSizeF spacing)
{
    // A room of 200 by 100 with a pixel of 0.5 gives 400 by 200 pixels. Without a room or a known
    // spacing the image's own shape counts.
    const double pixel = std::min(spacing.width(), spacing.height());
    return values.room.isEmpty() || pixel <= 0 ? shape : values.room / pixel;
}

// The size of a pixel as rulers tell it. Pictures that were made of one source keep the scale of that,
// though.
QSizeF SpacingOf(const IViewItem& view)
{
    const auto image = view.GetImageItem();
    return Supports<IMadePicture>(image) ? image->GetFrameFacts(view.GetFrameIndex()).pixelSpacing
                                         : PixelSizeOf(view);
}

// Where the image lies before the user has moved it.
TTransformInfo::Placement PlaceImage(
    const TransformationValues& values, QSize imageSize, QSize viewSize, QPointF pixelAspect, QSizeF spacing)
{
    // A quarter turn exchanges width and height, so the shape is turned before it is fitted.
    const QSizeF shape = values.orientation.Map(
        QSizeF(imageSize.width() * pixelAspect.x(), imageSize.height() * pixelAspect.y()));
    const QSizeF whole = WholeOf(values, shape, spacing);
    // The tighter side decides: a shape of 1000 by 500 in a view of 500 by 500 gives the smaller
    // of 0.5 and 1. The pan stays empty here, as PanOf needs the finished placement; the callers
    // add it.
    const double fitScale = std::min(viewSize.width() / whole.width(), viewSize.height() / whole.height());
    return {.imageSize = imageSize,
        .viewSize = viewSize,
        .orientation = values.orientation,
        .pan = {},
        .scale = values.zoomFactor * fitScale,
        .pixelAspect = pixelAspect,
        .fitScale = fitScale};
}

// Marked views, and radiographs smaller than the view, open pixel for pixel, unless the user has chosen how
// their series lies. A zoom that was seen once holds from then on, however large the view becomes.
bool TakeNaturalSizeMark(
    IViewItem& view, const TTransformInfo::Placement& placement, const TransformationValues& values)
{
    static constexpr QLatin1String kRadiographs[] = {
        QLatin1String("CR"), QLatin1String("DR"), QLatin1String("DX")};
    // The user's choice ends the rule for small radiographs, but a highlighted view still passes
    // below.
    if (values.isChosen)
        view.SetStateLoaded(false);
    const auto image = view.GetImageItem();
    const bool isSmallRadiograph = image
        && std::ranges::find(kRadiographs, image->GetModality()) != std::end(kRadiographs)
        && placement.imageSize.width() < placement.viewSize.width()
        && placement.imageSize.height() < placement.viewSize.height();
    if (!view.GetHighlighted() && !(view.GetStateLoaded() && isSmallRadiograph)) {
        // A zoom other than 1 uses up the mark, so a view that grows later doesn't replace it. At
        // zoom 1 the mark stays, and the next rendering compares the sizes again.
        if (view.GetStateLoaded() && values.zoomFactor != 1)
            view.SetStateLoaded(false);
        return false;
    }
    // Both marks go, so this happens once; afterwards the zoom lives in the setting.
    view.SetHighlighted(false);
    view.SetStateLoaded(false);
    return true;
}

// What lies beside the image is black after window and level.
std::uint32_t BackgroundOf(const IImageItem* image, bool isColour)
{
    if (isColour)
        return qRgb(0, 0, 0);
    // In MONOCHROME1 low values are bright, so the highest one ends up black.
    const bool isInverted =
        image && image->GetPixelDescription().photometricInterpretation == QLatin1String("MONOCHROME1");
    return isInverted ? 0xFFFF : 0;
}

// Millimetres; 0 when the size of the monitor isn't known.
double ScreenPixelSize(IViewPort& viewPort)
{
    const QScreen* screen = viewPort.GetWidget()->screen();
    if (!screen)
        return 0;
    // A screen 480 mm wide with 1920 pixels gives 0.25. Only the width is measured, so screen
    // pixels count as square.
    return screen->physicalSize().width() / screen->geometry().width();
}

double PixelForPixelZoom(const IViewItem& view)
{
    // Zoom 1 draws at the fit scale, so its inverse gives one screen pixel to an image pixel: a
    // fit scale of 0.25 needs zoom 4. A view that was never rendered gets 1 instead of a huge
    // number.
    const double fitScale = view.GetTransformInfo()->GetFitScale();
    return fitScale < kLeastScale ? 1 : 1 / fitScale;
}

}

TLTransformationFilter::TLTransformationFilter()
    : TFilter(filterid::Transformation, filtercategory::Transformation,
        QStringLiteral("Linear Transformation Filter"))
{
}

std::shared_ptr<IFilterSetting> TLTransformationFilter::CreateFilterSetting()
{
    // The setting is given a shared pointer to its filter, so the filter itself must be owned by
    // one.
    return std::make_shared<TLTransformationFS>(shared_from_this());
}

bool TLTransformationFilter::ApplyFilter(
    IViewItem* view, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting)
{
    auto* own = dynamic_cast<TLTransformationFS*>(setting);
    if (!view || !own || !source)
        return false;

    const auto image = view->GetImageItem();
    // Read before the values. A change that slips in between then makes the comparison below fail;
    // in the opposite order, values that were never drawn could be marked as applied.
    const int changeCount = own->GetChangeCount();
    const TransformationValues values = own->GetValues();
    const int frame = view->GetFrameIndex();
    auto placement = PlaceImage(values, {source->GetWidth(), source->GetHeight()},
        {destination.GetWidth(), destination.GetHeight()},
        image ? GetPixelAspect(*image, frame) : QPointF(1, 1), SpacingOf(*view));
    // Needs the fit scale, so the placement is made first. This picture takes scale 1 directly,
    // while the setting gets the matching factor: a fit scale of 4 stores 0.25.
    if (TakeNaturalSizeMark(*view, placement, values)) {
        placement.scale = 1;
        EditValues(*own, nullptr, [&](TransformationValues& v) { v.zoomFactor = 1 / placement.fitScale; });
        // This rendering already shows the zoom just stored, so the setting counts as applied,
        // provided that this edit was the only one.
        if (own->GetChangeCount() == changeCount + 1) // else the user changed something meanwhile
            view->GetFilterSettings().MarkApplied(*own, changeCount + 1);
    }

    // Waits for the final scale, because a leaning image is shifted by an amount that depends on
    // it.
    placement.pan = PanOf(values, placement);

    const bool isColour = source->GetBytesPerPixel() == 4;
    placement.shown = ResampleImage(*source, destination, TTransformInfo(placement),
        ChooseInterpolation(values, placement, isColour), BackgroundOf(image.get(), isColour));
    // The view keeps its former transform when nothing was drawn.
    if (!placement.shown)
        return false;
    view->SetTransformInfo(std::make_shared<TTransformInfo>(placement));
    return true;
}

template <class Change>
void TLTransformationFilter::ChangeTransform(IViewItem& view, SettingScope scope, Change change)
{
    // Does nothing for a view without viewport or without this setting. A change marks the values
    // as chosen, even a reset, so a small radiograph doesn't return to pixel for pixel on account
    // of its size.
    if (view.GetViewPort() && view.FindFilterSetting(GetFilterID()))
        ReplaceSetting<TLTransformationFS>(*this, view, scope, [&](TransformationValues& values) {
            values.isChosen = true;
            change(values);
        });
}

void TLTransformationFilter::RotateLeft(IViewItem& view)
{
    // The zoom factor can stay: PlaceImage fits the turned shape anew, so at zoom 1 the image is
    // still shown whole.
    ChangeTransform(view, SettingScope::Chosen,
        [](TransformationValues& v) { v.orientation = v.orientation.RotatedLeft(); });
}

void TLTransformationFilter::RotateRight(IViewItem& view)
{
    ChangeTransform(view, SettingScope::Chosen,
        [](TransformationValues& v) { v.orientation = v.orientation.RotatedRight(); });
}

void TLTransformationFilter::FlipHorizontal(IViewItem& view)
{
    ChangeTransform(view, SettingScope::Chosen,
        [](TransformationValues& v) { v.orientation = v.orientation.FlippedTopBottom(); });
}

void TLTransformationFilter::FlipVertical(IViewItem& view)
{
    ChangeTransform(view, SettingScope::Chosen,
        [](TransformationValues& v) { v.orientation = v.orientation.FlippedLeftRight(); });
}

void TLTransformationFilter::ResetTransform(IViewItem& view)
{
    if (const IViewPort* viewPort = view.GetViewPort())
        ChangeTransform(view, ScopeOf(*viewPort), [](TransformationValues& v) {
            v.zoomFactor = 1;
            // An image that leans stays at its edge even so, as PanOf adds that shift to the
            // centre.
            v.centre = {};
            if (v.lean == Lean::None) // an image that hangs beside another stays mirrored
                v.orientation = {};
        });
}

void TLTransformationFilter::ZoomIn(IViewItem& view)
{
    // Steps are added, not multiplied: 1, 1.1, 1.2.
    ChangeTransform(view, SettingScope::Chosen, [](TransformationValues& v) {
        if (v.zoomFactor < kMostZoom)
            v.zoomFactor += kZoomStep;
    });
}

void TLTransformationFilter::ZoomOut(IViewItem& view)
{
    ChangeTransform(view, SettingScope::Chosen, [](TransformationValues& v) {
        // Asks for a full step above 1, so that zooming out doesn't pass below the fitted size:
        // 1.05 stays as it is.
        if (v.zoomFactor >= 1 + kZoomStep)
            v.zoomFactor -= kZoomStep;
    });
}

void TLTransformationFilter::ZoomToFit(IViewItem& view)
{
    // The factor comes from the fit scale of this view, whichever views the scope takes in.
    if (const IViewPort* viewPort = view.GetViewPort())
        ChangeTransform(view, ScopeOf(*viewPort),
            [&](TransformationValues& v) { v.zoomFactor = PixelForPixelZoom(view); });
}

bool TLTransformationFilter::ZoomToRealSize(IViewItem& view)
{
    constexpr double kLeastSpacing = 1e-6;
    const auto image = view.GetImageItem();
    IViewPort* viewPort = view.GetViewPort();
    if (!image || !viewPort)
        return false;
    const double screenPixel = ScreenPixelSize(*viewPort);
    const int frame = view.GetFrameIndex();
    const double spacing = PixelSizeOf(view).width();
    // The screen pixel is a divisor below, so an unknown size must leave here.
    if (screenPixel <= 0 || spacing < kLeastSpacing) {
        ZoomToFit(view);
        return false;
    }
    // A pixel 0.6 wide and 0.3 high has an aspect of 2 by 1, which gives 0.3.
    const double imagePixel = spacing / GetPixelAspect(*image, frame).x(); // of the side that isn't stretched
    // An image pixel of 0.5 mm covers two screen pixels of 0.25 mm, so the zoom is twice that for
    // pixel for pixel: at a fit scale of 0.5, 2 * 2 = 4.
    ChangeTransform(view, SettingScope::Chosen,
        [&](TransformationValues& v) { v.zoomFactor = imagePixel / screenPixel * PixelForPixelZoom(view); });
    return true;
}

std::shared_ptr<TLTransformationFilter> GetLTransformFilter()
{
    const auto filter = TPluginServices::Instance().FindService<TLTransformationFilter>();
    if (!filter)
        throw Exception(QStringLiteral("ILTransformFilter not registered."));
    return filter;
}

TTransformInfo PlaceInView(const IViewItem& view, const TransformationValues& values, QSize viewSize)
{
    // The view must have an image. The size comes from that image instead of a source buffer, and
    // neither the marks of the view nor its setting are touched, so other sizes can be tried
    // freely.
    const auto image = view.GetImageItem();
    auto placement = PlaceImage(values, {image->GetWidth(), image->GetHeight()}, viewSize,
        GetPixelAspect(*image, view.GetFrameIndex()), SpacingOf(view));
    placement.pan = PanOf(values, placement);
    return TTransformInfo(placement);
}

QPointF GetPixelAspect(IImageItem& image, int frame)
{
    const QSizeF spacing = image.GetFrameFacts(frame).pixelSpacing;
    // The smaller side becomes 1, so pixels are only ever stretched: a spacing of 0.4 by 0.2 gives
    // 2 by 1.
    if (!spacing.isEmpty())
        return QPointF(spacing.width(), spacing.height()) / std::min(spacing.width(), spacing.height());

    // Without spacing the ratio in the dataset decides, its first value being the height and its
    // second the width. A missing, zero or implausible ratio leaves the pixels square.
    const TDataset* dataset = DatasetOf(&image);
    const double height = dataset ? dataset->GetFloat(tag::PixelAspectRatio, 0, 0) : 0;
    const double width = dataset ? dataset->GetFloat(tag::PixelAspectRatio, 0, 1) : 0;
    return height > 0 && width > 0 && CanImageHave(imagenumber::PixelShape, height / width)
        ? QPointF(width, height) / std::max(width, height)
        : QPointF(1, 1);
}

QSizeF GetContentSize(IImageItem& image)
{
    const auto* made = dynamic_cast<const IMadePicture*>(&image);
    return made ? made->GetContentSize() : QSizeF(image.GetWidth(), image.GetHeight());
}
