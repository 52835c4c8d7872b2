#include "viewer/grid/SeriesPlacement.h"

#include "data/container/PatientTree.h"
#include "data/container/SeriesConnection.h"
#include "data/items/DicomKinds.h"
#include "foundation/services/Log.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/services/ServiceAccessors.h"

namespace {

using SeriesList = std::vector<std::shared_ptr<TSeries>>;

SeriesList SeriesOf(const TPatient& patient)
{
    SeriesList list;
    for (const auto& study : patient.GetReadAccess())
        for (const auto& series : study->GetReadAccess())
            list.push_back(series);
    return list;
}

std::vector<ISeriesArea*> AreasOf(const ISeriesGrid& grid)
{
    std::vector<ISeriesArea*> areas;
    for (int i = 0; i < grid.GetSeriesAreaCount(); ++i)
        areas.push_back(grid.GetSeriesArea(i));
    return areas;
}

bool HasImages(const TSeries& series)
{
    return std::ranges::any_of(series.GetReadAccess(), [](const auto& instance) {
        return CanBeViewed(*instance->GetDataItem()) && IsNotLocalizerImage(*instance->GetDataItem());
    });
}

bool IsMammographySeries(const std::shared_ptr<TSeries>& series)
{
    const auto instances = series->GetReadAccess();
    const auto image = instances.IsEmpty() ? nullptr : Supports<IImageItem>(instances[0]->GetDataItem());
    return image && image->GetModality() == QLatin1String("MG");
}

bool HasMammographyStudy(const TPatient& patient)
{
    return std::ranges::any_of(patient.GetReadAccess(), [](const std::shared_ptr<TStudy>& study) {
        const auto series = study->GetReadAccess();
        return !series.IsEmpty() && std::ranges::all_of(series, IsMammographySeries);
    });
}

// Right breast on the left, oblique views above the cranio-caudal ones.
void PlaceMammograms(ISeriesGrid& grid, const TPatient& patient)
{
    grid.SetLayout(2, 2);
    const auto areas = AreasOf(grid);
    for (ISeriesArea* area : areas)
        area->SetLayout(1, 1);
    for (const auto& series : SeriesOf(patient))
        for (const auto& instance : series->GetReadAccess()) {
            const auto image = Supports<IImageItem>(instance->GetDataItem());
            const int view = image && image->GetModality() == QLatin1String("MG") ? image->GetMammoView() : 0;
            if (view > 0 && areas[4 - view]->IsEmpty())
                series->Connect(areas[4 - view]);
        }
}

void PlaceInFreeAreas(const ISeriesGrid& grid, const SeriesList& list)
{
    const auto areas = AreasOf(grid);
    for (const auto& series : list) {
        const auto area = std::ranges::find_if(areas, [](ISeriesArea* a) { return !a->GetConnection(); });
        if (area == areas.end())
            return;
        if (HasImages(*series))
            series->Connect(*area, true, false);
    }
}

}

void ShowSeries(ISeriesGrid& grid, int patientKey, int firstSeries, bool clearFirst)
{
    if (clearFirst)
        grid.ClearAll();
    const auto container = FindService<IDataContainer2>();
    if (const auto patient = container ? container->GetPatientsList().Find(patientKey) : nullptr) {
        if (clearFirst && GUIConfig().IsMammoModuleActive() && HasMammographyStudy(*patient)) {
            PlaceMammograms(grid, *patient);
            SeriesList others = SeriesOf(*patient);
            std::erase_if(others, [](const auto& series) { return series->GetConnection() != nullptr; });
            PlaceInFreeAreas(grid, others);
        } else {
            SeriesList list = SeriesOf(*patient);
            list.erase(
                list.begin(), list.begin() + std::clamp<std::ptrdiff_t>(firstSeries, 0, std::ssize(list)));
            PlaceInFreeAreas(grid, list);
        }
    }
    GetGUIManager()->SetActiveViewPort(grid.GetSeriesArea(0)->GetViewPort(0));
}

void FillFollowingAreas(const ISeriesGrid& grid)
{
    const auto areas = AreasOf(grid);
    const auto isFree = [](ISeriesArea* area) { return !area->GetConnection(); };
    auto area = std::ranges::find_if_not(areas, isFree);
    if (area == areas.end() || std::ranges::none_of(areas, isFree))
        return;
    const auto shown = (*area)->GetConnection()->GetSeries();
    const auto patient = shown && shown->GetStudy() ? shown->GetStudy()->GetPatient() : nullptr;
    if (!patient)
        return;

    const SeriesList list = SeriesOf(*patient);
    auto series = std::ranges::find(list, shown);
    while (series != list.end() && ++series != list.end() && ++area != areas.end()) {
        try {
            (*series)->Connect(*area);
        } catch (const std::exception& error) { // the others are shown nevertheless
            LogWarning(QStringLiteral("FillFollowingAreas"), QString::fromUtf8(error.what()));
        }
    }
}
