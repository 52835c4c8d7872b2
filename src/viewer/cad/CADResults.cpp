/*
 * Links mammograms with what CAD reports found on them. TCADResults collects both kinds of
 * instance as they are added; Link then looks for the latest fitting result for each mammogram and
 * keeps it in the owner link of its data item. FindResult goes by the UID of the image or of the
 * images it was made from, and in the second case FindTurn and Turn carry the places over. The
 * owner link of a report's item holds the parsed report instead. Windows are repainted only after
 * a link or the configuration has changed.
 */
#include "viewer/cad/CADResults.h"

#include "data/container/DataContainer.h"
#include "data/container/PatientTree.h"
#include "data/reports/StructuredReport.h"
#include "filters/annotation/CADReport.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/frames/FrameHeader.h"
#include "foundation/services/Guarded.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/services/ServiceAccessors.h"

namespace {

constexpr QLatin1String kMammogram("1.2.840.10008.5.1.4.1.1.1.2");
constexpr QLatin1String kUnprocessedMammogram("1.2.840.10008.5.1.4.1.1.1.2.1");
constexpr QLatin1String kCADReport("1.2.840.10008.5.1.4.1.1.88.50");

using Instances = std::vector<std::shared_ptr<TInstance>>;

// The images that are still loaded.
Instances TakeLoaded(std::vector<std::weak_ptr<TInstance>>& known)
{
    Instances loaded;
    // An instance may still be held elsewhere after it has left its tree; without a root it no
    // longer counts as loaded.
    for (const auto& weak : known)
        if (auto instance = weak.lock(); instance && instance->GetRoot())
            loaded.push_back(std::move(instance));
    // The list is cut down as well, so that it doesn't grow with instances that are gone.
    known.assign(loaded.begin(), loaded.end());
    return loaded;
}

// A report is read once, and kept with its item.
CADReportPtr ReportOf(IDataItem& item)
{
    const std::any link = item.GetOwnerLink();
    if (const auto* known = std::any_cast<CADReportPtr>(&link))
        return *known;
    const auto report = std::make_shared<const CADReport>(ReadCADReport(ReadReport(item)));
    // The link must hold exactly a CADReportPtr, otherwise the any_cast above finds nothing and
    // the report is read at each call.
    item.SetOwnerLink(CADReportPtr(report));
    return report;
}

QSizeF SizeOf(const TDataset& image)
{
    return QSizeF(image.GetInt(tag::Columns), image.GetInt(tag::Rows));
}

// Nothing when no turn fits.
std::optional<Orientation> TurnBetween(const PatientAxes& before, const PatientAxes& now)
{
    std::optional<Orientation> turn;
    // The fit adds the agreement of rows and of columns, each 1 at best. A turn that is wrong by a
    // quarter gives 0 + 0, one mirrored along one axis 1 - 1 = 0, and unknown axes give 0, so none
    // of them passes 1.
    double bestFit = 1; // an exact turn has 2, but the axes may be rounded
    for (int number = 0; Orientation::IsValid(number); ++number) {
        const auto toPatient = [&](QPointF direction) {
            // A direction on the turned image is led back to the image before, whose axes then
            // tell where it points in the patient.
            const QPointF d = Orientation(number).Inverse().MapDirection(direction);
            return before.row * d.x() + before.column * d.y();
        };
        const double fit = toPatient({1, 0}).Dot(now.row) + toPatient({0, 1}).Dot(now.column);
        if (fit > bestFit) {
            bestFit = fit;
            turn = Orientation(number);
        }
    }
    return turn;
}

// How the image lies that the CAD program has seen.
struct SeenImage
{
    PatientAxes axes;
    QSizeF size;
};

bool IsKnown(const PatientAxes& axes)
{
    // A row of zero length stands for axes that weren't told.
    return axes.row.Dot(axes.row) > 0;
}

// An image that is loaded tells this itself; of others the report may tell it, or the image that was made
// from it.
SeenImage ReadSeenImage(const TDataset& source, const CADReportedImage& reported, const TDataset* analysed)
{
    // The report's text is put into a dataset, so that ReadPatientAxes can read it like that of an
    // image.
    TDataset told;
    told.SetString(tag::PatientOrientation, reported.patientOrientation);
    SeenImage seen{analysed ? ReadPatientAxes(*analysed, 0) : PatientAxes(),
        analysed ? SizeOf(*analysed) : QSizeF(reported.size)};
    // The order is that of precedence: the loaded image, then the report, then the source item.
    for (const TDataset* other : {&std::as_const(told), &source})
        if (!IsKnown(seen.axes))
            seen.axes = ReadPatientAxes(*other, 0);
    return seen;
}

// How the image was turned since its source; nothing when places on the source are elsewhere on it. Where the
// image doesn't tell whether they are, they stay in place unless something speaks against it.
std::optional<Orientation> FindTurn(
    const TDataset& source, const TDataset& image, const CADReportedImage& reported, const TDataset* analysed)
{
    const QString kept = source.GetString(tag::SpatialLocationsPreserved);
    const PatientAxes now = ReadPatientAxes(image, 0);
    if (kept == u"YES")
        return Orientation();
    // Any other value says that places have moved in a way no turn describes. An empty one says
    // nothing, and the search goes on.
    if (!kept.isEmpty() && kept != u"REORIENTED_ONLY")
        return {};

    const SeenImage seen = ReadSeenImage(source, reported, analysed);
    // The image says that it was turned, so a turn that can't be found isn't replaced by "none".
    if (!kept.isEmpty())
        return TurnBetween(seen.axes, now);
    // Only axes known on both sides can speak against staying in place.
    const std::optional<Orientation> turn =
        IsKnown(seen.axes) && IsKnown(now) ? TurnBetween(seen.axes, now) : Orientation();
    // A seen image of 3000 x 4000 becomes 4000 x 3000 by a quarter turn; if this image has 2000 x
    // 1500, it was also scaled, and there is no answer. A width of 0 means an untold size and
    // skips the test.
    const bool isOfOtherSize = turn && seen.size.width() > 0 && turn->Map(seen.size) != SizeOf(image);
    return isOfOtherSize ? std::nullopt : turn;
}

CADReportedImagePtr Turn(const CADReportedImagePtr& image, Orientation turn, QSizeF size)
{
    if (turn == Orientation())
        return image;
    // The report and other mammograms share the original, so the points are changed in a copy.
    auto turned = std::make_shared<CADReportedImage>(*image);
    // The size is that of the turned image, but MapPoint gets the one before the turn, hence the
    // inverse.
    for (CADFinding& finding : turned->findings)
        for (auto* points : {&finding.centre, &finding.outline})
            for (QPointF& point : *points)
                point = turn.MapPoint(point, turn.Inverse().Map(size));
    return turned;
}

bool IsSame(const CADReportedImagePtr& a, const CADReportedImagePtr& b)
{
    // Turn makes a new object at each call, so the contents are compared too; else each Link would
    // cause a repaint.
    return a == b || (a && b && *a == *b);
}

CADReportedImagePtr FindLatest(
    const Instances& reports, const Instances& mammograms, const TInstance& mammogram)
{
    const auto findLoaded = [&](const QString& uid) -> const TDataset* {
        for (const auto& other : mammograms)
            if (other->GetDataItem()->GetSOPInstanceUID() == uid)
                return DatasetOf(other->GetDataItem().get());
        return nullptr;
    };
    CADReportedImagePtr latest;
    QString moment;
    for (const auto& instance : reports) {
        if (instance->GetKeys().study != mammogram.GetKeys().study)
            continue;
        const CADReportPtr report = ReportOf(*instance->GetDataItem());
        // Moments are compared as texts. At equal moments the report that was added later wins,
        // and a failed one never displaces an earlier success.
        if (!report->hasSucceeded || (latest && report->moment < moment))
            continue;
        if (auto image = FindResult(*report, *mammogram.GetDataItem(), findLoaded)) {
            latest = std::move(image);
            moment = report->moment;
        }
    }
    return latest;
}

void PaintAll()
{
    if (const auto windows = FindService<IViewerWindows>())
        windows->ResetAllWindowBuffers();
}

}

