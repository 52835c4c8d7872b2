#include "data/container/ItemFiler.h"

#include "data/container/LoadActions.h"
#include "data/container/PatientTree.h"
#include "data/container/SeriesConnection.h"
#include "data/items/DicomKinds.h"
#include "foundation/services/Log.h"
#include "foundation/services/PluginServices.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "interfaces/GUIManager.h"
#include "interfaces/Viewer.h"

#include <QFileInfo>

namespace {

ISeriesGrid* FirstGrid()
{
    const auto windows = FindService<IViewerWindows>();
    IViewerWindow* window = windows ? windows->GetWindow(0) : nullptr;
    return window ? &window->GetSeriesGrid() : nullptr;
}

int ShownPatient(const ISeriesGrid& grid)
{
    for (int i = 0; i < grid.GetSeriesAreaCount(); ++i)
        if (const auto connection = grid.GetSeriesArea(i)->GetConnection())
            if (const auto series = connection->GetSeries())
                return series->GetKeys().patient;
    return -1;
}

// Patients are mixed in one window only when the user wants it.
ISeriesArea* FindFreeArea(const ISeriesGrid& grid, int patientKey)
{
    const int shown = GUIConfig().MixPatientMode ? -1 : ShownPatient(grid);
    if (shown >= 0 && shown != patientKey)
        return nullptr;
    for (int i = 0; i < grid.GetSeriesAreaCount(); ++i) {
        ISeriesArea* area = grid.GetSeriesArea(i);
        if (area->IsEmpty() && !area->IsUpdating())
            return area;
    }
    return nullptr;
}

void LayOutMammography(ISeriesGrid& grid)
{
    if (GUIConfig().MammoBaseLayout)
        grid.SetLayout(4, 1);
    else
        grid.SetLayout(2, 2);
    for (int i = 0; i < grid.GetSeriesAreaCount(); ++i)
        grid.GetSeriesArea(i)->SetLayout(1, 1);
}

// Right breast on the left, oblique views first. Null for unknown views, which have no place of their own.
ISeriesArea* AreaOfView(const ISeriesGrid& grid, int view)
{
    const int area = 4 - view;
    return view > 0 && area < grid.GetSeriesAreaCount() ? grid.GetSeriesArea(area) : nullptr;
}

// The mammogram that the area shows for want of a better place.
std::shared_ptr<TSeries> FindGuest(const ISeriesGrid& grid, const ISeriesArea* area, int patientKey)
{
    const auto connection = area ? area->GetConnection() : nullptr;
    const auto series = connection ? connection->GetSeries() : nullptr;
    if (!series || series->GetKeys().patient != patientKey || series->GetCount() == 0)
        return nullptr;
    const auto image = Supports<IImageItem>(series->Get(0)->GetDataItem());
    const bool isMammogram = image && image->GetModality() == QLatin1String("MG");
    return isMammogram && AreaOfView(grid, image->GetMammoView()) != area ? series : nullptr;
}

// A view without a place of its own goes to a free area, and leaves it to the view that belongs there.
void PlaceMammogram(const ISeriesGrid& grid, int view, TSeries& series)
{
    const int patientKey = series.GetKeys().patient;
    ISeriesArea* own = AreaOfView(grid, view);
    ISeriesArea* free = FindFreeArea(grid, patientKey);
    if (const auto guest = FindGuest(grid, own, patientKey); guest && free)
        guest->Connect(free, true, true);
    if (ISeriesArea* area = own ? own : free)
        series.Connect(area, true, true);
}

void MakeActive(ISeriesArea& area)
{
    if (const auto gui = FindService<IGUIManager>())
        gui->SetActiveViewPort(area.GetViewPort(0));
}

}

void TItemFiler::File(const LoadItem& request, const std::shared_ptr<IDataItem>& item)
{
    const auto image = Supports<IImageItem>(item);
    if (!image)
        return FileDocument(request, item);
    const auto instance = FileImage(request, image);
    if (request.action->GetShowWhenLoaded() && CanBeViewed(*image))
        RememberToShow(request.action, instance);
}

std::shared_ptr<TInstance> TItemFiler::FileImage(
    const LoadItem& request, const std::shared_ptr<IImageItem>& image)
{
    const TDicomIdfrs identifiers = TDicomIdfrs::CreateForItem(*image);
    if (auto known = m_owner.FindInstance(identifiers)) {
        request.action->IncrementFailed();
        LogInformation(QStringLiteral("DataLoader"),
            QStringLiteral("Instance already loaded - '%1'").arg(image->GetFileName()));
        // Those who show the series may have missed it.
        m_owner.GetPatientsList().Tell(&IDataContainerEvents::InstancesChanged, *known->GetSeries());
        return known;
    }

    const auto series = m_owner.GetOrAddSeries(identifiers);
    if (const QDateTime date = image->GetStudyDate(); date.isValid())
        series->GetStudy()->SetDateTime(date);
    try {
        if (!series->GetConnection())
            FindPlace(request, image, *series);
    } catch (const std::exception& error) {
        LogError(QStringLiteral("OnItemLoaded"),
            QStringLiteral("dcseries.Connect(freeSA) ") + QString::fromUtf8(error.what()));
    }
    request.action->IncrementLoaded();
    return Add(identifiers, image);
}

