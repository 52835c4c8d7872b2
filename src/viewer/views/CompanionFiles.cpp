#include "viewer/views/CompanionFiles.h"

#include "data/container/LoadActions.h"
#include "data/container/TreeLevel.h"
#include "data/items/FollowFile.h"
#include "data/items/UnsavedScans.h"
#include "foundation/ini/IniFile.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Log.h"
#include "frame/config/folders/OnlineArchiveConfig.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataBase.h"
#include "interfaces/DataContainer.h"
#include "interfaces/DataItem.h"
#include "interfaces/FullPath.h"
#include "interfaces/SourceFile.h"
#include "interfaces/Viewer.h"
#include "platform/DataFolder.h"

#include <QDir>
#include <QFileInfo>

namespace {

using namespace std::chrono_literals;

constexpr int kDrawnInterval = 2000; // milliseconds: that much of a drawing may be lost in a power cut
// A window or a place is written when the user has found it. The slices of a series have a file each, and the
// disk has other work, too.
constexpr auto kRest = 2000ms;
constexpr auto kRestForEachFile = 20ms;

bool IsBelow(const QString& fileName, const QString& folder)
{
    const QString resolved = folder.contains(u'\\') ? ResolvePath(folder) : folder;
    return !folder.isEmpty() && fileName.startsWith(QDir::cleanPath(resolved) + u'/');
}

bool IsBelowArchive(const QString& fileName)
{
    return std::ranges::any_of(OnlineArchiveConfig().FindAllArchives(),
        [&](const TOnlineArchive& archive) { return IsBelow(fileName, archive.path); });
}

bool IsWanted(const IFilterSetting& setting, const IImageItem& image)
{
    const TGUIGeneralConfig& config = GUIConfig();
    const std::string_view filter = setting.GetFilter().GetFilterID();
    if (filter == filterid::Transformation && image.GetMammoView() != 0)
        return false; // mammograms lie as their layout wants
    if (IsUnsavedScan(image.GetFileName()))
        return true; // after a crash the user goes on with an unsaved scan
    if (filter == filterid::Measurements)
        return config.LoadUserMeasurements;
    if (filter == filterid::WindowLevel)
        return config.LoadUserWindowLevel;
    if (filter == filterid::Transformation)
        return config.LoadUserMoveZoom;
    return config.LoadUserMoveZoom || config.LoadUserWindowLevel;
}

// What the user doesn't want to come back isn't stored either: it would replace what nobody has read. New
// measurements join those of the file, though, and would be lost.
bool IsStored(const IFilterSetting& setting, const IImageItem& image)
{
    return IsMeasurement(setting) || IsWanted(setting, image);
}

bool IsWritten(Companion companion, const IImageItem& image)
{
    const TGUIGeneralConfig& config = GUIConfig();
    if (companion == Companion::Measurements)
        return !config.DoNotWriteMFiles;
    const QString modality = image.GetModality();
    const bool isSlice = modality == QLatin1String("CT") || modality == QLatin1String("MR");
    const bool isFirst = image.GetInstanceNumber() < 2;
    return !config.DoNotWritePFiles && (!config.OnlyWritePFilesForCTorMRFirstImage || !isSlice || isFirst);
}

Companion CompanionOf(const IFilterSetting& setting)
{
    return IsMeasurement(setting) ? Companion::Measurements : Companion::ViewSettings;
}

// Whether the item's file still holds it. A file that was written since the item was made is read again.
bool IsInFile(const IDataItem& item, const std::function<bool(const IDataItem& now)>& isSame)
{
    const auto* source = dynamic_cast<const ISourceFile*>(&item);
    if (!source || (source->IsIntact() && source->FindKept().isEmpty()))
        return true;
    const auto container = FindService<IDataContainer2>();
    if (!container || !QFileInfo::exists(item.GetFileName()))
        return false;
    const auto now = container->GetDataLoader().CreateDataItem(item.GetFileName());
    return now && isSame(*now);
}

// Another workstation may have moved the image to a disc meanwhile: then its file is gone, but not its study.
bool IsOnDisc(const IDataItem& item)
{
    const auto database = FindService<IDataBase>();
    return item.GetLoaded() && database && !QFileInfo::exists(item.GetFileName())
        && database->StudyExists({.studyInstanceUID = item.GetStudyInstanceUID()});
}

// Another workstation may have corrected whose image it is: it stays the one on which the user has drawn.
bool MayHaveCompanions(const IDataItem& item)
{
    return IsInFile(item, [&](const IDataItem& now) {
        return now.GetSOPInstanceUID() == item.GetSOPInstanceUID();
    }) || IsOnDisc(item);
}

}