CADReportedImagePtr FindResult(const CADReport& report, IDataItem& mammogram, const FindDataset& findLoaded)
{
    const auto find = [&](const QString& uid) {
        // An empty UID finds nothing, even if the report has an entry without one.
        const auto image = uid.isEmpty() ? report.images.end() : report.images.find(uid);
        return image == report.images.end() ? nullptr : image->second;
    };
    if (auto image = find(mammogram.GetSOPInstanceUID()))
        return image;
    // The program may have seen an image that this one was made from.
    const TDataset* data = DatasetOf(&mammogram);
    const TSequence* sources = data ? data->GetSequence(tag::SourceImageSequence) : nullptr;
    // The first source with a result and a usable turn wins; one whose places can't be carried
    // over doesn't end the search.
    for (int i = 0; sources && i < sources->GetCount(); ++i) {
        const TDataset& source = sources->GetItem(i);
        const QString uid = source.GetString(tag::ReferencedSOPInstanceUID);
        const auto image = find(uid);
        if (!image)
            continue;
        if (const auto turn = FindTurn(source, *data, *image, findLoaded ? findLoaded(uid) : nullptr))
            return Turn(image, *turn, SizeOf(*data));
    }
    return nullptr;
}

TCADResults::TCADResults()
    : m_link([this] { Guarded([this] { Link(); }); })
    , m_paint([] { Guarded(PaintAll); })
{
}

