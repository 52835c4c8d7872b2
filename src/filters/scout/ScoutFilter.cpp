/*
 * Paints the lines kept in a view's setting, each with its label, onto the finished bitmap.
 * ApplyFilter converts the ends from image to screen points and draws the line; FirstVisiblePoint
 * then finds where it enters the picture, and PlaceLabel fits the label in there. Lines are
 * painted in the order of the list, so later ones cover earlier ones.
 */
#include "filters/scout/ScoutFilter.h"

#include "filters/drawing/DrawingStyle.h"
#include "frame/config/viewer/ScoutConfig.h"
#include "interfaces/TransformInfo.h"

namespace {

// Where the line begins in the picture; nothing when it lies outside. Both ends are middles of pixels.
std::optional<QPointF> FirstVisiblePoint(const QLineF& line, const QRectF& picture)
{
    double first = 0; // the visible part of the line, from 0 to 1
    double last = 1;
    const auto clip = [&](double start, double length, double low, double high) {
        // A level or upright line divides by zero here. That gives infinities, which clip
        // correctly, and never 0/0, because the ends lie on halves and the picture's edges on
        // whole numbers. Keep both so.
        const auto [enters, leaves] = std::minmax({(low - start) / length, (high - start) / length});
        first = std::max(first, enters);
        last = std::min(last, leaves);
    };
    clip(line.x1(), line.dx(), picture.left(), picture.right());
    clip(line.y1(), line.dy(), picture.top(), picture.bottom());
    // From (-99.5, 50.5) to (100.5, 50.5) on a picture 512 wide, x allows 0.4975 to 3.06 and y
    // everything: first is 0.4975, and the point is (0, 50.5).
    return first <= last ? std::optional(line.pointAt(first)) : std::nullopt;
}

// The label lies around the point, yet whole inside the room.
QRectF PlaceLabel(QPointF point, QSizeF label, const QRectF& room)
{
    const QPointF corner = point - QPointF(label.width(), label.height()) / 2;
    // The left and upper limits are applied last, so a label larger than the room keeps its
    // beginning visible. In a room from 3 to 509, a label 40 wide around x = 0 would start at -20
    // and moves to 3.
    return {{std::max(std::min(corner.x(), room.right() - label.width()), room.left()),
                std::max(std::min(corner.y(), room.bottom() - label.height()), room.top())},
        label};
}

}

TScoutFilter::TScoutFilter()
    : TFilter(filterid::ScoutLines, filtercategory::Overlays, QStringLiteral("Scout Filter"))
{
}

std::shared_ptr<IFilterSetting> TScoutFilter::CreateFilterSetting()
{
    return std::make_shared<TScoutFS>(shared_from_this());
}

bool TScoutFilter::ApplyFilter(IViewItem* view, IImgBuffer*, IImgBuffer& destination, IFilterSetting* setting)
{
    const auto* own = dynamic_cast<TScoutFS*>(setting);
    auto* bitmap = Supports<IBitmapBuffer>(&destination);
    if (!view || !own || !bitmap)
        return false;

    const auto transform = view->GetTransformInfo();
    const DrawingStyle style(*view);
    const TScoutConfig& config = ScoutConfig();
    const bool isForScreen = view->IsForScreen();
    const auto place = [&](QPointF imagePoint) { // the middle of a pixel: straight lines stay sharp
        const QPointF point = transform->ImageToScreen(imagePoint);
        return QPointF(std::floor(point.x()) + 0.5, std::floor(point.y()) + 0.5);
    };
    const QRectF picture = bitmap->GetImage().rect();
    const double margin = style.Length(3); // for the frame of the active tile
    const QRectF room = picture.adjusted(margin, margin, -margin, -margin);
    QPainter painter(&bitmap->GetImage());
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setFont(style.Font(TextRole::Label));
    for (const ScoutLine& scout : own->GetValues().lines) {
        const QPointF start = place(scout.line.p1());
        const QPointF end = place(scout.line.p2());
        // Prints use one configured colour for all lines, dotted; the lines' own colours, which
        // mark the focused slice, appear on the screen only.
        painter.setPen(
            isForScreen ? style.Pen(scout.colour) : style.Pen(config.PrintLineColor, 1, Qt::DotLine));
        painter.drawLine(start, end);
        // Clipped against the whole picture, not the room: a line that shows only in the margin
        // still gets its label, moved inwards.
        const auto visible = FirstVisiblePoint({start, end}, picture);
        if (scout.label.isEmpty() || !visible)
            continue;
        const QSizeF size = painter.fontMetrics().size(Qt::TextSingleLine, scout.label);
        style.DrawText(painter, PlaceLabel(*visible, size, room), Qt::AlignCenter, scout.label,
            config.LineLabelColor, config.DrawShadow);
    }
    return true;
}
