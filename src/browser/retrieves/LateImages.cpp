/*
 * Completes and corrects studies on display while the image database changes. A single
 * TLateImages, made on first use, notes what was opened and which image rows were known then.
 * Store notifications and two timers lead to Look, which hands copies of that state to a worker
 * thread for the queries. The answer returns to the main thread, where corrections are shown, late
 * images are loaded and deletions are told. Just one look runs at a time, and its answer is
 * matched with the list again, as the user may have opened or closed studies meanwhile.
 */
#include "browser/retrieves/LateImages.h"

#include "browser/BrowserTexts.h"
#include "browser/retrieves/OpenCorrections.h"
#include "browser/sources/SourceThreads.h"
#include "data/container/DataContainer.h"
#include "data/container/LoadActions.h"
#include "data/container/SeriesConnection.h"
#include "data/container/StudyLoader.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/correct/Corrections.h"
#include "database/store/FoundImages.h"
#include "database/store/ImageRows.h"
#include "database/store/StoreChanges.h"
#include "foundation/identity/IDService.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/services/PluginServices.h"
#include "foundation/texts/Texts.h"
#include "interfaces/FullPath.h"
#include "interfaces/Viewer.h"
#include "platform/MainThread.h"

#include <QTimer>

namespace {

using namespace std::chrono_literals;

constexpr std::chrono::seconds kRest = 1s;            // images come in quick succession
constexpr std::chrono::seconds kOthersInterval = 15s; // no other workstation tells what it has stored
// A followed study may be without images on display for this long before it counts as closed.
constexpr std::chrono::seconds kLongestOpening = 60s;

// What the viewer shows of a followed study at this moment. No series means that nothing of it is
// on display.
struct OpenStudy
{
    QSet<QString> series; // UIDs of the series as they are stored
    QSet<QString> images;
    QString relation;   // how the study is related to the patient's other ones
    int windowTag = -1; // of the window that shows it
};

// Finds the study in the viewer, whoever its patient is now.
OpenStudy FindOpen(const OpenedStudy& opened)
{
    const int study = GetIDService().GetStudyKey(opened.keys.studyInstanceUID);
    OpenStudy open;
    // The same study may be open from another database as well, so the picture folder has to match
    // too.
    for (const auto& instance : GetDataContainer2().SelectInstances([&](const TInstance& known) {
             return known.GetKeys().study == study
                 && known.GetDataItem()->GetPictureFolder() == opened.database.pictures;
         })) {
        const std::shared_ptr<IDataItem> item = instance->GetDataItem();
        const auto picture = Supports<IImageItem>(item);
        // Take compares these with the UIDs in database records, so for pictures the stored series
        // counts and not the one they are shown in.
        open.series.insert(picture ? picture->GetStoredSeriesInstanceUID() : item->GetSeriesInstanceUID());
        open.images.insert(item->GetSOPInstanceUID());
        open.relation = item->GetStudyRelation();
        if (const auto connection = instance->GetSeries()->GetConnection())
            open.windowTag = connection->GetSeriesArea()->GetSeriesGrid()->GetOwner()->GetWindowTag();
    }
    return open;
}

struct Followed : OpenedStudy
{
    int newest = -1; // the newest row among the images that were opened
    // Rows of all its images that were there when it was opened, or at the last look. Empty when the user has
    // opened one image: then the first look finds the others.
    std::set<int> known;
    std::chrono::steady_clock::time_point begin = std::chrono::steady_clock::now();

