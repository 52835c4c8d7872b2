/*
 * Closes loaded images whose stored rows a correction is about to change, and loads them again
 * afterwards. The constructor has to run while the images are still open: it matches the rows that
 * the filter finds with the loaded instances. MayGo() asks about them, Close() removes them, stops
 * pending loads and notes UIDs and windows, and Reopen() runs the same filter again and loads what
 * was noted. The correction belongs between Close() and Reopen(), and the filter has to find the
 * rows before and after it. Files that the user opened himself stay.
 */
#include "browser/correct/OpenImages.h"

#include "browser/retrieves/LateImages.h"
#include "browser/tools/BusyThread.h"
#include "data/container/DataContainer.h"
#include "data/container/LoadActions.h"
#include "data/container/StudyLoader.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/store/FoundImages.h"
#include "foundation/identity/IDService.h"
#include "foundation/services/PluginServices.h"
#include "interfaces/Viewer.h"
#include "viewer/index/WindowOf.h"
#include "viewer/protocols/LayoutManager.h"
#include "viewer/studies/UnsavedImages.h"

#include <map>

namespace {

bool IsOpenedFile(const TInstance& image)
{
    return image.GetDataItem()->GetOptions().testFlag(DataItemOption::OpenedFile);
}

// Also those that have no images yet: new ones wait to be stored there.
std::vector<TImageRecord> FindStudies(const TSqlFilter& filter)
{
    TSqlQuery query(GetConnection(),
        QStringLiteral("SELECT stud.tag0020000D, pat.tag00100020, pat.tag00100010, pat.tag00100030")
            + JoinedTables(ImageLevel::Study) + filter.Where());
    filter.BindTo(query).Exec();
    std::vector<TImageRecord> studies;
    while (query.Next()) {
        TImageRecord& study = studies.emplace_back();
        study.studyInstanceUID = query.GetText(0);
        study.patientID = query.GetText(1);
        study.patientName = query.GetText(2);
        study.patientBirthDate = query.GetDateTime(3).date();
    }
    return studies;
}

}

bool HasOpenImages(const TImageKeys& study)
{
    const auto container = FindService<IDataContainer2>();
    const auto node = container ? container->FindStudy(TDicomIdfrs::CreateForStudy(
                          study.GetPatientID(), study.GetPatientName(), study.studyInstanceUID))
                                : nullptr;
    bool hasImages = false;
    if (node)
        node->ForEachInstance([&](const auto&) { hasImages = true; });
    return hasImages;
}

// Open images are found by their UIDs, not by the patient's name: the rows may have been corrected before
// without the files.
TOpenImages::TOpenImages(const TSqlFilter& stored)
    : m_stored(stored)
{
    const auto container = FindService<IDataContainer2>();
    if (!container)
        return;
    TIDService& ids = GetIDService();
    QSet<int> concerned;
    QSet<std::pair<int, int>> studies; // keys of studies, each with the key of its patient
    for (const TImageRecord& study : FindStudies(m_stored)) {
        const int patient = GetPatientKey(study);
        studies.insert({patient, ids.GetStudyKey(study.studyInstanceUID)});
        m_patients.insert(patient);
    }
    for (const FoundImage& image : FindImages(m_stored)) {
        const TImageRecord& record = image.record;
        concerned.insert(ids.GetInstanceKey(record.sopInstanceUID));
        m_series.insert(ids.GetSeriesKey(record.seriesInstanceUID), record.seriesInstanceUID);
        // With the stored keys 510 and 512 this becomes 512, so Reopen() takes a row 513 for one
        // that was stored since. It stays -1 when no image is stored yet.
        m_newest = std::max(m_newest, record.instanceDBID);
    }
    const auto studyOf = [](const TInstance& image) {
        const NodeKeys keys = image.GetKeys();
        return std::pair(keys.patient, keys.study);
    };
    m_images = container->SelectInstances(
        [&](const TInstance& image) { return concerned.contains(image.GetKey()) && !IsOpenedFile(image); });
    // An open image may lie under another patient key than its row, when the rows were corrected
    // without the files. Both pairs are kept, so that unsaved images are found beside either.
    for (const auto& image : m_images)
        studies.insert(studyOf(*image));
    // Images that were made here from stored ones would else keep the former name, and be stored with it.
    for (const auto& image : container->GetUnsavedInstances())
        if (studies.contains(studyOf(*image)) && !concerned.contains(image->GetKey())
            && !IsOpenedFile(*image))
            m_unsaved.push_back(image);
    // m_unsaved remains a list of its own as well, since Close() looks there for what the user has
    // stored in the meantime.
    m_images.insert(m_images.end(), m_unsaved.begin(), m_unsaved.end());
}

bool TOpenImages::MayGo(QWidget* parent) const
{
    return m_images.empty() || ::MayGo(m_images, parent);
}

// Each list is emptied as it's worked off, so IsEmpty() is true afterwards, whatever was open; ask
// it before.
void TOpenImages::Close()
{
    for (const auto& image : std::exchange(m_unsaved, {}))
        if (image->GetDataItem()->GetLoaded())
            m_storedNow.insert(image->GetDataItem()->GetStudyInstanceUID());
    m_isLate = RememberLateImages();
    // Images that are still on their way would come with the former name.
    for (const auto& action : GetLoadActions().GetAll())
        if (const auto series = m_series.constFind(action->GetKeys().series); series != m_series.cend()
            && action->IsPending()
            && (action->GetKeys().patient < 0 || m_patients.contains(action->GetKeys().patient))) {
            // An action with a negative patient key is matched by its series alone; one with a
            // patient key must also name one of the patients concerned. The series is noted as a
            // whole, without regard to which of its images had already come.
            action->SetStopped(true);
            m_closedSeries.insert(*series);
        }
    for (const auto& image : std::exchange(m_images, {}))
        // Without a series the image was closed with those before it, or meanwhile.
        if (const auto series = image->GetSeries())
            Close(series);
}

