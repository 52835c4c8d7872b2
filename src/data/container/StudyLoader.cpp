#include "data/container/StudyLoader.h"

#include "data/DataTexts.h"
#include "data/container/CurrentPatient.h"
#include "data/container/LoadActions.h"
#include "data/container/PatientTree.h"
#include "data/items/DicomDataFactory.h"
#include "foundation/dicom/DicomDateTime.h"
#include "foundation/identity/IDService.h"
#include "foundation/identity/ImagedPatient.h"
#include "foundation/identity/Namesakes.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Messages.h"
#include "foundation/services/PluginServices.h"
#include "foundation/texts/Texts.h"
#include "interfaces/FullPath.h"
#include "interfaces/Viewer.h"
#include "platform/MainThread.h"

#include <set>

namespace {

bool IsNewer(const TImageRecord* a, const TImageRecord* b)
{
    const auto moment = [](const TImageRecord& study) { return std::tie(study.studyDate, study.studyTime); };
    if (moment(*a) != moment(*b))
        return moment(*a) > moment(*b);
    return a->studyInstanceUID < b->studyInstanceUID;
}

IViewerWindow* FindWindow(int tag)
{
    const auto windows = FindService<IViewerWindows>();
    for (int i = 0; windows && i < windows->GetCount(); ++i)
        if (tag < 0 || windows->GetWindow(i)->GetWindowTag() == tag)
            return windows->GetWindow(i);
    return nullptr;
}

std::size_t CountPlaces(const StudyLoading& loading)
{
    IViewerWindow* const window = FindWindow(loading.windowTag);
    if (!window)
        return 0;
    const ISeriesGrid& grid = window->GetSeriesGrid();
    std::size_t count = 0;
    for (int i = 0; i < grid.GetSeriesAreaCount(); ++i)
        count += !loading.onlyFreeAreas || grid.GetSeriesArea(i)->IsEmpty();
    return count;
}

// Brings the series that come first to the front and answers how many they are.
std::size_t PutFirst(std::vector<TStudyTree::Series>& series, const StudyLoading& loading)
{
    if (loading.firstSeries.isEmpty())
        return std::min(series.size(), CountPlaces(loading));
    auto next = series.begin();
    for (const QString& uid : loading.firstSeries) {
        const auto hasUid = [&](TStudyTree::Series s) { return s[0].record.seriesInstanceUID == uid; };
        if (std::any_of(series.begin(), next, hasUid))
            continue; // the layout shows the series in two places
        const auto found = std::find_if(next, series.end(), hasUid);
        if (found == series.end())
            throw Exception(QStringLiteral("SeriesInstanceUid of displayset serie not found."));
        std::rotate(next, found, found + 1);
        ++next;
    }
    return next - series.begin();
}

// Images of former requests that haven't come yet would stand among the new ones.
void DropFormerRequests(IDataLoader& loader, const TLoadAction& wish)
{
    GetLoadActions().DropOlder(wish);
    if (GetLoadActions().GetAll().empty())
        loader.ClearQueue();
}

// An image that another window shows stays there: that window comes to the front.
void ShowWhereItIs(const std::shared_ptr<TInstance>& known, const IViewerWindow* asked)
{
    const auto series = known ? known->GetSeries() : nullptr;
    const auto connection = series ? series->GetConnection() : nullptr;
    const ISeriesGrid* grid = connection ? connection->GetSeriesArea()->GetSeriesGrid() : nullptr;
    IViewerWindow* const shownIn = grid ? grid->GetOwner() : nullptr;
    if (shownIn && shownIn != asked)
        shownIn->BringToFront();
}

// The newest study that is loaded with the image, whose series may come first though it belongs to an older
// one.
TDicomIdfrs FindNewestStudy(const TStudyTree& tree, const TDicomIdfrs& image)
{
    const auto& images = tree.GetImages();
    const auto found = std::ranges::find_if(images,
        [&](const StoredImage& stored) { return stored.record.sopInstanceUID == image.GetSOPInstanceUID(); });
    if (found == images.end())
        return image;
    const TImageRecord& newest = *tree.GetStudiesOfPatient(found->record).front();
    TDicomIdfrs study = image;
    study.SetStudyInstanceUID(newest.studyInstanceUID);
    study.SetPatientKey(image.GetPatientKey());
    return study;
}

// Makes the study current, so that new images don't go to the one that the user has left. But when he opens
// another study of the same patient beside it, he compares the two, and the former one stays current.
void SetCurrentStudy(IDataContainer2& container, const TDicomIdfrs& study, const TLoadAction* request)
{
    const NodeKeys current{
        .patient = container.GetCurrentPatientKey(), .study = container.GetCurrentStudyKey()};
    const auto isCurrent = [&](const TInstance& image) { return IsPartOf(image.GetKeys(), current); };
    const bool isCompared =
        current.patient == study.GetPatientKey() && !container.SelectInstances(isCurrent).empty();
    TurnToStudy(container, isCompared ? IdentifiersOf(current) : study, request);
}

TLoadAction::ItemEvent MakeFirstItemEvent(
    IDataContainer2& container, const TStudyTree& tree, StudyLoading loading, const TLoadAction& request)
{
    const TLoadAction* const wish = loading.wish.get();
    loading.wish.reset(); // the wish holds the event: they would keep each other alive if no image came
    return [&container, tree, loading = std::move(loading), wish, &request](const IDataItem& item) {
        if (loading.windowTag >= 0 && !FindWindow(loading.windowTag))
            return; // the window was closed meanwhile: the other windows keep what they show
        const TDicomIdfrs identifiers = TDicomIdfrs::CreateForItem(item);
        if (!loading.onlyFreeAreas)
            CloseFormerPatients(container, wish);
        const auto patient = container.GetOrAddPatient(identifiers);
        // After a double click the list picks the study, too, somewhat later than it is requested.
        const QString current = GetIDService().GetStudyUID(container.GetCurrentStudyKey());
        const bool isPicked = std::ranges::any_of(tree.GetImages(),
            [&](const StoredImage& image) { return image.record.studyInstanceUID == current; });
        SetCurrentStudy(container, FindNewestStudy(tree, identifiers), isPicked ? nullptr : &request);
        // The window must not hear of the patient before: it would fill itself with his other studies.
        if (loading.onFirstImage)
            loading.onFirstImage(item);
        container.GetPatientsList().Tell(&IDataContainerEvents::PatientRequested, patient);
        ShowWhereItIs(container.FindInstance(identifiers), FindWindow(loading.windowTag));
    };
}

// What couldn't be loaded of all series. Whoever reads images has to know that some are missing.
class Losses
{
public:
    explicit Losses(const TStudyTree& tree)
        : m_patient(PersonNameToDisplayText(tree.GetImages()[0].record.patientName))
        , m_images(tree.GetImages().size())
        , m_series(tree.GetSeries().size())
        , m_known(std::ranges::count_if(tree.GetImages(), IsKnownToBeMissing))
    {
    }