    // Whether the image, which is in that study now, wasn't there at the last look.
    bool IsLate(int image, int study) const
    {
        // With known rows {4, 5, 9}, row 7 is late and row 5 isn't. With none known, newest = 10
        // and the study still in its row, 11 is late and 8 isn't. If the study has moved to
        // another row, the order of rows tells nothing, so all images there count as late.
        return known.empty() ? image > (study == row ? newest : -1) : !known.contains(image);
    }
};

// The answer of one look about one study: all image rows it has now, and the records of those to
// be opened.
struct Found
{
    std::set<int> rows;
    std::vector<StoredImage> later;
};

// Finds the row that the study has by now, or -1.
int FindRow(const OpenedStudy& study, const IConnection& connection)
{
    // The row number must still belong to the same study, so the UID is compared too. Otherwise
    // the study is searched by the keys it was opened with.
    TSqlQuery known(connection, "SELECT id FROM dicstud WHERE id = :id AND tag0020000D = :uid");
    if (known.Bind("id", study.row).Bind("uid", study.keys.studyInstanceUID).ExecFirst())
        return study.row;
    const auto joined = FindOpenedStudy(study.keys, connection);
    return joined ? joined->id : -1;
}

TSqlFilter ImagesOf(const OpenedStudy& study, int row)
{
    TSqlFilter images;
    images.Add(QStringLiteral("stud.id = %1"), row);
    // An empty series UID means that the whole study was opened.
    if (!study.keys.seriesInstanceUID.isEmpty())
        images.Add(QStringLiteral("ser.tag0020000E = %1"), study.keys.seriesInstanceUID);
    return images;
}

// Those of another part of the study, which was joined to it, may have been stored before the others.
Found FindLater(const Followed& study)
{
    const IConnection connection = GetConnection(study.database.file);
    const int studyRow = FindRow(study, connection);
    TSqlFilter filter = ImagesOf(study, studyRow);
    TSqlQuery query(
        connection, QStringLiteral("SELECT inst.id") + JoinedTables(ImageLevel::Image) + filter.Where());
    Found found;
    std::set<int> later;
    for (filter.BindTo(query).Exec(); query.Next();) {
        const int row = query.GetInt(0);
        found.rows.insert(row);
        if (study.IsLate(row, studyRow))
            later.insert(row);
    }
    if (later.empty())
        return found;
    // Narrows the costlier search to the rows from the first late one on. That can include known
    // rows: with {4, 5, 9} known and 7 late, it selects 7 and 9, and the test below drops 9.
    filter.Add(QStringLiteral("inst.id >= %1"), *later.begin());
    for (const FoundImage& image : FindImages(filter, study.database))
        if (later.contains(image.record.instanceDBID))
            found.later.push_back({image.record, GetPaths().FindFullPath(image.file, true)});
    return found;
}

// Images that another workstation has corrected may have left their study: the rest of theirs may still come.
std::vector<Followed> FindNewStudies(
    const std::vector<Followed>& followed, const std::vector<CorrectedImage>& corrected)
{
    std::vector<Followed> studies;
    for (const CorrectedImage& image : corrected) {
        const auto isStudy = [uid = image.now->GetStudyInstanceUID()](
                                 const Followed& each) { return each.keys.studyInstanceUID == uid; };
        const auto former = std::ranges::find_if(followed, isStudy);
        // Goes on only for images that left a followed study whose former patient keeps it, and
        // makes one entry for each new study, however many of its images were corrected.
        if (!image.isParted || former == followed.end() || std::ranges::any_of(studies, isStudy))
            continue;
        const auto row =
            TImageRows(GetConnection(former->database.file), *DatasetOf(image.now.get())).FindImage();
        Followed study{*former};
        // With -1, FindRow goes by the keys instead.
        study.row = row ? row->study : -1;
        study.keys.patient = {{.id = image.now->GetPatientID(), .name = image.now->GetPatientName()}};
        study.newest = -1;
        // Nothing is known and newest is -1, so the next look takes all images of the new study as
        // late. Take leaves out those that are open already.
        study.known.clear();
        study.begin = std::chrono::steady_clock::now();
        studies.push_back(study);
    }
    return studies;
}

// The lists, the timers and the flag belong to the main thread. The worker gets copies and a weak
// pointer, so a look that is under way doesn't keep this object alive.
class TLateImages : private IStoreListener, public std::enable_shared_from_this<TLateImages>
{
public:
    TLateImages()
    {
        m_changes = AddStoreListener(this);
        m_soon.setSingleShot(true);
        for (QTimer* timer : {&m_soon, &m_others})
            timer->callOnTimeout([this] { Guarded([this] { Look(); }); });
        m_others.start(kOthersInterval);
    }
    void Follow(const TStudyTree& loaded, ImageLevel level);
    std::vector<OpenedStudy> GetOpened(const ImagedPatient& patient) const;
    const std::vector<Followed>& GetFollowed() const { return m_followed; }

private:
    void ImagesChanged() override
    {
        // A running timer isn't started again, so a steady stream of images can't put off the
        // look: it comes one second after the first of them and covers the others.
        if (!m_soon.isActive())
            m_soon.start(kRest);
    }
    void Look();
    void Tell(const std::vector<StudyOnDisplay>& deleted);
    void Take(const std::vector<Followed>& asked, const std::vector<Found>& found);
    bool Take(Followed& followed, const Found& found);

