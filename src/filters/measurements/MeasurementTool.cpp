/*
 * Lets the user draw, select, move, calibrate, label and delete graphics with mouse and keyboard.
 * With a kind in hand, clicks go through PlacePoint, which keeps an unfinished graphic as the
 * draft in the view's values until Finish adds it or hands it to a receiver. Without a kind, a
 * press on a graphic selects it and begins a drag, which MoveTo carries on and EndDrag settles.
 * Changes go through EditGraphics when they alter the measurements and through EditHand when they
 * concern only the selection or the draft. Positions come in as screen pixels and are stored in
 * image coordinates.
 */
#include "filters/measurements/MeasurementTool.h"

#include "filters/FiltersTexts.h"
#include "filters/framework/FilterSetting.h"
#include "filters/measurements/LabelEditor.h"
#include "filters/measurements/PixelSizeForm.h"
#include "filters/measurements/Shutter.h"
#include "filters/transform/TransformationFilter.h"
#include "foundation/frames/ImageNumbers.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Messages.h"
#include "foundation/services/PluginServices.h"
#include "foundation/texts/Texts.h"
#include "frame/actions/PluginManager.h"
#include "frame/config/viewer/ViewerInternalConfig.h"
#include "frame/gui/OpenViews.h"
#include "interfaces/DataItem.h"
#include "interfaces/TransformInfo.h"
#include "interfaces/Viewer.h"

#include <QApplication>
#include <QInputDialog>
#include <QMenu>

