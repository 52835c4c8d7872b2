/*
 * Lays graphics out on the screen, paints them and finds what a press hits. LayOut lets the kind
 * draw its figure, adds the handles, places the label and moves texts to where they can be read;
 * painting and hit tests then work from that layout, so that both agree on the places. TakePlaces
 * records the texts of a finished layout in the context, and graphics laid out later keep away
 * from them, so the order of graphics matters. Texts whose letters grow with the image stay where
 * they are.
 */
#include "filters/measurements/GraphicPainter.h"

#include "filters/measurements/GraphicGeometry.h"
#include "frame/config/viewer/MeasureobjectsConfig.h"
#include "interfaces/TransformInfo.h"

#include <QFontMetricsF>

namespace {

// Pixels of an ordinary screen
constexpr double kCross = 3;       // half of its length
constexpr double kHandle = 5;      // half of its side
constexpr double kNear = 8;        // a press so near to a line hits it
constexpr double kLabelMargin = 3; // around the text
constexpr double kDash = 5;

constexpr int kCurve = 12; // lines with so many points stand for a curve

constexpr QColor kCream(255, 251, 240); // of letters that grow with the image

// Lines of one pixel stay sharp.
QPointF PixelMiddle(QPointF point)
{
    return {std::floor(point.x()) + 0.5, std::floor(point.y()) + 0.5};
}

// Measuring and painting a label both take their font from here; with different fonts the text
// wouldn't fit its box.
QFont FontOf(const DrawingStyle& style, const GraphicFigure& figure)
{
    QFont font = GraphicFont(style);
    // A letter height set by the figure replaces the configured size. Far zoomed out it may round
    // to 0, which isn't a valid pixel size for a font, hence the 1.
    if (figure.letterHeight > 0)
        font.setPixelSize(std::max(RoundHalfUp(figure.letterHeight), 1));
    return font;
}

QSizeF LabelSize(const DrawingStyle& style, const GraphicFigure& figure)
{
    const QFontMetricsF metrics(FontOf(style, figure));
    double width = 0;
    const QStringList lines = figure.text.split(u'\n');
    // The widest line decides the width. An empty text still splits into one line and would get a
    // box, so LayOut asks for a size just when there is text.
    for (const QString& line : lines)
        width = std::max(width, metrics.horizontalAdvance(line));
    const double margins = 2 * style.Length(kLabelMargin);
    return {std::ceil(width + margins), std::ceil(metrics.height() * lines.size() + margins)};
}

QRectF NotePlace(const DrawingStyle& style, const GraphicFigure::Note& note)
{
    // The rectangle of a note isn't stored but worked out from its text and middle whenever it is
    // needed. Moving a note therefore means changing its middle.
    QRectF place({}, LabelSize(style, {.text = note.text}));
    place.moveCenter(note.middle);
    return place;
}

QRectF PictureOf(const GraphicContext& context)
{
    return {{}, QSizeF(context.transform->GetPlacement().viewSize)};
}

// A label lies on the usual side of its point, or on the other when there is no room.
QPointF PlaceAside(const GraphicContext& context, const Graphic& graphic, QPointF point, QSizeF label)
{
    const QSizeF room = PictureOf(context).size();
    // Works for one direction and returns the middle of the label. From 180 with an offset of 55,
    // a label of 60 would cover 205 to 265; in a picture of 200 it changes sides and its middle
    // lies at 125. The other side isn't tested for room, as KeepReadable comes later.
    const auto place = [](double from, double offset, double length, double limit) {
        const double start = from + offset - length / 2;
        return start < 0 || start + length > limit ? from - offset : from + offset;
    };
    const QPointF offset = graphic.kind->labelOffset.value_or(QPointF()) * context.style.GetScale();
    return {place(point.x(), offset.x(), label.width(), room.width()),
        place(point.y(), offset.y(), label.height(), room.height())};
}

// A label lies to the right of its figure, else to the left, below or above it, where there is room.
QPointF PlaceBeside(const GraphicContext& context, const QRectF& figure, QSizeF label)
{
    constexpr double kGap = 25;
    const double gap = context.style.Length(kGap);
    const QPointF half(label.width() / 2, label.height() / 2);
    // Where the middle of the label may lie so that the whole label is in the picture. This is why
    // the positions below are middles too.
    const QRectF places = PictureOf(context).adjusted(half.x(), half.y(), -half.x(), -half.y());
    const QPointF middle = figure.center();
    if (const double right = figure.right() + gap + half.x(); right <= places.right())
        return {right, middle.y()};
    if (const double left = figure.left() - gap - half.x(); left >= places.left())
        return {left, middle.y()};
    const double below = figure.bottom() + gap + half.y();
    // Above is the last choice and is taken without a test.
    return {middle.x(), below <= places.bottom() ? below : figure.top() - gap - half.y()};
}

QPointF LabelPlace(const GraphicContext& context, const Graphic& graphic, const GraphicLayout& layout)
{
    // A place that is stored with the graphic goes before a computed one. It is in image
    // coordinates and moves along with the image.
    if (graphic.label)
        return context.ToScreen(*graphic.label);
    const QSizeF size = layout.label.size();
    // The label goes by the second handle, or by the first when there is just one.
    return layout.figure.beside
        ? PlaceBeside(context, *layout.figure.beside, size)
        : PlaceAside(context, graphic, layout.points.value(1, layout.points.value(0)), size);
}

bool IsSeen(const QPolygonF& line, const QRectF& picture)
{
    // Whatever runs through a rectangle begins in it or crosses one of these.
    const QLineF diagonals[] = {
        {picture.topLeft(), picture.bottomRight()}, {picture.topRight(), picture.bottomLeft()}};
    for (qsizetype i = 0; i < line.size(); ++i) {
        // The last point is paired with itself. Such a side has no direction and crosses nothing,
        // so that for it, and for a line of one point, being inside the picture decides.
        const QLineF side(line[i], line[std::min(i + 1, line.size() - 1)]);
        const auto crosses = [&](const QLineF& diagonal) {
            return side.intersects(diagonal, nullptr) == QLineF::BoundedIntersection;
        };
        if (picture.contains(line[i]) || std::ranges::any_of(diagonals, crosses))
            return true;
    }
    return false;
}

// Texts don't turn and grow with the image, so that one which had room once may reach out of the picture.
void MoveInto(const QRectF& picture, QRectF& text)
{
    // The left and upper limits are applied last: a text that is larger than the picture shows its
    // beginning and loses its end.
    text.moveLeft(std::max(std::min(text.left(), picture.right() - text.width()), picture.left()));
    text.moveTop(std::max(std::min(text.top(), picture.bottom() - text.height()), picture.top()));
}

double CoveredArea(const QRectF& place, const std::vector<QRectF>& taken)
{
    double area = 0;
    // Where others overlap each other, the common part counts more than once. That does for
    // comparing places and for telling whether a place is free.
    for (const QRectF& other : taken) {
        const QRectF common = other & place;
        area += common.width() * common.height();
    }
    return area;
}

// Moves a text beside the others, as near as there is room. In a small tile there may be none; then it covers
// as little as possible.
void MoveBeside(const std::vector<QRectF>& taken, const QRectF& room, QRectF& text)
{
    const QRectF start = text;
    // The nearest free place touches the others or keeps a coordinate of the start, so it is
    // enough to try those columns and rows. Two other texts give five columns and five rows, 25
    // places in all.
    std::vector<double> columns{start.left()};
    std::vector<double> rows{start.top()};
    for (const QRectF& other : taken) {
        columns.insert(columns.end(), {other.left() - start.width(), other.right()});
        rows.insert(rows.end(), {other.top() - start.height(), other.bottom()});
    }
    // Pairs compare by covered area first and by way second, so that a free place far off beats a
    // near one that covers something.
    std::pair best(CoveredArea(start, taken), 0.0); // covered area at the best place, and the way there
    for (const double x : columns)
        for (const double y : rows) {
            const QRectF place({x, y}, start.size());
            const double way = std::hypot(x - start.left(), y - start.top());
            // Even if it covered nothing, this place would be no better than the best so far. With
            // a free place 30 pixels away, all that are 30 or farther are skipped before their
            // area is computed. When no place in the room is better, the text stays where it is.
            if (!room.contains(place) || std::pair(0.0, way) >= best)
                continue;
            // Remains of less than half a square pixel count as free, or rounding errors at
            // touching edges would decide.
            const std::pair found(std::round(CoveredArea(place, taken)), way);
            if (found < best) {
                best = found;
                text = place;
            }
        }
}

// What others have written where the text may be, with room for a frame.
std::vector<QRectF> OtherTexts(const GraphicContext& context, const QRectF& text)
{
    constexpr double kGap = 2;
    constexpr double kLetters = 100; // room that texts may take at the sides
    const QRectF picture = PictureOf(context);
    const double side = context.style.Length(kLetters);
    const double third = picture.height() / 3;
    std::vector<QRectF> texts = context.labels;
    // The middle third of the height, without a strip at both sides, is taken to be free of
    // foreign texts. A label that lies wholly in it saves the call of findTexts, which may also be
    // unset.
    if (context.findTexts && !picture.adjusted(side, third, -side, -third).contains(text))
        std::ranges::copy(context.findTexts(), std::back_inserter(texts));
    for (QRectF& other : texts)
        other.adjust(-kGap, -kGap, kGap, kGap);
    return texts;
}

// A label lies within the rulers, and beside all other texts. One that has to move leaves the points free by
// which the graphic is dragged.
void KeepReadable(const GraphicContext& context, const QPolygonF& points, QRectF& text)
{
    constexpr double kRuler = 16; // width of a ruler and the frame of the tile
    const double edge = context.style.Length(kRuler);
    const QRectF room = PictureOf(context).adjusted(edge, edge, -edge, -edge);
    // Kept to tell whether the text had to move into the room. A text that fits and covers no
    // other stays put, even on a handle of its own graphic.
    const QRectF own = text;
    MoveInto(room, text);
    std::vector<QRectF> taken = OtherTexts(context, text);
    if (text == own && CoveredArea(text, taken) == 0)
        return;
    const double reach = context.style.Length(kHandle);
    // The handles join the obstacles just for a text that has to find a new place. Their squares
    // have the size in which HitTest accepts a press.
    for (const QPointF point : points)
        taken.emplace_back(point - QPointF(reach, reach), point + QPointF(reach, reach));
    MoveBeside(taken, room, text);
}

// Texts are kept readable as long as something of the graphic is seen.
void KeepTextsReadable(const GraphicContext& context, GraphicLayout& layout)
{
    const QRectF picture = PictureOf(context);
    const auto isSeen = [&](const QPolygonF& line) { return IsSeen(line, picture); };
    // Once the graphic has left the picture its texts leave too. Otherwise they would gather at
    // the edge without anything they belong to.
    if (!picture.intersects(layout.label) && !std::ranges::any_of(layout.figure.lines, isSeen))
        return;
    if (!layout.label.isNull())
        KeepReadable(context, layout.points, layout.label);
    for (GraphicFigure::Note& note : layout.figure.notes) {
        // A note takes part as a rectangle and gives back its new middle, from which NotePlace
        // finds the same rectangle again when it is painted.
        QRectF place = NotePlace(context.style, note);
        KeepReadable(context, layout.points, place);
        note.middle = place.center();
    }
}

// The line ends at the middle of the label's nearest side.
QLineF ConnectorTo(const QRectF& label, QPointF anchor)
{
    // An anchor on the edge counts as inside as well. Thus the candidates below have a length, and
    // a null line can mean both "none yet" in the loop and "no connector" for the caller.
    if (label.contains(anchor))
        return {};
    const QPointF middle = label.center();
    QLineF shortest;
    for (const QPointF end : {QPointF(middle.x(), label.top()), QPointF(label.left(), middle.y()),
             QPointF(label.right(), middle.y()), QPointF(middle.x(), label.bottom())}) {
        const QLineF line(anchor, end);
        if (shortest.isNull() || line.length() < shortest.length())
            shortest = line;
    }
    return shortest;
}

using Lines = std::vector<QPolygonF>;

// A picture without colours becomes one of one bit a pixel, which knows no shades either.
bool IsMask(const QPainter& painter)
{
    return painter.device()->depth() <= 8;
}

QColor InkFor(const QPainter& painter, const QColor& colour)
{
    // In a mask a colour just says that something is drawn there, so every ink becomes white.
    return IsMask(painter) ? QColor(Qt::white) : colour;
}

void SetFont(QPainter& painter, QFont font)
{
    constexpr int kFewPixels = 12; // smaller letters fall apart without shades of grey
    // Large letters are drawn in a mask without shades. Small ones keep them and are fitted to
    // whole pixels instead.
    if (IsMask(painter) && font.pixelSize() >= kFewPixels)
        font.setStyleStrategy(QFont::NoAntialias);
    else if (IsMask(painter))
        font.setHintingPreference(QFont::PreferFullHinting);
    painter.setFont(font);
}

// Qt is quick with broad lines only when they come one by one.
void DrawLines(QPainter& painter, const Lines& lines)
{
    for (const QPolygonF& line : lines) {
        // A broad line is drawn side by side, so its corners have no joins; the square caps that
        // Stroke sets fill them.
        if (painter.pen().widthF() <= 1) {
            painter.drawPolyline(line);
            continue;
        }
        for (qsizetype i = 1; i < line.size(); ++i)
            painter.drawLine(line[i - 1], line[i]);
    }
}

Lines Dashes(const QLineF& line, double length)
{
    constexpr int kMost = 2000; // a line of more dashes reaches far beyond the picture
    // A line of 103 with dashes of 5 gives 10 + 1 = 11 dashes, the last from 100 to 103. The limit
    // is applied before the conversion, as a huge length wouldn't fit an int. A line beyond it
    // comes back whole. The line must have a length, which callers ensure by testing for a null
    // line.
    const int count = static_cast<int>(std::min(line.length() / (2 * length), 1.0 * kMost)) + 1;
    if (count > kMost)
        return {{line.p1(), line.p2()}};
    Lines dashes;
    for (int i = 0; i < count; ++i) {
        const double start = 2 * length * i / line.length();
        dashes.push_back({line.pointAt(start), line.pointAt(std::min(start + length / line.length(), 1.0))});
    }
    return dashes;
}

// Draws twice: a broader black line below keeps the other one readable on white bone.
void Stroke(
    QPainter& painter, const DrawingStyle& style, const Lines& lines, const QColor& colour, double width)
{
    for (const auto& [ink, broader] : {std::pair(QColor(Qt::black), 2), std::pair(colour, 0)}) {
        // In a mask the black line would turn white as well and make the stroke two wider.
        if (IsMask(painter) && broader > 0)
            continue;
        QPen pen = style.Pen(InkFor(painter, ink), width + broader);
        pen.setCapStyle(Qt::SquareCap); // leaves no gap at corners
        painter.setPen(pen);
        // Smooth edges take most of the time of broad lines, and are hardly seen on these.
        painter.setRenderHint(QPainter::Antialiasing, broader == 0 && !IsMask(painter));
        DrawLines(painter, lines);
    }
}

void Fill(QPainter& painter, const Lines& areas, const QColor& colour)
{
    // Without a pen the area gets neither an outline nor the black rim that Stroke adds.
    painter.setPen(Qt::NoPen);
    painter.setBrush(InkFor(painter, colour));
    for (const QPolygonF& area : areas)
        painter.drawPolygon(area);
    painter.setBrush(Qt::NoBrush);
}

QColor ColourOf(const GraphicFigure& figure)
{
    // Red marks a wrong figure whatever colour is configured.
    return figure.isWrong ? QColor(Qt::red) : MeasureobjectsConfig().LinePenColor;
}

void PaintNotes(
    QPainter& painter, const DrawingStyle& style, const GraphicFigure& figure, const QColor& colour)
{
    for (const GraphicFigure::Note& note : figure.notes) {
        const QRectF place = NotePlace(style, note);
        // The connector is found anew from the note's middle, as the note may have been moved
        // since the figure was drawn. It is null when the anchor lies under the note.
        if (const QLineF connector = ConnectorTo(place, note.anchor); !connector.isNull())
            Stroke(painter, style, Dashes(connector, style.Length(kDash)), colour, 1);
        SetFont(painter, GraphicFont(style));
        style.DrawText(
            painter, place, Qt::AlignCenter, note.text, InkFor(painter, MeasureobjectsConfig().FontColor));
    }
}

void PaintPoint(QPainter& painter, const DrawingStyle& style, QPointF point, bool withHandle)
{
    // Middle and reach are rounded separately so that the ends fall on pixel middles too: 10.5
    // with a reach of 3 runs from 7.5 to 13.5, equally far to both sides.
    const auto around = [middle = PixelMiddle(point), &style](double half) {
        const double reach = std::round(style.Length(half));
        return QRectF(middle - QPointF(reach, reach), middle + QPointF(reach, reach));
    };
    const QRectF cross = around(kCross);
    const QPointF middle = cross.center();
    Stroke(painter, style,
        {{{cross.left(), middle.y()}, {cross.right(), middle.y()}},
            {{middle.x(), cross.top()}, {middle.x(), cross.bottom()}}},
        Qt::white, 1);
    if (withHandle)
        Stroke(painter, style, {QPolygonF(around(kHandle))}, MeasureobjectsConfig().LinePenColor, 1);
}

void PaintLabel(QPainter& painter, const DrawingStyle& style, const GraphicLayout& layout)
{
    const double margin = style.Length(kLabelMargin);
    // Takes off the margin that LabelSize has added. Dividing the rest by the number of lines
    // gives back the height of a line.
    const QRectF room = layout.label.adjusted(margin, margin, -margin, -margin);
    const QStringList lines = layout.figure.text.split(u'\n');
    const double height = room.height() / static_cast<double>(lines.size());
    // Several lines read as a block with a common left edge, while a single one is centred.
    const Qt::Alignment side = lines.size() > 1 ? Qt::AlignLeft : Qt::AlignHCenter;
    SetFont(painter, FontOf(style, layout.figure));
    const QColor colour =
        InkFor(painter, layout.figure.letterHeight > 0 ? kCream : MeasureobjectsConfig().FontColor);
    for (qsizetype i = 0; i < lines.size(); ++i)
        style.DrawText(painter,
            {room.left(), room.top() + height * static_cast<double>(i), room.width(), height},
            side | Qt::AlignVCenter, lines[i], colour);
}

}