    std::vector<Followed> m_followed;
    std::map<int, int> m_deleted; // keys of deleted studies, and how many looks have found them on display
    QTimer m_soon;
    QTimer m_others;
    // Set when a look has started, cleared when its answer arrives in Take.
    bool m_isLooking = false;
    Subscription m_changes;
    // Declared last, and so destroyed before the other members.
    TSourceThreads m_threads;
};

void TLateImages::Follow(const TStudyTree& loaded, ImageLevel level)
{
    // One entry for each study, or for each series when the user asked for series or for an image.
    // Two series opened as a study make one entry with an empty series UID; opened as series they
    // make two.
    std::map<std::pair<int, QString>, Followed> groups;
    for (const StoredImage& image : loaded.GetImages()) {
        const TImageRecord& record = image.record;
        const QString series = level >= ImageLevel::Series ? record.seriesInstanceUID : QString();
        Followed& group = groups[{record.studyDBID, series}];
        if (group.row < 0) {
            group.database = GetCurrentDatabase();
            group.keys = {.patient = {{.id = record.patientID, .name = record.patientName}},
                .studyInstanceUID = record.studyInstanceUID,
                .seriesInstanceUID = series};
            group.row = record.studyDBID;
        }
        group.newest = std::max(group.newest, record.instanceDBID);
        // For a single image the rows stay unknown, as the rest of its series was there but wasn't
        // opened. IsLate then goes by the newest row: after opening row 12, row 13 follows and row
        // 8 doesn't.
        if (level < ImageLevel::Image)
            group.known.insert(record.instanceDBID);
        group.series.insert(record.seriesInstanceUID);
    }
    for (auto& [key, group] : groups) {
        // Opening the same study again replaces its entry, with new known rows and a new begin.
        std::erase_if(m_followed, [&](const Followed& former) { return IsSameStudy(former, group); });
        m_followed.push_back(std::move(group));
    }
    ImagesChanged(); // images may have come since the tree was read
}

std::vector<OpenedStudy> TLateImages::GetOpened(const ImagedPatient& patient) const
{
    std::vector<OpenedStudy> studies;
    for (const Followed& followed : m_followed) {
        const int study = GetIDService().GetStudyKey(followed.keys.studyInstanceUID);
        // Asks the images on display whose they are, as the patient in the keys is the one from
        // the time of opening and may have been corrected since. A study with no image on display
        // isn't answered.
        std::vector<ImagedPatient> imaged;
        for (const auto& image : GetDataContainer2().SelectInstances(
                 [=](const TInstance& instance) { return instance.GetKeys().study == study; }))
            JoinStudy(imaged, PatientOf(*image->GetDataItem()));
        if (std::ranges::any_of(imaged, [&](const auto& other) { return IsSamePatient(other, patient); }))
            studies.push_back(followed);
    }
    return studies;
}

void TLateImages::Look()
{
    // Studies that nobody follows are looked at as well, since they can be corrected or deleted
    // elsewhere too.
    const std::vector<StudyOnDisplay> studies = FindStudiesOnDisplay();
    if (m_followed.empty() && studies.empty())
        return;
    if (m_isLooking)
        return ImagesChanged(); // looks again after the look that is under way
    m_threads.Start(QStringLiteral("LateImages"),
        [self = weak_from_this(), followed = m_followed, studies](const std::stop_token& stop) {
            std::vector<CorrectedImage> corrected;
            std::vector<Found> found;
            std::vector<Followed> parted;
            std::vector<StudyOnDisplay> deleted;
            try {
                corrected = FindCorrections(studies, stop); // first, as late images bear the corrected names
                parted = FindNewStudies(followed, corrected);
                // One answer for each followed study, in the same order: Take pairs them by their
                // place.
                for (const Followed& each : followed)
                    found.push_back(FindLater(each));
                deleted = FindDeleted(studies);
            } catch (const std::exception& error) { // the next look may do better
                LogMessage(
                    {}, QStringLiteral("Database"), QString::fromUtf8(error.what()), LogLevel::Information);
                // An incomplete look opens nothing, but its answer is still sent, because Take has
                // to clear m_isLooking.
                found.clear();
            }
            if (!stop.stop_requested())
                RunInMainThread([self, followed, found, corrected, parted, deleted] {
                    const auto images = self.lock();
                    if (!images)
                        return;
                    // Comes before Take, which compares the late images with what is on display.
                    Guarded([&] { ShowCorrections(corrected); });
                    Guarded([&] { images->Take(followed, found); });
                    images->Tell(deleted);
                    std::ranges::copy(parted, std::back_inserter(images->m_followed));
                    // The look that has just ended didn't ask for the rest of these studies, so
                    // they need another one.
                    if (!parted.empty())
                        images->ImagesChanged();
                });
        });
    // Set after the start, so that a start that throws doesn't block later looks. The answer can't
    // come earlier, as it waits for this same thread.
    m_isLooking = true;
}

// The first look may come while the user deletes a study here, which closes it.
void TLateImages::Tell(const std::vector<StudyOnDisplay>& deleted)
{
    for (const StudyOnDisplay& study : deleted) {
        const IDataItem& image = *study.stored.front()->GetDataItem();
        // Tells it once, at the second look that finds the study deleted. The count is 1 at the
        // first look and 3 or more later, and these stay silent.
        if (++m_deleted[study.stored.front()->GetKeys().study] != 2)
            continue;
        const QString news = Text(text::DeletedElsewhere)
                                 .arg(PatientToDisplayText({image.GetPatientID(), image.GetPatientName()}));
        // Put off, so that the rest of the answer doesn't wait for the user.
        RunInMainThread([news] { ShowMessage(news, MessageKind::Warning); });
    }
}

void TLateImages::Take(const std::vector<Followed>& asked, const std::vector<Found>& found)
{
    // Comes first, so that trouble with one of the studies can't block the looks to come.
    m_isLooking = false;
    for (std::size_t i = 0; i < found.size(); ++i) {
        // The list may have changed during the look. An entry that was replaced meanwhile has
        // another begin, and the old answer isn't applied to it.
        const auto known = std::ranges::find_if(m_followed, [&](const Followed& each) {
            return IsSameStudy(each, asked[i]) && each.begin == asked[i].begin;
        });
        if (known != m_followed.end() && !Take(*known, found[i]))
            m_followed.erase(known);
    }
}

// Opens the images that were found. False when the study is closed.
bool TLateImages::Take(Followed& followed, const Found& found)
{
    // When there are late images, the known rows stay as they were until the images have been
    // handed to the loader. If this method returns before that, the next look finds them again.
    if (found.later.empty())
        followed.known = found.rows;
    const OpenStudy open = FindOpen(followed);
    if (open.series.isEmpty()) // the study's first images may be on their way
        return std::chrono::steady_clock::now() - followed.begin < kLongestOpening;
    std::vector<LoadItem> items;
    for (const auto& [record, path] : found.later) {
        const TDicomIdfrs identifiers = TDicomIdfrs::CreateForInstance(record.patientID, record.patientName,
            record.studyInstanceUID, record.seriesInstanceUID, record.sopInstanceUID);
        // Nothing has been loaded yet when this returns, as the items are only collected in this
        // loop. So the next look starts from the same state.
        if (GetLoadActions().FindForIdentifiers(KeysOf(identifiers), true)) {
            ImagesChanged(); // looks again later: a pending request may bring the image
            return true;
        }
        // The user had this series open and has closed it: a late image must not bring it back. A
        // series that wasn't seen before is opened.
        const bool wasClosed = followed.series.contains(record.seriesInstanceUID)
            && !open.series.contains(record.seriesInstanceUID);
        const bool isOpen = open.images.contains(record.sopInstanceUID)
            // The image is open already, as it was made here.
            || GetDataContainer2().FindInstance(identifiers);
        if (!wasClosed && !isOpen)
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
        // Sends the image to the window that shows the study, where one was found.
        item.action->SetWindowTag(open.windowTag);
        GetDataContainer2().GetDataLoader().Load(item);
    }
    followed.known = found.rows;
    // From now on the new series count as opened, so that closing one of them is noticed above.
    for (const StoredImage& image : found.later)
        followed.series.insert(image.record.seriesInstanceUID);
    return true;
}

// Null until something is to be watched, and again after StopLateImages. The functions below that
// only ask can do without it.
std::shared_ptr<TLateImages> s_images;

}

