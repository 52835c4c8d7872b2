// Keeps what is on the screen up to date.
#pragma once

#include "foundation/services/Throttle.h"
#include "interfaces/Filter.h"
#include "interfaces/Viewer.h"

// Hears every change of a filter setting and paints those shown views again that aren't up to date, so that
// nobody who changes a setting needs to. Main thread only.
class TViewRefresher : public IRegisteredInterface, private IFilterEvents
{
public:
    static constexpr char IID[] = "{2F0C7A1E-6C0D-4F7B-9D52-7B1C6E3A9F04}";

    TViewRefresher();

    QString GetServiceName() const override { return QStringLiteral("View Refresher"); }
    void Initialize() override;
    void Finalize() override;

    // Another grid than those of viewer windows takes part as long as the subscription is held.
    Subscription Include(ISeriesGrid* grid) { return m_grids.Add(grid); }

private:
    void FilterChanged(const std::shared_ptr<IFilterSetting>&) override { m_refresh.Request(); }
    void PaintOutdatedViews() const;

    TThrottle m_refresh;
    ObserverList<ISeriesGrid> m_grids;
    std::vector<Subscription> m_filters;
};
