// What the user draws on an image, and what the kinds of graphics say of it.
#pragma once

#include "filters/drawing/DrawingStyle.h"
#include "foundation/texts/TextNumbers.h"
#include "interfaces/Geometry.h"

#include <QPointF>
#include <QPolygonF>
#include <QSizeF>
#include <QStringList>

#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

class IImageItem;
class QWidget;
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
    bool isBegun = false;           // the user is placing it: its last point follows the pointer

    friend bool operator==(const Graphic&, const Graphic&) = default;
};

// The picture that a graphic lies on: all that is known when it is drawn and measured.
struct GraphicContext
{
    std::shared_ptr<IImageItem> image; // may be null
    int frame = 0;
    QSizeF pixelSize{};        // millimetres; empty when unknown
    bool isAtDetector = false; // the size is that at the detector, clearly more than in the patient
    std::shared_ptr<const TTransformInfo> transform;
    DrawingStyle style;
    bool isMeasured = true; // false: the last result is shown again
    // Where other texts lie, of which labels keep clear. Asked only when it matters.
    std::function<std::vector<QRectF>()> findTexts{};
    std::vector<QRectF> labels{}; // of the graphics before this one, of which its own keep clear, too

    QPointF ToScreen(QPointF point) const;
    QPolygonF ToScreen(const std::vector<QPointF>& points) const;
    // The distance of two image points, in millimetres, or in pixels when their size is unknown.
    double Distance(QPointF a, QPointF b) const;
    QString LengthUnit() const; // " mm"
    QString AreaUnit() const;   // " mm²"

private:
    QString PlaceOfSize() const; // follows the unit; empty for sizes in the patient
};

// What is drawn of a graphic, in pixels of the picture. Whatever is drawn can be hit.
struct GraphicFigure
{
    // A text that stays where it is, at the end of a dashed line.
    struct Note
    {
        QPointF anchor;
        QPointF middle;
        QString text;
    };

    std::vector<QPolygonF> lines{};  // open ones; circles and arcs have many points
    std::vector<QPolygonF> filled{}; // heads of arrows
    std::vector<Note> notes{};
    QString text{};                  // may have several lines; empty: no label
    double letterHeight = 0;         // of a text that grows with the image; 0: it is written as all others
    std::optional<QPointF> anchor{}; // from where a dashed line leads to the label
    std::optional<QRectF> beside{};  // the label lies beside it at first, whatever the offset of the kind
    bool isWrong = false;            // it has no result, and no further point can be placed there
};

enum class ToolGroup
{
    Measuring,
    Drawing,
    Special // few need them: they are offered for the tool bars only
};

// The command by which the user takes up a kind. The panel of measurements has it, too.
struct GraphicTool
{
    std::string_view guid{}; // none: another command places the kind
    const char* name = "";
    text::Number caption = text::None;
    const char* icon = "";
    ToolGroup group = ToolGroup::Measuring;
    const char* detail = nullptr; // "key=value", kept by each new graphic
    // Asks the user for the details of a graphic that he has placed. Nothing: he doesn't want it after all.
    std::optional<QStringList> (*ask)(QWidget* parent) = nullptr;
};

// A row of the table. Drawing, hitting, dragging, reading and writing need no more than this.
struct GraphicKind
{
    const char* className; // in files
    int points;            // so many clicks place it; 0: one click places its label
    // Pure, and quick: also asked when the pointer moves over the image. While the graphic is being placed
    // it has fewer points, the last of which follows the pointer.
    GraphicFigure (*draw)(const GraphicContext& context, const Graphic& graphic);
    GraphicTool tool{};
    // The user writes the text; else it is the result.
    bool hasOwnText = false;
    // Its length is known to the user, who can tell the size of the pixels by it.
    bool calibrates = false;
    // Where the middle of the label lies at first, from the second point, in pixels of an ordinary screen.
    // None: it has no label beside it.
    std::optional<QPointF> labelOffset{};
    // Takes points until the user presses Enter or the right button.
    bool isOpenEnded = false;
    // A click on its first point ends it, too.
    bool isClosed = false;
    // Its first point stands alone; from those of other kinds the second can be dragged.
    bool beginsWithPoint = false;
    // Its last two points are a line of their own, which can be dragged.
    bool endsWithLine = false;
    // The first point is its middle, by which all of it is dragged.
    bool hasMiddle = false;
    // Two points are corners of a rectangle, which files hold under that name. It is dragged open, has
    // handles all around and is seen on the screen only.
    const char* rectangle = nullptr;
    // Its result counts clockwise, from the second point to the third.
    bool isClockwise = false;
    // Holds for the whole film, not for the frame on which it was drawn.
    bool isForAllFrames = false;
    // Tells of two of them on one image that the new one takes the place of the other.
    bool (*replaces)(const Graphic& graphic, const Graphic& former) = nullptr;
    // Puts it right after the user has placed or dragged it.
    void (*settle)(const GraphicContext& context, Graphic& graphic) = nullptr;

    bool IsWhole(const Graphic& graphic) const;
};

// All kinds, in the order in which the user finds their tools.
std::span<const GraphicKind> GraphicKinds();
const GraphicKind* FindGraphicKind(const QString& className); // null when unknown

// Whether there is a label beside it that the user can move. Arrows may lack theirs.
bool HasLabel(const Graphic& graphic);
// The points by which it is dragged, on the image.
QPolygonF HandlesOf(const Graphic& graphic);
void MoveHandle(Graphic& graphic, int handle, QPointF by);

// Turns a graphic along with its image, which had that size before.
void TurnGraphic(Graphic& graphic, Orientation orientation, QSizeF imageSize);
