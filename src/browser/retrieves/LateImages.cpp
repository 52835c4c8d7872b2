#include "browser/retrieves/LateImages.h"

#include "browser/retrieves/OpenCorrections.h"
#include "browser/sources/SourceThreads.h"
#include "data/container/DataContainer.h"
#include "data/container/LoadActions.h"
#include "data/container/SeriesConnection.h"
#include "data/container/StudyLoader.h"
#include "database/store/FoundImages.h"
#include "database/store/StoreChanges.h"
#include "foundation/identity/IDService.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Log.h"
#include "foundation/services/PluginServices.h"
#include "interfaces/FullPath.h"
#include "interfaces/Viewer.h"
#include "platform/MainThread.h"

#include <QTimer>

namespace {

using namespace std::chrono_literals;

constexpr std::chrono::seconds kRest = 1s;            // images come in quick succession
constexpr std::chrono::seconds kOthersInterval = 15s; // no other workstation tells what it has stored
constexpr std::chrono::seconds kLongestOpening = 60s;

struct OpenStudy
{
    QSet<QString> series; // as they are stored
    QString relation;     // to the patient's other studies
    int windowTag = -1;   // of the window that shows it
};

// Whoever its patient is now.
OpenStudy FindOpen(const TImageRecord& image, const ImageDatabase& database)
{
    const int study = GetIDService().GetStudyKey(image.studyInstanceUID);
    OpenStudy open;
    for (const auto& instance : GetDataContainer2().SelectInstances([&](const TInstance& known) {
             return known.GetKeys().study == study
                 && known.GetDataItem()->GetPictureFolder() == database.pictures;
         })) {
        const std::shared_ptr<IDataItem> item = instance->GetDataItem();
        const auto picture = Supports<IImageItem>(item);
        open.series.insert(picture ? picture->GetStoredSeriesInstanceUID() : item->GetSeriesInstanceUID());
        open.relation = item->GetStudyRelation();
        if (const auto connection = instance->GetSeries()->GetConnection())
            open.windowTag = connection->GetSeriesArea()->GetSeriesGrid()->GetOwner()->GetWindowTag();
    }
    return open;
}

std::vector<StoredImage> FindLater(
    const QString& condition, const TImageRecord& newest, const ImageDatabase& database)
{
    TSqlFilter filter;
    filter.Add(condition);
    filter.Add(QStringLiteral("inst.id > %1"), newest.instanceDBID);
    std::vector<StoredImage> images;
    for (const FoundImage& image : FindImages(filter, database))
        images.push_back({image.record, GetPaths().FindFullPath(image.file, true)});
    return images;
}

class TLateImages : private IStoreListener, public std::enable_shared_from_this<TLateImages>
{
public:
    TLateImages()
    {
        m_changes = AddStoreListener(this);
        m_soon.setSingleShot(true);
        m_soon.callOnTimeout([this] { Look(); });
        m_others.callOnTimeout([this] { Look(); });
        m_others.start(kOthersInterval);
    }
    void Follow(const TStudyTree& loaded, bool isSingleSeries);
    std::vector<OpenedStudy> GetOpened(const ImagedPatient& patient) const;

private:
    struct Followed : OpenedStudy
    {
        TImageRecord newest; // that is known
        std::chrono::steady_clock::time_point begin = std::chrono::steady_clock::now();
    };
    using Later = std::vector<std::vector<StoredImage>>; // of each followed one

    void ImagesChanged() override
    {
        if (!m_soon.isActive())
            m_soon.start(kRest);
    }
    void Look();
    void Take(const std::vector<Followed>& asked, const Later& later);
    bool Take(Followed& followed, const std::vector<StoredImage>& images);