// Some may have come since the user was asked. Files that the user has opened beside them stay.
void TOpenImages::Close(const std::shared_ptr<TSeries>& series)
{
    // Collected first and removed after the walk, so that the series doesn't change while it's
    // being walked through.
    std::vector<TDicomIdfrs> going;
    bool isWhole = true;
    series->ForEachInstance([&](const std::shared_ptr<TInstance>& image) {
        if (IsOpenedFile(*image))
            isWhole = false;
        else
            going.push_back(image->GetIdentifiers());
    });
    // Asked before anything is removed, while the series is still tied to its area. A series
    // without a connection gives its images no place, and Reopen() then sends them to the usual
    // window.
    const auto connection = series->GetConnection();
    QWidget* const place = connection ? connection->GetSeriesArea()->GetWidget()->window() : nullptr;
    for (const TDicomIdfrs& image : going) {
        m_closed << image.GetSOPInstanceUID();
        if (place)
            m_places.insert(image.GetSOPInstanceUID(), place);
    }
    if (isWhole)
        return GetDataContainer2().RemoveSeries(series);
    for (const TDicomIdfrs& image : going)
        GetDataContainer2().RemoveInstance(image);
}

// The files on discs still name the former patient.
void TOpenImages::StoreFromDiscs() const
{
    TSqlFilter onDiscs = m_stored;
    onDiscs.Add(QStringLiteral("inst.archivestatus >= 80"));
    std::vector<FoundImage> images = FindImages(onDiscs);
    // Fetches just what Reopen() loads because it was closed or on its way, not the rest of what
    // the filter finds.
    std::erase_if(images, [this](const FoundImage& image) {
        return !m_closed.contains(image.record.sopInstanceUID)
            && !m_closedSeries.contains(image.record.seriesInstanceUID);
    });
    if (images.empty())
        return;
    TBusyThread().Run([&images] {
        TImageLocator locator({});
        for (const FoundImage& image : images)
            locator.FindToOpen(image);
    });
}

void TOpenImages::Reopen(IViewerWindow& window) const
{
    if (m_closed.isEmpty() && m_closedSeries.isEmpty() && m_storedNow.isEmpty())
        return;
    StoreFromDiscs();
    const std::vector<FoundImage> stored = FindImages(m_stored);
    // Points into the vector above, which must stay unchanged as long as the hash is used.
    QHash<QString, const FoundImage*> byUID;
    for (const FoundImage& image : stored)
        byUID.insert(image.record.sopInstanceUID, &image);
    // Those that no window showed come to one that shows their patient.
    QWidget* const usual = m_places.isEmpty() ? window.GetWidget() : m_places.cbegin()->data();
    std::map<QWidget*, TStudyTree> trees;
    // An image can be wanted twice, as a closed one and as part of a series that was on its way;
    // this set lets it into the trees once.
    QSet<QString> added;
    const auto add = [&](const FoundImage& image) {
        const QString& uid = image.record.sopInstanceUID;
        if (!added.contains(uid))
            trees[m_places.value(uid, usual)].Add(image.record, GetPaths().FindFullPath(image.file, true));
        added.insert(uid);
    };
    for (const QString& uid : m_closed)
        if (const FoundImage* image = byUID.value(uid))
            add(*image);
    // With m_newest 512, row 513 is loaded if its study is in m_storedNow. Row 500, if it wasn't
    // open, is left out unless its series was on its way.
    for (const FoundImage& image : stored)
        if (m_closedSeries.contains(image.record.seriesInstanceUID)
            || (image.record.instanceDBID > m_newest && m_storedNow.contains(image.record.studyInstanceUID)))
            add(image);

    // Images that have come meanwhile, and arrive from now on under the new name, come to the screen, too.
    TStudyTree known;
    // Leaves out just the rows that are late and not about to be loaded below.
    for (const FoundImage& image : stored)
        if (added.contains(image.record.sopInstanceUID) || !m_isLate(image.record))
            known.Add(image.record);
    FollowLateImages(known, ImageLevel::Study);

    for (const auto& [place, tree] : trees) {
        IViewerWindow* const shownIn = WindowOf(place);
        IViewerWindow& target = shownIn ? *shownIn : window;
        const auto wish = TLoadAction::CreateWish();
        m_shown.Return(place, wish);
        QStringList shown = m_shown.GetSeries(place);
        // If series A and B stood there and the tree has images of B and C, B remains and is named
        // as the first to show. When none remains, LoadAllSeries() takes the whole tree.
        shown.removeIf([&](const QString& series) {
            return std::ranges::none_of(tree.GetImages(),
                [&](const StoredImage& image) { return image.record.seriesInstanceUID == series; });
        });
        if (shown.isEmpty())
            LoadAllSeries(target, tree, wish);
        else
            LoadStudies(tree,
                {.firstSeries = shown,
                    .onlyFreeAreas = true,
                    .windowTag = target.GetWindowTag(),
                    .wish = wish});
    }
}