bool IsStillInItsFile(const IDataItem& item)
{
    return IsInFile(item, [&](const IDataItem& now) {
        return KeysOf(TDicomIdfrs::CreateForItem(now)) == KeysOf(TDicomIdfrs::CreateForItem(item));
    });
}

std::optional<QString> CompanionPath(const IDataItem& item, Companion companion)
{
    const QFileInfo file(QDir::cleanPath(item.GetFileName()));
    if (IsUnsavedScan(file.filePath()))
        return file.path() + u'/' + CompanionFileName(file.fileName(), companion);
    const QString pictures = item.GetPictureFolder();
    const auto application = FindService<IApplication>();
    if (!application || pictures.isEmpty() || !IsImageFileName(file.fileName()))
        return {};
    const QString name = CompanionFileName(file.fileName(), companion);
    if (IsBelow(file.filePath(), pictures))
        return file.path() + u'/' + name;
    const bool isOnArchiveDisc = item.GetFullPath() && item.GetFullPath()->HasMediaInfo();
    if (isOnArchiveDisc || IsBelow(file.filePath(), application->GetOfflineCacheDir())
        || IsBelowArchive(file.filePath()))
        return pictures + ImageSubFolder(name) + name;
    return {};
}

TCompanionFiles::TCompanionFiles()
    : m_saveDrawn([this] { SaveSoon(Companion::Measurements); }, kDrawnInterval)
{
    m_rest.setSingleShot(true);
    m_rest.callOnTimeout([this] { Guarded([this] { SaveSoon(Companion::ViewSettings); }); });
}

void TCompanionFiles::Initialize()
{
    for (const auto& filter : TPluginServices::Instance().All<IFilter>())
        m_filters.push_back(filter->AddListener(this));
}

// What follows the pointer and what the program does by itself is no change of the user's.
void TCompanionFiles::FilterChanged(const std::shared_ptr<IFilterSetting>& setting)
{
    if (!setting || setting->GetUserRevision() <= m_lastRevision)
        return;
    m_lastRevision = setting->GetUserRevision();
    if (IsMeasurement(*setting))
        return m_saveDrawn.Request();
    m_lastChange.start();
    m_rest.start(kRest);
}

void TCompanionFiles::SaveSoon(Companion companion)
{
    int& written = m_written[companion];
    std::vector<Job> jobs;
    const auto collect = [&](const IViewItem& view) {
        const auto image = view.GetImageItem();
        FilterSettings settings = image ? GetChosenSettings(view) : FilterSettings();
        std::erase_if(settings, [&](const auto& setting) {
            const int revision = setting->GetUserRevision();
            return revision <= written || revision == setting->GetStoredRevision()
                || CompanionOf(*setting) != companion || !IsStored(*setting, *image);
        });
        if (settings.empty() || !IsWritten(companion, *image))
            return;
        if (const auto fileName = CompanionPath(*image, companion))
            jobs.push_back({*fileName, image, companion, settings, false});
    };
    const auto windows = FindService<IViewerWindows>();
    for (int i = 0; windows && i < windows->GetCount(); ++i) {
        const ISeriesGrid& grid = windows->GetWindow(i)->GetSeriesGrid();
        for (int area = 0; area < grid.GetSeriesAreaCount(); ++area)
            for (const auto& view : grid.GetSeriesArea(area)->GetViews())
                collect(*view);
    }
    if (companion == Companion::ViewSettings) {
        const std::chrono::milliseconds rest =
            kRestForEachFile * std::ssize(jobs) - std::chrono::milliseconds(m_lastChange.elapsed());
        if (rest > 0ms)
            return m_rest.start(rest);
    }
    written = m_lastRevision;
    for (Job& job : jobs)
        Enqueue(std::move(job));
}