    // Takes the failures of one series when nothing more of it will come. Any thread.
    void Add(const std::vector<TLoadAction::Failure>& failures)
    {
        const std::lock_guard lock(m_mutex);
        m_failures.insert(m_failures.end(), failures.begin(), failures.end());
        if (--m_series > 0 || m_failures.size() <= m_known)
            return;
        const QString text = Text(text::ImagesNotLoaded).arg(m_patient).arg(m_failures.size()).arg(m_images)
            + QStringLiteral("\n\n") + m_failures.back().reason;
        RunInMainThread([text] { ShowMessage(text, MessageKind::Error); });
    }

private:
    // The patient list tells of files that are missing, so they are no news.
    static bool IsKnownToBeMissing(const StoredImage& image)
    {
        return image.path && !image.path->IsResolved();
    }

    const QString m_patient;
    const std::size_t m_images;
    std::mutex m_mutex;
    std::size_t m_series; // how many series are still loading
    const std::size_t m_known;
    std::vector<TLoadAction::Failure> m_failures;
};

class StudyQueue
{
public:
    StudyQueue(const TStudyTree& tree, std::shared_ptr<TLoadAction> wish)
        : m_tree(tree)
        , m_wish(std::move(wish))
        , m_losses(std::make_shared<Losses>(tree))
    {
    }

