/*
 * Keeps what a view needs whatever it shows, such as item, frame, viewport, size and buffer chain,
 * and runs its rendering. Render fetches the pixels, tries the lock, applies a pending size and
 * lets the chain filter. The mutex guards single fields for a moment, while the view's lock covers
 * the buffers for as long as somebody works on them. FilterInto draws into a foreign bitmap: its
 * thread becomes a guest, for which the getters return the guest's size, settings and transform
 * instead of the view's.
 */
#include "viewer/views/ViewItem.h"

#include "data/buffers/FilmFrames.h"
#include "filters/framework/FilterSetting.h"
#include "foundation/ini/IniFile.h"
#include "foundation/services/Log.h"
#include "foundation/services/PluginServices.h"
#include "interfaces/DataItem.h"
#include "platform/DataFolder.h"
#include "viewer/views/FilterThread.h"

#include <QFile>
#include <QGuiApplication>
#include <QScreen>

namespace {

std::atomic<int> lastID = 0;

// 1280 x 1024 and 1024 x 1280 are large, 1200 x 1024 is not.
bool HasLargeScreen()
{
    return std::ranges::any_of(QGuiApplication::screens(), [](const QScreen* screen) {
        const QSize size = screen->size();
        return (size.width() > 1200 && size.height() >= 1024)
            || (size.width() >= 1024 && size.height() > 1200);
    });
}

// Unless the settings name another resolution, letters on images grow with those of the desktop.
int MonitorDPI()
{
    // Worked out once for the whole run of the program; later changes of the file or the screen
    // have no effect on it.
    static const int dpi = [] {
        constexpr double kUsualDesktop = 96;
        const int configured = ReadMonitorDPI();
        const QScreen* screen = QGuiApplication::primaryScreen();
        const double scale = screen ? screen->logicalDotsPerInch() / kUsualDesktop : 1;
        // At a desktop resolution of 144 the scale is 1.5, and the default grows by half. A
        // configured value other than the default isn't scaled, but it is raised to the default if
        // it is lower.
        return configured == kMonitorDPI && scale > 1 ? qRound(kMonitorDPI * scale)
                                                      : std::max(configured, kMonitorDPI);
    }();
    return dpi;
}

}

int ReadMonitorDPI()
{
    const QString path = DataPath(kDisplayIni);
    const QString section = QStringLiteral("DISPLAY_CHARACTERISTIC");
    const QString key = QStringLiteral("MonitorDPI");
    if (!QFile::exists(path))
        return kMonitorDPI;
    try {
        const int dpi = TIniFile::Load(path).Value(section, key).value_or(QString()).toInt();
        // A value above 80 needs a large screen. One that is refused, missing or not a number,
        // which toInt turns into 0, is replaced by the default in the file as well. A file that
        // doesn't exist isn't created.
        if (dpi > 0 && (dpi <= 80 || HasLargeScreen()))
            return dpi;
        UpdateIniFile(path, [&](TIniFile& ini) { ini.SetValue(section, key, QString::number(kMonitorDPI)); });
    } catch (const std::exception& error) {
        LogError(QStringLiteral("TViewItem"), QString::fromUtf8(error.what()));
    }
    return kMonitorDPI;
}

TViewItem::TViewItem(std::shared_ptr<IDataItem> item, int frame)
    : m_id(++lastID)
    , m_chain(std::make_unique<TBufferChain>(*this))
    , m_frame(frame)
    , m_item(std::move(item))
    , m_shape{.dpi = MonitorDPI()}
{
    if (const auto image = GetImageItem())
        HoldFrame(image, frame);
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
    // Paging wraps around: with 10 frames, -1 becomes 9 and 10 becomes 0.
    const int next = frame < 0 ? count - 1 : frame < count ? frame : 0;
    const int former = m_frame.exchange(next);
    // In an image with a single frame each step wraps back to frame 0, and there is nothing to
    // load or render.
    if (next == former)
        return;
    image->AdoptBuffer(former);
    HoldFrame(image, next);
    if (!image->GetImageBuffer(next)) // frames of a film are often still in memory
        image->LoadBuffer(next);
    m_chain->MarkChanged();
}

