/*
 * Holds the table of graphic kinds and the operations that depend on a graphic's kind: finding it
 * by class name, judging whether it is complete, and moving or turning its points. Points and
 * labels are stored in image coordinates; the draw functions convert them through the context to
 * screen coordinates and return a figure with its text. The context also supplies units and
 * distances, so that a number and its unit follow from the same pixel size. A new kind needs an
 * entry in the table, and its flags steer the shared functions.
 */
#include "filters/FiltersTexts.h"
#include "filters/measurements/AngleKinds.h"
#include "filters/measurements/FindingForm.h"
#include "filters/measurements/Graphic.h"
#include "filters/measurements/GraphicGeometry.h"
#include "filters/measurements/LineKinds.h"
#include "filters/measurements/RegionKinds.h"
#include "filters/measurements/Shutter.h"
#include "filters/measurements/SideMarker.h"
#include "foundation/texts/Texts.h"
#include "interfaces/TransformInfo.h"

namespace {

// Where the handles around a rectangle lie, in parts of its sides.
constexpr QPointF kAround[] = {{0, 0}, {0.5, 0}, {1, 0}, {1, 0.5}, {1, 1}, {0.5, 1}, {0, 1}, {0, 0.5}};

GraphicFigure DrawDistance(const GraphicContext& context, const Graphic& graphic)
{
    // While the graphic is being drawn there may be fewer points than the kind needs, and the
    // figure stays empty.
    if (graphic.points.size() < 2)
        return {};
    const QPointF a = context.ToScreen(graphic.points[0]);
    const QPointF b = context.ToScreen(graphic.points[1]);
    // The length comes from the image points and not from a and b, so that zoom doesn't change it.
    return {.lines = {{a, b}},
        .text = MeasureText(context.Distance(graphic.points[0], graphic.points[1])) + context.LengthUnit(),
        .anchor = (a + b) / 2};
}

// The first point is the vertex. It counts clockwise on the image, so that a mirrored view tells the same.
GraphicFigure DrawAngle(const GraphicContext& context, const Graphic& graphic)
{
    constexpr double kArcRadius = 50;
    if (graphic.points.size() < 2)
        return {};
    const QPointF vertex = context.ToScreen(graphic.points[0]);
    const QPointF a = context.ToScreen(graphic.points[1]);
    // With two points there is one side to show and no angle yet.
    if (graphic.points.size() == 2)
        return {.lines = {{vertex, a}}};
    const QPointF b = context.ToScreen(graphic.points[2]);
    const bool isMirrored = context.transform->GetOrientation().IsMirrored();
    // With sides to the right and down the angle is 90 degrees. Mirrored, the first side points
    // left, and clockwise from it to the other would be 270; beginning at the other side gives 90
    // again. The arc begins at the same side, or it would show the wrong part of the circle.
    const QPointF start = isMirrored ? b : a;
    const double angle = OrientedAngle(vertex, start, isMirrored ? a : b);
    return {.lines = {{a, vertex, b}, ArcLine(vertex, context.style.Length(kArcRadius), start, angle)},
        .text = MeasureText(angle) + QChar(0xB0),
        .anchor = vertex};
}

GraphicFigure DrawTextLabel(const GraphicContext&, const Graphic& graphic)
{
    // The figure has no anchor, so that no connector leads to the text.
    return {.text = graphic.text};
}

// The entries differ mainly in a few rules. With points = 0 a graphic consists of its label
// position alone, and with isOpenEnded the number is the least and not the exact one. An empty
// labelOffset means that HasLabel denies a label, while QPointF() means a label without a shift.
// The initializers must follow the order in which GraphicKind declares its members, or they don't
// compile.
constexpr GraphicKind kKinds[] = {
    {.className = "TKVUDistance",
        .points = 2,
        .draw = DrawDistance,
        .tool = {"{27684C56-BEB2-4FA8-843D-CDC1C98543F0}", "actDistance", text::Distance, "measure"},
        .calibrates = true,
        .labelOffset = QPointF(55, 40)},
    {.className = "TKVUAngle",
        .points = 3,
        .draw = DrawAngle,
        .tool = {"{F9BB4D11-94E5-46ED-863A-DC1510A89C9B}", "actAngle", text::Angle, "snap-angle"},
        .labelOffset = QPointF(-40, -5),
        .isClockwise = true},
    {.className = "TKVUAngle4",
        .points = 4,
        .draw = DrawAngleOfLines,
        .tool = {"{5C15DD13-3CF1-4D82-9CB6-523AF538DA52}", "actAngle4", text::AngleBetweenTwoLines,
            "snap-intersection"},
        .labelOffset = QPointF(),
        .endsWithLine = true},
    {.className = "TKVUPolylineLength",
        .points = 1,
        .draw = DrawPolyline,
        .tool = {"{411B2B1E-F3FA-49D3-9F7D-8AEE1AF2DDC1}", "actPolyline", text::LengthAlongALine,
            "draw-polyline"},
        .labelOffset = QPointF(),
        .isOpenEnded = true},
    {.className = "TKVUArea",
        .points = 1,
        .draw = DrawArea,
        .tool = {"{BE0B1FE2-424C-4FBA-A442-22E975ED7F6C}", "actArea", text::AreaMeasurement, "draw-polygon"},
        .labelOffset = QPointF(),
        .isOpenEnded = true,
        .isClosed = true},
    {.className = "TKVUDensityCircle",
        .points = 2,
        .draw = DrawDensityCircle,
        .tool = {"{5E5C9BDD-6228-41D9-A55D-93192186C8B6}", "actDensityCircle", text::DensityInACircle,
            "draw-circle"},
        .labelOffset = QPointF(),
        .hasMiddle = true},
    {.className = "TKVULine",
        .points = 2,
        .draw = DrawLine,
        .tool = {"{D0D0EF11-8BA5-499B-BD83-BECA3F0222FB}", "actLine", text::Line, "draw-line",
            ToolGroup::Drawing}},
    {.className = "TKVUArrowNoLabel",
        .points = 2,
        .draw = DrawArrow,
        .tool = {"{F3D71F4A-DFAA-4AE1-9D85-A84933621B99}", "actArrowNoLabel", text::Arrow, "draw-arrow",
            ToolGroup::Drawing, "ShowLabel=0"}},
    {.className = "TKVUArrow",
        .points = 2,
        .draw = DrawArrow,
        .tool = {"{908C7E72-16B5-4F37-BEE1-4C1C33612186}", "actArrow", text::ArrowWithText, "callout-shape",
            ToolGroup::Drawing},
        .hasOwnText = true,
        .labelOffset = QPointF(-50, -25)},
    {.className = "TKVULabel",
        .points = 0,
        .draw = DrawTextLabel,
        .tool = {"{D12AF040-4410-4864-B943-ACF545C44F1E}", "actTextLabel", text::Text, "draw-text",
            ToolGroup::Drawing},
        .hasOwnText = true},
    {.className = "TKVUPalmarAngle",
        .points = 8,
        .draw = DrawPalmarAngle,
        .tool = {"{24BE43C3-7C65-448F-8CBD-D1E869D255FB}", "actZehenwinkel", text::PalmarAngle,
            "snap-nodes-rotation-center", ToolGroup::Special},
        .labelOffset = QPointF(),
        .beginsWithPoint = true,
        .endsWithLine = true},
    {.className = "TKVUNorbergAngle",
        .points = 8,
        .draw = DrawNorbergAngle,
        .tool = {"{95C48E57-71AB-4B91-8E7C-1CB19FB1FB9B}", "actNorbergAngle", text::NorbergAngle,
            "snap-extension", ToolGroup::Special},
        .beginsWithPoint = true},
    {.className = "TKVUCyclopusCircle",
        .points = 2,
        .draw = DrawFindingCircle,
        .tool = {"{7DB69AA0-392D-4887-9FE9-A420519D35D4}", "actCyclopusCircle", text::FindingOnAMammogram,
            "draw-ellipse", ToolGroup::Special, nullptr, AskFinding},
        .labelOffset = QPointF(),
        .hasMiddle = true},
    {.className = "TKVULRMarker",
        .points = 0,
        .draw = DrawSideMarker,
        .isForAllFrames = true,
        .replaces = IsSameSideMarker,
        .settle = KeepSideMarkerInside},
    {.className = "TRectangularShutter",
        .points = 2,
        .draw = DrawRectangle,
        .rectangle = "Shutter",
        .isForAllFrames = true,
        .settle = PutCornersInOrder},
};

}

