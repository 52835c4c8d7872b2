/*
 * Shows an enlarged part of a tile's image in a small widget that follows the pointer while the
 * left button is down. The filter makes the glass at the press, moves it and deletes it at the
 * end. The glass renders a clone of the tile's view, so that it can have its own size, zoom and
 * centre. It also watches the tile being painted, to follow when another image or frame appears
 * there.
 */
#include "viewer/stack/Magnifier.h"

#include "filters/transform/TransformationSetting.h"
#include "frame/config/viewer/MagnifierConfig.h"
#include "interfaces/DataItem.h"
#include "interfaces/TransformInfo.h"
#include "viewer/views/ViewItemCloner.h"

#include <QPainter>

namespace {

// An image as large as the glass, without what is drawn on it.
std::shared_ptr<IViewItem> MakeGlassView(const std::shared_ptr<IViewItem>& source, QSize size)
{
    auto view = TViewItemCloner::CloneViewItem(source);
    // Only these two categories go. The transformation has to stay, as ShowPoint sets zoom and
    // centre through it.
    for (const auto& setting : view->GetFilterSettings().GetSettings()) {
        const std::string_view category = setting->GetFilter().GetCategoryID();
        if (category == filtercategory::Annotations || category == filtercategory::Overlays)
            view->GetFilterSettings().RemoveSetting(setting->GetFilter().GetFilterID());
    }
    view->SetRenderSize(size);
    view->Render(true); // from now on the view knows its fit scale
    return view;
}

}

TMagnifier::TMagnifier(IViewPort& viewPort, const std::shared_ptr<IViewItem>& view)
    : QWidget(viewPort.GetWidget()->window())
    , m_viewPort(viewPort)
    , m_source(view)
    , m_view(MakeGlassView(view, {MagnifierConfig().Width, MagnifierConfig().Height}))
{
    // The glass lies under the pointer; the mouse must still reach the tile below, or moves and
    // the release would be lost.
    setAttribute(Qt::WA_TransparentForMouseEvents);
    setAttribute(Qt::WA_OpaquePaintEvent);
    resize(m_view->GetRenderSize());
    // Qt drops the filter by itself when the glass is deleted.
    viewPort.GetWidget()->installEventFilter(this);
}

bool TMagnifier::IsUpToDate() const
{
    const auto shown = m_viewPort.GetViewItem();
    // An empty viewport counts as up to date, so the glass keeps its last image. The frame is
    // compared as well, since the same view can move on to another one.
    return !shown || (shown == m_source && shown->GetFrameIndex() == m_view->GetFrameIndex());
}

void TMagnifier::TakeImage()
{
    const auto shown = m_viewPort.GetViewItem();
    if (shown && shown != m_source) {
        m_source = shown;
        m_view = MakeGlassView(shown, size());
    }
    m_view->SetFrameIndex(m_source->GetFrameIndex());
}

// The next image comes while the pointer rests, as in a film that plays.
bool TMagnifier::eventFilter(QObject*, QEvent* event)
{
    // Queued, so that the glass doesn't render in the midst of the tile's painting. The call is
    // dropped if the glass is deleted before.
    if (event->type() == QEvent::Paint && !IsUpToDate())
        QMetaObject::invokeMethod(
            this, [this] { ShowPoint(m_position); }, Qt::QueuedConnection);
    return false;
}

void TMagnifier::ShowPoint(QPoint position)
{
    m_position = position;
    TakeImage();
    const auto shown = m_source->GetTransformInfo();
    const auto setting =
        std::dynamic_pointer_cast<TLTransformationFS>(m_view->FindFilterSetting(filterid::Transformation));
    const auto image = m_source->GetImageItem();
    if (!setting || !image)
        return;
    EditValues(*setting, nullptr, [&](TransformationValues& values) {
        const double fitScale = m_view->GetTransformInfo()->GetFitScale();
        // The zoom factor is relative to the scale at which the image fits the glass. A tile scale
        // of 0.5, magnified 3 times, with a fit scale of 0.25 gives 6.
        values.zoomFactor = fitScale > 0 ? shown->GetScale() * MagnifierConfig().Zoom / fitScale : 1;
        values.lean = Lean::None;
        // The centre is counted from the middle of the image: the point (300, 200) of a 512x512
        // image gives (44, -56).
        values.centre = shown->ScreenToImage(position + QPointF(0.5, 0.5))
            - QPointF(image->GetWidth(), image->GetHeight()) / 2;
        values.greyInterpolation = MagnifierConfig().Quality;
        values.colourInterpolation = std::min(values.greyInterpolation, Interpolation::Bilinear);
    });
    m_view->Render(true);

    QRect place = rect();
    place.moveCenter(m_viewPort.GetWidget()->mapTo(window(), position));
    const QRect room = window()->rect();
    // Keeps the glass inside the window. QRect::right() is one less than left plus width, hence
    // the 1: in a window 800 wide, a glass of 200 starts at 600 at most. If the glass is the
    // larger one, the 0 keeps the limits of the clamp in order.
    place.moveLeft(std::clamp(place.left(), room.left(), std::max(0, room.right() + 1 - place.width())));
    place.moveTop(std::clamp(place.top(), room.top(), std::max(0, room.bottom() + 1 - place.height())));
    move(place.topLeft());
    update();
}

void TMagnifier::paintEvent(QPaintEvent*)
{
    constexpr QColor kSilver(192, 192, 192);
    QPainter painter(this);
    painter.fillRect(rect(), Qt::black);
    m_view->Paint(painter);
    painter.setPen(kSilver);
    // A thin pen draws the right and bottom edges one pixel outside the rectangle, where they
    // would be cut off.
    painter.drawRect(rect().adjusted(0, 0, -1, -1));
}

TMagnifierFilter::TMagnifierFilter()
    : TFilter(filterid::Magnifier, filtercategory::Annotations, QStringLiteral("Magnifier Filter"))
{
}

bool TMagnifierFilter::CanHandle(IViewItem& view) const
{
    return view.GetImageItem() != nullptr;
}

bool TMagnifierFilter::IsApplicable(IViewPort&, const MouseInput& input) const
{
    return GetActive() && input.button == Qt::LeftButton;
}

void TMagnifierFilter::MouseDown(IViewPort& viewPort, const MouseInput& input)
{
    const auto view = viewPort.GetViewItem();
    if (!view || !CanHandle(*view))
        return;
    m_glass = new TMagnifier(viewPort, view);
    // Before show(), so that the glass appears with its image and in its place.
    m_glass->ShowPoint(input.position);
    m_glass->show();
    m_cursor.Show(viewPort, Qt::CrossCursor);
}

void TMagnifierFilter::MouseMove(IViewPort&, const MouseInput& input)
{
    if (m_glass)
        m_glass->ShowPoint(input.position);
}

void TMagnifierFilter::MouseLost()
{
    // Also runs at MouseUp, and may run twice or after the window has deleted the glass: the
    // QPointer is null by then, and deleting null does nothing.
    delete m_glass;
    m_cursor.Restore();
}
