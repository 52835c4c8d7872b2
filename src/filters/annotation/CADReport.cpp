/*
 * Reads a structured report into findings grouped by the image they lie on. Collector walks the
 * tree of content items once, gathering image facts, findings and the summary code, and GetReport
 * then builds the result. Images and findings meet in one map under the image's UID, so it doesn't
 * matter which of them the tree names first.
 */
#include "filters/annotation/CADReport.h"

#include "data/reports/StructuredReport.h"

namespace {

// Codes of the standard's own scheme.
constexpr QLatin1String kSummary("111017");
constexpr QLatin1String kSingleImageFinding("111059");
constexpr QLatin1String kProbability("111047");
constexpr QLatin1String kCentre("111010");
constexpr QLatin1String kOutline("111041");
// What the image library tells of an image
constexpr QLatin1String kRowDirection("111044");
constexpr QLatin1String kColumnDirection("111043");
constexpr QLatin1String kRows("110910");
constexpr QLatin1String kColumns("110911");
// How the processing has ended: with and without findings.
constexpr const char* kSucceeded[] = {"111241", "111242"};
constexpr QLatin1String kCalcification("F-01776");

// Coordinates as found in the report, with the UID of the image they were taken from. Without
// points there is nothing to draw.
struct Place
{
    CADGraphic graphic = CADGraphic::Other;
    std::vector<QPointF> points{};
    QString image{};
};

// An unknown type becomes Other, for which no outline is made, so its points are marked with
// rings.
CADGraphic ToGraphic(const QString& type)
{
    static constexpr std::pair<const char*, CADGraphic> kKinds[] = {{"POINT", CADGraphic::Point},
        {"POLYLINE", CADGraphic::Polyline}, {"CIRCLE", CADGraphic::Circle}, {"ELLIPSE", CADGraphic::Ellipse}};
    for (const auto& [name, graphic] : kKinds)
        if (type == QLatin1String(name))
            return graphic;
    return CADGraphic::Other;
}

// Keeps only a reference to the document, which must live as long as the collector. GetReport is
// of use only after Walk has been through the root.
class Collector
{
public:
    explicit Collector(const SRDocument& document)
        : m_document(document)
    {
    }

    void Walk(const ContentItem& item)
    {
        if (item.type == ValueType::Image)
            AddImage(item);
        else if (item.type == ValueType::Code && item.name.IsDicom(kSingleImageFinding))
            AddFinding(item);
        else if (item.type == ValueType::Code && item.name.IsDicom(kSummary))
            m_summary = item.code.value;
        // The children of recognised items are walked too, so an image nested in a finding also
        // gets its entry. If several summaries occur, the last one visited counts.
        for (const ContentItem& child : item.children)
            Walk(child);
    }

    CADReport GetReport() const
    {
        // Success means that the summary has one of the two codes in kSucceeded, so a report
        // without a summary hasn't succeeded, even if it holds findings.
        CADReport report{.moment = m_document.contentDate + m_document.contentTime,
            .hasSucceeded = std::ranges::any_of(
                kSucceeded, [this](const char* code) { return m_summary == QLatin1String(code); })};
        for (const auto& [uid, image] : m_images)
            report.images[uid] = std::make_shared<CADReportedImage>(image);
        return report;
    }

private:
    static const ContentItem* FindChild(const ContentItem& item, ValueType type, QLatin1String name)
    {
        // Looks at direct children only and takes the first that matches; deeper items are not
        // searched.
        const auto child = std::ranges::find_if(
            item.children, [&](const ContentItem& c) { return c.type == type && c.name.IsDicom(name); });
        return child == item.children.end() ? nullptr : &*child;
    }

    void AddImage(const ContentItem& item)
    {
        // Creates the entry at the first mention, so an image without findings still appears in
        // the report, with an empty list. Later mentions add to the same entry.
        CADReportedImage& image = m_images[item.sopInstanceUID];
        const auto valueOf = [&](QLatin1String name) {
            const auto child = std::ranges::find_if(
                item.children, [&](const ContentItem& c) { return c.name.IsDicom(name); });
            return child == item.children.end() ? QString() : child->text.trimmed();
        };
        // Both directions are needed. Example: the row "A" and the column "FR" give "A\FR", the
        // form of a DICOM attribute with two values. If one is missing, an orientation found
        // earlier is kept.
        if (const QString row = valueOf(kRowDirection), column = valueOf(kColumnDirection);
            !row.isEmpty() && !column.isEmpty())
            image.patientOrientation = row + u'\\' + column;
        // Text that isn't a number becomes 0, which makes the size empty. A width of 2560 without
        // a height is therefore ignored rather than stored as half a size.
        if (const QSize size(valueOf(kColumns).toInt(), valueOf(kRows).toInt()); !size.isEmpty())
            image.size = size;
    }

    void AddFinding(const ContentItem& item)
    {
        const Place centre = FindPlace(item, kCentre);
        const Place outline = FindPlace(item, kOutline);
        if (centre.points.empty() && outline.points.empty())
            return;
        // Centre and outline on different images can't be drawn as one finding, so it is dropped.
        if (!centre.points.empty() && !outline.points.empty() && centre.image != outline.image)
            return;
        // The outline's image decides, and the centre's stands in when the outline names none.
        m_images[outline.image.isEmpty() ? centre.image : outline.image].findings.push_back(
            {.probability = ProbabilityOf(item),
                .isCalcification = item.code.value == kCalcification,
                .centreGraphic = centre.graphic,
                .outlineGraphic = outline.graphic,
                .centre = centre.points,
                .outline = outline.points});
    }

    // A probability that isn't known is above every threshold.
    static double ProbabilityOf(const ContentItem& finding)
    {
        // A missing item and a text that isn't a number are treated alike, through isNumber, so
        // that a true probability of 0 stays 0.
        const ContentItem* item = FindChild(finding, ValueType::Number, kProbability);
        bool isNumber = false;
        const double value = item ? item->text.toDouble(&isNumber) : 0;
        return isNumber ? value : std::numeric_limits<double>::max();
    }

    Place FindPlace(const ContentItem& finding, QLatin1String name) const
    {
        // For coordinates, the item's text is the name of the graphic type. A missing item gives
        // an empty Place, which AddFinding can test by its points.
        const ContentItem* item = FindChild(finding, ValueType::SpatialCoordinates, name);
        return item ? Place{ToGraphic(item->text), item->points, FindImage(*item)} : Place();
    }

    // The image on which the coordinates lie.
    QString FindImage(const ContentItem& coordinates) const
    {
        // The first child with the relationship SelectedFrom decides, even when it leads to no
        // image. It is either the image itself or a reference by position, which has to be looked
        // up in the document; an unresolved reference gives an empty UID.
        for (const ContentItem& child : coordinates.children) {
            if (child.relationship != RelationshipType::SelectedFrom)
                continue;
            const ContentItem* image =
                child.type == ValueType::ByReference ? m_document.Find(child.position) : &child;
            return image && image->type == ValueType::Image ? image->sopInstanceUID : QString();
        }
        return {};
    }

    const SRDocument& m_document;
    QString m_summary;
    std::map<QString, CADReportedImage> m_images;
};

}

CADReport ReadCADReport(const SRDocument& document)
{
    Collector collector(document);
    collector.Walk(document.root);
    return collector.GetReport();
}
