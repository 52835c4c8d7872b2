/*
 * Turns the pointer's place on a slice into a point in the patient, marks it and has the areas
 * beside show their nearest images. The press decides who gets the gesture: where no spot can be
 * found, the press and all that follows go to the other tool. Pressing also reduces areas to one
 * tile, which can remove the pressed one, so the first tile may have to take over the mouse. The
 * shifted button likewise chooses its tool at the press and passes the rest on to it.
 */
#include "viewer/stack/Cursor3D.h"

#include "filters/annotation/ReferenceMark.h"
#include "filters/interaction/FilterAdapter.h"
#include "foundation/identity/DicomIdfrs.h"
#include "frame/config/viewer/MouseConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataItem.h"
#include "interfaces/TransformInfo.h"
#include "viewer/grid/SeriesArea.h"
#include "viewer/stack/Stack.h"

#include <QScopedValueRollback>

namespace {

// The study is kept beside the point because it only limits which images are searched; the mark
// gets the point alone.
struct Spot
{
    ReferencePoint point;
    QString study;
};

// Nothing on images whose place in the patient isn't known.
std::optional<Spot> SpotAt(const IViewItem& view, QPoint position)
{
    const auto image = view.GetImageItem();
    const QString modality = image ? image->GetModality() : QString();
    if (modality != QLatin1String("CT") && modality != QLatin1String("MR"))
        return {};
    const auto plane = image->GetImagePlane(view.GetFrameIndex());
    const QString frameOfReference = image->GetFrameOfReferenceUID();
    if (!plane || plane->spacing.isEmpty() || frameOfReference.isEmpty())
        return {};
    // Half a pixel leads to the middle of the screen pixel: (10, 20) is taken as (10.5, 20.5).
    const QPointF onImage = view.GetTransformInfo()->ScreenToImage(position + QPointF(0.5, 0.5));
    return Spot{
        {plane->ToPatient(onImage), frameOfReference, GetPatientKey(*image)}, image->GetStudyInstanceUID()};
}

bool ShowsPictures(const ISeriesArea& area)
{
    const auto* own = dynamic_cast<const TSeriesArea*>(&area);
    return own && own->GetPictures();
}

// Leaves out the area itself, and areas of another class. Empty when the area is in no grid.
std::vector<TSeriesArea*> AreasBeside(const ISeriesArea& area)
{
    std::vector<TSeriesArea*> others;
    const ISeriesGrid* grid = area.GetSeriesGrid();
    for (int i = 0; grid && i < grid->GetSeriesAreaCount(); ++i)
        if (auto* other = dynamic_cast<TSeriesArea*>(grid->GetSeriesArea(i)); other && other != &area)
            others.push_back(other);
    return others;
}

}

void TCursor3D::MouseDown(IViewPort& viewPort, const MouseInput& input)
{
    const auto view = viewPort.GetViewItem();
    ISeriesArea* const area = viewPort.GetSeriesArea();
    m_isPointing = area && view && SpotAt(*view, input.position);
    if (!m_isPointing)
        return m_otherwise->MouseDown(viewPort, input);

    Point(viewPort, input.position); // first: the next line may remove the tile
    MakeSingleTiles(*area);
    // With pictures the pressed tile is still there. Otherwise only the first tile is sure to be
    // left, whichever was pressed.
    IViewPort* const left = ShowsPictures(*area) ? &viewPort : area->GetViewPort(0);
    if (left != &viewPort) {
        m_grabber = left->GetWidget();
        m_grabber->grabMouse();
        if (const auto adapter = FindService<TFilterAdapter>())
            adapter->GoOnIn(*left);
    }
    m_cursor.Show(*left, Qt::CrossCursor);
}

// Pictures in place of images keep their tiles: each shows something else.
void TCursor3D::MakeSingleTiles(ISeriesArea& area)
{
    // Changing tiles can call MouseLost, which would end the pointing that has just begun. The
    // flag makes it return at once, and is reset however this method is left.
    const QScopedValueRollback arranging(m_isArranging, true);
    const auto beside = AreasBeside(area);
    std::vector<ISeriesArea*> areas(beside.begin(), beside.end());
    areas.push_back(&area);
    for (ISeriesArea* each : areas)
        if (!ShowsPictures(*each))
            each->SetLayout(1, 1);
}

void TCursor3D::MouseMove(IViewPort& viewPort, const MouseInput& input)
{
    if (m_isPointing)
        Point(viewPort, input.position);
    else
        m_otherwise->MouseMove(viewPort, input);
}

void TCursor3D::MouseUp(IViewPort& viewPort, const MouseInput& input)
{
    if (m_isPointing)
        Finish();
    else
        m_otherwise->MouseUp(viewPort, input);
}

void TCursor3D::MouseLost()
{
    if (m_isArranging)
        return;
    if (m_isPointing)
        Finish();
    else
        m_otherwise->MouseLost();
}

void TCursor3D::Point(IViewPort& viewPort, QPoint position)
{
    const auto view = viewPort.GetViewItem();
    const auto spot = view ? SpotAt(*view, position) : std::nullopt;
    // Over a place without a spot the mark and the other areas stay as the last spot left them.
    if (!spot || !viewPort.GetSeriesArea())
        return;
    GetReferenceMarkFilter()->SetPoint(spot->point);
    // Positions can be compared only within one frame of reference, so images of another one, or
    // of another study or patient, don't count as near.
    const auto liesThere = [&](const StackImage& image) {
        return image.item->GetStudyInstanceUID() == spot->study
            && image.item->GetFrameOfReferenceUID() == spot->point.frameOfReferenceUID
            && GetPatientKey(*image.item) == spot->point.patientKey;
    };
    for (TSeriesArea* other : AreasBeside(*viewPort.GetSeriesArea()))
        ShowNearestImage(*other, spot->point.point, liesThere);
}

void TCursor3D::Finish()
{
    m_isPointing = false;
    // The pointer is null when no tile had to take over, or when that tile has gone since.
    if (m_grabber)
        m_grabber->releaseMouse();
    m_grabber = nullptr;
    m_cursor.Restore();
    GetReferenceMarkFilter()->SetPoint({});
}

void TShiftedRightButton::MouseDown(IViewPort& viewPort, const MouseInput& input)
{
    const TMouseConfig& config = MouseConfig();
    const bool isZoomElsewhere =
        config.Left.Get() == mousetool::Zoom || config.Middle.Get() == mousetool::Zoom;
    // Without Shift the right button either has another tool, then Shift points, or it points
    // itself, then Shift zooms. If the left or middle button zooms already, Shift pans instead.
    // The choice is kept until the next press, so one gesture never changes its tool, and
    // MouseDown has to come before the other calls.
    m_current = config.Right.Get() != mousetool::Cursor3D ? m_cursor : isZoomElsewhere ? m_pan : m_zoom;
    m_current->MouseDown(viewPort, input);
}

void TShiftedRightButton::MouseMove(IViewPort& viewPort, const MouseInput& input)
{
    m_current->MouseMove(viewPort, input);
}

void TShiftedRightButton::MouseUp(IViewPort& viewPort, const MouseInput& input)
{
    m_current->MouseUp(viewPort, input);
}

void TShiftedRightButton::MouseLost()
{
    m_current->MouseLost();
}