QFont GraphicFont(const DrawingStyle& style)
{
    constexpr double kPixelsPerPoint = 96.0 / 72;
    QFont font(MeasureobjectsConfig().FontName);
    // A font of 12 points has 12 * 96 / 72 = 16 pixels before the style scales it. At least one
    // pixel remains, as 0 isn't a valid size.
    font.setPixelSize(
        std::max(RoundHalfUp(style.Length(MeasureobjectsConfig().FontSize * kPixelsPerPoint)), 1));
    font.setBold(true);
    font.setStyleStrategy(QFont::NoSubpixelAntialias);
    return font;
}

// The order matters. The place of the label depends on the handles and on its own size, keeping it
// readable may move it, and the connector comes last because it ends at the final place.
GraphicLayout LayOut(const GraphicContext& context, const Graphic& graphic)
{
    GraphicLayout layout{.figure = graphic.kind->draw(context, graphic)};
    for (const QPointF point : HandlesOf(graphic))
        layout.points << context.ToScreen(point);
    if (!layout.figure.text.isEmpty()) {
        layout.label.setSize(LabelSize(context.style, layout.figure));
        layout.label.moveCenter(LabelPlace(context, graphic, layout));
    }
    const bool isOnImage = layout.figure.letterHeight > 0;
    // Letters that grow with the image belong to a spot on it and would mark the wrong one if they
    // were moved.
    if (!isOnImage)
        KeepTextsReadable(context, layout);
    // This comes after KeepTextsReadable, since a figure without a label may still have notes to
    // move.
    if (layout.label.isNull())
        return layout;
    // On pixel middles the frame of the label stays sharp. The connector is computed from the
    // shifted rectangle, so that it meets the frame.
    layout.label.moveTopLeft(PixelMiddle(layout.label.topLeft()));
    if (layout.figure.anchor)
        layout.connector = ConnectorTo(layout.label, *layout.figure.anchor);
    return layout;
}