namespace {

// The index holds only for the values that were searched; after an edit it may mean another
// graphic.
struct FoundGraphic
{
    std::size_t index;
    GraphicHit hit;
};

bool IsShown(const Graphic& graphic, const IViewItem& view)
{
    // A graphic without a frame takes the shown one and so equals it: it is seen on every frame.
    // One with frame 3 is seen on frame 3 only.
    return graphic.frame.value_or(view.GetFrameIndex()) == view.GetFrameIndex();
}

GraphicContext ContextOf(IViewItem& view, const MeasurementValues& values, const Graphic& graphic)
{
    return MakeGraphicContext(view, values.calibration, graphic.frame);
}

// Pixels of the screen are pointed at in their middle.
QPointF MiddleOf(QPoint pixel)
{
    return pixel + QPointF(0.5, 0.5);
}

// Null while the user doesn't want to see measurements.
std::shared_ptr<TMeasurementsFS> FindVisible(const IViewItem& view)
{
    const auto setting = FindMeasurements(view);
    return setting && setting->GetFilter().GetEnabled() ? setting : nullptr;
}

// Lays the graphics out in drawing order, as labels give way to places already taken; otherwise a
// label would be sought where it isn't seen. Where several graphics are hit, the first in the list
// wins.
std::optional<FoundGraphic> FindGraphicAt(const std::shared_ptr<IViewItem>& view, QPoint position)
{
    const auto setting = view ? FindVisible(*view) : nullptr;
    if (!setting)
        return {};
    const MeasurementValues values = setting->GetValues();
    GraphicContext context = MakeGraphicContext(*view, values.calibration);
    context.isMeasured = false;
    for (std::size_t i = 0; i < values.graphics.size(); ++i) {
        const Graphic& graphic = values.graphics[i];
        if (!IsShown(graphic, *view))
            continue;
        const GraphicLayout layout = LayOut(context, graphic);
        if (const auto hit = HitTest(context.style, graphic, layout, MiddleOf(position)))
            return FoundGraphic{i, *hit};
        TakePlaces(context, layout);
    }
    return {};
}

// The picture as a graphic finds it that is drawn after so many others.
GraphicContext ContextBehind(IViewItem& view, const MeasurementValues& values, std::size_t count)
{
    // With a count of 2, graphics 0 and 1 take their places, and the context is the one that
    // graphic 2 meets. The count mustn't exceed the number of graphics. Measuring is off only
    // during this loop and on again for the caller.
    GraphicContext context = MakeGraphicContext(view, values.calibration);
    context.isMeasured = false;
    for (std::size_t i = 0; i < count; ++i)
        if (IsShown(values.graphics[i], view))
            TakePlaces(context, LayOut(context, values.graphics[i]));
    context.isMeasured = true;
    return context;
}

// The shutter is left out here because it has a command of its own for its removal. Selection, the
// deleting commands and their enabling all rely on this one rule.
bool IsDeletable(const Graphic& graphic, const IViewItem& view)
{
    return IsShown(graphic, view) && graphic.kind != ShutterKind();
}

// What the user has in hand is no change of his measurements.
template <class Change> void EditHand(IViewItem& view, Change change)
{
    // Must live until EditValues has returned, so that the whole edit counts as automatic.
    const AutomaticChanges automatic;
    if (const auto setting = FindMeasurements(view))
        EditValues(*setting, nullptr, change);
}

// The change works on the values in place and isn't called at all when the view has no
// measurements.
template <class Change> void EditGraphics(IViewItem& view, Change change)
{
    if (const auto setting = FindMeasurements(view))
        EditValues(*setting, nullptr, change);
}

enum class Frames
{
    Shown,
    All
};

// Frames that aren't shown needn't be decoded. What was told of their pixels, in lines of its own, still
// holds.
QString WithKnownValues(const QString& result, const QString& former)
{
    QStringList lines = result.split(u'\n');
    const QStringList known = former.split(u'\n');
    // "Area 4\nMean ?" after "Area 3\nMean 87" becomes "Area 4\nMean 87". If the number of lines
    // differs, they can't be matched and the new result stays as it is.
    for (qsizetype i = 0; i < lines.size() && lines.size() == known.size(); ++i)
        if (lines[i].endsWith(u'?'))
            lines[i] = known[i];
    return lines.join(u'\n');
}

// Whoever reads the file finds the results beside the lines.
void UpdateResults(IViewItem& view, MeasurementValues& values, Frames frames = Frames::Shown)
{
    for (Graphic& graphic : values.graphics) {
        const bool isShown = IsShown(graphic, view);
        // Texts that the user wrote must not be overwritten, and kinds without a label offset get
        // no stored result. Graphics on other frames are drawn again only when all frames are
        // asked for, as after calibrating.
        if (!graphic.kind->labelOffset || graphic.kind->hasOwnText || (frames == Frames::Shown && !isShown))
            continue;
        const QString result = graphic.kind->draw(ContextOf(view, values, graphic), graphic).text;
        graphic.text = isShown ? result : WithKnownValues(result, graphic.text);
    }
}

void Settle(IViewItem& view, const MeasurementValues& values, Graphic& graphic)
{
    if (graphic.kind->settle)
        graphic.kind->settle(ContextOf(view, values, graphic), graphic);
}

void Select(IViewItem& view, std::optional<std::size_t> index)
{
    const auto setting = FindMeasurements(view);
    // Compared first, so that choosing the same graphic again causes no edit.
    if (setting && setting->GetValues().selected != index)
        EditHand(view, [&](MeasurementValues& values) { values.selected = index; });
}

// On a film the graphic belongs to the frame that is shown.
Graphic BeginGraphic(const GraphicKind* kind, const QStringList& details, const IViewItem& view)
{
    const auto image = view.GetImageItem();
    const bool hasFrame = image && image->GetFrameCount() > 1 && !kind->isForAllFrames;
    return {.kind = kind,
        .frame = hasFrame ? std::optional(view.GetFrameIndex()) : std::nullopt,
        .details = details};
}

QPointF PlaceLabel(const GraphicContext& context, const Graphic& graphic)
{
    // Works on a copy, so the question mark that gives an empty label its size never gets into the
    // graphic itself.
    Graphic labelled = graphic;
    if (labelled.kind->hasOwnText && labelled.text.isEmpty())
        labelled.text = QStringLiteral("?"); // it is still to be written
    return context.transform->ScreenToImage(LayOut(context, labelled).label.center());
}

// A label is dragged from where it is seen, which needn't be its own place.
Graphic TakeUp(const GraphicContext& context, Graphic graphic, const GraphicHit& hit)
{
    constexpr double kRounding = 1;
    if (hit.part != GraphicHit::Label)
        return graphic;
    const QPointF seen = LayOut(context, graphic).label.center();
    // A label within a pixel of its stored place keeps that place, so that merely taking it up
    // doesn't shift it by rounding. One without a place, or seen elsewhere, starts from where it
    // is seen.
    if (!graphic.label || QLineF(seen, context.ToScreen(*graphic.label)).length() > kRounding)
        graphic.label = context.transform->ScreenToImage(seen);
    return graphic;
}

// Whether the user went back to the first of several points.
bool IsClosedBy(const GraphicContext& context, const Graphic& begun, QPoint position)
{
    // The last point is the click being judged, so four points mean three set before it, the least
    // that enclose an area. The test uses a graphic of the first point alone, so that no other
    // handle can be hit.
    if (begun.points.size() < 4)
        return false;
    const auto hit = HitTest(context, {.kind = begun.kind, .points = {begun.points[0]}}, MiddleOf(position));
    return hit && hit->part == GraphicHit::Point;
}

// Points keep to the pointer; labels and whole graphics move along with it.
void Move(Graphic& graphic, const GraphicHit& hit, QPointF by)
{
    // A point moves by itself through MoveHandle, and the label isn't moved along here. A dragged
    // label leaves the points alone; only a hit on the lines moves both.
    if (hit.part == GraphicHit::Point)
        return MoveHandle(graphic, hit.point, by);
    if (graphic.label)
        *graphic.label += by;
    if (hit.part == GraphicHit::Lines)
        for (QPointF& point : graphic.points)
            point += by;
}

bool IsDragged(QPoint pressed, QPoint position)
{
    // Adds the ways in x and y: with a drag distance of 10, a move by (6, 4) is a drag and one by
    // (5, 4) isn't.
    return (position - pressed).manhattanLength() >= QApplication::startDragDistance();
}

// All is placed but the second line of an angle. The draft's last point follows the pointer.
bool BeginsSecondLine(const IViewItem& view)
{
    const auto draft = FindMeasurements(view)->GetValues().draft;
    // For a kind of four points the draft then has three: the two of the first line and the one
    // that follows the pointer. The view must have measurements.
    return draft && draft->kind->endsWithLine && std::ssize(draft->points) == draft->kind->points - 1;
}

}

