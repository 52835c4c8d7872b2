// What the user is working on: the active viewport, and who follows it.
#pragma once

#include "interfaces/RegisteredInterface.h"
#include "interfaces/UserEvents.h"
#include "platform/ObserverList.h"

#include <memory>
#include <vector>

class ISeriesArea;
class IViewItem;
class IViewPort;
class IViewerWindow;

// What the user worked on at one moment. It never changes, so any thread may keep it. Area and window are for
// comparisons there: they may be gone by then.
struct ActiveView
{
    std::weak_ptr<IViewItem> view;
    ISeriesArea* area = nullptr;
    IViewerWindow* window = nullptr;
};

class IGUIListener
{
public:
    virtual ~IGUIListener() = default;

    // Old and new are the same viewport when it shows another view or frame now; either may be null.
    virtual void ActiveViewPortChanged(IViewPort* /*oldViewPort*/, IViewPort* /*newViewPort*/) { }
    // Settings of the active view changed, or a filter was switched on or off. Bursts are told now and then,
    // and once they have ended.
    virtual void ActiveSettingsChanged() { }
    // A series area has placed its views anew, or shows another frame of one that isn't active.
    virtual void ViewsChanged(ISeriesArea& /*area*/) { }
    // Whether the listener wants to hear of each step while a series area pages through images. Others only
    // hear of the image on which it comes to rest.
    virtual bool FollowsUpdates() const { return false; }
};

class IGUIManager : public IRegisteredInterface, public IUserEvents
{
public:
    static constexpr char IID[] = "{9C557D31-0B1F-4E88-88B8-869B0473AA77}";

    virtual void SetActiveViewPort(IViewPort* viewPort) = 0;
    virtual IViewPort* GetActiveViewPort() const = 0;
    virtual std::shared_ptr<IViewItem> GetActiveViewItem() const = 0;
    virtual ISeriesArea* GetActiveSeriesArea() const = 0;
    virtual std::shared_ptr<const ActiveView> GetActive() const = 0; // from any thread; never null

    // These are null when the active viewport belongs to no viewer window, as in a print preview.
    virtual IViewPort* GetFocusedViewPort() const = 0;
    virtual std::shared_ptr<IViewItem> GetFocusedViewItem() const = 0;
    virtual ISeriesArea* GetFocusedSeriesArea() const = 0;

    // Selected or active view items, of one area, one window or all windows. They may belong to several
    // patients: for what goes to one of them there is frame/gui/PatientViews.h.
    virtual std::vector<std::shared_ptr<IViewItem>> CollectViewItems(bool onlySelected = true) const = 0;
    virtual std::vector<std::shared_ptr<IViewItem>> CollectViewItems(
        ISeriesArea& area, bool onlySelected = true) const = 0;
    virtual std::vector<std::shared_ptr<IViewItem>> CollectViewItems(
        IViewerWindow& window, bool onlySelected = true) const = 0;

    // Between the two calls a new active viewport isn't announced.
    virtual int BeginUpdate() = 0;
    virtual int EndUpdate() = 0;

    virtual Subscription AddObserver(IGUIListener* listener) = 0;
    virtual void NotifyViewsChanged(ISeriesArea& area) = 0;
};
