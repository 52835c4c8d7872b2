/*
 * Offers a command that switches a breast MR report on and off. Show stores the window's layout
 * and series in a child object of the window, makes room in the grid and has the filter service
 * apply the report. Leave removes the report and brings the stored look back; it also cleans up
 * when Show fails. Whether a report is on is read from the view itself, not from a flag.
 */
#include "viewer/mammo/MammaMRReport.h"

#include "data/container/PatientTree.h"
#include "foundation/services/Messages.h"
#include "foundation/services/PluginServices.h"
#include "interfaces/MammaMRReport.h"
#include "interfaces/ViewItem.h"
#include "viewer/ViewerTexts.h"
#include "viewer/grid/SeriesArea.h"
#include "viewer/grid/SeriesGrid.h"

namespace {

// How a window looked before it showed a report. It belongs to the window.
class TSeriesGridMomento : public QObject
{
public:
    // The class has no meta-object of its own, so the name alone vouches for the cast: no other
    // direct child may bear it.
    static TSeriesGridMomento* Find(IViewerWindow& window)
    {
        return static_cast<TSeriesGridMomento*>(
            window.GetWidget()->findChild<QObject*>(kName, Qt::FindDirectChildrenOnly));
    }
    static void Save(IViewerWindow& window)
    {
        // At most one look is kept for a window. The new object belongs to the window's widget,
        // which deletes it.
        delete Find(window);
        new TSeriesGridMomento(window);
    }

    void Restore()
    {
        m_grid.SetLayout(m_size.width(), m_size.height());
        // Areas are matched by position, and the smaller of the two counts limits the loop.
        for (int i = 0; i < std::min<int>(std::ssize(m_areas), m_grid.GetSeriesAreaCount()); ++i) {
            ISeriesArea& area = *m_grid.GetSeriesArea(i);
            area.SetLayout(m_areas[i].tiles.width(), m_areas[i].tiles.height());
            const auto series = m_areas[i].series.lock();
            if (series && series->GetRoot() && series != SeriesIn(area)) // it may have been closed since
                series->Connect(&area);
        }
    }

private:
    static constexpr QLatin1String kName{"SeriesGridMomento"};

    struct Area
    {
        QSize tiles;
        // Weak, so that a stored look does not keep a closed series in memory.
        std::weak_ptr<TSeries> series;
    };

    // Must run before the grid is changed. Columns are stored as width and rows as height, the
    // order in which Restore hands them back.
    explicit TSeriesGridMomento(IViewerWindow& window)
        : QObject(window.GetWidget())
        , m_grid(dynamic_cast<TSeriesGrid&>(window.GetSeriesGrid()))
        , m_size(m_grid.GetLayout().GetColumns(), m_grid.GetLayout().GetRows())
    {
        setObjectName(kName);
        for (const TSeriesArea* area : m_grid.GetAreas())
            m_areas.push_back({area->GetTiles(), SeriesIn(*area)});
    }

    static std::shared_ptr<TSeries> SeriesIn(const ISeriesArea& area)
    {
        const auto connection = area.GetConnection();
        return connection ? connection->GetSeries() : nullptr;
    }

    TSeriesGrid& m_grid;
    const QSize m_size;
    std::vector<Area> m_areas;
};

bool IsReport(const CommandContext& context)
{
    return context.view && Supports<IMammaMRReportView>(context.view);
}

void Leave(const CommandContext& context, IMammaMRReportFilter& filter)
{
    // Needs a view; the report goes before the old layout and series return.
    filter.RemoveReport(*context.view);
    if (auto* before = TSeriesGridMomento::Find(context.window))
        before->Restore();
    context.area->Rebuild();
}

void Show(const CommandContext& context, IMammaMRReportFilter& filter)
{
    // Refused before anything is stored or changed.
    if (context.area->GetViews().size() < 2)
        return ShowMessage(QStringLiteral("Could not create Mamma MR Report view!"));
    TSeriesGridMomento::Save(context.window);
    ISeriesGrid& grid = context.window.GetSeriesGrid();
    // A grid of 3 x 2 becomes 2 x 2; a single area stays alone.
    if (grid.GetSeriesAreaCount() > 1)
        grid.SetLayout(2, 2);
    // Runs when the filter returns false and also when it throws, so the window gets its old look
    // back either way.
    auto leave = qScopeGuard([&] { Leave(context, filter); });
    if (filter.ApplyReport(*context.area, *context.view))
        leave.dismiss();
}

void Switch(const CommandContext& context)
{
    const auto filter = RequireService<IMammaMRReportFilter>("IMammaMRReportFilter");
    if (IsReport(context))
        Leave(context, *filter);
    else
        Show(context, *filter);
}

bool IsPossible(const CommandContext& context)
{
    const auto image = context.view ? context.view->GetImageItem() : nullptr;
    // A report can be left whatever image its view holds; starting one takes an MR image.
    return IsReport(context) || (image && image->GetModality() == QLatin1String("MR"));
}

}

std::vector<Command> MammaMRReportCommands()
{
    // Without the service the command does not appear at all.
    if (!FindService<IMammaMRReportFilter>())
        return {};
    return {{.guid = "{C521D990-B1C4-41C0-970C-682E2D63C856}",
        .name = "actStartMammaMRReport",
        .category = "MammaMRReport",
        .caption = text::BreastMRReport,
        .icon = "office-report",
        .needs = CommandNeeds::Image,
        .run = Switch,
        .isPossible = IsPossible,
        .isChecked = IsReport}};
}