// True while the user is busy on this view: a draft on the shown frame, an open label editor, or a
// mouse button held down over the tile.
bool IsInHand(const IViewItem& view)
{
    IViewPort* const viewPort = view.GetViewPort();
    const auto setting = FindMeasurements(view);
    if (!viewPort || !setting)
        return false;
    const auto draft = setting->GetValues().draft;
    const QWidget* const tile = viewPort->GetWidget();
    const auto* const text = tile->findChild<TLabelEditor*>();
    return (draft && IsShown(*draft, view)) || (text && !text->isHidden())
        || (QApplication::mouseButtons() != Qt::NoButton && tile->underMouse());
}

std::optional<std::size_t> FindSelectedGraphic(const IViewItem& view)
{
    const auto setting = FindVisible(view);
    const MeasurementValues values = setting ? setting->GetValues() : MeasurementValues();
    // The stored index is checked against the list and the frame each time, since the selection
    // stays when the user turns to another frame.
    const bool isShown = values.selected && *values.selected < values.graphics.size()
        && IsDeletable(values.graphics[*values.selected], view);
    return isShown ? values.selected : std::nullopt;
}

void DeleteSelectedGraphic(IViewItem& view)
{
    if (const auto selected = FindSelectedGraphic(view))
        EditGraphics(view, [&](MeasurementValues& values) {
            values.graphics.erase(values.graphics.begin() + static_cast<std::ptrdiff_t>(*selected));
            // The later graphics move up by one, so the old index would now select a neighbour.
            values.selected.reset();
        });
}

bool HasGraphics(const IViewItem& view)
{
    const auto setting = FindVisible(view);
    return setting && std::ranges::any_of(setting->GetValues().graphics, [&](const Graphic& graphic) {
        return IsDeletable(graphic, view);
    });
}

