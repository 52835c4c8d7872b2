// The stages that turn a frame into the finished picture of a view.
#pragma once

#include "filters/framework/FilterCategoryMap.h"
#include "filters/framework/FilterSettingsList.h"
#include "interfaces/ViewItem.h"

// A picture that the caller wants to have besides the view's own.
struct RenderTarget
{
    IBitmapBuffer& bitmap;
    bool withDrawings; // overlays, measurements and annotations too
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

    // With a target the run ends when the target is filled. Errors of filters are logged.
    RenderResult Filter(const RenderTarget* target = nullptr);

    // All stages run again, keeping what they hold until it is replaced.
    void MarkChanged();
    // Lets the buffers go from that kind on.
    void InvalidateFromKind(std::string_view kind);

private:
    RenderResult RunStages(IImageItem& image, int first, const RenderTarget* target);
    bool RunStage(
        IImageItem& image, const TFilterCategoryMap::Entry& stage, const RenderTarget* target, bool& filled);
    bool Apply(IImageItem& image, const TFilterCategoryMap::Entry& stage, IFilterSetting& setting);

    IViewItem& m_view;
    const std::shared_ptr<TFilterCategoryMap> m_map;
    TFilterSettingsList m_settings;
};
