/*
 * Runs a series area as three linked views through one volume. Paging, dragging, showing a point
 * and resetting all end in MovePlanes, which keeps the centre inside the volume, moves the images
 * whose place has changed and then renews the crosses. m_crossPlanes is the state from which image
 * places and crosses are derived. Changes of zoom and window arrive in FilterChanged and are
 * copied to the other views; as Adjust writes real differences only, this copying comes to rest. A
 * drag runs from BeginDrag over Drag to EndDrag, and the highlighted handle is frozen meanwhile.
 */
#include "viewer/mpr/MPRInstance.h"

#include "filters/framework/FilterList.h"
#include "filters/interaction/FilterAdapter.h"
#include "filters/transform/TransformationFilter.h"
#include "filters/windowlevel/WindowLevelFilter.h"
#include "filters/windowlevel/WindowLevelSetting.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/GUIManager.h"
#include "interfaces/TransformInfo.h"
#include "platform/MainThread.h"
#include "viewer/ViewerTexts.h"
#include "viewer/mpr/MPRImageObject.h"
#include "viewer/mpr/MPROverlayFilter.h"
#include "viewer/views/DicomViewItem.h"

namespace {

constexpr double kSamePlace = 1e-6; // millimetres

// The same tolerance serves for the axes, where it is a difference between unit vectors and not a
// length in the patient.
bool LiesAs(const ImagePlane& a, const ImagePlane& b)
{
    return (a.position - b.position).Length() < kSamePlace && (a.row - b.row).Length() < kSamePlace
        && (a.column - b.column).Length() < kSamePlace;
}

// Moves planes that have left the volume back to its edge.
CrossPlanes KeptInside(CrossPlanes planes, const Volume& volume)
{
    // The normals are at right angles, so a correction along one does not disturb the others. If
    // the volume ends at 300 along a normal and the centre lies at 320, the centre moves by 300 -
    // 320 = -20 along it.
    for (const PlaneKind kind : kPlaneKinds) {
        const Vector3 normal = planes.Of(kind).Normal();
        const Extent extent = ExtentOf(volume, normal);
        const double place = planes.GetCentre().Dot(normal);
        planes.SetCentre(planes.GetCentre() + normal * (std::clamp(place, extent.from, extent.to) - place));
    }
    return planes;
}

// Changes a setting of the view when that makes a difference.
template <class Setting, class Change>
void Adjust(const IViewItem& view, std::string_view filter, Change change)
{
    const auto setting = std::dynamic_pointer_cast<Setting>(view.FindFilterSetting(filter));
    if (!setting)
        return;
    // The change is tried on a copy first. Writing equal values would report a change that is
    // none, and views that copy from each other could go on answering.
    auto values = setting->GetValues();
    const auto former = values;
    change(values);
    if (!(values == former))
        EditValues(*setting, nullptr, [&](auto& current) { current = values; });
}

// Whether a press there goes to the tool that the user picked, or to a measurement.
bool IsForOthers(IViewPort& viewPort, MouseInput press)
{
    // A hovering pointer has no button down, so the copied input is made to look like a left press
    // before the filters are asked.
    press.button = Qt::LeftButton;
    press.buttons = Qt::LeftButton;
    const auto tools = FindService<TFilterAdapter>();
    const std::shared_ptr<IFilter> others[] = {
        tools ? tools->GetFilter() : nullptr, FindFilter(filterid::Measurements)};
    return std::ranges::any_of(
        others, [&](const auto& filter) { return filter && filter->IsApplicable(viewPort, press); });
}

QCursor CursorFor(CrossHandle handle, const CrossValues& cross, const TTransformInfo& transform)
{
    if (handle == CrossHandle::Ring)
        return MakeToolCursor(ToolCursor::Turn);
    if (handle == CrossHandle::Crossing)
        return MakeToolCursor(ToolCursor::OpenHand);
    // The handle must not be None here, as everything but the second line counts as the first. The
    // cursor points across the line: a direction of (10, 3) is rather flat and gets the vertical
    // arrows.
    const QPointF line = transform.ImageToScreenDirection(cross.lines[handle == CrossHandle::SecondLine]);
    return std::abs(line.x()) > std::abs(line.y()) ? Qt::SizeVerCursor : Qt::SizeHorCursor;
}

}