    std::vector<Followed> m_followed;
    QTimer m_soon;
    QTimer m_others;
    bool m_isLooking = false;
    Subscription m_changes;
    TSourceThreads m_threads;
};

void TLateImages::Follow(const TStudyTree& loaded, bool isSingleSeries)
{
    std::map<QString, Followed> groups;
    for (const StoredImage& image : loaded.GetImages()) {
        const TImageRecord& record = image.record;
        const QString condition = isSingleSeries ? QStringLiteral("ser.id = %1").arg(record.seriesDBID)
                                                 : QStringLiteral("stud.id = %1").arg(record.studyDBID);
        Followed& group = groups[condition];
        if (group.condition.isEmpty())
            group.database = GetCurrentDatabase();
        group.condition = condition;
        if (record.instanceDBID > group.newest.instanceDBID)
            group.newest = record;
        group.series.insert(record.seriesInstanceUID);
    }
    for (auto& [condition, group] : groups) {
        std::erase_if(m_followed, [&](const Followed& former) {
            return former.condition == condition && former.database.file == group.database.file;
        });
        m_followed.push_back(std::move(group));
    }
}

std::vector<OpenedStudy> TLateImages::GetOpened(const ImagedPatient& patient) const
{
    std::vector<OpenedStudy> studies;
    for (const Followed& followed : m_followed) {
        const int study = GetIDService().GetStudyKey(followed.newest.studyInstanceUID);
        const auto images = GetDataContainer2().SelectInstances([&](const TInstance& image) {
            return image.GetKeys().study == study && IsSamePatient(PatientOf(*image.GetDataItem()), patient);
        });
        if (!images.empty())
            studies.push_back(followed);
    }
    return studies;
}

void TLateImages::Look()
{
    const std::vector<StudyOnDisplay> studies = FindStudiesOnDisplay();
    if (m_followed.empty() && studies.empty())
        return;
    if (std::exchange(m_isLooking, true))
        return ImagesChanged(); // after this look
    m_threads.Start(QStringLiteral("LateImages"),
        [self = weak_from_this(), followed = m_followed, studies](const std::stop_token& stop) {
            // First: later images come with the new names.
            const std::vector<CorrectedImage> corrected = FindCorrections(studies, stop);
            Later later;
            try {
                for (const Followed& each : followed)
                    later.push_back(FindLater(each.condition, each.newest, each.database));
            } catch (const std::exception& error) { // the next look may do better
                LogMessage(
                    {}, QStringLiteral("Database"), QString::fromUtf8(error.what()), LogLevel::Information);
                later.clear();
            }
            if (!stop.stop_requested())
                RunInMainThread([self, followed, later, corrected] {
                    const auto images = self.lock();
                    if (!images)
                        return;
                    Guarded([&] { ShowCorrections(corrected); });
                    Guarded([&] { images->Take(followed, later); });
                });
        });
}

void TLateImages::Take(const std::vector<Followed>& asked, const Later& later)
{
    m_isLooking = false;
    for (std::size_t i = 0; i < later.size(); ++i) {
        const auto known = std::ranges::find_if(m_followed, [&](const Followed& each) {
            return each.condition == asked[i].condition && each.begin == asked[i].begin;
        });
        if (known != m_followed.end() && !Take(*known, later[i]))
            m_followed.erase(known);
    }
}

// False when the study is closed.
bool TLateImages::Take(Followed& followed, const std::vector<StoredImage>& images)
{
    const OpenStudy open = FindOpen(followed.newest, followed.database);
    if (open.series.isEmpty()) // its first images may be on their way
        return std::chrono::steady_clock::now() - followed.begin < kLongestOpening;
    TImageRecord newest = followed.newest;
    std::vector<LoadItem> items;
    for (const auto& [record, path] : images) {
        const TDicomIdfrs identifiers = TDicomIdfrs::CreateForInstance(record.patientID, record.patientName,
            record.studyInstanceUID, record.seriesInstanceUID, record.sopInstanceUID);
        if (GetLoadActions().FindForIdentifiers(KeysOf(identifiers), true)) {
            ImagesChanged(); // those before it are still being loaded
            return true;
        }
        if (record.instanceDBID > newest.instanceDBID)
            newest = record;
        const bool wasClosed = followed.series.contains(record.seriesInstanceUID)
            && !open.series.contains(record.seriesInstanceUID);
        if (!wasClosed && !GetDataContainer2().FindInstance(identifiers)) // else it was made here
            items.push_back({.fileName = path->GetFullImagePath(),
                .thumbnailFileName = path->GetFullSmallPicPath(),
                .fullPath = path,
                .identity = {record.patientName, record.patientID, record.studyInstanceUID,
                    record.seriesInstanceUID, record.sopInstanceUID},
                .options = DataItemOption::FromStudyLoader | DataItemOption::NoHangingProtocol,
                .loaded = true,
                .studyRelation = open.relation});
    }
    for (LoadItem& item : items) {
        item.action = TLoadAction::CreateForFiles({item.fileName});
        item.action->SetWindowTag(open.windowTag);
        GetDataContainer2().GetDataLoader().Load(item);
    }
    followed.newest = newest;
    for (const StoredImage& image : images)
        followed.series.insert(image.record.seriesInstanceUID);
    return true;
}

std::shared_ptr<TLateImages> s_images;

}

void WatchOpenStudies()
{
    if (!s_images)
        s_images = std::make_shared<TLateImages>();
}

void FollowLateImages(const TStudyTree& loaded, bool isSingleSeries)
{
    WatchOpenStudies();
    s_images->Follow(loaded, isSingleSeries);
}

std::vector<OpenedStudy> GetOpenedStudies(const ImagedPatient& patient)
{
    return s_images ? s_images->GetOpened(patient) : std::vector<OpenedStudy>();
}

void StopLateImages()
{
    s_images.reset();
}
