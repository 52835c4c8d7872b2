/*
 * Shows one frame of an image by running filters over a chain of buffers and painting the last
 * one. Grey images pass from the raw buffer through a second 16-bit buffer to the overlay and the
 * back buffer; colour images start at the overlay. Paint first sees to the pixels, then renders at
 * once or hands the view to the filter thread, and draws the picture the back buffer holds. A
 * frame without pixels leads to another attempt, a note, a reload or the removal of the view.
 * Buffers asked back while the view is locked are released in Unlock.
 */
#include "viewer/views/DicomViewItem.h"

#include "data/container/LoadActions.h"
#include "data/container/TreeLevel.h"
#include "data/container/ViewsList.h"
#include "data/items/FollowFile.h"
#include "filters/framework/DualBuffer.h"
#include "filters/framework/FilterList.h"
#include "filters/framework/FilterSetting.h"
#include "foundation/identity/IDService.h"
#include "foundation/services/Log.h"
#include "foundation/texts/Texts.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataContainer.h"
#include "interfaces/DataItem.h"
#include "interfaces/ResourceCtrl.h"
#include "interfaces/SourceFile.h"
#include "platform/MainThread.h"
#include "viewer/ViewerTexts.h"
#include "viewer/views/CompanionFiles.h"
#include "viewer/views/FilterThread.h"

#include <QDeadlineTimer>
#include <QGuiApplication>
#include <QPainter>
#include <QTimer>

namespace {

constexpr int kLargeImage = 1024;  // pixels in either direction
constexpr int kRetryInterval = 20; // milliseconds
constexpr int kLongestWait = 100;  // milliseconds
constexpr QColor kNoteColour(150, 158, 172);

// Slices are small and paged through quickly: they are rendered while they are painted.
bool IsLarge(const IImageItem& image)
{
    const QString modality = image.GetModality();
    // One long side is enough: 2048 x 900 is large, 1024 x 1024 is not, and a CT or MR image is
    // not at any size.
    return modality != QLatin1String("CT") && modality != QLatin1String("MR")
        && std::max(image.GetWidth(), image.GetHeight()) > kLargeImage;
}

}

std::shared_ptr<TDicomViewItem> TDicomViewItem::Create(const std::shared_ptr<IDataItem>& item, int frame)
{
    const auto image = Supports<IImageItem>(item);
    if (!image)
        return nullptr;
    // The constructor is private, which rules out make_shared.
    const std::shared_ptr<TDicomViewItem> view(new TDicomViewItem(item, *image, frame));
    view->CreateBuffers();
    view->InitFilterSettings();
    return view;
}

// Size, colour and the use of the filter thread are taken from the image once and are const. The
// buffers made next depend on them, so an image of another kind needs a new view.
TDicomViewItem::TDicomViewItem(const std::shared_ptr<IDataItem>& item, const IImageItem& image, int frame)
    : TViewItem(item, frame)
    , m_imageSize(image.GetWidth(), image.GetHeight())
    , m_isColour(image.GetPixelDescription().IsColour())
    , m_usesFilterThread(IsLarge(image))
{
}

void TDicomViewItem::CreateBuffers()
{
    const auto make = [this](std::string_view kind, bool doubleBuffered, const char* name) {
        auto buffer = std::make_shared<TDualBuffer>(kind, doubleBuffered, QLatin1String(name));
        // The callback takes a bare pointer: a shared one would let the view keep itself alive
        // through its own buffers.
        buffer->SetOnAllocBuffer([this](IDualBuffer& sender) { return AllocBuffer(sender); });
        buffer->IncChangeCount(); // out of date until the first run
        return buffer;
    };
    // Each category is given the buffer it reads and the one it writes. Where both are the same,
    // its filters work in place; the first category has no source buffer and starts from the
    // image.
    TFilterCategoryMap& map = GetChain().GetCategoryMap();
    m_overlay = make(bufferkind::Overlay, false, "DCM - Overlay");
    m_backBuffer = make(bufferkind::BackBuffer, true, "DCM - BackBuffer");
    // Colour images have no 16-bit stages. Their m_raw and m_second16Bit stay null, which the code
    // that uses them has to allow for.
    if (m_isColour) {
        map.AddCategory(filtercategory::Transformation, nullptr, m_overlay);
    } else {
        m_raw = make(bufferkind::Raw, true, "DCM - 16Bit(RAW)");
        m_second16Bit = make(bufferkind::Second16Bit, true, "DCM - 16Bit2");
        map.AddCategory(filtercategory::RawFetch, nullptr, m_raw);
        map.AddCategory(filtercategory::Enhancement, m_raw, m_raw);
        map.AddCategory(filtercategory::Transformation, m_raw, m_second16Bit);
        map.AddCategory(filtercategory::WindowLevel, m_second16Bit, m_overlay);
    }
    map.AddCategory(filtercategory::Overlays, m_overlay, m_overlay);
    map.AddCategory(filtercategory::Annotations, m_overlay, m_overlay);
    map.AddCategory(filtercategory::FinalCopy, m_overlay, m_backBuffer);
}

