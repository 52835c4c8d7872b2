// A series area as three planes through the patient.
#pragma once

#include "filters/interaction/ToolCursors.h"
#include "interfaces/Filter.h"
#include "viewer/grid/AreaPictures.h"
#include "viewer/mpr/CrossDrag.h"
#include "viewer/mpr/PlanePicture.h"

#include <optional>

class TDicomViewItem;
class TMPRImageObject;
struct CrossValues;
struct TransformationValues;

// Holds the volume and the views of its planes. Zoom and window of one plane go to the others. Measurements
// stay on a plane until it is moved. Main thread only.
class TMPRInstance : public IAreaPictures, private IFilterEvents
{
public:
    // Begins with the window of the view. Order is the direction from the first to the last image of the
    // series.
    TMPRInstance(std::shared_ptr<const Volume> volume, const IViewItem& source, const Vector3& order);

    const std::vector<std::shared_ptr<IViewItem>>& GetViews() const override { return m_views; }
    // Moves the plane by one voxel a step: away from whoever looks at it, or in the order of the images where
    // it lies as they do.
    void Page(IViewItem& view, int steps) override;
    void ShowPoint(const Vector3& point) override;
    void PointAt(IViewPort& viewPort, const MouseInput& input) override;
    void PointAway() override;
    void ImagesAdded() override; // tells the user once
    void End() override;

    // Brings back planes, zoom and pan as they were in the beginning.
    void ResetMPR();

    CrossHandle FindHandle(const IViewItem& view, QPoint position) const;
    bool BeginDrag(const IViewItem& view, QPoint position); // false: there is no handle
    void Drag(QPoint position);
    void EndDrag() { m_movement.reset(); }

private:
    struct Plane
    {
        PlaneKind kind;
        std::shared_ptr<TMPRImageObject> image;
        std::shared_ptr<TDicomViewItem> view;
    };
    struct Movement
    {
        const Plane& plane;
        CrossDrag drag;
    };

    void ShareRoom();
    void TakeZoom(
        TransformationValues& values, const TransformationValues& changed, const Plane& plane) const;
    void FilterChanged(const std::shared_ptr<IFilterSetting>& setting) override;

    const Plane* FindPlane(const IViewItem& view) const;
    Vector3 PointUnder(const Plane& plane, QPoint position) const;
    void MovePlanes(CrossPlanes planes);
    CrossValues MakeCross(const Plane& plane) const;
    void UpdateCrosses();
    void SetHot(const Plane* plane, CrossHandle handle);

    const std::shared_ptr<const Volume> m_volume;
    const PlanePicture m_picture;
    const Vector3 m_order;
    CrossPlanes m_crossPlanes;
    std::vector<Plane> m_planes;
    std::vector<std::shared_ptr<IViewItem>> m_views;
    std::optional<Movement> m_movement;
    bool m_hasToldOfImages = false;

    const Plane* m_hotPlane = nullptr; // under the pointer
    CrossHandle m_hotHandle = CrossHandle::None;
    TCursorSaver m_cursor;
    std::vector<Subscription> m_filters;
};
