/*
 * Divides the grid of a viewer window by the hanging protocol that rates best and puts each series
 * into its area. Studies from the image database go through Load, which rates them at once but
 * divides the grid only when their first image comes; FindPosition then tells where a series on
 * its way belongs. Series that are loaded already go through ShowPatient or ApplyLayout to Hang,
 * which connects them directly. Both ways keep the protocol and layout by name, and LayoutChanged
 * follows once these are set. Without a fitting protocol the layout of the modality applies and
 * the names are cleared.
 */
#include "viewer/protocols/LayoutManager.h"

#include "data/container/DataContainer.h"
#include "data/container/PatientTree.h"
#include "data/container/StudyLoader.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/config/viewer/HangingProtocolConfig.h"
#include "frame/config/viewer/ViewerInternalConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/ViewItem.h"
#include "interfaces/Viewer.h"
#include "viewer/grid/SeriesPlacement.h"
#include "viewer/mammo/MammographyHelper.h"
#include "viewer/protocols/HangingProtocolManagerV3.h"
#include "viewer/protocols/ModalityLayout.h"
#include "viewer/protocols/ProtocolMatching.h"

#include <QWidget>

namespace {

bool FollowsProtocols()
{
    return ViewerInternalConfig().UseHangingProtocolManager;
}

// Callers take the front rating and its front layout, so the order of the result decides what is
// hung, and each rating must bring at least one layout.
std::vector<ProtocolRating> FindProtocols(const HangableStudies& studies)
{
    return MatchProtocols(GetHangingProtocolManager().GetProtocols(), studies,
        ViewerInternalConfig().OrderHangingProtocolsByQuality);
}

// Null for a missing area, an area without connection and a connection without series, so callers
// need only one check.
std::shared_ptr<TSeries> SeriesIn(const ISeriesArea* area)
{
    const auto connection = area ? area->GetConnection() : nullptr;
    return connection ? connection->GetSeries() : nullptr;
}

std::shared_ptr<TPatient> PatientIn(const ISeriesArea* area)
{
    const auto series = SeriesIn(area);
    const auto study = series ? series->GetStudy() : nullptr;
    return study ? study->GetPatient() : nullptr;
}

// The patient on whom the user works, else the first one of the window.
std::shared_ptr<TPatient> ShownPatient(const ISeriesGrid& grid)
{
    // The active area may lie in the grid of another window; then it says nothing about this one.
    const ISeriesArea* active = GetGUIManager()->GetActiveSeriesArea();
    if (active && active->GetSeriesGrid() == &grid)
        if (auto patient = PatientIn(active))
            return patient;
    for (int i = 0; i < grid.GetSeriesAreaCount(); ++i)
        if (auto patient = PatientIn(grid.GetSeriesArea(i)))
            return patient;
    return nullptr;
}

// Hang looks up the key of a rated series here, so that key has to be the series instance UID.
// Null when no study of the patient has it.
std::shared_ptr<TSeries> FindSeries(const TPatient& patient, const QString& key)
{
    for (const auto& study : patient.GetReadAccess())
        for (const auto& series : study->GetReadAccess())
            if (series->GetIdentifiers().GetSeriesInstanceUID() == key)
                return series;
    return nullptr;
}

void ApplyModalityLayout(ISeriesGrid& grid, const QString& modality)
{
    // Without a protocol for the modality the grid keeps its present division.
    if (const auto protocol = HangingProtocolConfig().FindProtocol(modality, true, true))
        ApplyProtocol(grid, *protocol);
}

QString FirstModality(const HangableStudies& studies)
{
    // Each study must have a series here, as front() of an empty vector is undefined. No studies
    // give an empty modality.
    return studies.empty() ? QString() : studies.front().series.front().modality;
}

bool IsAmong(const HangableStudies& studies, const QString& storedSeries)
{
    // The companions of a study count like its own series, so an image of either kind belongs to
    // the opened studies.
    return std::ranges::any_of(studies, [&](const HangableStudy& study) {
        return study.companions.contains(storedSeries)
            || std::ranges::find(study.series, storedSeries, &HangableSeries::storedUID)
            != study.series.end();
    });
}

QStringList StoredUIDs(const LayoutRating& rating)
{
    // Positions without a series are null, and one series may fill several positions. A rating of
    // A, null, B, A gives A, B.
    QStringList uids;
    for (const HangableSeries* series : rating.series)
        if (series && !uids.contains(series->storedUID))
            uids << series->storedUID;
    return uids;
}

// Whether nothing of this patient hangs there, nor of those who stay beside him.
bool IsFreeFor(const ISeriesGrid& grid, int patientKey)
{
    // If the window shows patient 5 and images of patient 7 come, it is free for them and will be
    // cleared. With MixPatientMode it isn't, as patient 5 stays.
    for (int i = 0; i < grid.GetSeriesAreaCount(); ++i)
        if (const auto patient = PatientIn(grid.GetSeriesArea(i));
            patient && (patient->GetKey() == patientKey || GUIConfig().MixPatientMode))
            return false;
    return true;
}

}