// To be called after the graphic has been laid out. A graphic laid out again with the same context
// would find its own label among the taken places and move away from it.
void TakePlaces(GraphicContext& context, const GraphicLayout& layout)
{
    if (!layout.label.isNull())
        context.labels.push_back(layout.label);
    for (const GraphicFigure::Note& note : layout.figure.notes)
        context.labels.push_back(NotePlace(context.style, note));
}

GraphicLayout PaintGraphic(
    QPainter& painter, const GraphicContext& context, const Graphic& graphic, GraphicLook look)
{
    // The layout goes back to the caller, who can pass it to TakePlaces or HitTest without
    // computing it again. The context is left unchanged here.
    GraphicLayout layout = LayOut(context, graphic);
    PaintFigure(painter, context.style, graphic, layout, look);
    PaintTexts(painter, context.style, layout, look);
    return layout;
}

void PaintFigure(QPainter& painter, const DrawingStyle& style, const Graphic& graphic,
    const GraphicLayout& layout, GraphicLook look)
{
    const bool isRectangle = graphic.kind->rectangle;
    // In other looks a rectangle shows nothing of its figure, neither lines nor handles.
    if (isRectangle && look != GraphicLook::Shown && look != GraphicLook::Selected)
        return;
    const QColor colour = isRectangle ? QColor(Qt::gray) : ColourOf(layout.figure);
    const int width = MeasureobjectsConfig().LinePenWidth;

    Lines lines = layout.figure.lines;
    for (QPolygonF& line : lines)
        if (line.size() < kCurve)
            std::ranges::transform(line, line.begin(), PixelMiddle);
    painter.save();
    // Clipping is set just when a line meets the label, and it covers lines and filled areas. The
    // painter is restored before the connector and the points, which are drawn without it.
    const bool isCrossed =
        std::ranges::any_of(lines, [&](const QPolygonF& line) { return IsSeen(line, layout.label); });
    if (isCrossed) // a line through a number would change it
        painter.setClipRegion(QRegion(painter.window()) - layout.label.toAlignedRect(), Qt::IntersectClip);
    Stroke(painter, style, lines, colour, width);
    Fill(painter, layout.figure.filled, colour);
    painter.restore();
    if (!layout.connector.isNull())
        Stroke(painter, style, Dashes(layout.connector, style.Length(kDash)), colour, width);
    // A rectangle shows its handles even when it isn't selected.
    for (const QPointF point : layout.points)
        PaintPoint(painter, style, point, look == GraphicLook::Selected || isRectangle);
}