// Reports and documents stand in the tree and are opened from there.
void TItemFiler::FileDocument(const LoadItem& request, const std::shared_ptr<IDataItem>& item)
{
    if (request.options.testFlag(DataItemOption::OpenedFile))
        LogWarning(QStringLiteral("DataLoader"),
            QStringLiteral("There is no image in '%1'").arg(item->GetFileName()));
    request.action->IncrementSkipped();
    request.action->IncrementLoaded();
    const auto object = Supports<IDatasetObject>(item);
    if (!object || !IsDocument(*object->GetDatasetObject()))
        return;
    const TDicomIdfrs identifiers = TDicomIdfrs::CreateForItem(*item);
    if (!m_owner.FindInstance(identifiers))
        Add(identifiers, item);
}

std::shared_ptr<TInstance> TItemFiler::Add(
    const TDicomIdfrs& identifiers, const std::shared_ptr<IDataItem>& item)
{
    auto instance = std::make_shared<TInstance>(KeysOf(identifiers), item);
    m_owner.GetOrAddSeries(identifiers)->Add(instance);
    return instance;
}

void TItemFiler::FindPlace(const LoadItem& request, const std::shared_ptr<IImageItem>& image, TSeries& series)
{
    const int patientKey = series.GetKeys().patient;
    ISeriesGrid* grid = FirstGrid();
    const bool isMammogram = image->GetModality() == QLatin1String("MG") && GUIConfig().IsMammoModuleActive();
    const auto hasRoom = [&] {
        return FindFreeArea(*grid, patientKey)
            || (isMammogram && FindGuest(*grid, AreaOfView(*grid, image->GetMammoView()), patientKey));
    };
    if (!grid || !hasRoom())
        return;

    TLoadAction& action = *request.action;
    if (GUIConfig().SkipLocalizersInMR && !IsNotLocalizerImage(*image)) {
        action.IncrementSkipped();
        return;
    }
    if (isMammogram) {
        if (action.GetLoadedCount() == 0)
            LayOutMammography(*grid);
        PlaceMammogram(*grid, image->GetMammoView(), series);
        return;
    }

    const bool isFirstShown = action.GetLoadedCount() == action.GetSkippedCount();
    if (image->GetLoaded() && isFirstShown && m_onItemLoaded)
        m_onItemLoaded(request, image);

    // The handler may have laid out the window anew.
    grid = FirstGrid();
    ISeriesArea* area = grid ? FindFreeArea(*grid, patientKey) : nullptr;
    if (!area)
        return;
    const bool isLocalizer = image->GetSeriesInstanceUID().contains(QLatin1String("~L"));
    if (isLocalizer && grid->GetSeriesAreaCount() > 1)
        MakeActive(*grid->GetSeriesArea(1)); // the images come there
    series.Connect(area, true, false);
}

void TItemFiler::RememberToShow(
    const std::shared_ptr<TLoadAction>& request, const std::shared_ptr<TInstance>& instance)
{
    const auto first = m_toShow.lock();
    if (first && m_toShowRequest == request && first->GetKeys().patient == instance->GetKeys().patient)
        return;
    m_toShow = instance;
    m_toShowRequest = request;
}

void TItemFiler::ShowWhatWasAskedFor()
{
    const auto instance = std::exchange(m_toShow, {}).lock();
    const auto request = std::exchange(m_toShowRequest, {});
    const auto series = instance ? instance->GetSeries() : nullptr;
    if (!series || !series->GetRoot())
        return;

    if (const auto patient = series->GetStudy()->GetPatient())
        m_owner.GetPatientsList().Tell(&IDataContainerEvents::PatientRequested, patient);
    auto connection = series->GetConnection();
    if (!connection) {
        const auto gui = FindService<IGUIManager>();
        connection = series->Connect(gui ? gui->GetActiveSeriesArea() : nullptr, true, true);
    }
    if (!connection)
        return;
    ISeriesArea& area = *connection->GetSeriesArea();
    if (request->GetExpectedCount() == 1)
        area.ShowView(connection->GetViews().IndexOfKey(instance->GetKey()));
    else
        MakeActive(area);
}