TMPRInstance::TMPRInstance(
    std::shared_ptr<const Volume> volume, const IViewItem& source, const Vector3& order)
    : m_volume(std::move(volume))
    , m_picture(*m_volume)
    , m_order(order.Normalized())
    , m_crossPlanes(MiddleOf(*m_volume))
{
    // If the filter is missing, the views get no cross setting, and Adjust later passes over them.
    const auto crossFilter = FindFilter(TMPROverlayFilter::kFilterID);
    const auto window = source.FindFilterSetting(filterid::WindowLevel);
    for (const PlaneKind kind : kPlaneKinds) {
        const auto image =
            std::make_shared<TMPRImageObject>(m_volume, *source.GetImageItem(), m_picture.GetSide());
        const auto view = TDicomViewItem::Create(image, 0);
        // Each view gets a clone, so that changing the window of a plane leaves the source view as
        // it is.
        if (window)
            view->GetFilterSettings().PutSetting(window->Clone());
        if (crossFilter)
            crossFilter->CreateFilterSetting()->Reset(*view);
        // FindPlane, m_hotPlane and Movement point into this vector. It must not grow or shrink
        // after the constructor.
        m_planes.push_back({kind, image, view});
        m_views.push_back(view);
    }
    ShareRoom();
    MovePlanes(m_crossPlanes);
    // Listening begins last, when all views and places exist, so the changes made above do not
    // come back through FilterChanged.
    m_filters.push_back(GetLTransformFilter()->AddListener(this));
    m_filters.push_back(GetWindowLevelFilter()->AddListener(this));
}

const TMPRInstance::Plane* TMPRInstance::FindPlane(const IViewItem& view) const
{
    const auto found =
        std::ranges::find_if(m_planes, [&](const Plane& plane) { return plane.view.get() == &view; });
    return found == m_planes.end() ? nullptr : &*found;
}

void TMPRInstance::MovePlanes(CrossPlanes planes)
{
    // The caller's planes are not taken as they are; callers may pass a centre outside the volume.
    m_crossPlanes = KeptInside(planes, *m_volume);
    for (const Plane& plane : m_planes) {
        const ImagePlane place = m_picture.Place(m_crossPlanes, plane.kind);
        // A plane that stays where it was keeps its pixels and its measurements.
        if (LiesAs(place, plane.image->GetPlane()))
            continue;
        {
            // The lock is held for the change alone and released before the view is told of it.
            const ViewLock lock(*plane.view);
            plane.image->SetPlane(place);
        }
        plane.view->PixelsChanged();
        // Measurements belong to the plane that was left.
        if (const auto measurements = plane.view->FindFilterSetting(filterid::Measurements))
            measurements->GetFilter().StartSetting(*plane.view);
    }
    // Needs the new places of all images, so it follows the loop. It also covers the planes
    // skipped above, whose lines may have moved.
    UpdateCrosses();
    // While the views have no owner, as can be the case during construction, nobody is notified.
    ISeriesArea* const area = m_views.front()->GetOwner();
    if (const auto gui = area ? FindService<IGUIManager>() : nullptr)
        gui->NotifyViewsChanged(*area); // other series show where the planes lie
}

CrossValues TMPRInstance::MakeCross(const Plane& plane) const
{
    const ImagePlane place = plane.image->GetPlane();
    CrossValues cross;
    cross.centre = place.ToImage(m_crossPlanes.GetCentre());
    const auto others = OthersOf(plane.kind);
    for (int i = 0; i < 2; ++i) {
        // The line shared by two planes is at right angles to both normals, so their cross product
        // gives its direction. Normals z and -x give -y; on a picture with row x and column y that
        // is (0, -1), an upright line.
        const Vector3 line = place.Normal().Cross(m_crossPlanes.Of(others[i]).Normal());
        cross.lines[i] = QPointF(line.Dot(place.row), line.Dot(place.column));
    }
    // One plane at a time shows the ring, the one under the pointer, even when no handle is hit.
    if (m_hotPlane == &plane) {
        cross.hot = m_hotHandle;
        cross.showsRing = true;
    }
    return cross;
}