void DeleteAllGraphics(IViewItem& view)
{
    EditGraphics(view, [&](MeasurementValues& values) {
        // Graphics of other frames stay, as IsDeletable wants them shown.
        std::erase_if(values.graphics, [&](const Graphic& graphic) { return IsDeletable(graphic, view); });
        values.selected.reset();
    });
}

bool TMeasurementTool::Place::IsShownIn(const IViewPort& viewPort) const
{
    // The view is held weakly, and one that is gone never matches. The frame counts too: turning
    // to another one takes the user away from his draft or drag.
    const auto shown = viewPort.GetViewItem();
    return shown && shown == view.lock() && shown->GetFrameIndex() == frame;
}

// The label is placed behind all graphics already there and before the kind settles the graphic.
// Former graphics that the new one replaces go out before it is appended, and the results are
// worked out last, on the finished list.
void AddGraphic(IViewItem& view, const Graphic& graphic)
{
    EditGraphics(view, [&](MeasurementValues& values) {
        Graphic added = graphic;
        if (added.kind->labelOffset && added.points.size() > 1)
            added.label = PlaceLabel(ContextBehind(view, values, values.graphics.size()), added);
        Settle(view, values, added);
        if (added.kind->replaces)
            std::erase_if(values.graphics, [&](const Graphic& former) {
                return former.kind == added.kind && added.kind->replaces(added, former);
            });
        // Read after the erasing and before the appending: with three graphics left, the new one
        // gets index 3.
        values.selected = values.graphics.size();
        values.graphics.push_back(added);
        UpdateResults(view, values);
    });
}

// Drops whatever was begun before the new kind is in hand. Taking null puts the tool away. It also
// replaces the receiver, so a caller that still needs the old one must copy it first.
void TMeasurementTool::Take(const GraphicKind* kind, const QStringList& details, Receiver receiver)
{
    ForgetDraft();
    m_details = details;
    m_receiver = std::move(receiver);
    m_pressed.reset();
    m_cursor.Restore();
    if (std::exchange(m_kind, kind) == kind)
        return;
    if (const auto commands = FindService<TPluginManager>())
        commands->UpdateActions(); // buttons show which tool is in hand
}

bool TMeasurementTool::HasUseFor(IViewPort& viewPort, const MouseInput& input) const
{
    const auto view = viewPort.GetViewItem();
    // Moves without a button count too, as they carry the draft along and change the cursor.
    if (!view || !FindMeasurements(*view) || (input.button != Qt::LeftButton && input.button != Qt::NoButton))
        return false;
    return m_kind || FindGraphicAt(view, input.position);
}

void TMeasurementTool::MouseDown(IViewPort& viewPort, const MouseInput& input)
{
    // The user means the image that he has just seen, and wants to see what he draws.
    if (ISeriesArea* const area = m_kind ? viewPort.GetSeriesArea() : nullptr)
        area->Stop();
    // A draft left on another image or frame is given up as soon as the user presses here.
    if (m_draft && !m_draft->IsShownIn(viewPort))
        ForgetDraft();
    // The first point is set at the press, so that a line can be drawn by dragging or by two
    // clicks. MouseUp decides which it was from m_pressed. Kinds with beginsWithPoint set their
    // first point at the release.
    if (m_kind && m_kind->points > 0 && !m_kind->beginsWithPoint && !m_draft) {
        m_pressed = input.position;
        return PlacePoint(viewPort, input.position);
    }
    const auto view = viewPort.GetViewItem();
    if (m_kind && m_draft && BeginsSecondLine(*view))
        m_secondLine = input.position;
    const auto found = m_kind ? std::nullopt : FindGraphicAt(view, input.position);
    if (!found)
        return;
    Select(*view, found->index);
    // With a modifier key the press selects but drags nothing.
    if (input.modifiers != Qt::NoModifier)
        return;
    const MeasurementValues values = FindMeasurements(*view)->GetValues();
    const Graphic& graphic = values.graphics[found->index];
    // Holds the graphic twice: with the label taken up, as the start of all moves, and exactly as
    // stored, to recognise it in the list.
    m_drag = Drag{{view, view->GetFrameIndex()}, input.position, found->index, found->hit,
        TakeUp(ContextBehind(*view, values, found->index), graphic, found->hit), graphic};
}