void PaintTexts(QPainter& painter, const DrawingStyle& style, const GraphicLayout& layout, GraphicLook look)
{
    const QColor colour = ColourOf(layout.figure);
    PaintNotes(painter, style, layout.figure, colour);
    if (layout.label.isNull())
        return;
    const int width = MeasureobjectsConfig().LinePenWidth;
    // A selected graphic has a frame in any case, and a broader one. A shown graphic has one
    // unless its letters grow with the image, and other looks go without.
    const bool hasFrame =
        look == GraphicLook::Selected || (look == GraphicLook::Shown && layout.figure.letterHeight == 0);
    if (hasFrame)
        Stroke(painter, style, {QPolygonF(layout.label)}, colour,
            look == GraphicLook::Selected ? width + 2 : width);
    PaintLabel(painter, style, layout);
}

std::optional<GraphicHit> HitTest(const GraphicContext& context, const Graphic& graphic, QPointF position)
{
    // Only a copy is changed, so that the caller's context goes on measuring. Places matter for a
    // hit, not measured values. A caller that still has a layout can use the other overload and
    // skip laying out.
    GraphicContext quick = context;
    quick.isMeasured = false;
    return HitTest(context.style, graphic, LayOut(quick, graphic), position);
}

std::optional<GraphicHit> HitTest(
    const DrawingStyle& style, const Graphic& graphic, const GraphicLayout& layout, QPointF position)
{
    // The order settles what wins where things overlap: points, then the label, then lines. Points
    // must come before lines because they lie on them, and could otherwise hardly be dragged
    // alone. Notes and filled areas aren't tested.
    const double handle = style.Length(kHandle);
    for (int i = 0; i < layout.points.size(); ++i) {
        const QPointF away = position - layout.points[i];
        // The larger of both distances makes the reach a square, like the handle that is painted.
        if (std::max(std::abs(away.x()), std::abs(away.y())) <= handle)
            return i == 0 && graphic.kind->hasMiddle ? GraphicHit{GraphicHit::Lines}
                                                     : GraphicHit{GraphicHit::Point, i};
    }
    if (layout.label.contains(position))
        return GraphicHit{GraphicHit::Label};
    // Lines are thin, so a press may miss them by more than it may miss a point.
    const double near = style.Length(kNear);
    if (std::ranges::any_of(layout.figure.lines,
            [&](const QPolygonF& line) { return DistanceToLine(position, line) <= near; }))
        return GraphicHit{GraphicHit::Lines};
    return {};
}