std::span<const GraphicKind> GraphicKinds()
{
    return kKinds;
}

const GraphicKind* FindGraphicKind(const QString& className)
{
    // The result points into the constant table and so stays valid as long as the program runs. An
    // unknown class name gives a null pointer, which the caller has to expect.
    const auto found = std::ranges::find_if(
        kKinds, [&](const GraphicKind& kind) { return className == QLatin1String(kind.className); });
    return found == std::end(kKinds) ? nullptr : found;
}

bool GraphicKind::IsWhole(const Graphic& graphic) const
{
    // Kinds without points are whole once their label has a place. Open-ended ones are whole from
    // the first point on, and the others need their exact number: an angle with two of its three
    // points isn't whole.
    if (points == 0)
        return graphic.label.has_value();
    return isOpenEnded ? !graphic.points.empty() : std::ssize(graphic.points) == points;
}

bool HasLabel(const Graphic& graphic)
{
    // Arrows with text count here once there is something written. A plain text has neither an
    // offset nor points and is denied, although its text is painted.
    return graphic.kind->labelOffset && graphic.points.size() > 1
        && (!graphic.kind->hasOwnText || !graphic.text.isEmpty());
}

QPolygonF HandlesOf(const Graphic& graphic)
{
    // A rectangle stores two corners but shows eight handles, so that the index of a handle isn't
    // that of a point. For other kinds, and for a rectangle still lacking a corner, the two are
    // the same.
    if (!graphic.kind->rectangle || graphic.points.size() != 2)
        return QPolygonF(graphic.points.begin(), graphic.points.end());
    const QPointF size = graphic.points[1] - graphic.points[0];
    QPolygonF handles;
    // With corners at (10, 20) and (110, 60) the part {1, 0.5} gives the handle (110, 40).
    // MoveHandle relies on this order.
    for (const QPointF part : kAround)
        handles << graphic.points[0] + QPointF(size.x() * part.x(), size.y() * part.y());
    return handles;
}

