// Points at a spot in the patient.
#pragma once

#include "filters/interaction/ToolCursors.h"
#include "interfaces/Geometry.h"
#include "interfaces/UserEvents.h"

// While the button is down, the other series areas of the window show the slices, or frames of films, that
// are nearest to the spot under the pointer. Slices of CT and MR only: over other images another tool works.
class TCursor3D : public IUserEvents
{
public:
    explicit TCursor3D(std::shared_ptr<IUserEvents> otherwise)
        : m_otherwise(std::move(otherwise))
    {
    }

    void MouseDown(IViewPort& viewPort, const MouseInput& input) override;
    void MouseMove(IViewPort& viewPort, const MouseInput& input) override;
    void MouseUp(IViewPort& viewPort, const MouseInput& input) override;
    void MouseLost() override;

private:
    void Point(IViewPort& viewPort, QPoint position);
    void MakeSingleTiles(ISeriesArea& area);
    void Finish();

    const std::shared_ptr<IUserEvents> m_otherwise;
    bool m_isPointing = false;
    bool m_isArranging = false;  // while tiles change, the mouse seems to be lost
    QPointer<QWidget> m_grabber; // has the mouse in place of a tile that went
    TCursorSaver m_cursor;
};

// With Shift the right button points, too; where it does so without, Shift gives back the tool whose place
// the cursor took.
class TShiftedRightButton : public IUserEvents
{
public:
    TShiftedRightButton(std::shared_ptr<IUserEvents> cursor, std::shared_ptr<IUserEvents> zoom,
        std::shared_ptr<IUserEvents> pan)
        : m_cursor(std::move(cursor))
        , m_zoom(std::move(zoom))
        , m_pan(std::move(pan))
    {
    }

    void MouseDown(IViewPort& viewPort, const MouseInput& input) override;
    void MouseMove(IViewPort& viewPort, const MouseInput& input) override;
    void MouseUp(IViewPort& viewPort, const MouseInput& input) override;
    void MouseLost() override;

private:
    const std::shared_ptr<IUserEvents> m_cursor;
    const std::shared_ptr<IUserEvents> m_zoom;
    const std::shared_ptr<IUserEvents> m_pan;
    std::shared_ptr<IUserEvents> m_current;
};
