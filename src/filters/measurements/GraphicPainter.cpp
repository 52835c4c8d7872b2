#include "filters/measurements/GraphicPainter.h"

#include "filters/measurements/GraphicGeometry.h"
#include "frame/config/viewer/MeasureobjectsConfig.h"
#include "interfaces/TransformInfo.h"

#include <QFontMetricsF>

namespace {

// Pixels of an ordinary screen
constexpr double kCross = 3;       // half of its length
constexpr double kHandle = 5;      // half of its side
constexpr double kNear = 8;        // from a line
constexpr double kLabelMargin = 3; // around the text
constexpr double kDash = 5;

constexpr int kCurve = 12; // lines with so many points are no straight ones

constexpr QColor kCream(255, 251, 240); // of letters that grow with the image

// Lines of one pixel stay sharp.
QPointF PixelMiddle(QPointF point)
{
    return {std::floor(point.x()) + 0.5, std::floor(point.y()) + 0.5};
}

QFont FontOf(const DrawingStyle& style, const GraphicFigure& figure)
{
    QFont font = GraphicFont(style);
    if (figure.letterHeight > 0)
        font.setPixelSize(std::max(RoundHalfUp(figure.letterHeight), 1));
    return font;
}

QSizeF LabelSize(const DrawingStyle& style, const GraphicFigure& figure)
{
    const QFontMetricsF metrics(FontOf(style, figure));
    double width = 0;
    const QStringList lines = figure.text.split(u'\n');
    for (const QString& line : lines)
        width = std::max(width, metrics.horizontalAdvance(line));
    const double margins = 2 * style.Length(kLabelMargin);
    return {std::ceil(width + margins), std::ceil(metrics.height() * lines.size() + margins)};
}

QPointF LabelPlace(const GraphicContext& context, const Graphic& graphic, const QPolygonF& points)
{
    if (graphic.label)
        return context.ToScreen(*graphic.label);
    const QPointF from = points.value(1, points.value(0));
    return from + graphic.kind->labelOffset.value_or(QPointF()) * context.style.GetScale();
}

// To its right, else to its left, below or above it, where there is room; within the picture in any case.
QPointF PlaceBeside(const QRectF& figure, QSizeF label, const GraphicContext& context)
{
    constexpr double kGap = 25;
    const double gap = context.style.Length(kGap);
    const QPointF half(label.width() / 2, label.height() / 2);
    const QRectF places = QRectF({}, QSizeF(context.transform->GetPlacement().viewSize))
                              .adjusted(half.x(), half.y(), -half.x(), -half.y()); // of the label's middle
    const QPointF middle = figure.center();
    const double right = figure.right() + gap + half.x();
    const double left = figure.left() - gap - half.x();
    QPointF place(right, middle.y());
    if (right > places.right() && left >= places.left())
        place.setX(left);
    else if (right > places.right())
        place = {middle.x(),
            figure.bottom() + gap + half.y() <= places.bottom() ? figure.bottom() + gap + half.y()
                                                                : figure.top() - gap - half.y()};
    return {std::max(std::min(place.x(), places.right()), half.x()),
        std::max(std::min(place.y(), places.bottom()), half.y())};
}

// To the middle of the nearest side of the label.
QLineF ConnectorTo(const QRectF& label, QPointF anchor)
{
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
    return IsMask(painter) ? QColor(Qt::white) : colour;
}

void SetFont(QPainter& painter, QFont font)
{
    constexpr int kFewPixels = 12; // fonts without shades tear smaller letters apart
    if (IsMask(painter) && font.pixelSize() >= kFewPixels)
        font.setStyleStrategy(QFont::NoAntialias);
    else if (IsMask(painter))
        font.setHintingPreference(QFont::PreferFullHinting);
    painter.setFont(font);
}

QPolygonF Outline(const QRectF& rect)
{
    return {rect.topLeft(), rect.topRight(), rect.bottomRight(), rect.bottomLeft(), rect.topLeft()};
}

// Qt is quick with broad lines only when they come one by one.
void DrawLines(QPainter& painter, const Lines& lines)
{
    for (const QPolygonF& line : lines) {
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
    constexpr int kMost = 2000; // else it reaches far beyond the picture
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
    painter.setPen(Qt::NoPen);
    painter.setBrush(InkFor(painter, colour));
    for (const QPolygonF& area : areas)
        painter.drawPolygon(area);
    painter.setBrush(Qt::NoBrush);
}

void PaintNotes(
    QPainter& painter, const DrawingStyle& style, const GraphicFigure& figure, const QColor& colour)
{
    for (const GraphicFigure::Note& note : figure.notes) {
        QRectF place({}, LabelSize(style, {.text = note.text}));
        place.moveCenter(note.middle);
        if (const QLineF connector = ConnectorTo(place, note.anchor); !connector.isNull())
            Stroke(painter, style, Dashes(connector, style.Length(kDash)), colour, 1);
        SetFont(painter, GraphicFont(style));
        style.DrawText(
            painter, place, Qt::AlignCenter, note.text, InkFor(painter, MeasureobjectsConfig().FontColor));
    }
}

void PaintPoint(QPainter& painter, const DrawingStyle& style, QPointF point, bool withHandle)
{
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
        Stroke(painter, style, {Outline(around(kHandle))}, MeasureobjectsConfig().LinePenColor, 1);
}

void PaintLabel(QPainter& painter, const DrawingStyle& style, const GraphicLayout& layout)
{
    const double margin = style.Length(kLabelMargin);
    const QRectF room = layout.label.adjusted(margin, margin, -margin, -margin);
    const QStringList lines = layout.figure.text.split(u'\n');
    const double height = room.height() / static_cast<double>(lines.size());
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
    font.setPixelSize(
        std::max(RoundHalfUp(style.Length(MeasureobjectsConfig().FontSize * kPixelsPerPoint)), 1));
    font.setBold(true);
    font.setStyleStrategy(QFont::NoSubpixelAntialias);
    return font;
}

GraphicLayout LayOut(const GraphicContext& context, const Graphic& graphic)
{
    GraphicLayout layout{.figure = graphic.kind->draw(context, graphic)};
    for (const QPointF point : HandlesOf(graphic))
        layout.points << context.ToScreen(point);
    if (layout.figure.text.isEmpty())
        return layout;
    layout.label.setSize(LabelSize(context.style, layout.figure));
    layout.label.moveCenter(layout.figure.beside && !graphic.label
            ? PlaceBeside(*layout.figure.beside, layout.label.size(), context)
            : LabelPlace(context, graphic, layout.points));
    layout.label.moveTopLeft(PixelMiddle(layout.label.topLeft()));
    if (layout.figure.anchor)
        layout.connector = ConnectorTo(layout.label, *layout.figure.anchor);
    return layout;
}

void PaintGraphic(QPainter& painter, const GraphicContext& context, const Graphic& graphic, GraphicLook look)
{
    const GraphicLayout layout = LayOut(context, graphic);
    const DrawingStyle& style = context.style;
    const bool isRectangle = graphic.kind->rectangle;
    if (isRectangle && look != GraphicLook::Shown && look != GraphicLook::Selected)
        return;
    const QColor colour = layout.figure.isWrong ? QColor(Qt::red)
        : isRectangle                           ? QColor(Qt::gray)
                                                : MeasureobjectsConfig().LinePenColor;
    const int width = MeasureobjectsConfig().LinePenWidth;

    Lines lines = layout.figure.lines;
    for (QPolygonF& line : lines)
        if (line.size() < kCurve)
            std::ranges::transform(line, line.begin(), PixelMiddle);
    Stroke(painter, style, lines, colour, width);
    Fill(painter, layout.figure.filled, colour);
    PaintNotes(painter, style, layout.figure, colour);
    if (!layout.connector.isNull())
        Stroke(painter, style, Dashes(layout.connector, style.Length(kDash)), colour, width);
    for (const QPointF point : layout.points)
        PaintPoint(painter, style, point, look == GraphicLook::Selected || isRectangle);
    if (layout.label.isNull())
        return;
    const bool hasFrame =
        look == GraphicLook::Selected || (look == GraphicLook::Shown && layout.figure.letterHeight == 0);
    if (hasFrame)
        Stroke(painter, style, {Outline(layout.label)}, colour,
            look == GraphicLook::Selected ? width + 2 : width);
    PaintLabel(painter, style, layout);
}

std::optional<GraphicHit> HitTest(const GraphicContext& context, const Graphic& graphic, QPointF position)
{
    GraphicContext quick = context;
    quick.isMeasured = false;
    const GraphicLayout layout = LayOut(quick, graphic);
    const double handle = context.style.Length(kHandle);
    for (int i = 0; i < layout.points.size(); ++i) {
        const QPointF away = position - layout.points[i];
        if (std::max(std::abs(away.x()), std::abs(away.y())) <= handle)
            return i == 0 && graphic.kind->hasMiddle ? GraphicHit{GraphicHit::Lines}
                                                     : GraphicHit{GraphicHit::Point, i};
    }
    if (layout.label.contains(position))
        return GraphicHit{GraphicHit::Label};
    const double near = context.style.Length(kNear);
    if (std::ranges::any_of(layout.figure.lines,
            [&](const QPolygonF& line) { return DistanceToLine(position, line) <= near; }))
        return GraphicHit{GraphicHit::Lines};
    return {};
}