    const std::vector<LoadItem>& GetItems() const { return m_items; }

    void Add(std::span<const TStudyTree::Series> list)
    {
        std::vector<std::shared_ptr<TLoadAction>> actions;
        std::size_t longest = 0;
        for (const TStudyTree::Series series : list) {
            const TImageRecord& first = series[0].record;
            const auto action = TLoadAction::CreateForSeries(
                GetIDService().GetSeriesKey(first.seriesInstanceUID), GetPatientKey(first));
            action->SetExpectedCount(static_cast<int>(series.size()));
            action->Follow(m_wish);
            action->SetOnEnd([losses = m_losses](const auto& failures) { losses->Add(failures); });
            GetLoadActions().Add(action);
            actions.push_back(action);
            longest = std::max(longest, series.size());
        }
        for (std::size_t turn = 0; turn < longest; ++turn)
            for (std::size_t i = 0; i < list.size(); ++i)
                for (const StoredImage& image : TakeTurn(list[i], turn))
                    Add(image, actions[i]);
    }

private:
    // Each turn takes one image of a series. Radiographs come all at once: each gets an area, and those of a
    // series lie together.
    TStudyTree::Series TakeTurn(TStudyTree::Series series, std::size_t turn) const
    {
        if (IsShownAlone(series[0].record.modality, m_splitting))
            return turn == 0 ? series : TStudyTree::Series();
        return turn < series.size() ? series.subspan(turn, 1) : TStudyTree::Series();
    }

    void Add(const StoredImage& image, const std::shared_ptr<TLoadAction>& action)
    {
        const TImageRecord& record = image.record;
        const bool isFound = image.path && image.path->IsResolved();
        m_items.push_back({.fileName = isFound ? image.path->GetFullImagePath()
                : image.path                   ? image.path->GetFileName()
                                               : QString(),
            .thumbnailFileName = isFound ? image.path->GetFullSmallPicPath() : QString(),
            .fullPath = image.path,
            .action = action,
            .identity = {record.patientName, record.patientID, record.studyInstanceUID,
                record.seriesInstanceUID, record.sopInstanceUID},
            .options = DataItemOption::FromStudyLoader,
            .loaded = true,
            .studyRelation = GetRelation(record)});
    }

    QString GetRelation(const TImageRecord& record)
    {
        const auto known = m_relations.constFind(record.studyInstanceUID);
        return known != m_relations.cend()
            ? *known
            : *m_relations.insert(record.studyInstanceUID, m_tree.GetRelation(record));
    }

    const TStudyTree& m_tree;
    const std::shared_ptr<TLoadAction> m_wish;
    const std::shared_ptr<Losses> m_losses;
    std::vector<LoadItem> m_items;
    const SeriesSplitting m_splitting = ConfiguredSplitting();
    QHash<QString, QString> m_relations; // "PRIMARY", "PRIOR1" and so on, by Study Instance UID
};

}

int GetPatientKey(const TImageRecord& image)
{
    return ExpectPatient(
        {{.id = image.patientID, .name = image.patientName}, DateToDicomDate(image.patientBirthDate)},
        GetIDService().GetStudyKey(image.studyInstanceUID));
}

