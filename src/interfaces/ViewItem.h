// A displayed image, and the tile that shows it.
#pragma once

#include "interfaces/Buffers.h"
#include "interfaces/Filter.h"
#include "interfaces/Geometry.h"

#include <QCursor>
#include <QRect>
#include <QSize>

#include <optional>

class IDataItem;
class IImageItem;
class ISeriesArea;
class IUserEventsObserver;
class IViewPort;
class TTransformInfo;
class QPainter;
class QWidget;

enum class RenderResult
{
    Failed = 0,
    NoSize = 1,
    Busy = 2, // in use elsewhere: try again
    Done = 3,
    PixelsMissing = 5, // they were asked for: try again
    NothingToDo = 6,
    Destroying = 7
};

// Resolution in dots an inch by which drawings scale their texts and lines; this one stands for the monitor's
// own.
inline constexpr int kMonitorDPI = 75;

// One frame of a data item with everything that turns it into the picture on screen. Used by the GUI thread
// and the filter thread; whoever changes or renders it holds its lock.
class IViewItem
{
public:
    virtual ~IViewItem() = default;

    virtual int GetID() const = 0; // from 1
    virtual std::shared_ptr<IDataItem> GetDataItem() const = 0;
    virtual std::shared_ptr<IImageItem> GetImageItem() const = 0; // null when it shows no image
    virtual int GetFrameIndex() const = 0;
    virtual void SetFrameIndex(int frame) = 0; // past the last: the first; below 0: the last

    virtual IViewPort* GetViewPort() const = 0; // null in filters that work for FilterInto
    virtual void SetViewPort(IViewPort* viewPort) = 0;
    virtual ISeriesArea* GetOwner() const = 0;
    virtual void SetOwner(ISeriesArea* owner) = 0;
    virtual int GetSortKey() const = 0;
    virtual void SetSortKey(int key) = 0;

    virtual bool GetSelected() const = 0;
    virtual void SetSelected(bool selected) = 0;
    // Whether the user works on this view. The GUI manager sets it, any thread may ask.
    virtual bool IsViewPortActive() const = 0;
    virtual void SetViewPortActive(bool active) = 0;

    // The view's settings, one a filter.
    virtual IFilterSettingsList& GetFilterSettings() const = 0;
    std::shared_ptr<IFilterSetting> FindFilterSetting(std::string_view filterID) const
    {
        return GetFilterSettings().FindSetting(filterID);
    }

    // How image points lie on the screen; a snapshot that doesn't change any more. Never null.
    virtual std::shared_ptr<const TTransformInfo> GetTransformInfo() const = 0;
    virtual void SetTransformInfo(std::shared_ptr<const TTransformInfo> info) = 0;

    // A highlighted view shows one image pixel on one screen pixel at the next rendering, which clears the
    // mark.
    virtual bool GetHighlighted() const = 0;
    virtual void SetHighlighted(bool highlighted) = 0;
    // This mark does the same for radiographs that are smaller than the view, and is set in a new item.
    // Neither mark holds while FilterInto runs.
    virtual bool GetStateLoaded() const = 0;
    virtual void SetStateLoaded(bool loaded) = 0;

    // A change while the item is busy takes effect when it is unlocked.
    virtual QSize GetRenderSize() const = 0;
    virtual int GetRenderDPI() const = 0;
    virtual void SetRenderSize(QSize size, int dpi = kMonitorDPI) = 0;

    // Brings the back buffer up to date. Force renders an item without viewport too.
    virtual RenderResult Render(bool force = false) = 0;
    // Renders once into the caller's bitmap, with other settings when given, and leaves the view as it was.
    virtual RenderResult FilterInto(IBitmapBuffer& target, bool withDrawings,
        const std::vector<std::shared_ptr<IFilterSetting>>& settings = {}, int dpi = kMonitorDPI) = 0;
    // Drawings ask how they are to look. False while FilterInto draws for paper or a file.
    virtual bool IsForScreen() const = 0;
    virtual bool UsesFilterThread() const = 0;
    virtual bool IsUpToDate() const = 0;

    virtual void Paint(QPainter& painter) = 0; // in the viewport's paint event
    virtual void ViewPortChanged(IViewPort& viewPort) = 0;
    virtual void Invalidate() = 0;     // draws again from the first drawing filter on
    virtual void ReleaseMemory() = 0;  // when memory is short
    virtual void ReleaseBuffers() = 0; // the view left the screen

    virtual void Lock() = 0;
    virtual bool TryLock() = 0;
    virtual void Unlock() = 0;

    // These write and read the companion file of the image, which keeps the view's settings.
    virtual void SaveState() = 0;
    virtual void LoadState() = 0;

    // Ends the work of the view for good: afterwards it renders no more.
    virtual void InitDestroy() = 0;
    virtual bool IsDestroying() const = 0;
};

// A tile of a series area. Main thread only, but for Invalidate, which may come from any thread.
class IViewPort
{
public:
    virtual ~IViewPort() = default;

    virtual QWidget* GetWidget() = 0;
    virtual std::shared_ptr<IViewItem> GetViewItem() const = 0;
    virtual void SetViewItem(const std::shared_ptr<IViewItem>& item) = 0;
    virtual ISeriesArea* GetSeriesArea() const = 0; // null once detached
    virtual bool IsSeriesAreaConnected() const = 0; // belongs to a viewer window

    virtual bool GetActive() const = 0;
    virtual void SetActive(bool active) = 0;
    virtual bool GetSelected() const = 0;
    virtual void SetSelected(bool selected) = 0;
    virtual int GetIndex() const = 0;
    virtual QSize GetClientSize() const = 0;
    // The resolution for what is drawn on the image. It is lower where a print is shown smaller than it will
    // be.
    virtual int GetDPI() const { return kMonitorDPI; }

    virtual void Invalidate() = 0;
    virtual void SetFocus() = 0;
    virtual void SetCursor(const QCursor& cursor) = 0;
    virtual QCursor GetCursor() const = 0;

    virtual IUserEventsObserver& GetUserEvents() = 0;
};

// Makes view items for the data items it knows.
class IViewFactory : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{6862AF85-0EDE-46AE-9E16-E3EA3873719D}";

    virtual int Accepts(const IDataItem& item) const = 0; // above 0: can show it
    virtual std::shared_ptr<IViewItem> CreateViewItem(const std::shared_ptr<IDataItem>& item, int frame) = 0;
};