void TMeasurementTool::MouseMove(IViewPort& viewPort, const MouseInput& input)
{
    if (m_kind)
        m_cursor.Show(viewPort, Qt::CrossCursor);
    if (m_draft && !m_draft->IsShownIn(viewPort))
        return; // the pointer may come back, or the image
    if (m_draft && m_secondLine && IsDragged(*m_secondLine, input.position))
        PlacePoint(viewPort, *std::exchange(m_secondLine, std::nullopt));
    if (m_draft)
        EditHand(*viewPort.GetViewItem(), [&](MeasurementValues& values) {
            // The draft may be gone from the values although the tool still remembers its place.
            if (values.draft)
                values.draft->points.back() =
                    viewPort.GetViewItem()->GetTransformInfo()->ScreenToImage(MiddleOf(input.position));
        });
    else if (m_drag)
        MoveTo(viewPort, input.position);
    else if (const auto found = m_kind ? std::nullopt : FindGraphicAt(viewPort.GetViewItem(), input.position))
        m_cursor.Show(
            viewPort, found->hit.part == GraphicHit::Point ? Qt::PointingHandCursor : Qt::SizeAllCursor);
}

void TMeasurementTool::MouseUp(IViewPort& viewPort, const MouseInput& input)
{
    // Cleared before a point is placed, because Finish sets it again. It thus stays true from the
    // release that ended a graphic until the next release.
    m_hasFinished = false;
    m_secondLine.reset();
    if (m_drag) {
        MoveTo(viewPort, input.position);
        EndDrag();
    } else if (const auto pressed = std::exchange(m_pressed, std::nullopt);
               pressed && !IsDragged(*pressed, input.position)) {
        return; // the next click sets the second point
    } else if (m_kind && !std::exchange(m_isSecondClick, false)) {
        PlacePoint(viewPort, input.position);
    }
}

void TMeasurementTool::MoveTo(IViewPort& viewPort, QPoint position)
{
    // Once the image or frame has changed, the drag ends with what was reached so far.
    if (!m_drag->place.IsShownIn(viewPort))
        return EndDrag();
    const QPointF moved = position - m_drag->pressed;
    // Stays true once the pointer has gone far enough, so the user can bring the graphic back to
    // where it was.
    m_drag->hasBegun |= std::hypot(moved.x(), moved.y()) > kClickDistance;
    if (!m_drag->hasBegun)
        return;
    IViewItem& view = *viewPort.GetViewItem();
    // Each move starts from the graphic as it was taken up and applies the whole way since the
    // press, so that rounding doesn't add up.
    Graphic graphic = m_drag->start;
    Move(graphic, m_drag->hit, view.GetTransformInfo()->ScreenToImageDirection(moved));
    EditGraphics(view, [&](MeasurementValues& values) {
        const bool isThere = m_drag->index < values.graphics.size()
            && values.graphics[m_drag->index] == m_drag->current; // a key may have deleted it
        // The stored graphic and the remembered one change together, or the next move wouldn't
        // recognise it.
        if (isThere)
            values.graphics[m_drag->index] = m_drag->current = graphic;
    });
}

void TMeasurementTool::EndDrag()
{
    // The drag is over before the values are edited. A press that never became a drag changes
    // nothing. Settling and new results wait until here, so MoveTo needn't work them out at every
    // step.
    const auto drag = std::exchange(m_drag, std::nullopt);
    const auto view = drag && drag->hasBegun ? drag->place.view.lock() : nullptr;
    if (view)
        EditGraphics(*view, [&](MeasurementValues& values) {
            for (Graphic& graphic : values.graphics)
                if (graphic == drag->current)
                    Settle(*view, values, graphic);
            UpdateResults(*view, values);
        });
}

