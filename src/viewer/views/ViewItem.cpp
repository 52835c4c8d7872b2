#include "viewer/views/ViewItem.h"

#include "foundation/ini/IniFile.h"
#include "foundation/services/PluginServices.h"
#include "interfaces/DataItem.h"
#include "platform/DataFolder.h"
#include "viewer/views/FilterThread.h"

#include <QGuiApplication>
#include <QScreen>

namespace {

std::atomic<int> lastID = 0;

bool HasLargeScreen()
{
    return std::ranges::any_of(QGuiApplication::screens(), [](const QScreen* screen) {
        const QSize size = screen->size();
        return (size.width() > 1200 && size.height() >= 1024)
            || (size.width() >= 1024 && size.height() > 1200);
    });
}

// Texts grow with the resolution that the settings name; on small screens that would leave no room for the
// image.
int MonitorDPI()
{
    static const int dpi = [] {
        const auto value = TIniFile::Load(DataPath(kDisplayIni))
                               .Value(QStringLiteral("DISPLAY_CHARACTERISTIC"), QStringLiteral("MonitorDPI"));
        const int configured = value.value_or(QString()).toInt();
        return configured > 0 && (configured <= 80 || HasLargeScreen()) ? configured : kMonitorDPI;
    }();
    return dpi;
}

}

TViewItem::TViewItem(std::shared_ptr<IDataItem> item, int frame)
    : m_id(++lastID)
    , m_chain(std::make_unique<TBufferChain>(*this))
    , m_frame(frame)
    , m_renderDPI(MonitorDPI())
    , m_item(std::move(item))
{
}

std::shared_ptr<IDataItem> TViewItem::GetDataItem() const
{
    const std::lock_guard lock(m_mutex);
    return m_item;
}

std::shared_ptr<IImageItem> TViewItem::GetImageItem() const
{
    return Supports<IImageItem>(GetDataItem());
}

void TViewItem::SetFrameIndex(int frame)
{
    if (frame == m_frame)
        return;
    const auto image = GetImageItem();
    if (!image)
        throw Exception(QStringLiteral("DataItem not supports IImageItem or not assigned."));

    const int count = image->GetFrameCount();
    const int next = frame < 0 ? count - 1 : frame < count ? frame : 0;
    image->AdoptBuffer(m_frame.exchange(next));
    image->LoadBuffer(next);
    m_chain->MarkChanged();
}

IViewPort* TViewItem::GetViewPort() const
{
    const std::lock_guard lock(m_mutex);
    return m_viewPort;
}

void TViewItem::SetViewPort(IViewPort* viewPort)
{
    {
        const std::lock_guard lock(m_mutex);
        if (viewPort == m_viewPort)
            return;
        m_viewPort = viewPort;
    }
    if (viewPort && viewPort->GetClientSize() != GetRenderSize())
        SetRenderSize(viewPort->GetClientSize(), kMonitorDPI);
}

void TViewItem::InvalidateViewPort()
{
    // A viewport leaves its view before it goes, which waits here.
    const std::lock_guard lock(m_mutex);
    if (m_viewPort)
        m_viewPort->Invalidate();
}

void TViewItem::SetSortKey(int key)
{
    if (m_sortKey.exchange(key) != key)
        ReleaseMemory();
}

std::shared_ptr<const TTransformInfo> TViewItem::GetTransformInfo() const
{
    const std::lock_guard lock(m_mutex);
    return m_transform;
}

void TViewItem::SetTransformInfo(std::shared_ptr<const TTransformInfo> info)
{
    const std::lock_guard lock(m_mutex);
    m_transform = std::move(info);
}

QSize TViewItem::GetRenderSize() const
{
    const std::lock_guard lock(m_mutex);
    return m_pendingShape ? m_pendingShape->size : m_renderSize;
}

void TViewItem::SetRenderSize(QSize size, int dpi)
{
    {
        const std::lock_guard lock(m_mutex);
        m_pendingShape = {size, dpi == kMonitorDPI ? MonitorDPI() : dpi};
    }
    if (TryLock())
        Unlock();
}

void TViewItem::ApplyPendingSize()
{
    bool changed = false;
    {
        const std::lock_guard lock(m_mutex);
        const auto shape = std::exchange(m_pendingShape, std::nullopt);
        if (!shape)
            return;
        changed = shape->size != m_renderSize;
        m_renderSize = shape->size;
        m_renderDPI = shape->dpi;
    }
    if (changed)
        InvalidateBuffers();
}

void TViewItem::Unlock()
{
    const auto isPending = [this] {
        const std::lock_guard lock(m_mutex);
        return m_pendingShape.has_value();
    };
    const bool resized = isPending();
    ApplyPendingSize();
    m_sync.EndWrite();
    if (resized)
        InvalidateViewPort();
    // Somebody may have found the view locked in between.
    if (isPending() && TryLock())
        Unlock();
}

RenderResult TViewItem::Render(bool force)
{
    if (m_destroying)
        return RenderResult::Destroying;
    if (GetRenderSize().isEmpty())
        return RenderResult::NoSize;
    if ((!GetViewPort() && !force) || IsUpToDate())
        return RenderResult::NothingToDo;
    if (!TryLock())
        return RenderResult::Busy;

    ApplyPendingSize();
    const RenderResult result = m_destroying ? RenderResult::Destroying : m_chain->Filter();
    Unlock();
    if (result == RenderResult::Done && UsesFilterThread())
        InvalidateViewPort(); // the others are being painted right now
    return result;
}

RenderResult TViewItem::FilterInto(IBitmapBuffer& target, bool withDrawings,
    const std::vector<std::shared_ptr<IFilterSetting>>& settings, int dpi)
{
    const QSize size(target.GetWidth(), target.GetHeight());
    if (size.isEmpty())
        return RenderResult::Failed;

    const ViewLock lock(*this);
    ApplyPendingSize();
    const RenderShape ownShape{GetRenderSize(), GetRenderDPI()};
    const auto ownTransform = GetTransformInfo();
    IFilterSettingsList& list = GetFilterSettings();
    std::vector<std::pair<std::string_view, std::shared_ptr<IFilterSetting>>> ownSettings;

    const auto show = [this](const RenderShape& shape) {
        {
            const std::lock_guard guard(m_mutex);
            m_renderSize = shape.size;
            m_renderDPI = shape.dpi;
        }
        InvalidateBuffers(); // also at the same size: the picture itself is another one
    };

    m_rendersForOthers = true;
    show({size, dpi == kMonitorDPI ? MonitorDPI() : dpi});
    for (const auto& setting : settings) {
        const std::string_view filter = setting->GetFilter().GetFilterID();
        ownSettings.emplace_back(filter, list.FindSetting(filter));
        list.PutSetting(setting);
    }

    const RenderTarget renderTarget{target, withDrawings};
    const RenderResult result = m_chain->Filter(&renderTarget);

    for (const auto& [filter, setting] : ownSettings) {
        if (setting)
            list.PutSetting(setting);
        else
            list.RemoveSetting(filter);
    }
    SetTransformInfo(ownTransform);
    show(ownShape);
    m_rendersForOthers = false;
    InvalidateViewPort();
    return result == RenderResult::NothingToDo ? RenderResult::Failed : result;
}

void TViewItem::InitDestroy()
{
    if (m_destroying.exchange(true))
        return;
    if (const auto thread = FindService<TFilterThreadV2>())
        thread->Remove(*this);
    SetViewPort(nullptr);

    const ViewLock lock(*this); // a running stage ends first
    m_chain->InvalidateFromKind({});
    m_owner = nullptr;
    const std::lock_guard guard(m_mutex);
    m_item.reset();
}