void TMPRInstance::UpdateCrosses()
{
    for (const Plane& plane : m_planes)
        Adjust<TMPROverlayFS>(
            *plane.view, TMPROverlayFilter::kFilterID, [&](CrossValues& cross) { cross = MakeCross(plane); });
}

void TMPRInstance::Page(IViewItem& view, int steps)
{
    const Plane* plane = FindPlane(view);
    if (!plane)
        return;
    constexpr double kAgainst = -0.7; // a cosine: within 45 degrees of the opposite direction
    const Vector3 normal = m_crossPlanes.Of(plane->kind).Normal();
    // Turns round only when the plane lies nearly as the images do but faces the other way. With
    // the normal {0, 0, 1} and images running towards {0, 0, -1} the cosine is -1, so a positive
    // step goes along -z as the images do. An oblique plane with a cosine of -0.5 keeps its
    // normal.
    const Vector3 onwards = normal.Dot(m_order) < kAgainst ? normal * -1 : normal;
    CrossPlanes moved = m_crossPlanes;
    // Negative steps go back. Three steps with voxels of 2 mm move the centre by 6 mm, at most to
    // the edge of the volume.
    moved.SetCentre(moved.GetCentre() + onwards * (steps * VoxelSize(*m_volume, normal)));
    MovePlanes(moved);
}

void TMPRInstance::ShowPoint(const Vector3& point)
{
    // The directions of the planes stay; a point outside the volume ends up at its edge.
    CrossPlanes moved = m_crossPlanes;
    moved.SetCentre(point);
    MovePlanes(moved);
}

void TMPRInstance::ResetMPR()
{
    for (const Plane& plane : m_planes)
        GetLTransformFilter()->ResetTransform(*plane.view);
    // Fresh planes undo the turning as well as the shift. The window is left as the user set it.
    MovePlanes(CrossPlanes(MiddleOf(*m_volume)));
}

// The cross

CrossHandle TMPRInstance::FindHandle(const IViewItem& view, QPoint position) const
{
    const Plane* plane = FindPlane(view);
    // The half leads from the corner of the pixel to its middle. PointUnder adds the same, so that
    // a handle is found and grabbed at one point.
    return plane ? HandleAt(view, MakeCross(*plane), position + QPointF(0.5, 0.5)) : CrossHandle::None;
}

Vector3 TMPRInstance::PointUnder(const Plane& plane, QPoint position) const
{
    return plane.image->GetPlane().ToPatient(
        plane.view->GetTransformInfo()->ScreenToImage(position + QPointF(0.5, 0.5)));
}

bool TMPRInstance::BeginDrag(const IViewItem& view, QPoint position)
{
    const CrossHandle handle = FindHandle(view, position);
    if (handle == CrossHandle::None)
        return false;
    // Cannot be null, because FindHandle has just found a handle on this view.
    const Plane* plane = FindPlane(view);
    // The movement takes a copy of the planes as they lie now, while Drag goes on changing
    // m_crossPlanes.
    m_movement.emplace(Movement{*plane, {m_crossPlanes, plane->kind, handle, PointUnder(*plane, position)}});
    return true;
}

void TMPRInstance::Drag(QPoint position)
{
    if (m_movement)
        MovePlanes(m_movement->drag.To(PointUnder(m_movement->plane, position)));
}

void TMPRInstance::PointAt(IViewPort& viewPort, const MouseInput& input)
{
    const auto view = viewPort.GetViewItem();
    const Plane* plane = view ? FindPlane(*view) : nullptr;
    if (!plane)
        return PointAway();
    // The user's tool and the measurements come first: where they would take a press, the cross
    // offers no handle.
    const CrossHandle handle =
        IsForOthers(viewPort, input) ? CrossHandle::None : FindHandle(*view, input.position);
    if (handle == CrossHandle::None)
        m_cursor.Restore();
    else
        m_cursor.Show(viewPort, CursorFor(handle, MakeCross(*plane), *view->GetTransformInfo()));
    // Also called with no handle, so that the ring appears as soon as the pointer is over the
    // plane.
    SetHot(plane, handle);
}

