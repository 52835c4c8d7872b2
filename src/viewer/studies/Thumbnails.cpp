/*
 * Draws pictures of loaded items and writes JPEG files for stored series, both on one worker
 * thread of low priority. Draw and changes by the user queue jobs with an item, MakeFile those
 * with file names; Run passes each to DrawItem or WriteFile and queues it again when the image
 * isn't ready. Show assigns the picture, then tells the listeners in the main thread. Callers of
 * MakeFile and the worker share m_files and m_checked under m_mutex; m_shown and m_changed have no
 * lock and belong to the main thread.
 */
#include "viewer/studies/Thumbnails.h"

#include "data/container/DataContainer.h"
#include "data/container/SeriesConnection.h"
#include "data/container/ViewsList.h"
#include "data/items/SmallPic.h"
#include "foundation/files/CommitFile.h"
#include "foundation/identity/IDService.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/PluginServices.h"
#include "interfaces/FullPath.h"
#include "interfaces/Viewer.h"
#include "platform/MainThread.h"

#include <QDir>
#include <QFileInfo>
#include <QImageReader>

#include <set>

namespace {

using namespace std::chrono_literals;

constexpr int kUsualSize = 150;
constexpr int kUsualQuality = 90;
// The tenth failure ends it, so an image gets nine pauses of 50 ms at most, 450 ms in all.
constexpr int kMostTries = 10;
constexpr std::chrono::milliseconds kPause = 50ms; // before an image that isn't ready is tried again
constexpr std::chrono::milliseconds kRest = 500ms; // without a change by the user

bool IsFirstOfSeries(const QString& imageFile)
{
    return imageFile.endsWith(QLatin1String(".001"));
}

// The folder may be older than the database, or younger. A thumbnail that names no series is one that an
// older version has made of the first image.
bool IsThumbnailOf(const QString& series, const QString& thumbnailFile, const QString& imageFile)
{
    const QString named = QImageReader(thumbnailFile).text(kThumbnailSeries);
    return named.isEmpty() ? !IsFirstOfSeries(imageFile) : named == series;
}

// A stored image begins anew; one that isn't stored yet shows what the user has made of it.
FilterSettings SettingsOf(const TInstance& image)
{
    IDataItem& item = *image.GetDataItem();
    if (!IsUnsaved(item))
        return {};
    const auto view = FindView(image);
    return SettingsForSmallPic(view ? GetLastingSettings(*view) : item.LastViewSettings());
}

// An item that can't hold a thumbnail counts as having one, so that no job is queued for it.
bool HasThumbnail(const IDataItem& item)
{
    const auto* picture = dynamic_cast<const ISmallPic*>(&item);
    return !picture || !picture->IsEmpty();
}

}

// -1 gives 90; other values are clamped, so 5 becomes 10 and 250 becomes 100. m_worker is the last
// member: the mutex, tables and factories that its thread uses are built before it and outlive it.
TThumbnails::TThumbnails(int size, int quality)
    : m_quality(quality == -1 ? kUsualQuality : std::clamp(quality, 10, 100))
    , m_worker(
          QStringLiteral("Thumbnails"), [this](Job& job, const std::stop_token& stop) { Run(job, stop); },
          WorkerPriority::Low)
{
    SetThumbnailSize(size == -1 ? kUsualSize : size);
    m_settled.setSingleShot(true);
    m_settled.setInterval(kRest);
    m_settled.callOnTimeout([this] { Guarded([this] { RenewChanged(); }); });
}

TThumbnails::~TThumbnails()
{
    Finalize();
}

void TThumbnails::Initialize()
{
    if (const auto gui = FindService<IGUIManager>())
        m_gui = gui->AddObserver(this);
}

void TThumbnails::Finalize()
{
    // The sources of new jobs end before the worker: first the observer that starts the timer,
    // then the timer that queues renewals. The destructor comes here again, so each step must bear
    // a second call.
    m_gui.End();
    m_settled.stop();
    m_worker.Stop();
}