// Needs a kind in hand. A first click begins the draft, later ones fix its last point; then the
// graphic is finished or gets another point to follow the pointer.
void TMeasurementTool::PlacePoint(IViewPort& viewPort, QPoint position)
{
    const auto view = viewPort.GetViewItem();
    const auto setting = view ? FindMeasurements(*view) : nullptr;
    if (!setting)
        return;
    if (m_draft && !m_draft->IsShownIn(viewPort))
        ForgetDraft();
    const QPointF point = view->GetTransformInfo()->ScreenToImage(MiddleOf(position));
    if (m_kind->hasOwnText && m_kind->points == 0)
        return EditText(viewPort, point);

    const auto draft = m_draft ? setting->GetValues().draft : std::nullopt;
    // A copy of the draft, or a fresh graphic if there is none. Nothing reaches the values before
    // the end, so the returns below leave the draft as it was.
    Graphic graphic = draft.value_or(BeginGraphic(m_kind, m_details, *view));
    if (m_kind->points == 0) {
        graphic.label = point;
        return Finish(viewPort, graphic);
    }
    if (draft) {
        graphic.points.back() = point;
        const GraphicContext context = ContextOf(*view, setting->GetValues(), graphic);
        // Checked before the graphic is stored: EndOpenGraphic works on the stored draft and drops
        // its last point, so the closing click doesn't repeat the first one.
        if (m_kind->isClosed && IsClosedBy(context, graphic, position)) {
            EndOpenGraphic(viewPort);
            return;
        }
        // A point that makes a wrong figure isn't accepted; the user goes on with the same draft
        // and can click elsewhere.
        if (m_kind->draw(context, graphic).isWrong)
            return;
    } else {
        graphic.points.push_back(point);
        m_draft = Place{view, view->GetFrameIndex()};
    }
    if (!m_kind->isOpenEnded && m_kind->IsWhole(graphic))
        return Finish(viewPort, graphic);
    graphic.isBegun = true;
    // The point is added twice, once fixed and once to follow the pointer. A click at A gives A,
    // A; the next at B gives A, B, B.
    graphic.points.push_back(point);
    EditHand(*view, [&](MeasurementValues& values) {
        values.selected.reset();
        values.draft = graphic;
    });
}

void TMeasurementTool::Finish(IViewPort& viewPort, Graphic graphic)
{
    const auto view = viewPort.GetViewItem();
    // Copied before the tool is put away, since Take clears the receiver. The graphic came by
    // value and outlives the draft that is forgotten there.
    const Receiver receiver = m_receiver;
    Take(nullptr);
    m_hasFinished = true;
    if (receiver)
        return HandOver(viewPort, graphic, receiver);
    graphic.isBegun = false;
    AddGraphic(*view, graphic);
    // Read again, because AddGraphic has placed the label and selected the new graphic, whose
    // index the text editor needs.
    const MeasurementValues values = FindMeasurements(*view)->GetValues();
    if (graphic.kind->hasOwnText && values.selected)
        EditText(viewPort, *values.graphics[*values.selected].label, values.selected);
}

// The graphic stays on the screen until the receiver is done with it.
void TMeasurementTool::HandOver(IViewPort& viewPort, Graphic graphic, const Receiver& receiver)
{
    const auto view = viewPort.GetViewItem();
    // Take has just cleared the draft, so the graphic is put back to stay visible.
    EditHand(*view, [&](MeasurementValues& values) { values.draft = graphic; });
    graphic.isBegun = false;
    const auto handOver = [=] {
        Guarded([&] { receiver(view, graphic); });
        EditHand(*view, [](MeasurementValues& values) { values.draft.reset(); });
    };
    // Queued, so that the mouse event is over before the receiver opens a dialog. The copies in
    // the function keep the view and the receiver alive until then, and Qt drops the call if the
    // tile is destroyed first.
    QMetaObject::invokeMethod(viewPort.GetWidget(), handOver, Qt::QueuedConnection);
}

// Serves the Enter key and the click that closes a figure. False means there was nothing to end,
// and the key is free for other use.
bool TMeasurementTool::EndOpenGraphic(IViewPort& viewPort)
{
    const auto view = viewPort.GetViewItem();
    const bool isOpen = m_kind && m_kind->isOpenEnded && m_draft && m_draft->IsShownIn(viewPort);
    const auto draft = isOpen ? FindMeasurements(*view)->GetValues().draft : std::nullopt;
    if (!draft)
        return false;
    Graphic graphic = *draft;
    graphic.points.pop_back(); // the last point only follows the pointer
    Finish(viewPort, graphic);
    return true;
}

