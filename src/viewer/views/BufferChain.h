// The stages that turn a frame into the finished picture of a view.
#pragma once

#include "filters/framework/FilterCategoryMap.h"
#include "filters/framework/FilterSettingsList.h"
#include "interfaces/ViewItem.h"

#include <atomic>
#include <map>

// A picture that the caller wants to have besides the view's own.
struct RenderTarget
{
    IBitmapBuffer& bitmap;
    bool withDrawings;             // overlays, measurements and annotations too
    TFilterSettingsList& settings; // those of the view, or others
};

// Runs only from the first stage on whose output is out of date. The caller holds the view's lock.
class TBufferChain
{
public:
    explicit TBufferChain(IViewItem& view)
        : m_view(view)
        , m_map(std::make_shared<TFilterCategoryMap>())
        , m_settings(m_map)
    {
    }

    TFilterCategoryMap& GetCategoryMap() { return *m_map; }
    TFilterSettingsList& GetSettings() { return m_settings; }

    // Errors of filters are logged. After a failure there is no picture: the last one may be of another
    // frame. Drawings that fail are left out, and not tried again before something changes.
    RenderResult Filter();
    // Ends when the target is filled. The view keeps its last picture until it is rendered again.
    RenderResult FilterInto(const RenderTarget& target);
    bool HasPicture() const;
    bool IsUpToDate() const; // from any thread

    // All stages run again, keeping what they hold until it is replaced.
    void MarkChanged();
    // Lets the buffers go from that kind on.
    void InvalidateFromKind(std::string_view kind);

private:
    RenderResult Run(TFilterSettingsList& settings, const RenderTarget* target);
    RenderResult RunStages(
        IImageItem& image, TFilterSettingsList& settings, int first, const RenderTarget* target);
    bool RunStage(IImageItem& image, TFilterSettingsList& settings, const TFilterCategoryMap::Entry& stage,
        const RenderTarget* target, bool& filled);
    bool Apply(IImageItem& image, const TFilterCategoryMap::Entry& stage, IFilterSetting& setting);
    void Draw(IImageItem& image, const TFilterCategoryMap::Entry& stage, IFilterSetting& setting);
    void InvalidateWork(const TFilterSettingsList& settings);

    IViewItem& m_view;
    const std::shared_ptr<TFilterCategoryMap> m_map;
    TFilterSettingsList m_settings;
    std::map<std::string_view, QString> m_failedDrawings; // by filter: the failure that was last logged
    std::atomic<bool> m_isRunning = false; // a run removes the marks of changes before its picture is ready
};