// Series that were stored before there were thumbnails get theirs when they are looked at.
void TThumbnails::MakeFileOf(const IDataItem& item)
{
    const auto path = item.GetLoaded() ? item.GetFullPath() : nullptr;
    const auto folder = path ? path->GetSearchPath() : nullptr;
    if (folder && folder->GetFlag() && IsFirstOfSeries(path->GetFileName()))
        MakeFile(path->GetFullImagePath(), path->GetFullSmallPicPath());
}

void TThumbnails::DropUnseen(const std::vector<std::weak_ptr<TInstance>>& former)
{
    // m_shown already holds the new list here. If A and B were shown and now B and C are, A is
    // cleared unless another asker still shows it.
    std::set<std::shared_ptr<TInstance>> seen;
    for (const auto& [asker, images] : m_shown)
        for (const auto& image : images)
            seen.insert(image.lock());
    for (const auto& one : former)
        if (const auto image = one.lock(); image && !seen.contains(image))
            if (const auto& item = image->GetDataItem();
                Supports<IImageItem>(item)) // only thumbnails of images can be drawn anew
                if (const auto picture = Supports<ISmallPic>(item))
                    picture->Clear();
}

void TThumbnails::Draw(const void* asker, const std::vector<std::shared_ptr<TInstance>>& images)
{
    // File jobs and renewals carry no asker and stay in the queue.
    m_worker.RemoveIf([=](const Job& job) { return job.asker == asker; });
    DropUnseen(std::exchange(m_shown[asker], {images.begin(), images.end()}));
    if (images.empty())
        m_shown.erase(asker);
    // Each job goes to the front, so A, B, C are queued from the back for A to be drawn first. The
    // settings are read here, not in the worker, so a waiting job keeps those of this moment.
    for (auto image = images.rbegin(); image != images.rend(); ++image)
        if (const auto& item = (*image)->GetDataItem(); !HasThumbnail(*item)) {
            m_worker.EnqueueFirst({.item = item, .settings = SettingsOf(**image), .asker = asker});
            MakeFileOf(*item);
        }
}

void TThumbnails::MakeFile(const QString& imageFile, const QString& thumbnailFile)
{
    {
        const std::lock_guard lock(m_mutex);
        const bool isRight = m_checked.contains(thumbnailFile) && QFileInfo::exists(thumbnailFile);
        if (isRight || QFileInfo::exists(m_files.value(thumbnailFile)))
            return;
        m_files[thumbnailFile] = imageFile; // in place of an image file that was deleted meanwhile
    }
    m_worker.Enqueue({.imageFile = imageFile, .thumbnailFile = thumbnailFile});
}

// The user may have turned to another series before the changes have settled.
void TThumbnails::ActiveSettingsChanged()
{
    const auto gui = FindService<IGUIManager>();
    const ISeriesArea* area = gui ? gui->GetFocusedSeriesArea() : nullptr;
    const auto connection = area ? area->GetConnection() : nullptr;
    if (const auto series = connection ? connection->GetSeries() : nullptr)
        m_changed.push_back(series);
    // Each change starts the time anew: after changes at 0 and 300 ms the thumbnails are renewed
    // at 800 ms.
    m_settled.start();
}

void TThumbnails::RenewChanged()
{
    std::set<std::shared_ptr<TSeries>> changed;
    for (const auto& series : std::exchange(m_changed, {}))
        changed.insert(series.lock());
    for (const auto& series : changed)
        if (series)
            Renew(*series);
}

// A change may reach all images of a series. Those that have no thumbnail now get it when it is looked at.
void TThumbnails::Renew(const TSeries& series)
{
    for (const auto& image : series.GetReadAccess()) {
        const auto& item = image->GetDataItem();
        if (!IsUnsaved(*item) || !HasThumbnail(*item))
            continue;
        // A waiting job would draw older settings. The new one has no asker, so a later Draw
        // doesn't take it out.
        m_worker.RemoveIf([&](const Job& job) { return job.item == item; });
        m_worker.Enqueue({.item = item, .settings = SettingsOf(*image), .isRenewed = true});
    }
}