void MoveHandle(Graphic& graphic, int handle, QPointF by)
{
    if (!graphic.kind->rectangle) {
        graphic.points[handle] += by;
        return;
    }
    // A part of 0 belongs to the first corner, 1 to the second, and 0.5 leaves that direction
    // alone. Handle 2 is {1, 0}: it moves x of the second corner and y of the first. Handle 3 is
    // {1, 0.5} and moves just x of the second. Both corners must exist.
    const QPointF part = kAround[handle];
    if (part.x() != 0.5)
        graphic.points[part.x() > 0].rx() += by.x();
    if (part.y() != 0.5)
        graphic.points[part.y() > 0].ry() += by.y();
}

void TurnGraphic(Graphic& graphic, Orientation orientation, QSizeF imageSize)
{
    for (QPointF& point : graphic.points)
        point = orientation.MapPoint(point, imageSize);
    // Mirroring turns clockwise into anticlockwise, so that 90 degrees would read as 270.
    // Exchanging the two sides keeps the value. With two points there is no second side to
    // exchange.
    if (graphic.kind->isClockwise && orientation.IsMirrored() && graphic.points.size() > 2)
        std::swap(graphic.points[1], graphic.points[2]);
    if (graphic.label)
        graphic.label = orientation.MapPoint(*graphic.label, imageSize);
    // The context passed here is a default one that nobody has filled, so a settle function has to
    // manage without a view when it is called from here.
    if (graphic.kind->settle)
        graphic.kind->settle(GraphicContext(), graphic); // the first corner may be the last one now
}

QPointF GraphicContext::ToScreen(QPointF point) const
{
    return transform->ImageToScreen(point);
}

QPolygonF GraphicContext::ToScreen(const std::vector<QPointF>& points) const
{
    QPolygonF shown;
    for (const QPointF point : points)
        shown << ToScreen(point);
    return shown;
}

QString GraphicContext::LengthUnit() const
{
    // The space belongs to the unit, as callers append it directly to the number. Distance tests
    // the pixel size in the same way, so that pixels are never labelled as millimetres.
    return pixelSize.isEmpty() ? QStringLiteral(" px") : QStringLiteral(" mm") + PlaceOfSize();
}

QString GraphicContext::AreaUnit() const
{
    // Unlike LengthUnit this doesn't look at the pixel size; a caller has to know that its area is
    // in millimetres.
    return QStringLiteral(" mm\u00B2") + PlaceOfSize();
}

QString GraphicContext::PlaceOfSize() const
{
    return isAtDetector ? u' ' + Text(text::AtDetector) : QString();
}

double GraphicContext::Distance(QPointF a, QPointF b) const
{
    // Pixels need not be square, so each direction is scaled before the two are combined. With
    // pixels of 0.1 by 0.2, a way of 30 across and 20 down is 3 by 4 and gives 5. Without a size a
    // pixel counts as 1.
    const QSizeF pixel = pixelSize.isEmpty() ? QSizeF(1, 1) : pixelSize;
    return std::hypot((b.x() - a.x()) * pixel.width(), (b.y() - a.y()) * pixel.height());
}
