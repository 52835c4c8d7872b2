// Draws graphics on images and changes them, by mouse and keyboard.
#pragma once

#include "filters/interaction/ToolCursors.h"
#include "filters/measurements/GraphicPainter.h"
#include "filters/measurements/MeasurementSetting.h"
#include "interfaces/FilterMenu.h"
#include "interfaces/UserEvents.h"

// Selects and drags what is there. With a kind of graphic in hand the next clicks place one of that kind.
// Main thread only.
class TMeasurementTool : public IUserEvents, public IFilterMenu
{
public:
    // Gets what the user has placed. It comes after the event of the mouse, so that dialogs may be shown.
    using Receiver = std::function<void(const std::shared_ptr<IViewItem>& view, const Graphic& graphic)>;

    // Null: selects. What is being placed is forgotten. New graphics get the details; they come onto the
    // image unless there is a receiver for them.
    void Take(const GraphicKind* kind, const QStringList& details = {}, Receiver receiver = {});
    const GraphicKind* GetKind() const { return m_kind; }
    // Whether the tool has a use for a press, or for the pointer, at that point.
    bool HasUseFor(IViewPort& viewPort, const MouseInput& input) const;

    void MouseDown(IViewPort& viewPort, const MouseInput& input) override;
    void MouseMove(IViewPort& viewPort, const MouseInput& input) override;
    void MouseUp(IViewPort& viewPort, const MouseInput& input) override;
    void MouseLost() override { EndDrag(); }
    void MouseLeave(IViewPort& viewPort) override;
    void Exit(IViewPort& viewPort) override;
    void Click(IViewPort& viewPort, const MouseInput& input) override;
    void DblClick(IViewPort& viewPort, const MouseInput& input) override;
    void KeyDown(IViewPort& viewPort, QKeyEvent& event) override;

    void FillMenu(QMenu& menu, IViewPort& viewPort) override;
    bool TakesMenuClick(IViewPort& viewPort) override { return EndOpenGraphic(viewPort); }

private:
    // The frame of an image that was in the tile when the user began.
    struct Place
    {
        std::weak_ptr<IViewItem> view;
        int frame = 0;

        bool IsShownIn(const IViewPort& viewPort) const;
    };
    struct Drag
    {
        Place place;
        QPoint pressed;
        std::size_t index;
        GraphicHit hit;
        Graphic start;
        Graphic current;
        bool hasBegun = false;
    };

    void PlacePoint(IViewPort& viewPort, QPoint position);
    void Finish(IViewPort& viewPort, Graphic graphic);
    void HandOver(IViewPort& viewPort, Graphic graphic, const Receiver& receiver);
    // False when no graphic is being placed that takes any number of points.
    bool EndOpenGraphic(IViewPort& viewPort);
    void ForgetDraft();
    void MoveTo(IViewPort& viewPort, QPoint position);
    void EndDrag();
    void Calibrate(IViewPort& viewPort, std::size_t index);
    // Without an index the text is a new one.
    void EditText(IViewPort& viewPort, QPointF place, std::optional<std::size_t> index = {});

    const GraphicKind* m_kind = nullptr;
    QStringList m_details; // of the next graphic
    Receiver m_receiver;
    std::optional<QPoint> m_pressed;    // the first point, from which the second can be dragged
    std::optional<QPoint> m_secondLine; // where it begins, if the user drags it
    std::optional<Place> m_draft;       // where a graphic is being placed
    bool m_isSecondClick = false;       // of a double click, which sets one point
    bool m_hasFinished = false;         // a graphic, by the last click: a double click there only ended it
    std::optional<Drag> m_drag;
    TCursorSaver m_cursor;
};

// Whether the user draws or writes on the shown image, or drags something there.
bool IsInHand(const IViewItem& view);

// Whether the view shows graphics that can be deleted: those of other frames stay, and so do shutters.
bool HasGraphics(const IViewItem& view);
std::optional<std::size_t> FindSelectedGraphic(const IViewItem& view);
void DeleteSelectedGraphic(IViewItem& view);
void AddGraphic(IViewItem& view, const Graphic& graphic); // and selects it
void DeleteAllGraphics(IViewItem& view);