void TCompanionFiles::Load(IViewItem& view)
{
    const auto image = view.GetImageItem();
    if (!image)
        return;
    const auto& last = image->LastViewSettings();
    std::map<Companion, std::optional<TIniFile>> files;
    const auto fileOf = [&](Companion companion) -> std::optional<TIniFile>& {
        const auto [place, isNew] = files.try_emplace(companion);
        if (isNew)
            place->second = ReadFile(*image, companion);
        return place->second;
    };

    for (const auto& setting : GetLastingSettings(view)) {
        const std::string_view filter = setting->GetFilter().GetFilterID();
        const auto left = std::ranges::find(
            last, filter, [](const auto& known) { return known->GetFilter().GetFilterID(); });
        if (left != last.end()) {
            const auto own = (*left)->Clone();
            own->SetActive((*left)->GetActive());
            view.GetFilterSettings().PutSetting(own);
        } else {
            // What the files had is among the last settings: the main thread doesn't wait for writing.
            const bool isRead = last.empty() && IsWanted(*setting, *image);
            auto* file = isRead ? &fileOf(CompanionOf(*setting)) : nullptr;
            if (!file || !*file || !ReadSetting(**file, view, *setting))
                continue;
            view.FindFilterSetting(filter)->MarkAsStored();
        }
        if (filter == filterid::Transformation)
            view.SetStateLoaded(false); // else a small radiograph would lose the size that the user chose
    }
}

std::optional<TIniFile> TCompanionFiles::ReadFile(const IDataItem& item, Companion companion)
{
    QStringList places;
    std::vector<Job> pending;
    if (const auto kept = CompanionPath(item, companion)) {
        places << *kept;
        // A series of slices has hundreds of files to be written: the user doesn't wait for the disk. What
        // measurements were written is remembered, so that they can't be written into two files.
        if (companion == Companion::Measurements)
            while (!GetPending(*kept).empty())
                WriteNext(*kept);
        pending = GetPending(*kept); // first: a job that is written in between comes twice, not never
        std::erase_if(pending,
            [&](const Job& job) { return job.image->GetSOPInstanceUID() != item.GetSOPInstanceUID(); });
    }
    // On patient discs the companions lie beside their images. On other discs a file of that name may be an
    // image.
    const QFileInfo image(item.GetFileName());
    if (const QString name = CompanionFileName(image.fileName(), companion); name != image.fileName())
        places << image.path() + u'/' + name;

    for (const QString& place : places) {
        try {
            const bool isThere = QFileInfo(place).isFile() && MayBeIniFile(place);
            if (!isThere && pending.empty())
                continue;
            TIniFile file = isThere ? TIniFile::Load(place) : TIniFile();
            for (const Job& job : std::exchange(pending, {}))
                ChangeSettings(file, job.settings, item.GetSOPInstanceUID());
            if (!BelongsToAnother(file, item.GetSOPInstanceUID()))
                return file;
        } catch (const std::exception& error) {
            LogWarning(GetServiceName(), QString::fromUtf8(error.what()));
        }
    }
    return {};
}

