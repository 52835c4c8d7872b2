// A series on its way to the screen.
#pragma once

#include "data/container/PatientTree.h"
#include "data/container/ViewsList.h"

#include <map>

// Made by TSeries::Connect. It makes a view for each instance.
class TSeries2SAConnection : public ISeries2SAConnection,
                             public std::enable_shared_from_this<TSeries2SAConnection>
{
public:
    TSeries2SAConnection(const std::shared_ptr<TSeries>& series, ISeriesArea* area, bool active);

    TViewsList& GetViews() override { return m_views; }
    std::shared_ptr<TSeries> GetSeries() const override { return m_series.lock(); }
    ISeriesArea* GetSeriesArea() const override { return m_area; }
    bool GetActive() const override { return m_active; }
    void SetActive(bool active) override { m_active = active; }

    // The area shows this connection from now on.
    void Attach();
    // Leaves the area empty.
    void Detach();

    void AddSeriesViews();
    // Gives the view's index, or -1 when the instance gets none.
    int AddInstanceView(const TInstance& instance);
    // An instance that can't be shown leaves the place empty.
    void ReplaceView(const IViewItem& former, const TInstance& instance);

    // All views have the same setting from now on, also those that come later.
    void ShareSetting(const std::shared_ptr<IFilterSetting>& setting);

private:
    std::shared_ptr<IViewItem> MakeView(const TInstance& instance) const;
    void PlaceAsOthers(IViewItem& view) const;

    TViewsList m_views;
    std::weak_ptr<TSeries> m_series; // owns the connection
    ISeriesArea* m_area;
    bool m_active;
    std::map<std::string_view, std::shared_ptr<IFilterSetting>> m_shared; // the last setting of each filter
};

// Whether some registered view factory accepts the item. Raises when there are no factories.
bool CanBeViewed(const IDataItem& item);

// Lets the registered view factories make a view; the first that accepts the item is taken. Null when none
// does; raises when there are no factories.
std::shared_ptr<IViewItem> CreateViewItem(const std::shared_ptr<IDataItem>& item, int frame = 0);

// The view that its series has of an image, whether the user sees it now or pages to it. Null while no area
// shows the series.
std::shared_ptr<IViewItem> FindView(const TInstance& image);
std::shared_ptr<IViewItem> FindView(const IDataItem& image);
