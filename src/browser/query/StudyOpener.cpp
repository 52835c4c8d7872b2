#include "browser/query/StudyOpener.h"

#include "browser/sources/DicomSource.h"
#include "data/container/DataContainer.h"
#include "foundation/identity/IDService.h"
#include "foundation/services/PluginServices.h"
#include "interfaces/Viewer.h"
#include "platform/MainThread.h"
#include "viewer/protocols/LayoutManager.h"
#include "viewer/studies/UnsavedImages.h"

#include <QCheckBox>

#include <set>

namespace {

bool IsOpenedFile(const TInstance& image)
{
    return image.GetDataItem()->GetOptions().testFlag(DataItemOption::OpenedFile);
}

// Files that were merely opened are still there when they go. What the user has drawn on them isn't: then he
// is asked about the whole series, as he is when he has stored a part of it.
bool MayCloseLoaded(QWidget* parent)
{
    const auto container = FindService<IDataContainer2>();
    if (!container)
        return true;
    if (!WaitForImport(parent))
        return false;
    auto images = container->SelectInstances([](const TInstance&) { return true; });
    std::set<std::shared_ptr<TSeries>> kept;
    for (const auto& image : images)
        if (image->GetDataItem()->GetLoaded() || (IsOpenedFile(*image) && HasOwnChanges(*image)))
            kept.insert(image->GetSeries());
    std::erase_if(images,
        [&](const auto& image) { return IsOpenedFile(*image) && !kept.contains(image->GetSeries()); });
    return MayGo(images, parent);
}

// Who opens only reports wants to read one.
void OpenReport(const TStudyTree& tree)
{
    const auto isReport = [](const StoredImage& image) {
        return image.record.modality == QLatin1String("SR") || image.record.modality == QLatin1String("KO");
    };
    if (!std::ranges::all_of(tree.GetImages(), isReport))
        return;
    const QString& series = tree.GetImages().front().record.seriesInstanceUID;
    if (const auto request = GetLoadActions().FindBySeries(GetIDService().GetSeriesKey(series)))
        request->SetShowWhenLoaded(true);
}

}

// What a retrieve closes when its first image is there.
struct TStudyOpener::Closing
{
    int number;                                         // of the retrieve
    std::shared_ptr<int> last;                          // that has closed what was loaded
    std::vector<std::shared_ptr<TLoadAction>> requests; // of the retrieve

    void Run()
    {
        if (number <= *last)
            return;
        *last = number;
        // What was asked for before and hasn't come yet would stand among the new images. What was asked for
        // later stays: the user wants to see that last.
        for (const auto& action : GetLoadActions().GetAll()) {
            if (std::ranges::find(requests, action) != requests.end())
                break;
            action->SetStopped(true);
            GetLoadActions().Remove(action);
        }
        CloseFormerPatients(*RequireService<IDataContainer2>("IDataContainer2"), HasOwnChanges);
    }
};

TStudyOpener::TStudyOpener(IViewerWindow& window, QWidget* list)
    : QObject(list)
    , m_window(window)
    , m_list(list)
{
}

PrepareRequest TStudyOpener::PreparerFor(const QCheckBox* closesLoaded)
{
    return [self = QPointer(this), closesLoaded](
               const std::shared_ptr<TLoadAction>& request, const std::stop_token& retrieve) {
        Synchronize([&] {
            if (!self || retrieve.stop_requested())
                throw EMoveCancelled(QStringLiteral("The patient list is closed."));
            self->Prepare(request, retrieve, closesLoaded->isChecked());
        });
    };
}

void TStudyOpener::Prepare(
    const std::shared_ptr<TLoadAction>& request, const std::stop_token& retrieve, bool closesLoaded)
{
    request->SetWindowTag(m_window.GetWindowTag());
    auto known = std::ranges::find(m_retrieves, retrieve, &Retrieve::token);
    if (known == m_retrieves.end()) {
        if (closesLoaded && !MayCloseLoaded(m_list))
            throw EMoveCancelled(QStringLiteral("The loaded images stay."));
        std::erase_if(m_retrieves, [](const Retrieve& other) { return !other.token.stop_possible(); });
        const auto closing =
            closesLoaded ? std::make_shared<Closing>(Closing{++m_count, m_lastClosing, {}}) : nullptr;
        m_retrieves.push_back({retrieve, closing});
        known = std::prev(m_retrieves.end());
    }
    if (!known->closing)
        return;
    known->closing->requests.push_back(request);
    request->SetOnFirstItem([closing = known->closing](const IDataItem&) { closing->Run(); });
}

void TStudyOpener::Gather(const TStudyTree& tree)
{
    for (const StoredImage& image : tree.GetImages())
        m_gathered.Add(image.record, image.path);
}

bool TStudyOpener::OpenGathered(bool closesLoaded)
{
    const TStudyTree tree = std::exchange(m_gathered, {});
    if (tree.IsEmpty() || (closesLoaded && !MayCloseLoaded(m_list)))
        return false;
    LeaveFormerRequests(m_window.GetWindowTag());
    if (closesLoaded)
        NewDataLoaded(m_window, tree);
    else
        LoadAllSeries(m_window, tree);
    OpenReport(tree);
    return true;
}