void TThumbnails::Run(Job& job, const std::stop_token& stop)
{
    try {
        if (job.item)
            DrawItem(job);
        else
            WriteFile(job);
    } catch (const ERenderLater& error) {
        if (++job.tries >= kMostTries || stop.stop_requested())
            return GiveUp(job, error.Message());
        std::this_thread::sleep_for(kPause);
        // The job keeps its count of tries, and its entry in m_files stays, so MakeFile doesn't
        // queue the same thumbnail twice meanwhile.
        return m_worker.Enqueue(job);
    } catch (const std::exception& error) {
        return GiveUp(job, QString::fromUtf8(error.what()));
    }
    Forget(job);
}

void TThumbnails::DrawItem(const Job& job)
{
    if (job.isRenewed || !HasThumbnail(*job.item))
        Show(job.item, RenderSmallPic(job.item, job.settings));
}

void TThumbnails::Show(const std::shared_ptr<IDataItem>& item, const QImage& picture)
{
    if (const auto thumbnail = Supports<ISmallPic>(item))
        thumbnail->Assign(picture);
    // The thumbnails may be gone when the main thread gets to this, so only a weak pointer is
    // kept; the item is held until the listeners have been told.
    RunInMainThread([self = weak_from_this(), item] {
        if (const auto thumbnails = self.lock())
            thumbnails->m_listeners.Notify(
                [&](IThumbnailListener& listener) { listener.ThumbnailChanged(*item); });
    });
}

void TThumbnails::WriteFile(const Job& job)
{
    if (!QFileInfo::exists(job.imageFile))
        return;
    const auto item = m_factories.CreateItem({.fileName = job.imageFile}, FactoryLookup::Scope::Usual);
    if (!item)
        throw Exception(QStringLiteral("It holds no image."));
    const QString series = StripSeriesUIDSuffix(item->GetSeriesInstanceUID());
    const auto checked = qScopeGuard([&] {
        const std::lock_guard lock(m_mutex);
        m_checked.insert(job.thumbnailFile);
    });
    if (QFileInfo::exists(job.thumbnailFile) && IsThumbnailOf(series, job.thumbnailFile, job.imageFile))
        return;
    QImage picture = RenderSmallPic(item);
    // Written into the JPEG as text, where IsThumbnailOf reads it the next time.
    picture.setText(kThumbnailSeries, series);
    QDir().mkpath(QFileInfo(job.thumbnailFile).path());
    // The data goes to a temporary file first and takes the final name only on commit, so a failed
    // write leaves the former thumbnail as it was.
    QSaveFile file(job.thumbnailFile);
    if (!file.open(QFile::WriteOnly) || !picture.save(&file, "JPEG", m_quality) || !CommitFile(file))
        throw Exception(
            QStringLiteral("Can't write the file %1: %2").arg(job.thumbnailFile, file.errorString()));
    if (!QFileInfo::exists(job.imageFile)) // deleted meanwhile: nobody else would delete its thumbnail
        QFile::remove(job.thumbnailFile);
}

void TThumbnails::GiveUp(const Job& job, const QString& reason)
{
    LogSmallPicError(job.item ? job.item->GetFileName() : job.imageFile, reason);
    if (job.item && !job.isRenewed) // the former picture is better than none
        Show(job.item, GetFailurePicture());
    Forget(job);
}

void TThumbnails::Forget(const Job& job)
{
    const std::lock_guard lock(m_mutex);
    // MakeFile may have entered another image for this thumbnail meanwhile. If b.001 has taken the
    // place of a.001, the end of the job for a.001 must leave the entry of b.001.
    if (m_files.value(job.thumbnailFile) == job.imageFile)
        m_files.remove(job.thumbnailFile);
}