void NewDataLoaded(IViewerWindow& window, const TStudyTree& tree, const std::shared_ptr<TLoadAction>& wish)
{
    TLayoutManager::Of(window).Load(tree, false, wish);
}

void LoadAllSeries(IViewerWindow& window, const TStudyTree& tree, const std::shared_ptr<TLoadAction>& wish)
{
    TLayoutManager::Of(window).Load(tree, true, wish);
}

void HangFirst(const IDataItem& first)
{
    const auto* image = dynamic_cast<const IImageItem*>(&first);
    const auto windows = FindService<IViewerWindows>();
    IViewerWindow* const window = windows ? windows->GetLoadingWindow() : nullptr;
    // A manager is owned by the widget and found through it. Without one, each call of Of would
    // make another manager that nobody owns.
    if (image && window && window->GetWidget())
        TLayoutManager::Of(*window).HangFirst(image->GetModality());
}

TLayoutManager::TLayoutManager(IViewerWindow& window)
    : QObject(window.GetWidget())
    , m_window(window)
{
    // A changed or deleted protocol can alter the current names or the fit, so listeners of
    // LayoutChanged have to look again.
    connect(&GetHangingProtocolManager(), &THangingProtocolManagerV3::ProtocolsChanged, this,
        &TLayoutManager::LayoutChanged);
}

TLayoutManager* TLayoutManager::Find(IViewerWindow& window)
{
    // Only direct children are searched, so the manager of a window nested in this one isn't taken
    // for its own.
    const QWidget* widget = window.GetWidget();
    return widget ? widget->findChild<TLayoutManager*>({}, Qt::FindDirectChildrenOnly) : nullptr;
}

TLayoutManager& TLayoutManager::Of(IViewerWindow& window)
{
    // The constructor makes the new manager a child of the widget, which deletes it later and lets
    // the next call find it.
    TLayoutManager* const manager = Find(window);
    return manager ? *manager : *new TLayoutManager(window);
}

const THangingProtocol* TLayoutManager::GetCurrentProtocol() const
{
    // Kept by file name and looked up on each call, so no pointer to a protocol outlives a change
    // of the list.
    return m_protocol.isEmpty() ? nullptr : GetHangingProtocolManager().Find(m_protocol);
}

const THangingProtocolLayout* TLayoutManager::GetCurrentLayout() const
{
    const THangingProtocol* protocol = GetCurrentProtocol();
    return protocol ? protocol->FindLayout(m_layout) : nullptr;
}

// The images of studies that were opened with the layout may still be on their way.
bool TLayoutManager::FitsPatient() const
{
    const THangingProtocolLayout* layout = GetCurrentLayout();
    const HangableStudies studies = GetStudies();
    const auto wasOpened = [this](const HangableStudy& study) {
        return std::ranges::find(m_opened, study.uid, &HangableStudy::uid) != m_opened.end();
    };
    // An empty window fits any layout. One study that was opened with the layout is enough too, as
    // a rating of the few images loaded so far could fail.
    return layout
        && (studies.empty() || std::ranges::any_of(studies, wasOpened) || RateLayout(*layout, studies));
}

void TLayoutManager::CheckPatient()
{
    const auto patient = ShownPatient(m_window.GetSeriesGrid());
    // The exchange stores the new key and hands back the old one, so the signal comes only when
    // the patient differs. An empty window leaves the key, and the same patient coming back causes
    // no signal.
    if (patient && std::exchange(m_patient, patient->GetKey()) != patient->GetKey())
        Q_EMIT LayoutChanged();
}

HangableStudies TLayoutManager::GetStudies() const
{
    const auto patient = ShownPatient(m_window.GetSeriesGrid());
    return patient ? GetLoadedStudies(*patient) : HangableStudies();
}