void TViewItem::HoldFrame(const std::shared_ptr<IImageItem>& image, int frame)
{
    const auto films = image->IsMultiFrame() ? FindService<TFilmFrames>() : nullptr;
    if (films)
        m_filmFrame = films->HoldFrame(image, frame);
}

// Null for a thread that renders the view for print or export: that picture is in no viewport.
IViewPort* TViewItem::GetViewPort() const
{
    if (FindGuest())
        return nullptr;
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
    // Done after the mutex is released, since SetRenderSize takes it itself.
    if (viewPort && (viewPort->GetClientSize() != GetRenderSize() || viewPort->GetDPI() != kMonitorDPI))
        SetRenderSize(viewPort->GetClientSize(), viewPort->GetDPI());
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

IFilterSettingsList& TViewItem::GetFilterSettings() const
{
    Guest* guest = FindGuest();
    return guest ? guest->settings : m_chain->GetSettings();
}

std::shared_ptr<const TTransformInfo> TViewItem::GetTransformInfo() const
{
    if (const Guest* guest = FindGuest())
        return guest->transform;
    const std::lock_guard lock(m_mutex);
    return m_transform;
}

void TViewItem::SetTransformInfo(std::shared_ptr<const TTransformInfo> info)
{
    if (Guest* guest = FindGuest()) {
        guest->transform = std::move(info);
        return;
    }
    const std::lock_guard lock(m_mutex);
    m_transform = std::move(info);
}

QSize TViewItem::GetPictureSize() const
{
    if (const Guest* guest = FindGuest())
        return guest->shape.size;
    const std::lock_guard lock(m_mutex);
    return m_shape.size;
}

QSize TViewItem::GetRenderSize() const
{
    if (const Guest* guest = FindGuest())
        return guest->shape.size;
    const std::lock_guard lock(m_mutex);
    // A size that was asked for counts here before it is applied. With 800 x 600 pending over 640
    // x 480 this gives 800 x 600, while GetPictureSize still gives the 640 x 480 that the buffers
    // are made for.
    return m_pendingShape.value_or(m_shape).size;
}

int TViewItem::GetRenderDPI() const
{
    if (const Guest* guest = FindGuest())
        return guest->shape.dpi;
    const std::lock_guard lock(m_mutex);
    return m_pendingShape.value_or(m_shape).dpi;
}

void TViewItem::SetRenderSize(QSize size, int dpi)
{
    {
        const std::lock_guard lock(m_mutex);
        m_pendingShape = {size, dpi == kMonitorDPI ? MonitorDPI() : dpi};
    }
    // If the view is free, Unlock applies the size at once. If not, the holder's Unlock does, and
    // of several sizes set meanwhile the last one counts.
    if (TryLock())
        Unlock();
}

// Needs the view's lock, since it drops buffers. Returns true only when the shape differs from the
// present one; the same size asked for again costs no new rendering.
bool TViewItem::ApplyPendingSize()
{
    {
        const std::lock_guard lock(m_mutex);
        const auto shape = std::exchange(m_pendingShape, std::nullopt);
        if (!shape || std::exchange(m_shape, *shape) == *shape)
            return false;
    }
    InvalidateBuffers();
    return true;
}

void TViewItem::Unlock()
{
    // The size is applied while the lock is still held. The repaint is requested after EndWrite,
    // so that it can get the lock.
    const bool resized = ApplyPendingSize();
    m_sync.EndWrite();
    if (resized)
        InvalidateViewPort();

    // Somebody may have found the view locked in between.
    const auto isPending = [this] {
        const std::lock_guard lock(m_mutex);
        return m_pendingShape.has_value();
    };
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
    // Done before the lock is taken, so that loading doesn't keep others from the view.
    if (const RenderResult pixels = FetchPixels(); pixels != RenderResult::Done)
        return pixels;
    if (!TryLock())
        return RenderResult::Busy;
    if (!GetViewPort() && !force) { // it left the screen while its pixels were fetched
        Unlock();
        return RenderResult::NothingToDo;
    }

    // The size may have changed since the lock was last released; the filters would otherwise fill
    // buffers of the old size.
    ApplyPendingSize();
    const AutomaticChanges automatic;
    // Asked before filtering, because a failed run can cost the view its picture, and the viewport
    // then has to be painted anew.
    const bool hadPicture = m_chain->HasPicture();
    // InitDestroy may have begun since the first test, so the flag is read again under the lock.
    const RenderResult result = m_destroying ? RenderResult::Destroying : m_chain->Filter();
    Unlock();
    // Views that render while they are painted are being painted right now.
    const bool lostPicture = result == RenderResult::Failed && hadPicture;
    if (UsesFilterThread() && (result == RenderResult::Done || lostPicture))
        InvalidateViewPort();
    return result;
}

// Pixels may have been given up since the view asked to be rendered.
RenderResult TViewItem::FetchPixels()
{
    const auto image = GetImageItem();
    // InitDestroy takes the item away, so a view without an image is treated as one that is going.
    if (!image)
        return RenderResult::Destroying;
    const int frame = m_frame;
    if (image->GetImageBuffer(frame))
        return RenderResult::Done;
    image->LoadBuffer(frame);
    if (image->GetImageBuffer(frame))
        return RenderResult::Done;
    const TAcquisitionStatus status = image->GetAcquisitionStatus(frame);
    // The filter thread queues a view again for PixelsMissing but not for Failed, so a lasting
    // failure must not be reported as missing pixels.
    if (status == TAcquisitionStatus::acqUnloaded || status == TAcquisitionStatus::acqLoaded)
        return RenderResult::PixelsMissing; // another thread is decoding them
    if (UsesFilterThread())
        InvalidateViewPort(); // painting removes an image that can't be read
    return RenderResult::Failed;
}

RenderResult TViewItem::FilterInto(IBitmapBuffer& target, bool withDrawings,
    const std::vector<std::shared_ptr<IFilterSetting>>& settings, int dpi)
{
    const QSize size(target.GetWidth(), target.GetHeight());
    if (size.isEmpty())
        return RenderResult::Failed;
    if (const RenderResult pixels = FetchPixels(); pixels != RenderResult::Done)
        return pixels;

    const AutomaticChanges automatic;
    // Waits for the lock, whereas Render gives up with Busy.
    const ViewLock lock(*this);
    Guest guest{{size, dpi == kMonitorDPI ? MonitorDPI() : dpi}, m_chain->GetSettings(), GetTransformInfo()};
    for (const auto& setting : settings)
        guest.settings.PutSetting(setting);

    // The pointer is set before the thread ID and cleared after it, so that there is a guest for
    // as long as the ID is set.
    m_guest = &guest;
    m_guestThread = std::this_thread::get_id();
    const RenderResult result = m_chain->FilterInto({target, withDrawings, guest.settings});
    m_guestThread = std::thread::id();
    m_guest = nullptr;

    InvalidateViewPort();
    // Nothing to do would leave the caller without the picture it asked for, so it is reported as
    // a failure.
    return result == RenderResult::NothingToDo ? RenderResult::Failed : result;
}

void TViewItem::InitDestroy()
{
    // The flag is set before the view is taken from the queue: Enqueue refuses a view that is
    // being destroyed, so it can't be queued anew from there. Later calls return at once.
    if (m_destroying.exchange(true))
        return;
    if (const auto thread = FindService<TFilterThreadV2>())
        thread->Remove(*this);
    SetViewPort(nullptr);

    const ViewLock lock(*this); // a running stage ends first
    m_chain->InvalidateFromKind({});
    m_owner = nullptr;
    m_filmFrame.reset();
    std::shared_ptr<IDataItem> item; // destroyed after the mutex is free
    // Locals are destroyed in reverse order, so this guard has to be declared after the item.
    const std::lock_guard guard(m_mutex);
    item.swap(m_item);
}
