#include "filters/scout/ScoutService.h"

#include "data/container/PatientTree.h"
#include "filters/scout/SliceLines.h"
#include "foundation/identity/DicomIdfrs.h"
#include "foundation/services/Guarded.h"
#include "frame/config/viewer/ScoutConfig.h"
#include "frame/config/viewer/ViewerInternalConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/Viewer.h"
#include "platform/DataFolder.h"

#include <QFile>

namespace {

SliceFrame SliceOf(const std::shared_ptr<IViewItem>& view)
{
    return view ? SliceFrame{view->GetImageItem(), view->GetFrameIndex()} : SliceFrame();
}

std::shared_ptr<TSeries> SeriesOf(const ISeriesArea& area)
{
    const auto connection = area.GetConnection();
    return connection ? connection->GetSeries() : nullptr;
}

// Nothing where the images have none.
std::optional<int> SeriesNumberOf(const TSeries& series)
{
    const auto instances = series.GetReadAccess();
    const auto image = instances.IsEmpty() ? nullptr : Supports<IImageItem>(instances[0]->GetDataItem());
    bool isNumber = false;
    const int number = image ? image->GetSeriesNumber().toInt(&isNumber) : 0;
    return isNumber ? std::optional(number) : std::nullopt;
}

// Usually that of the localizer.
std::optional<int> LowestSeriesNumber(const TStudy& study)
{
    std::optional<int> lowest;
    for (const auto& series : study.GetReadAccess())
        if (const auto number = SeriesNumberOf(*series); number && (!lowest || *number < *lowest))
            lowest = number;
    return lowest;
}

bool ShowsLines(const ISeriesArea& area)
{
    switch (ScoutConfig().ScoutMode) {
    case ScoutLines::None:
        return false;
    case ScoutLines::InFirstSeries:
        break;
    default:
        return true;
    }
    const auto series = SeriesOf(area);
    const auto study = series ? series->GetStudy() : nullptr;
    return !study || SeriesNumberOf(*series) == LowestSeriesNumber(*study);
}

// For machines that give every series a frame of reference of its own.
bool IgnoresFrameOfReference()
{
    return QFile::exists(DataPath(kGlobalDataIni))
        && Config<TViewerInternalConfig>().ReadBoolValue(
            QStringLiteral("Overrides"), QStringLiteral("IgnoreFrameOfReferenceUID"), false);
}

QString LabelOf(const SliceFrame& slice, int number)
{
    const TScoutConfig& config = ScoutConfig();
    QStringList parts;
    if (config.ShowSeriesNo)
        parts << QString::number(slice.image->GetSeriesNumber().toInt());
    if (config.ShowImageNo && number > 0) // a picture made from a series has none
        parts << QString::number(number);
    return parts.join('/');
}

}

TScoutService::TScoutService(std::shared_ptr<TScoutFilter> filter)
    : m_filter(std::move(filter))
    , m_ignoresFrameOfReference(IgnoresFrameOfReference())
    , m_update([this] { Guarded([this] { UpdateAll(); }); })
{
}

void TScoutService::Initialize()
{
    m_subscriptions.push_back(GetGUIManager()->AddObserver(this));
    m_subscriptions.push_back(RequireService<IDataContainer2>("IDataContainer2")->AddEventSink(this));
    m_subscriptions.push_back(ScoutConfig().Attach(this));
}

void TScoutService::Finalize()
{
    m_subscriptions.clear();
    m_update.Cancel();
}

void TScoutService::UpdateAll()
{
    const auto windows = GetViewerWindows();
    for (int i = 0; i < windows->GetCount(); ++i)
        UpdateGrid(windows->GetWindow(i)->GetSeriesGrid());
}

