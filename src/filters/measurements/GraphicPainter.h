// Where lines and texts of graphics lie on a picture, for painting and for the mouse alike. Any thread.
#pragma once

#include "filters/measurements/Graphic.h"

#include <QLineF>

// Where the parts of a graphic lie, in pixels of the picture.
struct GraphicLayout
{
    GraphicFigure figure;
    QPolygonF points{};
    QRectF label{};     // null: it has none
    QLineF connector{}; // from the figure to the label; null: none
};
GraphicLayout LayOut(const GraphicContext& context, const Graphic& graphic);
// Notes where the texts of the layout lie: those of graphics that are laid out afterwards keep clear of them.
void TakePlaces(GraphicContext& context, const GraphicLayout& layout);

enum class GraphicLook
{
    Printed, // without what only serves the mouse
    Shown,
    Selected
};
// On a picture without colours all is white and sharp; only the smallest letters have shades.
GraphicLayout PaintGraphic(
    QPainter& painter, const GraphicContext& context, const Graphic& graphic, GraphicLook look);

// The two steps of PaintGraphic. Whoever paints several graphics paints their texts last: the point of
// another one would hide a digit.
void PaintFigure(QPainter& painter, const DrawingStyle& style, const Graphic& graphic,
    const GraphicLayout& layout, GraphicLook look);
void PaintTexts(QPainter& painter, const DrawingStyle& style, const GraphicLayout& layout, GraphicLook look);

struct GraphicHit
{
    enum Part
    {
        Point,
        Label,
        Lines
    };
    Part part;
    int point = 0; // the one that was hit
};
std::optional<GraphicHit> HitTest(
    const DrawingStyle& style, const Graphic& graphic, const GraphicLayout& layout, QPointF position);
std::optional<GraphicHit> HitTest(const GraphicContext& context, const Graphic& graphic, QPointF position);

QFont GraphicFont(const DrawingStyle& style);