void TCompanionFiles::Save(const IViewItem& view, const FilterSettings& changed)
{
    const auto image = view.GetImageItem();
    if (!image)
        return;
    image->LastViewSettings() = GetChosenSettings(view);

    for (const Companion companion : {Companion::ViewSettings, Companion::Measurements}) {
        FilterSettings settings = changed;
        std::erase_if(settings, [&](const auto& setting) {
            return CompanionOf(*setting) != companion || !IsStored(*setting, *image);
        });
        const auto fileName = CompanionPath(*image, companion);
        if (!settings.empty() && fileName && IsWritten(companion, *image))
            Enqueue({*fileName, image, companion, settings});
    }
}

void TCompanionFiles::Enqueue(Job job)
{
    {
        const std::lock_guard lock(m_mutex);
        // The waiting job writes the settings as they are by then, so one is enough.
        const auto same = std::ranges::find_if(m_jobs, [&](const Job& waiting) {
            return waiting.image == job.image && waiting.fileName == job.fileName
                && waiting.settings == job.settings;
        });
        if (same != m_jobs.end()) {
            same->isLast |= job.isLast;
            return;
        }
        m_jobs.push_back(std::move(job));
    }
    m_worker.Enqueue(0);
}

void TCompanionFiles::Flush()
{
    while (WriteNext()) { }
}

std::vector<TCompanionFiles::Job> TCompanionFiles::GetPending(const QString& fileName) const
{
    const std::lock_guard lock(m_mutex);
    std::vector<Job> pending;
    if (m_beingWritten && m_beingWritten->fileName == fileName)
        pending.push_back(*m_beingWritten);
    std::ranges::copy_if(
        m_jobs, std::back_inserter(pending), [&](const Job& job) { return job.fileName == fileName; });
    return pending;
}

bool TCompanionFiles::WriteNext(const QString& fileName)
{
    const std::lock_guard writing(m_writing);
    Job job;
    {
        const std::lock_guard lock(m_mutex);
        const auto next = std::ranges::find_if(
            m_jobs, [&](const Job& waiting) { return fileName.isEmpty() || waiting.fileName == fileName; });
        if (next == m_jobs.end())
            return false;
        job = std::move(*next);
        m_jobs.erase(next);
        m_beingWritten = job;
    }
    Write(job);
    const std::lock_guard lock(m_mutex);
    m_beingWritten.reset();
    return true;
}

void TCompanionFiles::Write(const Job& job) const
{
    try {
        FollowFile(*job.image);
        const auto fileName = CompanionPath(*job.image, job.companion);
        if (fileName && MayHaveCompanions(*job.image))
            WriteSettings(*fileName, job.settings, job.image->GetSOPInstanceUID());
    } catch (const std::exception& error) {
        // Else the user would hear of a full disk with every line that he draws.
        (job.isLast ? LogError : LogWarning)(GetServiceName(), QString::fromUtf8(error.what()));
    }
}

// The user waits for the end of the program, and each file for the disk: many are written at once.
void TCompanionFiles::Finalize()
{
    constexpr std::size_t kThreads = 16;
    m_filters.clear();
    m_saveDrawn.Cancel();
    m_rest.stop();
    m_worker.Stop();
    std::map<QString, std::vector<Job>> byFile; // the jobs of one file stay in order
    for (Job& job : std::exchange(m_jobs, {}))
        byFile[job.fileName].push_back(std::move(job));

    std::mutex mutex;
    const auto write = [&] {
        while (true) {
            std::unique_lock lock(mutex);
            const auto next = byFile.empty() ? decltype(byFile)::node_type() : byFile.extract(byFile.begin());
            lock.unlock();
            if (!next)
                return;
            for (const Job& job : next.mapped())
                Write(job);
        }
    };
    const std::size_t threads = std::min(kThreads, byFile.size());
    std::vector<std::jthread> helpers;
    try {
        for (std::size_t i = 1; i < threads; ++i)
            helpers.emplace_back(write);
    } catch (const std::system_error&) { // the threads that could be started do the work
    }
    write();
}