void TMeasurementTool::ForgetDraft()
{
    m_secondLine.reset();
    // The place is emptied first; if its view no longer exists, there is no draft to clear there.
    const auto draft = std::exchange(m_draft, std::nullopt);
    if (const auto view = draft ? draft->view.lock() : nullptr)
        EditHand(*view, [](MeasurementValues& values) { values.draft.reset(); });
}

void TMeasurementTool::MouseLeave(IViewPort&)
{
    if (!m_drag)
        m_cursor.Restore();
}

// A menu, a message or another program leave the user at his work, and in another tile he begins anew.
void TMeasurementTool::Exit(IViewPort& viewPort)
{
    const QWidget* const tile = viewPort.GetWidget();
    const QWidget* const next = QApplication::focusWidget();
    // Without a focused widget, or with one in another window, the draft stays. It also stays when
    // another tile gets the focus, where the next press gives it up. Only another control of the
    // same window puts the tool away.
    if (m_draft && next && next->window() == tile->window() && !dynamic_cast<const IViewPort*>(next))
        Take(nullptr);
}

void TMeasurementTool::Click(IViewPort& viewPort, const MouseInput& input)
{
    const auto view = viewPort.GetViewItem();
    // A click beside all graphics clears the selection.
    if (view && !m_kind && input.button == Qt::LeftButton && !FindGraphicAt(view, input.position))
        Select(*view, std::nullopt);
}

void TMeasurementTool::DblClick(IViewPort& viewPort, const MouseInput& input)
{
    // Tells the release that follows whether this double click happened while drawing.
    m_isSecondClick = m_draft.has_value();
    m_secondLine.reset(); // the first press has ended the first line
    const auto view = viewPort.GetViewItem();
    const auto found = m_kind ? std::nullopt : FindGraphicAt(view, input.position);
    if (!found)
        return;
    m_drag.reset();
    const Graphic graphic = FindMeasurements(*view)->GetValues().graphics[found->index];
    // A double click may itself have ended the line with its first release. Then the user was
    // drawing and isn't asked for a length yet.
    if (graphic.kind->calibrates && !m_hasFinished)
        Calibrate(viewPort, found->index);
    else if (graphic.kind->hasOwnText && graphic.label)
        EditText(viewPort, *graphic.label, found->index);
}

void TMeasurementTool::KeyDown(IViewPort& viewPort, QKeyEvent& event)
{
    const auto view = viewPort.GetViewItem();
    if (event.key() == Qt::Key_Escape && m_kind) {
        Take(nullptr);
        return event.accept();
    }
    // Enter is taken only if it ended an open graphic; F2 edits the text of the selected one.
    if ((event.key() == Qt::Key_Return || event.key() == Qt::Key_Enter) && EndOpenGraphic(viewPort))
        return event.accept();
    const auto selected = view ? FindSelectedGraphic(*view) : std::nullopt;
    if (event.key() != Qt::Key_F2 || !selected)
        return;
    const Graphic graphic = FindMeasurements(*view)->GetValues().graphics[*selected];
    if (!graphic.kind->hasOwnText || !graphic.label)
        return;
    EditText(viewPort, *graphic.label, selected);
    event.accept();
}

