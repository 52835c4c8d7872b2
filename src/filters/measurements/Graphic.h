// What the user draws on an image, and what the kinds of graphics say of it.
#pragma once

#include "filters/drawing/DrawingStyle.h"

#include <QPointF>
#include <QPolygonF>
#include <QSizeF>
#include <QStringList>

#include <memory>
#include <optional>
#include <span>
#include <vector>

class IImageItem;
class TTransformInfo;
struct GraphicKind;

// A plain value. All points count in pixels of the image from its top left corner.
struct Graphic
{
    const GraphicKind* kind = nullptr; // a row of GraphicKinds
    std::vector<QPointF> points{};
    std::optional<QPointF> label{}; // the middle of its text; none: where the kind puts it
    QString text{};                 // what the user wrote, or the result as it was last measured
    std::optional<int> frame{};     // of a film; none: it lies on all frames
    QStringList details{};          // what else its kind keeps in the file: "key=value"

    friend bool operator==(const Graphic&, const Graphic&) = default;
};

// The picture that a graphic lies on: all that is known when it is drawn and measured.
struct GraphicContext
{
    std::shared_ptr<IImageItem> image; // may be null
    int frame = 0;
    QSizeF pixelSize{}; // millimetres; empty when unknown
    std::shared_ptr<const TTransformInfo> transform;
    DrawingStyle style;

    QPointF ToScreen(QPointF point) const;
    // Of two image points, in millimetres, or in pixels when their size is unknown.
    double Distance(QPointF a, QPointF b) const;
};

// What is drawn of a graphic, in pixels of the picture. Whatever is drawn can be hit.
struct GraphicFigure
{
    std::vector<QPolygonF> lines{};  // open ones; circles and arcs have many points
    QString text{};                  // may have several lines; empty: no label
    std::optional<QPointF> anchor{}; // from where a dashed line leads to the label
};

// A row of the table. Drawing, hitting, dragging, reading and writing need no more than this.
struct GraphicKind
{
    const char* className; // in files
    int points;            // so many clicks place it; 0: one click places its label
    // Pure, and quick: also asked when the pointer moves over the image. While the graphic is being placed
    // it has fewer points, the last of which follows the pointer.
    GraphicFigure (*draw)(const GraphicContext& context, const Graphic& graphic);
    // The user writes the text; else it is the result.
    bool hasOwnText = false;
    // Its length is known to the user, who can tell the size of the pixels by it.
    bool calibrates = false;
    // Where the middle of the label lies at first, from the second point, in pixels of an ordinary screen.
    // None: it has no label beside it.
    std::optional<QPointF> labelOffset{};
};

std::span<const GraphicKind> GraphicKinds();
const GraphicKind* FindGraphicKind(const QString& className); // null when unknown
