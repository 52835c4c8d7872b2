/*
 * Draws the findings stored in an image's owner link, or a note when there is no result or no
 * finding. ApplyFilter chooses between these cases and leaves the drawing to a FindingsPainter
 * that exists for that one call. The painter converts image points to screen points, draws
 * outlines where the graphic allows it, and falls back to rings round the points.
 */
#include "filters/annotation/CADFindings.h"

#include "filters/FiltersTexts.h"
#include "filters/drawing/DrawingStyle.h"
#include "filters/drawing/ImageTexts.h"
#include "foundation/texts/Texts.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "interfaces/DataItem.h"
#include "interfaces/TransformInfo.h"
#include "interfaces/ViewItem.h"

namespace {

constexpr double kRings[] = {1, 2, 3, 4, 8, 9}; // radii around a calcification
constexpr double kMargin = 10;

// Example: 50 percent gives 127.5 for both parts, rounded up to 128, a purple. The clamp also
// takes in the huge value that the report reader uses for an unknown probability, which becomes
// full red.
QColor ColourOf(double probability)
{
    const double red = std::clamp(probability, 0.0, 100.0) / 100;
    return QColor(RoundHalfUp(255 * red), 0, RoundHalfUp(255 * (1 - red)));
}

// Points round the ellipse with these half axes.
std::vector<QPointF> RoundLine(QPointF centre, QPointF first, QPointF second)
{
    // One point every 5 degrees. The last point isn't a repeat of the first, since drawPolygon
    // closes the line itself.
    constexpr int kPoints = 72;
    std::vector<QPointF> points;
    for (int i = 0; i < kPoints; ++i) {
        const double angle = 2 * M_PI * i / kPoints;
        points.push_back(centre + std::cos(angle) * first + std::sin(angle) * second);
    }
    return points;
}

// Empty for single points.
std::vector<QPointF> OutlineOf(CADGraphic graphic, const std::vector<QPointF>& points)
{
    if (graphic == CADGraphic::Polyline)
        return points;
    // The second half axis is the radius turned by 90 degrees. Example: centre (10, 10) and point
    // (13, 14) give the radius (3, 4) and the other axis (-4, 3), both 5 long. With any other
    // number of points the shape is unknown and the outline stays empty.
    if (graphic == CADGraphic::Circle && points.size() == 2) {
        const QPointF radius = points[1] - points[0];
        return RoundLine(points[0], radius, {-radius.y(), radius.x()});
    }
    if (graphic == CADGraphic::Ellipse && points.size() == 4)
        return RoundLine(
            (points[0] + points[1]) / 2, (points[1] - points[0]) / 2, (points[3] - points[2]) / 2);
    return {};
}

// Keeps a painter open on the picture and a reference to the view, so both must outlive it.
class FindingsPainter
{
public:
    FindingsPainter(QImage& picture, const IViewItem& view)
        : m_view(view)
        , m_painter(&picture)
        , m_style(view)
        , m_transform(view.GetTransformInfo())
    {
        m_painter.setRenderHint(QPainter::Antialiasing);
    }

    void Draw(const CADFinding& finding)
    {
        m_painter.setPen(m_style.Pen(ColourOf(finding.probability), 2));
        bool isMarked = false;
        // The single | is needed: with || the centre would not be drawn once the outline had been.
        // For a calcification, a polyline as centre marks a cluster, whose outline is drawn;
        // otherwise the points of the outline are single calcifications and get rings.
        if (!finding.isCalcification)
            isMarked = DrawOutline(OutlineOf(finding.outlineGraphic, finding.outline))
                | DrawOutline(OutlineOf(finding.centreGraphic, finding.centre));
        else if (finding.centreGraphic == CADGraphic::Polyline)
            isMarked = DrawOutline(finding.outline);
        if (!isMarked)
            DrawRings(finding.outline.empty() ? finding.centre : finding.outline);
    }
    // Writes a text at the lower edge, above what stands there.
    void DrawNote(text::Number text, const QColor& colour)
    {
        // Set first, because the size of the text is measured with the painter's font.
        m_painter.setFont(m_style.Font(TextRole::Label));
        const double margin = m_style.Length(kMargin);
        const QRectF room = QRectF(m_painter.viewport()).adjusted(margin, margin, -margin, -margin);
        QRectF place({}, QFontMetricsF(m_painter.font()).size(Qt::TextSingleLine, Text(text)));
        place.moveCenter(room.center());
        place.moveBottom(room.bottom());
        std::vector<QRectF> others = FindTextsOn(m_view);
        // Sorted from the lowest text upwards, so one pass is enough as the note only moves up.
        // Example: a note 20 high ends at 500; a text from 480 to 500 moves its lower edge to 480,
        // and the next, from 460 to 478, moves it to 460.
        std::ranges::sort(others, std::greater(), [](const QRectF& other) { return other.bottom(); });
        for (const QRectF& other : others)
            if (place.intersects(other))
                place.moveBottom(other.top());
        m_style.DrawText(m_painter, place, Qt::AlignCenter, Text(text), colour);
    }

private:
    QPolygonF ToScreen(const std::vector<QPointF>& points) const
    {
        QPolygonF polygon;
        for (const QPointF point : points)
            polygon << m_transform->ImageToScreen(point);
        return polygon;
    }
    // False when there is none.
    bool DrawOutline(const std::vector<QPointF>& points)
    {
        // An empty polygon draws nothing, so callers needn't check before the call.
        m_painter.drawPolygon(ToScreen(points));
        return !points.empty();
    }
    void DrawRings(const std::vector<QPointF>& points)
    {
        // Only the centres pass through the image transform; the radii are lengths of the drawing
        // style.
        for (const QPointF point : ToScreen(points))
            for (const double radius : kRings)
                m_painter.drawEllipse(point, m_style.Length(radius), m_style.Length(radius));
    }

    const IViewItem& m_view;
    QPainter m_painter;
    const DrawingStyle m_style;
    const std::shared_ptr<const TTransformInfo> m_transform;
};

}

TCADFindingsFilter::TCADFindingsFilter()
    : TFilter(filterid::CADFindings, filtercategory::Annotations, QStringLiteral("CAD Findings Filter"))
{
}

bool TCADFindingsFilter::CanHandle(IViewItem& view) const
{
    const auto image = view.GetImageItem();
    return image && image->GetModality() == QLatin1String("MG");
}

bool TCADFindingsFilter::ApplyFilter(IViewItem* view, IImgBuffer*, IImgBuffer& destination, IFilterSetting*)
{
    auto* bitmap = Supports<IBitmapBuffer>(&destination);
    const auto image = view ? view->GetImageItem() : nullptr;
    if (!bitmap || !image)
        return false;

    FindingsPainter painter(bitmap->GetImage(), *view);
    // Held in a variable because result points into it.
    const std::any link = image->GetOwnerLink();
    const auto* result = std::any_cast<CADReportedImagePtr>(&link);
    // Findings that all lie below the threshold leave the picture unmarked, without a note, since
    // the list itself isn't empty.
    if (!result || !*result)
        painter.DrawNote(text::NoCADResult, Qt::red);
    else if ((*result)->findings.empty())
        painter.DrawNote(text::NoFindings, QColor(0, 128, 0));
    else
        for (const CADFinding& finding : (*result)->findings)
            if (finding.probability >= GUIConfig().CyclopusCADThreshold)
                painter.Draw(finding);
    return true;
}