void TMPRInstance::PointAway()
{
    m_cursor.Restore();
    SetHot(nullptr, CrossHandle::None);
}

void TMPRInstance::ImagesAdded()
{
    // exchange returns the former value, so the first call shows the message and later ones do
    // nothing.
    if (!std::exchange(m_hasToldOfImages, true)) // later, so that nobody here waits for the user
        RunInMainThread([] { ShowMessage(Text(text::MoreImagesForPlanes)); });
}

void TMPRInstance::End()
{
    for (const auto& view : m_views)
        view->InitDestroy();
}

void TMPRInstance::SetHot(const Plane* plane, CrossHandle handle)
{
    // During a drag the grabbed handle stays highlighted, even if the pointer slips off it or
    // leaves the view. An unchanged state needs no new crosses.
    if (m_movement || (plane == m_hotPlane && handle == m_hotHandle))
        return;
    m_hotPlane = plane;
    m_hotHandle = handle;
    UpdateCrosses();
}

// What the planes have in common

void TMPRInstance::FilterChanged(const std::shared_ptr<IFilterSetting>& setting)
{
    const std::string_view filter = setting ? setting->GetFilter().GetFilterID() : std::string_view();
    // Settings are compared by identity, so a change in a view that is not one of these three is
    // ignored, as is a null setting.
    const auto source = std::ranges::find_if(
        m_views, [&](const auto& view) { return setting && view->FindFilterSetting(filter) == setting; });
    if (source == m_views.end())
        return;
    for (const Plane& plane : m_planes) {
        if (plane.view == *source)
            continue;
        if (const auto* zoom = dynamic_cast<const TLTransformationFS*>(setting.get()))
            Adjust<TLTransformationFS>(*plane.view, filter,
                [&](TransformationValues& values) { TakeZoom(values, zoom->GetValues(), plane); });
        else if (const auto* window = dynamic_cast<const TWindowLevelFS*>(setting.get()))
            Adjust<TWindowLevelFS>(
                *plane.view, filter, [&](WindowLevelValues& values) { values = window->GetValues(); });
    }
    // The orientation may have changed, and with it the room that all planes must share.
    if (filter == filterid::Transformation)
        ShareRoom();
}

// All planes have one scale, also when the user turns the picture of one of them.
void TMPRInstance::ShareRoom()
{
    // Width and height are maximised separately. If the largest face is 400 x 300 and one view
    // maps it to 300 x 400, all views get room for 400 x 400.
    QSizeF onScreen(0, 0);
    for (const Plane& plane : m_planes)
        if (const auto zoom = std::dynamic_pointer_cast<TLTransformationFS>(
                plane.view->FindFilterSetting(filterid::Transformation)))
            onScreen = onScreen.expandedTo(zoom->GetValues().orientation.Map(m_picture.GetLargestFace()));
    for (const Plane& plane : m_planes)
        Adjust<TLTransformationFS>(*plane.view, filterid::Transformation,
            [&](TransformationValues& values) { values.room = onScreen; });
}

// The point where the planes meet stays in its place on the screen.
void TMPRInstance::TakeZoom(
    TransformationValues& values, const TransformationValues& changed, const Plane& plane) const
{
    const double side = m_picture.GetSide();
    const QPointF meeting = MakeCross(plane).centre - QPointF(side, side) / 2;
    const bool isWhole = changed.zoomFactor == 1 && changed.centre.isNull();
    // Keeps (meeting - centre) * zoom the same. With the meeting point at 100, the centre at 20
    // and the zoom going from 1 to 2, the new centre is 100 - 80 * 1 / 2 = 60, and 40 * 2 is again
    // 80. Panning alone is not passed on. The old zoom is needed here, so it is overwritten
    // afterwards.
    if (values.zoomFactor != changed.zoomFactor)
        values.centre = isWhole
            ? QPointF()
            : meeting - (meeting - values.centre) * (values.zoomFactor / changed.zoomFactor);
    values.zoomFactor = changed.zoomFactor;
    values.preview = changed.preview;
    values.isChosen = changed.isChosen;
}
