#include "filters/transform/TransformationFilter.h"

#include "foundation/dicom/Dataset.h"
#include "foundation/services/PluginServices.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/config/viewer/MouseConfig.h"
#include "interfaces/DataItem.h"
#include "interfaces/Viewer.h"

#include <QGuiApplication>
#include <QScreen>

namespace {

constexpr double kLeastScale = 1e-4; // below: never rendered

bool IsPixelForPixel(const TTransformInfo::Placement& placement)
{
    return std::abs(placement.scale - 1) < 1e-6 && placement.pixelAspect == QPointF(1, 1);
}

Interpolation ChooseInterpolation(
    const TransformationValues& values, const TTransformInfo::Placement& placement, bool isColour)
{
    if (IsPixelForPixel(placement))
        return Interpolation::Nearest;
    if (placement.scale > 1)
        return isColour || values.preview ? values.colourInterpolation : values.greyInterpolation;
    return !isColour && placement.scale < 0.5 ? Interpolation::AreaReduction : Interpolation::Bilinear;
}

TTransformInfo::Placement PlaceImage(const TransformationValues& values, const IImgBuffer& source,
    const IImgBuffer& destination, QPointF pixelAspect)
{
    const QSize imageSize(source.GetWidth(), source.GetHeight());
    const QSize viewSize(destination.GetWidth(), destination.GetHeight());
    const QSizeF shape = values.orientation.Map(
        QSizeF(imageSize.width() * pixelAspect.x(), imageSize.height() * pixelAspect.y()));
    const double fitScale = std::min(viewSize.width() / shape.width(), viewSize.height() / shape.height());
    return {.imageSize = imageSize,
        .viewSize = viewSize,
        .orientation = values.orientation,
        .pan = values.centre,
        .scale = values.zoomFactor * fitScale,
        .pixelAspect = pixelAspect,
        .fitScale = fitScale};
}

// Marked views, and radiographs smaller than the view, open pixel for pixel. A zoom that the user has chosen
// and seen holds from then on, however large the view becomes.
bool TakeNaturalSizeMark(IViewItem& view, const TTransformInfo::Placement& placement, double zoomFactor)
{
    static constexpr QLatin1String kRadiographs[] = {
        QLatin1String("CR"), QLatin1String("DR"), QLatin1String("DX")};
    const auto image = view.GetImageItem();
    const bool isSmallRadiograph = image
        && std::ranges::find(kRadiographs, image->GetModality()) != std::end(kRadiographs)
        && placement.imageSize.width() < placement.viewSize.width()
        && placement.imageSize.height() < placement.viewSize.height();
    if (!view.GetHighlighted() && !(view.GetStateLoaded() && isSmallRadiograph)) {
        if (view.GetStateLoaded() && zoomFactor != 1)
            view.SetStateLoaded(false);
        return false;
    }
    view.SetHighlighted(false);
    view.SetStateLoaded(false);
    return true;
}

// What lies beside the image is black after window and level.
std::uint32_t BackgroundOf(const IImageItem* image, bool isColour)
{
    if (isColour)
        return qRgb(0, 0, 0);
    const bool isInverted =
        image && image->GetPixelDescription().photometricInterpretation == QLatin1String("MONOCHROME1");
    return isInverted ? 0xFFFF : 0;
}

SettingScope ScopeOf(const IViewPort& viewPort)
{
    return viewPort.IsSeriesAreaConnected() ? SettingScope::Chosen : SettingScope::View;
}

// Millimetres; 0 when the size of the monitor isn't known.
double ScreenPixelSize(IViewPort& viewPort)
{
    const QScreen* screen = viewPort.GetWidget()->screen();
    if (!screen)
        return 0;
    const int index = static_cast<int>(QGuiApplication::screens().indexOf(screen));
    return GUIConfig().GetMonitorValue(index) / screen->geometry().width();
}

// The buttons held tell, since whoever hands input on may report another one.
bool IsZoom(const MouseInput& input)
{
    const TMouseConfig& config = MouseConfig();
    const bool hasCursorButton = config.Middle == MouseTool::Cursor3D || config.Right == MouseTool::Cursor3D;
    if (hasCursorButton && input.modifiers & Qt::ShiftModifier)
        return config.Left != MouseTool::Zoom && config.Middle != MouseTool::Zoom;
    return (config.Left == MouseTool::Zoom && input.buttons == Qt::LeftButton)
        || (config.Middle == MouseTool::Zoom && input.buttons == Qt::MiddleButton)
        || (config.Right == MouseTool::Zoom && input.buttons == Qt::RightButton);
}

double PixelForPixelZoom(const IViewItem& view)
{
    const double fitScale = view.GetTransformInfo()->GetFitScale();
    return fitScale < kLeastScale ? 1 : 1 / fitScale;
}

}

TLTransformationFilter::TLTransformationFilter()
    : TUIFilter(filterid::Transformation, filtercategory::Transformation,
        QStringLiteral("Linear Transformation Filter"))
{
}

std::shared_ptr<IFilterSetting> TLTransformationFilter::CreateFilterSetting()
{
    return std::make_shared<TLTransformationFS>(shared_from_this());
}