// The calibrating kind must have at least two points, as the way between the first two is what the
// user gives a length for.
void TMeasurementTool::Calibrate(IViewPort& viewPort, std::size_t index)
{
    constexpr double kLeastDifference = 1e-5;
    const auto view = viewPort.GetViewItem();
    const auto image = view->GetImageItem();
    const MeasurementValues values = FindMeasurements(*view)->GetValues();
    const Graphic graphic = values.graphics[index];
    GraphicContext context = ContextOf(*view, values, graphic);
    const QPointF aspect = image ? GetPixelAspect(*image, context.frame) : QPointF(1, 1);
    // A single number for both directions can't describe pixels that aren't square.
    if (std::abs(aspect.x() - aspect.y()) > kLeastDifference)
        return ShowMessage(Text(text::PixelsNotSquare));

    const double measured = context.Distance(graphic.points[0], graphic.points[1]);
    // Without a pixel size the same distance comes out in pixels. The measured one above is only
    // what the dialog starts from.
    context.pixelSize = {};
    const double pixels = context.Distance(graphic.points[0], graphic.points[1]);
    const auto length = pixels > 0 ? AskTrueLength(viewPort.GetWidget()->window(), measured) : std::nullopt;
    // A length of 0 passes on purpose: it sets the calibration to 0, and the image's own spacing
    // holds again. Other lengths must give a pixel size that an image can have.
    if (!length || (*length > 0 && !CanImageHave(imagenumber::PixelSize, *length / pixels)))
        return;
    // The user may have closed the view while the dialog was open.
    RequireOpen(*view);
    EditGraphics(*view, [&](MeasurementValues& edited) {
        // 200 pixels entered as 50 mm give 0.25 mm a pixel. The new value is set before the
        // results, which are worked out with it, on hidden frames as well.
        edited.calibration = *length / pixels;
        UpdateResults(*view, edited, Frames::All);
    });
}

void TMeasurementTool::EditText(IViewPort& viewPort, QPointF place, std::optional<std::size_t> index)
{
    const auto view = viewPort.GetViewItem();
    const MeasurementValues values = FindMeasurements(*view)->GetValues();
    // Begun before Take, which clears the kind and the details that a new graphic needs. An index
    // given here must be valid.
    Graphic graphic = index ? values.graphics[*index] : BeginGraphic(m_kind, m_details, *view);
    graphic.label = place;
    Take(nullptr);

    // Without a text there is nothing to show: a new one doesn't come, an old one stays as it was.
    const auto accept = [weak = std::weak_ptr(view), graphic, isNew = !index](const QString& text) {
        const auto edited = weak.lock();
        if (!edited || text.isEmpty() || text == graphic.text)
            return;
        RequireOpen(*edited);
        EditGraphics(*edited, [&](MeasurementValues& now) {
            if (isNew)
                now.graphics.push_back(graphic);
            // A new graphic has just been appended and is found in the same way as an old one.
            const auto place = std::ranges::find(now.graphics, graphic);
            if (place == now.graphics.end())
                return; // it was deleted meanwhile
            place->text = text;
            now.selected = place - now.graphics.begin();
        });
    };
    if (ViewerInternalConfig().TextLabelInputViaInputBox)
        return accept(QInputDialog::getText(viewPort.GetWidget()->window(), Text(text::Text),
            Text(text::TextOnTheImage), QLineEdit::Normal, graphic.text)
                          .trimmed());
    new TLabelEditor(viewPort, view->GetTransformInfo()->ImageToScreen(place), graphic.text, accept);
}

// Offers what can be done with the graphic under the pointer.
void TMeasurementTool::FillMenu(QMenu& menu, IViewPort& viewPort)
{
    const auto view = viewPort.GetViewItem();
    if (!view)
        return;
    // Selected before the entries are made, so that the deleting below is meant for the graphic
    // under the pointer.
    if (const auto found = FindGraphicAt(view, viewPort.GetWidget()->mapFromGlobal(QCursor::pos())))
        Select(*view, found->index);
    const auto add = [&](text::Number text, void (*remove)(IViewItem&), bool isPossible) {
        QAction* action = menu.addAction(Text(text));
        action->setEnabled(isPossible);
        // The connection ends with the menu, and the view is held weakly in case it goes first.
        QObject::connect(action, &QAction::triggered, &menu, [weak = std::weak_ptr(view), remove] {
            if (const auto edited = weak.lock())
                remove(*edited);
        });
    };
    add(text::DeleteSelectedMeasurement, DeleteSelectedGraphic, FindSelectedGraphic(*view).has_value());
    add(text::DeleteAllMeasurements, DeleteAllGraphics, HasGraphics(*view));
}