void TScoutService::UpdateGrid(const ISeriesGrid& grid)
{
    const auto gui = GetGUIManager();
    const auto active = gui->GetActiveViewItem();
    const ISeriesArea* activeArea = gui->GetActiveSeriesArea();
    const bool isFocusHere = activeArea && activeArea->GetSeriesGrid() == &grid;
    const auto slices =
        active ? CollectSlices(grid, isFocusHere ? SliceOf(active) : SliceFrame()) : std::vector<Candidate>();

    for (int i = 0; i < grid.GetSeriesAreaCount(); ++i) {
        const ISeriesArea& area = *grid.GetSeriesArea(i);
        const bool showsLines = !slices.empty() && ShowsLines(area);
        for (int tile = 0; tile < area.GetViewPortCount(); ++tile)
            if (const auto view = area.GetViewPort(tile)->GetViewItem())
                ShowLines(*view,
                    showsLines && view != active ? MakeLines(SliceOf(view), slices)
                                                 : std::vector<ScoutLine>());
    }
}

std::vector<TScoutService::Candidate> TScoutService::CollectSlices(
    const ISeriesGrid& grid, const SliceFrame& focused)
{
    std::vector<Candidate> slices;
    for (int i = 0; i < grid.GetSeriesAreaCount(); ++i)
        if (const auto connection = grid.GetSeriesArea(i)->GetConnection())
            for (const SliceFrame& end : m_ends.GetEnds(connection))
                if (end != focused)
                    slices.push_back({end, false});
    if (focused.image)
        slices.push_back({focused, true}); // over the others
    return slices;
}

std::vector<ScoutLine> TScoutService::MakeLines(
    const SliceFrame& shown, const std::vector<Candidate>& slices) const
{
    const auto plane = shown.image ? shown.image->GetImagePlane(shown.frame) : std::nullopt;
    if (!plane)
        return {};
    const Slice own{*plane, {shown.image->GetWidth(), shown.image->GetHeight()}};
    const QString series = shown.image->GetStoredSeriesInstanceUID();
    const QString study = shown.image->GetStudyInstanceUID();
    const QString reference = shown.image->GetFrameOfReferenceUID();
    const int patient = GetPatientKey(*shown.image);
    const TScoutConfig& config = ScoutConfig();
    const QString onlySeries = config.OnlySlicesOfFocusedSerie && slices.back().isFocused
        ? slices.back().slice.image->GetStoredSeriesInstanceUID()
        : QString();

    std::vector<ScoutLine> lines;
    for (const auto& [slice, isFocused] : slices) {
        const IImageItem& image = *slice.image;
        const QString otherSeries = image.GetStoredSeriesInstanceUID();
        const bool isComparable = m_ignoresFrameOfReference
            || (!reference.isEmpty() && image.GetFrameOfReferenceUID() == reference);
        if (otherSeries == series || image.GetStudyInstanceUID() != study || GetPatientKey(image) != patient
            || !isComparable || (!onlySeries.isEmpty() && otherSeries != onlySeries))
            continue;
        const auto otherPlane = image.GetImagePlane(slice.frame);
        const auto line =
            otherPlane ? CutSlice(own, {*otherPlane, {image.GetWidth(), image.GetHeight()}}) : std::nullopt;
        if (!line)
            continue;
        const int number = image.IsMultiFrame() ? slice.frame + 1 : image.GetInstanceNumber();
        // At alternate ends, so that the labels of neighbours don't cover each other.
        lines.push_back({number % 2 ? *line : QLineF(line->p2(), line->p1()),
            isFocused ? config.FocusedLineColor : config.LineColor, LabelOf(slice, number)});
    }
    return lines;
}

void TScoutService::ShowLines(IViewItem& view, std::vector<ScoutLine> lines) const
{
    auto setting = std::dynamic_pointer_cast<TScoutFS>(view.FindFilterSetting(filterid::ScoutLines));
    if (lines == (setting ? setting->GetValues().lines : std::vector<ScoutLine>()))
        return;
    if (!setting) {
        setting = std::make_shared<TScoutFS>(m_filter);
        setting->Reset(view);
    }
    EditValues(*setting, nullptr, [&](ScoutValues& values) { values.lines = std::move(lines); });
}