void TLayoutManager::Load(
    const TStudyTree& tree, bool onlyFreeAreas, const std::shared_ptr<TLoadAction>& wish)
{
    if (tree.IsEmpty())
        return;
    // Where images stay, the window is theirs. They may also come while these are on their way.
    const auto isDividing = [this, onlyFreeAreas](int patient) {
        // Asked twice: now, to choose a protocol, and again for the first image, because the
        // window may have been filled in between. Loading in place of what is shown always
        // divides.
        return !onlyFreeAreas || IsFreeFor(m_window.GetSeriesGrid(), patient);
    };
    const HangableStudies studies = GetStoredStudies(tree);
    // The front image exists because an empty tree has returned above. Where the window isn't to
    // be divided no protocol is sought, and the second branch below still asks again when the
    // first image comes.
    const auto ratings = FollowsProtocols() && isDividing(GetPatientKey(tree.GetImages().front().record))
        ? FindProtocols(studies)
        : std::vector<ProtocolRating>();
    StudyLoading loading{.onlyFreeAreas = onlyFreeAreas, .windowTag = m_window.GetWindowTag(), .wish = wish};
    if (!ratings.empty()) {
        const LayoutRating& best = ratings.front().layouts.front();
        // The series that the best layout shows, once each and in the order of its areas.
        loading.firstSeries = StoredUIDs(best);
        // The window may be closed before the first image comes; the QPointer is null then and
        // nothing happens. Protocol and layout go along as names and the studies as a copy, since
        // the ratings end with this method.
        loading.onFirstImage = [self = QPointer(this), isDividing, studies,
                                   protocol = ratings.front().protocol->fileName,
                                   layout = best.layout->section](const IDataItem& first) {
            if (self && isDividing(GetPatientKey(first))) {
                // What is shown goes before the grid is divided. If the window isn't to be divided
                // any more, it keeps its images, its layout and the studies opened with that.
                self->m_window.GetSeriesGrid().ClearAll();
                self->Follow(protocol, layout, studies);
            }
        };
    } else {
        loading.onFirstImage = [self = QPointer(this), isDividing, modality = FirstModality(studies)](
                                   const IDataItem& first) {
            if (self && isDividing(GetPatientKey(first))) {
                self->m_window.GetSeriesGrid().ClearAll();
                self->FollowNone(modality);
            }
        };
    }
    LoadStudies(tree, loading);
}

void TLayoutManager::Follow(const QString& protocol, const QString& layout, const HangableStudies& opened)
{
    // These come first because GetCurrentLayout looks them up.
    m_protocol = protocol;
    m_layout = layout;
    m_opened = opened;
    // The protocol or layout may have been deleted since Load chose it. The grid then keeps its
    // division, and the names lead to null.
    if (const THangingProtocolLayout* current = GetCurrentLayout()) {
        ISeriesGrid& grid = m_window.GetSeriesGrid();
        DivideGrid(grid, current->columns, current->rows);
        TMammographyHelper::Of(m_window).EndMammoLayout();
        const ISeriesArea* active = GetGUIManager()->GetActiveSeriesArea();
        if (active && active->GetSeriesGrid() == &grid) // the active area may be one that stays empty
            GetGUIManager()->SetActiveViewPort(grid.GetSeriesArea(0)->GetViewPort(0));
    }
    Q_EMIT LayoutChanged();
}

void TLayoutManager::FollowNone(const QString& modality)
{
    // With empty names GetCurrentLayout is null, so DecidesAbout is false and FindPosition has no
    // say about later series.
    m_protocol.clear();
    m_layout.clear();
    m_opened.clear();
    ApplyModalityLayout(m_window.GetSeriesGrid(), modality);
    Q_EMIT LayoutChanged();
}

void TLayoutManager::HangFirst(const QString& modality)
{
    if (!ShownPatient(m_window.GetSeriesGrid()))
        FollowNone(modality);
}

void TLayoutManager::ShowPatient(const TPatient& patient)
{
    ISeriesGrid& grid = m_window.GetSeriesGrid();
    grid.ClearAll();
    const HangableStudies studies = GetLoadedStudies(patient);
    const auto ratings = FollowsProtocols() ? FindProtocols(studies) : std::vector<ProtocolRating>();
    if (!ratings.empty()) {
        // Set before Hang, whose signal makes listeners ask FitsPatient, which reads it. Hang
        // itself leaves it alone, so a mere change of layout keeps the studies that were opened.
        m_opened = studies;
        Hang(patient, *ratings.front().protocol, ratings.front().layouts.front());
    } else if (!studies.empty()) { // else the patient's first image divides the window
        FollowNone(FirstModality(studies));
        ShowSeries(grid, patient.GetKey(), 0, true);
    }
    // The area that was active may be gone or empty after the new division, so the first one takes
    // over, even when nothing is loaded.
    GetGUIManager()->SetActiveViewPort(grid.GetSeriesArea(0)->GetViewPort(0));
}

bool TLayoutManager::ApplyLayout(const THangingProtocol& protocol, const THangingProtocolLayout& layout)
{
    const auto patient = FollowsProtocols() ? ShownPatient(m_window.GetSeriesGrid()) : nullptr;
    if (!patient)
        return false;
    const HangableStudies studies = GetLoadedStudies(*patient);
    // Rated before anything is touched, so a layout that doesn't fit leaves the window as it is
    // and Step can try the next.
    const auto rating = RateLayout(layout, studies);
    if (!rating)
        return false;
    Hang(*patient, protocol, *rating);
    return true;
}

