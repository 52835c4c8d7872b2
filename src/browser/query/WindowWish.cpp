#include "browser/query/WindowWish.h"

#include "browser/correct/PatientCommands.h"
#include "browser/sources/DicomSource.h"
#include "data/container/DataContainer.h"
#include "data/container/LoadActions.h"
#include "data/items/DicomKinds.h"
#include "foundation/services/PluginServices.h"
#include "interfaces/Viewer.h"
#include "platform/MainThread.h"
#include "viewer/protocols/LayoutManager.h"
#include "viewer/studies/UnsavedImages.h"

#include <set>

namespace {

bool IsOpenedFile(const TInstance& image)
{
    return image.GetDataItem()->GetOptions().testFlag(DataItemOption::OpenedFile);
}

// Files that were merely opened are still there when they go. What the user has drawn on them isn't: then he
// is asked about the whole series, as he is when he has stored a part of it.
bool MayImagesGo(const TLoadAction& wish, QWidget* parent)
{
    const auto container = FindService<IDataContainer2>();
    if (!container)
        return true;
    if (!WaitForImport(parent))
        return false;
    auto images = container->SelectInstances(
        [&](const TInstance& image) { return wish.Replaces(image.GetKeys().patient); });
    std::set<std::shared_ptr<TSeries>> kept;
    for (const auto& image : images)
        if (image->GetDataItem()->GetLoaded() || (IsOpenedFile(*image) && HasOwnChanges(*image)))
            kept.insert(image->GetSeries());
    std::erase_if(images,
        [&](const auto& image) { return IsOpenedFile(*image) && !kept.contains(image->GetSeries()); });
    return MayGo(images, parent);
}

// What is loaded, or about to be, when the user asks. What he opens later, perhaps in another window, stays.
std::set<int> GetFormerPatients()
{
    std::set<int> patients;
    if (const auto container = FindService<IDataContainer2>())
        for (const auto& patient : container->GetPatientsList().GetReadAccess())
            patients.insert(patient->GetKey());
    for (const auto& request : GetLoadActions().GetAll())
        patients.insert(request->GetKeys().patient);
    return patients;
}

// Whether it is a report or document, which the user wants to read when he opens nothing else. Rows of older
// programs don't tell the class.
bool IsForReading(const StoredImage& image)
{
    const TImageRecord& record = image.record;
    return record.sopClassUID.isEmpty()
        ? record.modality == QLatin1String("SR") || record.modality == QLatin1String("KO")
        : MayBeDocument(record.sopClassUID);
}

}

TWindowWish::TWindowWish(IViewerWindow& window, QWidget* list, bool closesLoaded)
    : m_window(window)
    , m_widget(window.GetWidget())
    , m_list(list)
    , m_closesLoaded(closesLoaded)
    , m_wish(TLoadAction::CreateWish())
{
    m_wish->SetWindowTag(window.GetWindowTag());
    m_wish->SetShowWhenLoaded(true);
    m_wish->SetReplaced(GetFormerPatients());
    // What was asked for before and hasn't come yet would stand among the new images, or push them aside.
    m_wish->SetOnFirstItem([wish = m_wish.get(), closesLoaded](const IDataItem&) {
        if (closesLoaded) {
            GetLoadActions().DropOlder(*wish);
            CloseFormerPatients(*RequireService<IDataContainer2>("IDataContainer2"), wish, HasOwnChanges);
        } else {
            LeaveFormerRequests(wish->GetWindowTag(), wish);
        }
    });
    m_wish->SetOnFirstImage(HangFirst);
    GetLoadActions().Add(m_wish);
}

TWindowWish::~TWindowWish()
{
    GetLoadActions().Remove(m_wish);
}

// Other images may have taken the place of what the user asked for, and the window may be closed.
bool TWindowWish::IsAlive() const
{
    return !m_hasEnded && !m_wish->GetStopped() && m_widget && m_widget->isVisible();
}

bool TWindowWish::MayCloseLoaded()
{
    m_mayCloseLoaded = m_mayCloseLoaded || !m_closesLoaded || MayImagesGo(*m_wish, m_list);
    return m_mayCloseLoaded;
}

bool TWindowWish::Add(const std::shared_ptr<TLoadAction>& request)
{
    bool isWanted = false;
    Synchronize([&] {
        if (!IsAlive())
            return;
        if (!MayCloseLoaded())
            throw EMoveCancelled(QStringLiteral("The loaded images stay."));
        isWanted = IsAlive(); // the user may have turned to something else while he was asked
        if (!isWanted)
            return;
        request->Follow(m_wish);
        GetLoadActions().Add(request);
        m_isOnScreen = true;
    });
    return isWanted;
}

void TWindowWish::Gather(const TStudyTree& studies)
{
    for (const StoredImage& image : studies.GetImages())
        m_gathered.Add(image.record, image.path);
}

void TWindowWish::ShowEmpty(const TImageKeys& study)
{
    if (!IsAlive() || !m_wish->GetShowWhenLoaded())
        return; // the user has turned to something else
    RequireService<IViewerWindows>("IViewerWindows")->SetLoadingWindow(m_window.GetWindowTag());
    ShowAsCurrent(study, m_wish.get());
}

bool TWindowWish::End()
{
    if (!m_gathered.IsEmpty() && IsAlive())
        Open(m_gathered);
    m_hasEnded = true;
    GetLoadActions().Remove(m_wish);
    return m_isOnScreen;
}

void TWindowWish::Open(const TStudyTree& studies)
{
    const int window = m_window.GetWindowTag();
    // The user has turned to other images, which stay in front.
    const bool hasTurned = !m_wish->GetShowWhenLoaded();
    if (!hasTurned && (!MayCloseLoaded() || !IsAlive()))
        return;
    m_isOnScreen = true;
    m_wish->SetOnFirstImage({});      // the studies bring a layout of their own
    GetLoadActions().Remove(m_wish);  // requests for the single series take its place
    m_wish->SetShowWhenLoaded(false); // the first image of the series shows the window
    if (hasTurned) {
        LoadStudies(studies, {.onlyFreeAreas = true, .windowTag = window, .wish = m_wish});
        m_wish->SetOnFirstItem({});
        return;
    }
    LeaveFormerRequests(window, m_wish.get());
    if (m_closesLoaded)
        NewDataLoaded(m_window, studies, m_wish);
    else
        LoadAllSeries(m_window, studies, m_wish);
    m_wish->SetShowWhenLoaded(std::ranges::all_of(studies.GetImages(), IsForReading));
}
