#include "viewer/stack/ScrollSync.h"

#include "foundation/services/Log.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "viewer/grid/SeriesArea.h"
#include "viewer/stack/Stack.h"

#include <QScopedValueRollback>

namespace {

Vector3 NormalOf(const StackImage& image)
{
    const auto plane = image.GetPlane();
    return plane ? plane->Normal().Normalized() : Vector3();
}

// Also when neither lies anywhere. Slices seen from opposite sides aren't.
bool AreSlicesParallel(const StackImage& a, const StackImage& b)
{
    const Vector3 difference = NormalOf(a) - NormalOf(b);
    return difference.Dot(difference) < 0.001;
}

bool ScrollsAlong(TSeriesArea& area, const StackImage& reference)
{
    const TGUIGeneralConfig& config = GUIConfig();
    const StackImage shown = TStack(area).GetShown();
    if (!shown.item || (config.StacksOnly && !area.IsSingleTile()))
        return false;
    if (config.IngnoreFrameOfRefUID
        && shown.item->GetFrameOfReferenceUID() != reference.item->GetFrameOfReferenceUID())
        return false;
    return !config.ParallelSeriesOnly || AreSlicesParallel(shown, reference);
}

void Follow(TSeriesArea& other, const StackImage& shown, int images)
{
    if (!GUIConfig().SyncBySlicePosition)
        return other.FollowBy(images);
    other.ForgetExcess();
    if (const auto plane = shown.GetPlane())
        ShowNearestImage(other,
            plane->ToPatient(QPointF(shown.item->GetWidth(), shown.item->GetHeight()) / 2),
            [](const IImageItem&) { return true; });
}

}

std::vector<TSeriesArea*> CollectSyncSeriesAreas(TSeriesArea& area)
{
    std::vector<TSeriesArea*> areas;
    const StackImage reference = TStack(area).GetShown();
    const auto windows = FindService<IViewerWindows>();
    for (int w = 0; reference.item && windows && w < windows->GetCount(); ++w) {
        const ISeriesGrid& grid = windows->GetWindow(w)->GetSeriesGrid();
        for (int i = 0; i < grid.GetSeriesAreaCount(); ++i) {
            auto* other = dynamic_cast<TSeriesArea*>(grid.GetSeriesArea(i));
            if (other && other != &area && ScrollsAlong(*other, reference))
                areas.push_back(other);
        }
    }
    return areas;
}

void ScrollOthers(TSeriesArea& area, int images)
{
    static bool isScrolling = false;
    if (images == 0 || isScrolling)
        return;
    area.ForgetExcess();
    if (!GUIConfig().ScrollSynchronized || !area.IsSingleTile())
        return;
    const QScopedValueRollback scrolling(isScrolling, true);
    const StackImage shown = TStack(area).GetShown();
    for (TSeriesArea* other : CollectSyncSeriesAreas(area)) {
        try {
            Follow(*other, shown, images);
        } catch (const std::exception& error) { // the next one still follows
            LogWarning(QStringLiteral("TSeriesArea"), QString::fromUtf8(error.what()));
        }
    }
}