void TLayoutManager::Hang(
    const TPatient& patient, const THangingProtocol& protocol, const LayoutRating& rating)
{
    std::vector<std::shared_ptr<TSeries>> hung; // keeps the series that the grid gives up meanwhile
    // One entry for each position, null where the layout finds no series or the patient no longer
    // has it.
    for (const HangableSeries* series : rating.series)
        hung.push_back(series ? FindSeries(patient, series->key) : nullptr);
    ISeriesGrid& grid = m_window.GetSeriesGrid();
    DivideGrid(grid, rating.layout->columns, rating.layout->rows);
    TMammographyHelper::Of(m_window).EndMammoLayout();
    // The area number indexes the rated positions, so there must be as many of them as areas: 3
    // columns and 2 rows need six. Areas without a series are cleared, or they would keep what
    // hung there under the former layout.
    for (int i = 0; i < grid.GetSeriesAreaCount(); ++i)
        if (hung[i])
            hung[i]->Connect(grid.GetSeriesArea(i), true, false);
        else
            grid.GetSeriesArea(i)->Clear();
    m_protocol = protocol.fileName;
    m_layout = rating.layout->section;
    Q_EMIT LayoutChanged();
}

// All layouts of the current protocol, the current one last.
std::vector<const THangingProtocolLayout*> TLayoutManager::LayoutsFrom(int direction) const
{
    std::vector<const THangingProtocolLayout*> layouts;
    const THangingProtocol* protocol = GetCurrentProtocol();
    const THangingProtocolLayout* current = GetCurrentLayout();
    if (!current)
        return layouts;
    const auto count = std::ssize(protocol->layouts);
    // The distance of two pointers is the index only because the current layout is an element of
    // this very vector.
    const auto index = current - protocol->layouts.data();
    // Adding count * count keeps the dividend from going negative, where % would give a negative
    // index. With 3 layouts, index 0 and direction -1, the steps give 8 % 3 = 2, 7 % 3 = 1 and 6 %
    // 3 = 0, the current one.
    for (auto step = 1; step <= count; ++step)
        layouts.push_back(&protocol->layouts[(index + direction * step + count * count) % count]);
    return layouts;
}

bool TLayoutManager::Step(int direction)
{
    // If no other layout fits, the current one comes last and is hung anew. The list is empty
    // without a current layout, so the protocol isn't null inside the loop.
    for (const THangingProtocolLayout* layout : LayoutsFrom(direction))
        if (ApplyLayout(*GetCurrentProtocol(), *layout))
            return true;
    return ApplyBest();
}

bool TLayoutManager::ApplyBest()
{
    const HangableStudies studies = GetStudies();
    const auto ratings = FindProtocols(studies);
    // ApplyLayout rates the layout again and also refuses when protocols are switched off or no
    // patient is shown.
    return !ratings.empty()
        && ApplyLayout(*ratings.front().protocol, *ratings.front().layouts.front().layout);
}

bool TLayoutManager::DecidesAbout(const IImageItem& image) const
{
    const THangingProtocolLayout* layout = GetCurrentLayout();
    // The number of areas shows whether the user has divided the window otherwise: a layout of 2
    // by 2 has four display sets, so with six areas it no longer decides.
    return layout && IsAmong(m_opened, image.GetStoredSeriesInstanceUID())
        && m_window.GetSeriesGrid().GetSeriesAreaCount() == std::ssize(layout->displaySets);
}

std::optional<int> TLayoutManager::FindPosition(const TSeries& series, IImageItem& firstImage) const
{
    const auto study = series.GetStudy();
    const auto patient = study ? study->GetPatient() : nullptr;
    // Nothing, unlike -1, means that the layout has no say and the series may go elsewhere.
    if (!patient || !DecidesAbout(firstImage))
        return {};
    HangableStudies loaded = GetLoadedStudies(*patient);
    // The series on its way may not be among the loaded ones yet, and without it the rating
    // couldn't give it a place.
    AddSeriesOf(loaded, firstImage);
    // The opened studies add the series that haven't come yet, so the rating weighs all of them
    // and not just those that arrived first.
    const HangableStudies studies = JoinStudies(std::move(loaded), m_opened);
    const auto rating = RateLayout(*GetCurrentLayout(), studies);
    if (!rating)
        return -1;
    // The first position with this series counts. If the rating is A, null, B, then B gives 2 and
    // a series C gives -1.
    const auto place = std::ranges::find_if(rating->series,
        [&](const HangableSeries* hung) { return hung && hung->key == firstImage.GetSeriesInstanceUID(); });
    return place == rating->series.end() ? -1 : static_cast<int>(place - rating->series.begin());
}
