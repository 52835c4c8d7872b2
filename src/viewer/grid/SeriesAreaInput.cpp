// What mouse and keys do in a series area, besides the tools.
#include "data/container/LoadActions.h"
#include "data/container/ViewsList.h"
#include "filters/interaction/FilterAdapter.h"
#include "foundation/services/Guarded.h"
#include "frame/config/viewer/ViewerInternalConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataItem.h"
#include "viewer/grid/PixelValue.h"
#include "viewer/grid/SeriesArea.h"
#include "viewer/protocols/LayoutManager.h"
#include "viewer/stack/ViewKeys.h"

namespace {

// A view without an image item counts as single-frame, so the wheel and the keys take it by rows
// of tiles and not by frames.
bool IsMultiFrame(const IViewItem& view)
{
    const auto image = view.GetImageItem();
    return image && image->IsMultiFrame();
}

// The wheel reaches windows behind too. Keys and panels go with it from the images of another window.
void TakeWindow(IGUIManager& gui, IViewPort& viewPort)
{
    // Asked before the caller makes the wheeled viewport the active one; afterwards the former one
    // would be lost.
    IViewPort* const former = gui.GetActiveViewPort();
    // The window changes only when the one with the former viewport has the keyboard. While
    // another program is in front, wheeling over an image doesn't pull the keyboard away from it.
    if (former && former->GetWidget()->isActiveWindow())
        viewPort.GetWidget()->activateWindow();
}

// Where the user wants it so, the left and right keys go through the layouts of the hanging protocol.
bool ChangeLayoutByKey(const ISeriesGrid& grid, int key)
{
    const TViewerInternalConfig& config = ViewerInternalConfig();
    if (!grid.GetOwner() || !config.UseHangingProtocolManager || !config.UseLeftRigthArrowKeysForHPNavigation
        || (key != Qt::Key_Left && key != Qt::Key_Right))
        return false;
    TLayoutManager& manager = TLayoutManager::Of(*grid.GetOwner());
    // The key is captured by value, as the call runs when this function has long returned. Qt
    // drops the queued call when the manager is destroyed before.
    const auto change = [&manager, key] {
        Guarded([&] { key == Qt::Key_Left ? manager.ApplyPreviousLayout() : manager.ApplyNextLayout(); });
    };
    QMetaObject::invokeMethod(&manager, change, Qt::QueuedConnection); // later: it may delete this area
    return true;
}

}

void TSeriesArea::MouseDown(IViewPort& sender, const MouseInput& input)
{
    const auto view = sender.GetViewItem();
    UserTurnsToImage();
    // The rest concerns the selection, which needs the left button, a view and a series.
    if (!input.buttons.testFlag(Qt::LeftButton) || !view || !m_connection)
        return;
    const int clicked = IndexOf(view.get());
    const bool extends = input.modifiers.testFlag(Qt::ShiftModifier);
    const bool toggles = input.modifiers.testFlag(Qt::ControlModifier);
    // Both keys together mean nothing here and leave selection and anchor as they are.
    if (extends && toggles)
        return;
    if (extends) {
        // The anchor stays where it is, so a further Shift click spans from the same view: with
        // the anchor at 2, a click at 5 selects 2 to 5, and one at 0 then selects 0 to 2.
        DeselectAll();
        return SelectRange(m_selectionAnchor, clicked);
    }
    m_selectionAnchor = clicked;
    if (toggles) {
        view->SetSelected(!view->GetSelected());
        view->Invalidate();
    }
}

void TSeriesArea::MouseMove(IViewPort& sender, const MouseInput& input)
{
    const auto view = sender.GetViewItem();
    ShowDensity(view ? PixelValueAt(*view, input.position) : std::nullopt);
    // Only a pointer without a pressed button points at the pictures; a drag doesn't.
    if (m_pictures && view && input.buttons == Qt::NoButton)
        m_pictures->PointAt(sender, input);
}

void TSeriesArea::MouseLeave(IViewPort&)
{
    if (m_pictures)
        m_pictures->PointAway();
    ShowDensity({});
}

void TSeriesArea::ShowDensity(std::optional<double> density)
{
    // A grid without an owner, as in a print preview, has no window that could show the value.
    if (IViewerWindow* window = m_grid ? m_grid->GetOwner() : nullptr)
        window->ShowStatusValue(density);
}

void TSeriesArea::DeselectAll()
{
    // Only views that change are redrawn, so a plain click without a selection costs no repaint.
    for (const auto& view : GetViewList())
        if (view->GetSelected()) {
            view->SetSelected(false);
            view->Invalidate();
        }
}

void TSeriesArea::SelectRange(int first, int last)
{
    const auto views = GetViewList();
    // The ends may come in either order, as a Shift click may lie before the anchor.
    const auto [from, to] = std::minmax(first, last);
    // A range that isn't wholly inside is ignored, not clipped. SelectAll on an empty area asks
    // for 0 to -1 and ends here, as does a view that IndexOf didn't find.
    if (from < 0 || to >= views.Count())
        return;
    for (int i = from; i <= to; ++i)
        if (!views[i]->GetSelected()) {
            views[i]->SetSelected(true);
            views[i]->Invalidate();
        }
}