void TDicomViewItem::InitFilterSettings()
{
    const AutomaticChanges automatic;
    for (const auto& filter : GetFilterList()->Filters())
        filter->StartSetting(*this);
}

void TDicomViewItem::LoadState()
{
    if (const auto files = FindService<TCompanionFiles>())
        files->Load(*this);
    // Taken after the load, so that settings just read from the files count as saved and are not
    // written back unchanged.
    m_savedRevisions.clear();
    for (const auto& setting : GetLastingSettings(*this))
        m_savedRevisions.push_back(setting->GetUserRevision());
}

void TDicomViewItem::SaveState()
{
    FilterSettings changed = GetChosenSettings(*this);
    // The list isn't kept by setting, so a revision has to stand for one state of one setting.
    // With 3 and 7 in the list, a chosen setting at 7 is left out and one at 9 is written.
    // Settings at revision 0 have already been dropped by GetChosenSettings.
    std::erase_if(changed, [this](const auto& setting) {
        return std::ranges::find(m_savedRevisions, setting->GetUserRevision()) != m_savedRevisions.end();
    });
    if (const auto files = FindService<TCompanionFiles>())
        files->Save(*this, changed);
    // An exception from Save skips this step, so the same settings are tried again at the next
    // save.
    for (const auto& setting : changed)
        m_savedRevisions.push_back(setting->GetUserRevision());
}

std::shared_ptr<IImgBuffer> TDicomViewItem::AllocBuffer(const IDualBuffer& buffer) const
{
    const auto allocator = GetBufferAllocator();
    // The raw buffer has the size of the image, the others that of the picture. For an image of
    // 3000 x 2000 in a viewport of 800 x 600, the raw buffer gets 3000 x 2000 and the rest 800 x
    // 600. Until a viewport has given a size, the picture size is empty and those buffers get no
    // memory.
    const QSize size = buffer.GetKind() == bufferkind::Raw ? m_imageSize : GetPictureSize();
    if (size.isEmpty())
        return nullptr;

    const bool is16Bit = &buffer == m_raw.get() || &buffer == m_second16Bit.get();
    const std::shared_ptr<IImgBuffer> memory = is16Bit
        ? allocator->AllocImgBuffer(size.width(), size.height(), 2)
        : allocator->AllocBitmapBuffer(size.width(), size.height());
    if (memory)
        memory->SetName(QStringLiteral("%1 (View %2)").arg(buffer.GetName()).arg(GetID()));
    return memory;
}

void TDicomViewItem::Paint(QPainter& painter)
{
    const auto image = GetImageItem();
    if (!image)
        return;
    if (!LoadPixels(*image))
        return PaintWithoutPixels(painter, *image);

    if (!IsUpToDate()) {
        if (!m_usesFilterThread) {
            // Busy means that the lock is held elsewhere. Painting doesn't wait for it but comes
            // back after kRetryInterval.
            if (Render() == RenderResult::Busy)
                PaintAgainSoon();
        } else if (const auto thread = FindService<TFilterThreadV2>())
            thread->Enqueue(shared_from_this()); // meanwhile the last picture stays
    }
    // Before the first finished run there is no picture to read, and nothing is drawn.
    if (const BufferReader picture(*m_backBuffer); picture)
        if (auto* bitmap = Supports<IBitmapBuffer>(picture.Get()))
            painter.drawImage(0, 0, bitmap->GetImage());
}

