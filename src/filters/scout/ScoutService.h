// Works out the scout lines of all shown views.
#pragma once

#include "filters/scout/ScoutLines.h"
#include "filters/scout/StackEnds.h"
#include "foundation/services/Throttle.h"
#include "frame/config/ConfigBase.h"
#include "interfaces/DataContainer.h"
#include "interfaces/GUIManager.h"

class ISeriesGrid;

// A view shows where the outermost slices of the other series beside it cut its image, and the slice that the
// user looks at. The lines go into the view's setting, which repaints it, when they differ from those that it
// has. Main thread only.
class TScoutService : public IRegisteredInterface,
                      private IGUIListener,
                      private IDataContainerEvents,
                      private IConfigChangeNotification
{
public:
    static constexpr char IID[] = "{3F5B0A52-8F0E-4D0C-9B1B-6A4E1C7F2D95}";

    explicit TScoutService(std::shared_ptr<TScoutFilter> filter);

    QString GetServiceName() const override { return QStringLiteral("Scout Lines"); }
    void Initialize() override;
    void Finalize() override;

private:
    bool FollowsUpdates() const override { return true; }
    void ActiveViewPortChanged(IViewPort*, IViewPort*) override { m_update.Request(); }
    void ViewsChanged(ISeriesArea&) override { m_update.Request(); }
    void InstanceAdded(const std::shared_ptr<TInstance>&, int) override { m_update.Request(); }
    void InstanceRemoved(const std::shared_ptr<TInstance>&, int) override { m_update.Request(); }
    void ConfigurationChanged(TConfigBase&, const QString&) override { m_update.Request(); }

    void UpdateAll();
    void UpdateGrid(const ISeriesGrid& grid);
    std::vector<CuttingSlice> CollectSlices(const ISeriesGrid& grid, const SliceFrame& focused);

    const std::shared_ptr<TScoutFilter> m_filter;
    TStackEnds m_ends;
    TThrottle m_update;
    std::vector<Subscription> m_subscriptions;
};