// Where one of several tiles fills the screen, paging would leave out the images of the others.
bool TSeriesArea::IsStuck(IViewPort& viewPort) const
{
    const auto view = viewPort.GetViewItem();
    // A viewport that fills the screen has another parent than this area. A single tile leaves
    // nothing out, and a multi-frame image moves by its own frames, so neither is stuck.
    return viewPort.GetWidget()->parentWidget() != this && !IsSingleTile() && !(view && IsMultiFrame(*view));
}

void TSeriesArea::Wheel(IViewPort& sender, const MouseInput& input, int rows, bool& handled)
{
    const auto view = sender.GetViewItem();
    // Handled stays as the caller set it when the wheel does nothing here. Pictures are paged even
    // in a viewport that is stuck for images.
    if (IsStuck(sender) && !m_pictures)
        return;
    if (const auto gui = FindService<IGUIManager>()) {
        // Has to come before SetActiveViewPort, because TakeWindow looks at the viewport that was
        // active until now.
        TakeWindow(*gui, sender);
        gui->SetActiveViewPort(&sender);
    }
    sender.SetFocus();
    UserTurnsToImage();
    if (m_pictures && view) {
        m_pictures->Page(*view, rows);
        // The picture under the pointer has changed without a mouse move, so the value is read
        // again.
        ShowDensity(PixelValueAt(*view, input.position));
    } else if (view && IsMultiFrame(*view)) {
        // Frames start over at the end. MoveThroughStack takes along the series that scroll
        // together, so it needs no MoveTogether around it.
        MoveThroughStack(rows, true);
    } else {
        MoveTogether([&] { ScrollBy(rows); });
    }
    handled = true;
}

void TSeriesArea::MouseWheelDown(IViewPort& sender, const MouseInput& input, bool& handled)
{
    Wheel(sender, input, 1, handled);
}

void TSeriesArea::MouseWheelUp(IViewPort& sender, const MouseInput& input, bool& handled)
{
    Wheel(sender, input, -1, handled);
}

void TSeriesArea::KeyDown(IViewPort& sender, QKeyEvent& event)
{
    // These two come first: where the left and right keys change the layout, they don't step
    // through the views below.
    if (ChangeViewByKey(sender, event) || ChangeLayoutByKey(*m_grid, event.key()))
        return event.accept();
    const auto view = sender.GetViewItem();
    if (m_pictures && view && (event.key() == Qt::Key_Up || event.key() == Qt::Key_Down)) {
        UserTurnsToImage();
        m_pictures->Page(*view, event.key() == Qt::Key_Down ? 1 : -1);
        return event.accept();
    }
    if (IsStuck(sender))
        return;
    const bool hasFrames = view && IsMultiFrame(*view);
    // Up and Down go through the frames of a multi-frame image, else to the tile above or below:
    // with 3 columns a step is 3 views.
    const auto stepRow = [&](int step) {
        hasFrames ? MoveThroughStack(step, true)
                  : MoveTogether([&] { StepActive(step * m_layout.GetColumns()); });
    };
    switch (event.key()) {
    case Qt::Key_Left:
        MoveTogether([&] { StepActive(-1); });
        break;
    case Qt::Key_Right:
        MoveTogether([&] { StepActive(1); });
        break;
    case Qt::Key_Up:
        stepRow(-1);
        break;
    case Qt::Key_Down:
        stepRow(1);
        break;
    case Qt::Key_Home:
        MoveTogether([&] { ShowView(0); });
        break;
    case Qt::Key_End:
        MoveTogether([&] { ShowView(GetViewCount() - 1); });
        break;
    default:
        return;
    }
    UserTurnsToImage();
    event.accept();
}

// A click ends the selection, and turns the page at the left and right edge of a tile, unless a tool has used
// it: whoever measures in one image keeps those that he has selected.
void TSeriesArea::Click(IViewPort& sender, const MouseInput& input)
{
    constexpr int kEdge = 30;
    const auto tools = FindService<TFilterAdapter>();
    if (input.button != Qt::LeftButton || input.modifiers != Qt::NoModifier
        || (tools && tools->HasUsedPress()))
        return;
    DeselectAll();
    // With several columns the edge of a tile borders on its neighbour, and a click there is meant
    // for an image.
    if (m_layout.GetColumns() != 1)
        return;
    // In a tile 400 pixels wide, x from 0 to 29 goes back and x from 371 on goes forward; what
    // lies between only ends the selection.
    if (input.position.x() < kEdge)
        MoveTogether([&] { StepActive(-1); });
    else if (input.position.x() > sender.GetClientSize().width() - kEdge)
        MoveTogether([&] { StepActive(1); });
}