// Tells whether the pixels of the frame are in memory by the end of the call. A small image is
// loaded here, which may hold up the painting for a moment. A large one is asked for only when it
// is unloaded or could not be accessed; in any other state the call just reports.
bool TDicomViewItem::LoadPixels(IImageItem& image)
{
    const int frame = GetFrameIndex();
    if (image.GetImageBuffer(frame))
        return true;
    const TAcquisitionStatus status = image.GetAcquisitionStatus(frame);
    if (!m_usesFilterThread || status == TAcquisitionStatus::acqUnloaded
        || status == TAcquisitionStatus::acqAccessFailure) {
        QGuiApplication::setOverrideCursor(Qt::WaitCursor);
        image.LoadBuffer(frame);
        // Where it is being decoded ahead a slice is there in a moment; a black one in between would flash.
        const QDeadlineTimer deadline(kLongestWait);
        // Large images don't wait here. For small ones the loop ends when the pixels are there,
        // when nobody is working on them any longer, or after about 100 ms; then
        // PaintWithoutPixels takes over.
        while (!m_usesFilterThread && !image.GetImageBuffer(frame) && image.IsUnderway(frame)
            && !deadline.hasExpired()) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            image.LoadBuffer(frame);
        }
        QGuiApplication::restoreOverrideCursor();
    }
    return image.GetImageBuffer(frame) != nullptr;
}

// The other frames of a film are still worth seeing. Where a file can't be read, its medium may come back:
// nobody shall take a series for whole that lacks images.
void TDicomViewItem::PaintWithoutPixels(QPainter& painter, const IImageItem& image)
{
    const int frame = GetFrameIndex();
    const TAcquisitionStatus status = image.GetAcquisitionStatus(frame);
    // A frame that is merely late is no failure, so this test stands before m_failedFrame is set
    // and anything is logged.
    if (image.IsUnderway(frame))
        return PaintAgainSoon();
    // Repeated paints of the same failed frame log it once: frames 4, 4, 5 give two entries, but
    // 4, 5, 4 give three, since only the last one is remembered. The initial -1 lets frame 0 be
    // logged too.
    if (std::exchange(m_failedFrame, frame) != frame) {
        LogFailure(image, status);
        m_isReloaded = m_isReloaded || ReloadChangedImage(*GetImageItem());
    }
    // Once a reload has been started, neither a note nor a removal may follow, as the new image is
    // to take this place.
    if (m_isReloaded)
        return;
    const bool isUnreadable = status == TAcquisitionStatus::acqAccessFailure;
    if (!image.IsMultiFrame() && !isUnreadable)
        return RemoveFailedInstance(image);

    // Frame indexes start at 0 and the note counts from 1, so index 4 is called frame 5.
    QString note = Text(isUnreadable ? text::FrameNotRead : text::FrameNotDecoded).arg(frame + 1);
    if (!image.IsMultiFrame())
        note = Text(text::ImageUnreadable).arg(image.GetInstanceNumber());
    painter.setPen(kNoteColour);
    painter.drawText(QRect(QPoint(), GetRenderSize()), Qt::AlignCenter | Qt::TextWordWrap, note);
}

void TDicomViewItem::PaintAgainSoon()
{
    // The weak pointer lets the view be destroyed while the timer runs; the timer then does
    // nothing.
    QTimer::singleShot(kRetryInterval, [view = weak_from_this()] {
        if (const auto self = std::static_pointer_cast<TDicomViewItem>(view.lock()))
            self->InvalidateViewPort();
    });
}

void TDicomViewItem::LogFailure(const IImageItem& image, TAcquisitionStatus status)
{
    LogError(QStringLiteral("DataLoader"),
        (status == TAcquisitionStatus::acqAccessFailure ? QStringLiteral("Unable to access Pixeldata. (")
                                                        : QStringLiteral("Unable to decode Pixeldata. ("))
            + image.GetFileName() + ')');
}