void WatchOpenStudies()
{
    if (!s_images)
        s_images = std::make_shared<TLateImages>();
}

void FollowLateImages(const TStudyTree& loaded, ImageLevel level)
{
    WatchOpenStudies();
    s_images->Follow(loaded, level);
}

std::function<bool(const TImageRecord&)> RememberLateImages()
{
    // Keeps a copy of the list as it is now, so the answers don't change with later looks or when
    // the studies are closed. When nothing is watched, no image counts as late.
    return
        [followed = s_images ? s_images->GetFollowed() : std::vector<Followed>()](const TImageRecord& image) {
            return std::ranges::any_of(followed, [&](const Followed& study) {
                return study.keys.studyInstanceUID == image.studyInstanceUID
                    && (study.keys.seriesInstanceUID.isEmpty()
                        || study.keys.seriesInstanceUID == image.seriesInstanceUID)
                    && study.IsLate(image.instanceDBID, image.studyDBID);
            });
        };
}

TSqlFilter ImagesOf(const OpenedStudy& study)
{
    // The row is looked up at each call, so the filter fits the place that the study has in the
    // database now.
    return ImagesOf(study, FindRow(study, GetConnection(study.database.file)));
}

bool IsSameStudy(const OpenedStudy& one, const OpenedStudy& other)
{
    // A whole study and one of its series are two different entries, even in the same row.
    return one.database.file == other.database.file && one.row == other.row
        && one.keys.seriesInstanceUID == other.keys.seriesInstanceUID;
}

std::vector<OpenedStudy> GetOpenedStudies(const ImagedPatient& patient)
{
    return s_images ? s_images->GetOpened(patient) : std::vector<OpenedStudy>();
}

void StopLateImages()
{
    // Answers that are still on their way find their weak pointer expired and do nothing.
    s_images.reset();
}