void TStudyTree::Add(const TImageRecord& record, const std::shared_ptr<IFullPath>& path)
{
    if (m_uids.contains(record.sopInstanceUID))
        return;
    m_uids.insert(record.sopInstanceUID);
    const auto findLast = [&](const QString TImageRecord::*uid) {
        return std::find_if(m_images.rbegin(), m_images.rend(),
            [&](const StoredImage& image) { return image.record.*uid == record.*uid; });
    };
    auto place = findLast(&TImageRecord::seriesInstanceUID);
    if (place == m_images.rend())
        place = findLast(&TImageRecord::studyInstanceUID);
    m_images.insert(place == m_images.rend() ? m_images.end() : place.base(), {record, path});
}

std::vector<TStudyTree::Series> TStudyTree::GetSeries() const
{
    std::vector<Series> result;
    for (auto first = m_images.begin(); first != m_images.end();) {
        const auto end = std::find_if(first, m_images.end(), [&](const StoredImage& image) {
            return image.record.seriesInstanceUID != first->record.seriesInstanceUID;
        });
        result.emplace_back(first, end);
        first = end;
    }
    return result;
}

std::vector<const TImageRecord*> TStudyTree::GetStudiesOfPatient(const TImageRecord& image) const
{
    std::vector<const TImageRecord*> studies;
    for (const Series series : GetSeries()) {
        const TImageRecord& first = series[0].record;
        const bool isKnown = !studies.empty() && studies.back()->studyInstanceUID == first.studyInstanceUID;
        if (!isKnown && GetPatientKey(first) == GetPatientKey(image))
            studies.push_back(&first);
    }
    std::ranges::sort(studies, IsNewer);
    return studies;
}

QString TStudyTree::GetRelation(const TImageRecord& image) const
{
    constexpr const char* kRelations[] = {"PRIMARY", "PRIOR1", "PRIOR2", "PRIOR3"};
    const auto studies = GetStudiesOfPatient(image);
    const auto study = std::ranges::find(studies, image.studyInstanceUID, &TImageRecord::studyInstanceUID);
    const auto place = study - studies.begin();
    return study != studies.end() && place < std::ssize(kRelations) ? QLatin1String(kRelations[place])
                                                                    : QString();
}

void CloseFormerPatients(IDataContainer2& container, const TLoadAction* wish,
    const std::function<bool(const TInstance& openedFile)>& keeps)
{
    std::set<int> kept;
    for (const auto& image : container.GetUnsavedInstances())
        if (!image->GetDataItem()->GetOptions().testFlag(DataItemOption::OpenedFile)
            || (keeps && keeps(*image)))
            kept.insert(image->GetKeys().patient);
    for (const auto& patient : container.GetPatientsList().GetReadAccess())
        if (!kept.contains(patient->GetKey()) && (!wish || wish->Replaces(patient->GetKey())))
            container.RemovePatient(patient->GetIdentifiers());
}

void LeaveFormerRequests(int windowTag, const TLoadAction* newer)
{
    for (const auto& action : GetLoadActions().GetAll())
        if (FindWindow(action->GetWindowTag()) == FindWindow(windowTag)
            && (!newer || action->IsOlderThan(*newer)))
            action->Leave();
}

void LoadStudies(const TStudyTree& tree, const StudyLoading& loading)
{
    if (tree.IsEmpty())
        return;
    std::vector<TStudyTree::Series> series = tree.GetSeries();
    const std::size_t first = PutFirst(series, loading);
    IDataContainer2& container = *RequireService<IDataContainer2>("IDataContainer2");
    IDataLoader& loader = container.GetDataLoader();
    const auto wish = loading.wish ? loading.wish : TLoadAction::CreateWish();
    if (!loading.onlyFreeAreas)
        DropFormerRequests(loader, *wish);

    // The event belongs to the wish that all series share, as any of them may come first.
    wish->SetWindowTag(loading.windowTag);
    wish->SetOnFirstItem(MakeFirstItemEvent(container, tree, loading, *wish));
    const std::span all(series);
    StudyQueue queue(tree, wish);
    queue.Add(all.first(first));
    queue.Add(all.subspan(first));
    loader.LoadFirst(queue.GetItems());
}