bool TLTransformationFilter::ApplyFilter(
    IViewItem* view, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting)
{
    auto* own = dynamic_cast<TLTransformationFS*>(setting);
    if (!view || !own || !source)
        return false;

    const auto image = view->GetImageItem();
    const int changeCount = own->GetChangeCount();
    const TransformationValues values = own->GetValues();
    auto placement = PlaceImage(values, *source, destination, image ? GetPixelAspect(*image) : QPointF(1, 1));
    if (TakeNaturalSizeMark(*view, placement, values.zoomFactor)) {
        placement.scale = 1;
        EditValues(*own, nullptr, [&](TransformationValues& v) { v.zoomFactor = 1 / placement.fitScale; });
        if (own->GetChangeCount() == changeCount + 1) // else the user changed something meanwhile
            view->GetFilterSettings().MarkApplied(*own, changeCount + 1);
    }

    const bool isColour = source->GetBytesPerPixel() == 4;
    placement.shown = ResampleImage(*source, destination, TTransformInfo(placement),
        ChooseInterpolation(values, placement, isColour), BackgroundOf(image.get(), isColour));
    if (!placement.shown)
        return false;
    view->SetTransformInfo(std::make_shared<TTransformInfo>(placement));
    return true;
}

template <class Change>
void TLTransformationFilter::ChangeTransform(IViewItem& view, SettingScope scope, Change change)
{
    if (view.GetViewPort() && view.FindFilterSetting(GetFilterID()))
        ReplaceSetting<TLTransformationFS>(*this, view, scope, change);
}

void TLTransformationFilter::RotateLeft(IViewItem& view)
{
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
            v.centre = {};
            v.orientation = {};
        });
}

void TLTransformationFilter::ZoomToFit(IViewItem& view)
{
    if (const IViewPort* viewPort = view.GetViewPort())
        ChangeTransform(view, ScopeOf(*viewPort),
            [&](TransformationValues& v) { v.zoomFactor = PixelForPixelZoom(view); });
}

void TLTransformationFilter::ZoomToRealSize(IViewItem& view)
{
    constexpr double kLeastSpacing = 1e-6;
    const auto image = view.GetImageItem();
    IViewPort* viewPort = view.GetViewPort();
    if (!image || !viewPort)
        return;
    const double screenPixel = ScreenPixelSize(*viewPort);
    if (screenPixel <= 0 || image->GetPixelSpacingX() < kLeastSpacing) {
        ZoomToFit(view);
        return;
    }
    const double imagePixel =
        image->GetPixelSpacingX() / GetPixelAspect(*image).x(); // of the side that isn't stretched
    ChangeTransform(view, SettingScope::Chosen,
        [&](TransformationValues& v) { v.zoomFactor = imagePixel / screenPixel * PixelForPixelZoom(view); });
}

void TLTransformationFilter::MouseDown(IViewPort& viewPort, const MouseInput& input)
{
    const auto view = viewPort.GetViewItem();
    EndDrag(view.get());
    if (!view || !view->FindFilterSetting(GetFilterID())
        || (input.button != Qt::LeftButton && input.button != Qt::RightButton))
        return;
    m_drag = Drag{&viewPort, TransformDrag(*view->GetTransformInfo(), input.position, IsZoom(input)),
        PointerWrap(viewPort, input.position), nullptr};
    m_cursor.Show(
        viewPort, MakeToolCursor(m_drag->movement.Zooms() ? ToolCursor::Zoom : ToolCursor::GrabbedHand));
}

void TLTransformationFilter::MouseMove(IViewPort& viewPort, const MouseInput& input)
{
    const auto view = viewPort.GetViewItem();
    if (!m_drag)
        return;
    if (m_drag->viewPort != &viewPort || !view || !input.buttons) { // a message may take the release
        EndDrag(nullptr);
        return;
    }
    if (!m_drag->setting) {
        if (!m_drag->movement.IsBeyondClick(input.position))
            return;
        m_drag->setting = ReplaceSetting<TLTransformationFS>(
            *this, *view, ScopeOf(viewPort), [](TransformationValues& v) { v.preview = true; });
    }
    EditValues(*m_drag->setting, nullptr,
        [&](TransformationValues& v) { m_drag->movement.Move(v, input.position); });
    if (m_drag->movement.Zooms())
        m_drag->movement.Shift(m_drag->wrap.Move(viewPort, input.position));
    m_refresh.Start();
}

void TLTransformationFilter::MouseUp(IViewPort& viewPort, const MouseInput&)
{
    EndDrag(viewPort.GetViewItem().get());
}

// The last picture of a drag is made in full quality.
void TLTransformationFilter::EndDrag(IViewItem* view)
{
    m_cursor.Restore();
    const auto drag = std::exchange(m_drag, std::nullopt);
    if (!drag || !drag->setting)
        return;
    EditValues(*drag->setting, nullptr, [](TransformationValues& v) { v.preview = false; });
    if (ISeriesArea* area = view ? view->GetOwner() : nullptr)
        area->RefreshViewItems();
    else
        m_refresh.Start();
}

std::shared_ptr<TLTransformationFilter> GetLTransformFilter()
{
    const auto filter = TPluginServices::Instance().FindService<TLTransformationFilter>();
    if (!filter)
        throw Exception(QStringLiteral("ILTransformFilter not registered."));
    return filter;
}

QPointF GetPixelAspect(IImageItem& image)
{
    const double spacingX = image.GetPixelSpacingX();
    const double spacingY = image.GetPixelSpacingY();
    if (spacingX > 0 && spacingY > 0)
        return QPointF(spacingX, spacingY) / std::min(spacingX, spacingY);

    const TDataset* dataset = DatasetOf(&image);
    const double height = dataset ? dataset->GetFloat(tag::PixelAspectRatio, 0, 0) : 0;
    const double width = dataset ? dataset->GetFloat(tag::PixelAspectRatio, 0, 1) : 0;
    return height > 0 && width > 0 ? QPointF(width, height) / std::max(width, height) : QPointF(1, 1);
}