// The image's file was written again, perhaps corrected, or has gone to an archive. The image is read anew
// and takes the place of this one; what another image has put under the name is not shown.
bool TDicomViewItem::ReloadChangedImage(IImageItem& image)
{
    FollowFile(image);
    const auto* source = dynamic_cast<const ISourceFile*>(&image);
    const auto container = FindService<IDataContainer2>();
    // Without a reload the caller goes on to its note or to the removal of the view. That also
    // happens when the source is still intact, since reading the same file again would change
    // nothing.
    if (!container || !source || source->IsIntact() || !IsStillInItsFile(image))
        return false;
    container->GetDataLoader().Load({.fileName = image.GetFileName(),
        .action = TLoadAction::CreateForFiles({image.GetFileName()}),
        .options = image.GetOptions(),
        .loaded = image.GetLoaded()});
    return true;
}

// The view is being painted: it goes afterwards.
void TDicomViewItem::RemoveFailedInstance(const IImageItem& image)
{
    // The key is made now because it needs the image. The view is held weakly, and its owner and
    // connection are looked up only when the call runs, since each of them may be gone by then.
    RunInMainThread(
        [view = weak_from_this(), key = GetIDService().GetInstanceKey(image.GetSOPInstanceUID())] {
            const auto self = view.lock();
            const auto connection = self && self->GetOwner() ? self->GetOwner()->GetConnection() : nullptr;
            if (connection)
                connection->GetViews().RemoveViewByKey(key);
        });
}

void TDicomViewItem::ViewPortChanged(IViewPort& viewPort)
{
    // This only notes the size; it takes effect under the view's lock, at the latest when the
    // present holder unlocks.
    SetRenderSize(viewPort.GetClientSize(), viewPort.GetDPI());
}

void TDicomViewItem::PixelsChanged()
{
    // Marked before the repaint is requested, so that Paint finds the chain out of date and
    // renders again.
    GetChain().MarkChanged();
    InvalidateViewPort();
}

void TDicomViewItem::Invalidate()
{
    m_overlay->IncChangeCount();
    InvalidateViewPort();
}

void TDicomViewItem::InvalidateBuffers()
{
    // Starts at the first buffer that has the size of the picture. The raw buffer has the size of
    // the image and stays valid when the viewport is resized.
    GetChain().InvalidateFromKind(m_isColour ? bufferkind::Overlay : bufferkind::Second16Bit);
}

void TDicomViewItem::ReleaseMemory()
{
    const auto resources = FindService<IResourceCtrl>();
    // A view that is in use keeps its memory: the lock is tried, not waited for.
    if (!resources || resources->GetMemoryLoad() <= 95 || !TryLock())
        return;
    if (const auto image = GetImageItem()) {
        image->AdoptBuffer(GetFrameIndex());
        image->ClearBufferIntf(GetFrameIndex());
    }
    GetChain().InvalidateFromKind({});
    Unlock();
}

void TDicomViewItem::ReleaseBuffers()
{
    // Set before the lock is tried. The other way round, a holder that unlocks between the two
    // steps would miss the request, and the buffers would stay.
    m_isReleasePending = true;
    if (!TryLock())
        return; // whoever holds the lock releases them in Unlock
    // Called directly, as Unlock releases only for a view without a viewport.
    ReleasePendingBuffers();
    Unlock();
}

void TDicomViewItem::Unlock()
{
    if (!GetViewPort()) // else it is on the screen again
        ReleasePendingBuffers();
    TViewItem::Unlock();
    // A request whose TryLock failed after the release above is still pending here, so the lock is
    // taken once more for it. The repetition ends because ReleasePendingBuffers clears the flag.
    if (m_isReleasePending && !GetViewPort() && TryLock())
        Unlock(); // it left the screen in between
}

void TDicomViewItem::ReleasePendingBuffers()
{
    // The exchange lets one caller take the request; later ones find nothing to do.
    if (!m_isReleasePending.exchange(false))
        return;
    // Given up for large images too. Colour images have no raw buffer.
    if (m_raw && m_raw->HasImage())
        m_raw->Invalidate();
    if (!m_usesFilterThread) // the picture of a large image would take long to come back
        InvalidateBuffers();
}
