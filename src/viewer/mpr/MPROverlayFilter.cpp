/*
 * Draws the cross and its ring over a plane and lets the user drag them. The values to draw are
 * put into the setting by TMPRInstance; ApplyFilter reads them, and HandleAt applies the same
 * geometry to find what lies under the pointer. IsApplicable claims a left press on a handle,
 * after which Begin, Move and End pass the drag on to the instance. That instance is held weakly,
 * so a drag does not keep planes alive that have been closed.
 */
#include "viewer/mpr/MPROverlayFilter.h"

#include "filters/drawing/DrawingStyle.h"
#include "interfaces/TransformInfo.h"
#include "viewer/grid/SeriesArea.h"
#include "viewer/mpr/MPRInstance.h"

namespace {

constexpr QColor kColour(126, 162, 214);
constexpr QColor kHotColour(214, 230, 255);
constexpr double kReach = 8; // pixels around a handle
constexpr double kLargestRing = 150;
constexpr double kRingPart = 0.25; // of the smaller side of the view

// A view of 800 x 500 gets 0.25 * 500 = 125, one of 1000 x 900 is held at 150. Drawing and hit
// test both rely on this function, so the ring is found where it is seen.
double RingRadius(QSizeF view)
{
    return std::min(kLargestRing, kRingPart * std::min(view.width(), view.height()));
}

double DistanceToLine(QPointF fromCentre, QPointF direction)
{
    // The cross product divided by the length: the point (3, 4) and the direction (10, 0) give 40
    // / 10 = 4. A line without direction is infinitely far for this purpose and cannot be hit.
    const double length = std::hypot(direction.x(), direction.y());
    return length > 0 ? std::abs(fromCentre.x() * direction.y() - fromCentre.y() * direction.x()) / length
                      : std::numeric_limits<double>::max();
}

std::shared_ptr<TMPRInstance> InstanceIn(const IViewPort& viewPort)
{
    const auto* area = dynamic_cast<TSeriesArea*>(viewPort.GetSeriesArea());
    return area ? std::dynamic_pointer_cast<TMPRInstance>(area->GetPictures()) : nullptr;
}

}

CrossHandle HandleAt(const IViewItem& view, const CrossValues& cross, QPointF position)
{
    const auto transform = view.GetTransformInfo();
    const QPointF fromCentre = position - transform->ImageToScreen(cross.centre);
    const double distance = std::hypot(fromCentre.x(), fromCentre.y());
    // Tested first, so the ring wins where the lines run through it. With a radius of 125,
    // distances between 117 and 133 count.
    if (std::abs(distance - RingRadius(view.GetRenderSize())) < kReach)
        return CrossHandle::Ring;
    // A square around the centre. It precedes the lines, which both pass through it and would
    // otherwise take the press.
    if (std::max(std::abs(fromCentre.x()), std::abs(fromCentre.y())) <= kReach)
        return CrossHandle::Crossing;
    const auto isOn = [&](QPointF line) {
        return DistanceToLine(fromCentre, transform->ImageToScreenDirection(line)) < kReach;
    };
    // Where both lines are within reach outside the square, the first one wins.
    return isOn(cross.lines[0]) ? CrossHandle::FirstLine
        : isOn(cross.lines[1])  ? CrossHandle::SecondLine
                                : CrossHandle::None;
}

TMPROverlayFilter::TMPROverlayFilter()
    : TFilter(kFilterID, filtercategory::Overlays, QStringLiteral("MPROverlay Filter"))
    , DragTool(ToolCursor::GrabbedHand, false)
{
}

std::shared_ptr<IFilterSetting> TMPROverlayFilter::CreateFilterSetting()
{
    return std::make_shared<TMPROverlayFS>(shared_from_this());
}

bool TMPROverlayFilter::IsApplicable(IViewPort& viewPort, const MouseInput& input) const
{
    const auto view = viewPort.GetViewItem();
    // Other buttons and empty views yield null, which leaves the press to other tools.
    const auto instance = input.button == Qt::LeftButton && view ? InstanceIn(viewPort) : nullptr;
    return instance && instance->FindHandle(*view, input.position) != CrossHandle::None;
}

bool TMPROverlayFilter::ApplyFilter(
    IViewItem* view, IImgBuffer*, IImgBuffer& destination, IFilterSetting* setting)
{
    const auto* own = dynamic_cast<TMPROverlayFS*>(setting);
    auto* bitmap = Supports<IBitmapBuffer>(&destination);
    if (!view || !own || !bitmap)
        return false;

    const CrossValues cross = own->GetValues();
    const auto transform = view->GetTransformInfo();
    const DrawingStyle style(*view);
    const QSizeF size = bitmap->GetImage().size();
    const QPointF exact = transform->ImageToScreen(cross.centre);
    // Moves the centre to the middle of its pixel, for example from 100.3 to 100.5.
    const QPointF centre(
        std::floor(exact.x()) + 0.5, std::floor(exact.y()) + 0.5); // straight lines stay sharp
    // Long enough to leave the picture in both directions, even when the centre lies far outside
    // it: the distance of the centre from the corner is added to twice the width and height.
    const double beyond = 2 * (size.width() + size.height()) + std::hypot(centre.x(), centre.y());
    const auto penFor = [&](bool isHot) {
        // Highlights, like the ring below, are for the screen; a picture rendered for another
        // purpose gets plain lines.
        return isHot && view->IsForScreen() ? style.Pen(kHotColour, 2) : style.Pen(kColour);
    };

    QPainter painter(&bitmap->GetImage());
    painter.setRenderHint(QPainter::Antialiasing);
    for (int i = 0; i < 2; ++i) {
        const QPointF direction = transform->ImageToScreenDirection(cross.lines[i]);
        const double length = std::hypot(direction.x(), direction.y());
        // A zero length would be a divisor below.
        if (length <= 0)
            continue;
        const CrossHandle handle = i == 0 ? CrossHandle::FirstLine : CrossHandle::SecondLine;
        // Dragging the crossing moves both lines, so both light up.
        painter.setPen(penFor(cross.hot == handle || cross.hot == CrossHandle::Crossing));
        painter.drawLine(centre - direction * (beyond / length), centre + direction * (beyond / length));
    }
    if (cross.showsRing && view->IsForScreen()) {
        const double radius = RingRadius(size);
        painter.setPen(penFor(cross.hot == CrossHandle::Ring));
        painter.drawEllipse(centre, radius, radius);
    }
    return true;
}

bool TMPROverlayFilter::Begin(const Start& start)
{
    const auto instance = InstanceIn(start.viewPort);
    // Stored before the handle is checked; Move is harmless without a drag, because the instance
    // ignores it until BeginDrag has succeeded.
    m_dragged = instance;
    return instance && start.view && instance->BeginDrag(*start.view, start.position);
}

void TMPROverlayFilter::Move(QPoint position)
{
    // If the planes were closed during the drag, the lock gives null and the movement is dropped.
    if (const auto instance = m_dragged.lock())
        instance->Drag(position);
}

void TMPROverlayFilter::End()
{
    // Ends the movement in the instance, which also lets the highlight follow the pointer again.
    if (const auto instance = m_dragged.lock())
        instance->EndDrag();
    m_dragged.reset();
}
