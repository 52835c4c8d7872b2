/*
 * Makes other series areas follow when the user scrolls one. ScrollOthers reads the image that the
 * area shows after its move, lets CollectSyncSeriesAreas pick the areas that the settings allow,
 * and has Follow move each of them by count or by position. It must therefore be called after the
 * area has moved.
 */
#include "viewer/stack/ScrollSync.h"

#include "foundation/identity/ImagedPatient.h"
#include "foundation/services/Log.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "viewer/grid/SeriesArea.h"
#include "viewer/stack/Stack.h"

#include <QScopedValueRollback>

namespace {

// In another window there may be another patient. Within one the user compares what he likes, also with a
// study from elsewhere, which has another ID.
bool ScrollsAlong(TSeriesArea& area, const StackImage& reference, bool isInSameWindow)
{
    const TGUIGeneralConfig& config = GUIConfig();
    const StackImage shown = TStack(area).GetShown();
    // An area that shows no image is refused first, since the checks below dereference its item.
    if (!shown.item || (config.StacksOnly && !area.IsSingleTile()))
        return false;
    if (!isInSameWindow && !IsSamePatient(PatientOf(*shown.item), PatientOf(*reference.item)))
        return false;
    if (config.SameFrameOfReferenceOnly
        && shown.item->GetFrameOfReferenceUID() != reference.item->GetFrameOfReferenceUID())
        return false;
    return !config.ParallelSeriesOnly || AreSlicesParallel(shown, reference);
}

bool HaveSameFrame(const IImageItem& a, const IImageItem& b)
{
    // Two empty UIDs are equal but tell nothing, so then the studies must agree too: both empty in
    // studies A and B gives false, both empty within A gives true.
    const QString frame = a.GetFrameOfReferenceUID();
    return frame == b.GetFrameOfReferenceUID()
        && (!frame.isEmpty() || a.GetStudyInstanceUID() == b.GetStudyInstanceUID());
}

// Positions of another frame of reference may mean anything: the couch stood elsewhere on another day.
bool CanCompare(
    TSeriesArea& other, const StackImage& shown, const Vector3& point, const StackCondition& follows)
{
    const auto image = TStack(other).GetShown().item;
    return !image || HaveSameFrame(*image, *shown.item) || Encloses(other, point, follows);
}

void Follow(TSeriesArea& other, const StackImage& shown, int images)
{
    const auto plane = shown.GetPlane();
    // The centre in pixels, taken into the patient: an image 512 wide and 256 high gives (256,
    // 128).
    const Vector3 middle =
        plane ? plane->ToPatient(QPointF(shown.item->GetWidth(), shown.item->GetHeight()) / 2) : Vector3();
    const auto follows = [&](const StackImage& image) {
        return !GUIConfig().ParallelSeriesOnly || AreSlicesParallel(image, shown);
    };
    // A shown image without a plane has no point to go to. When following by position is on, the
    // other area then stays on its image instead of moving by count.
    if (!GUIConfig().SyncBySlicePosition || (plane && !CanCompare(other, shown, middle, follows)))
        return other.FollowBy(images);
    other.ForgetExcess();
    if (plane)
        ShowNearestImage(other, middle, follows);
}

}

std::vector<TSeriesArea*> CollectSyncSeriesAreas(TSeriesArea& area)
{
    std::vector<TSeriesArea*> areas;
    const StackImage reference = TStack(area).GetShown();
    const auto windows = FindService<IViewerWindows>();
    // Without a shown image or a window service the loop never starts and the result is empty;
    // ScrollsAlong relies on the item being there.
    for (int w = 0; reference.item && windows && w < windows->GetCount(); ++w) {
        const ISeriesGrid& grid = windows->GetWindow(w)->GetSeriesGrid();
        for (int i = 0; i < grid.GetSeriesAreaCount(); ++i) {
            auto* other = dynamic_cast<TSeriesArea*>(grid.GetSeriesArea(i));
            if (other && other != &area && ScrollsAlong(*other, reference, &grid == area.GetSeriesGrid()))
                areas.push_back(other);
        }
    }
    return areas;
}

void ScrollOthers(TSeriesArea& area, int images)
{
    static bool isScrolling = false;
    // Moving a follower may lead back here. The flag ends such a nested call, or two areas could
    // keep moving each other.
    if (images == 0 || isScrolling)
        return;
    // Stands before the settings are asked, so it also happens when no other area follows.
    area.ForgetExcess();
    if (!GUIConfig().ScrollSynchronized || !area.IsSingleTile())
        return;
    const QScopedValueRollback scrolling(isScrolling, true);
    // Read once before the loop, so all followers get the same target.
    const StackImage shown = TStack(area).GetShown();
    for (TSeriesArea* other : CollectSyncSeriesAreas(area)) {
        try {
            Follow(*other, shown, images);
        } catch (const std::exception& error) { // the other areas still follow
            LogWarning(QStringLiteral("TSeriesArea"), QString::fromUtf8(error.what()));
        }
    }
}