void TCADResults::Initialize()
{
    m_subscriptions.push_back(GetDataContainer2().AddEventSink(this));
    m_subscriptions.push_back(GUIConfig().Attach(this));
}

void TCADResults::Finalize()
{
    // The subscriptions go first, so that no event requests work again. Link may request painting,
    // so it is cancelled before m_paint.
    m_subscriptions.clear();
    m_link.Cancel();
    m_paint.Cancel();
}

void TCADResults::InstanceAdded(const std::shared_ptr<TInstance>& instance, int)
{
    const TDataset* data = DatasetOf(instance->GetDataItem().get());
    const QString sopClass = data ? data->GetString(tag::SOPClassUID) : QString();
    if (sopClass == kCADReport)
        m_reports.push_back(instance);
    else if (sopClass == kMammogram || sopClass == kUnprocessedMammogram)
        m_mammograms.push_back(instance);
    else
        return;
    // Report and mammogram may come in either order, so both lead to a new search.
    m_link.Request();
}

void TCADResults::Removed()
{
    // Without reports nothing is linked. The list keeps a removed report until the next Link, so
    // the removal of the last one still gets here.
    if (!m_reports.empty())
        m_link.Request();
}

void TCADResults::ConfigurationChanged(TConfigBase&, const QString& key)
{
    // The threshold has no part in the links, so painting is enough.
    if (key == QLatin1String("CyclopusCADThreshold") || key == kConfigurationLoaded)
        m_paint.Request();
}

void TCADResults::Link()
{
    const Instances reports = TakeLoaded(m_reports);
    const Instances mammograms = TakeLoaded(m_mammograms);
    bool isChanged = false;
    for (const auto& mammogram : mammograms) {
        const CADReportedImagePtr found = FindLatest(reports, mammograms, *mammogram);
        const std::any link = mammogram->GetDataItem()->GetOwnerLink();
        const auto* former = std::any_cast<CADReportedImagePtr>(&link);
        if (IsSame(found, former ? *former : nullptr))
            continue;
        // An empty result is written too: it clears the link when the report is no longer loaded.
        mammogram->GetDataItem()->SetOwnerLink(found);
        isChanged = true;
    }
    if (isChanged)
        m_paint.Request();
}
