/*
 * Finds and changes the image that a series area shows, by index or by a point in the patient.
 * TStack chooses between the frames of a film and the views when it is made, and passes moves on
 * to the area. For a point, ShowNearestImage and Encloses both start from the slices that
 * CollectSlices gathers; FindNearest then picks one by distance and keeps to the shown run with
 * the help of SelectRun.
 */
#include "viewer/stack/Stack.h"

#include "interfaces/ViewItem.h"
#include "viewer/grid/SeriesArea.h"
#include "viewer/stack/SliceRun.h"

namespace {

constexpr double kSamePlace = 0.01; // millimetres

// A candidate with its plane worked out once. The view is an index into the area's view list,
// which ScrollToIndex takes; all frames of a film share it.
struct Slice
{
    StackImage image;
    ImagePlane plane;
    int view;
};

std::vector<Slice> CollectSlices(const TSeriesArea& area, const StackCondition& condition)
{
    const auto views = area.GetViewList();
    std::vector<Slice> slices;
    for (int i = 0; i < views.Count(); ++i) {
        StackImage image{views[i]->GetImageItem()};
        // The plane is tested first, so the condition sees no image without one.
        for (; image.item && image.frame < image.item->GetFrameCount(); ++image.frame)
            if (const auto plane = image.GetPlane(); plane && condition(image))
                slices.push_back({image, *plane, i});
    }
    return slices;
}

Vector3 NormalOf(const StackImage& image)
{
    const auto plane = image.GetPlane();
    return plane ? plane->Normal().Normalized() : Vector3();
}

// Of several slices at the same distance the first.
const Slice& FindNearest(const std::vector<Slice>& slices, const StackImage& shown, const Vector3& point)
{
    const auto distanceOf = [&](const Slice& slice) { return slice.plane.DistanceTo(point); };
    // Needs at least one slice, since the result is dereferenced; ShowNearestImage returns before
    // this when there is none.
    const Slice& nearest = *std::ranges::min_element(slices, {}, distanceOf);
    const auto current = std::ranges::find_if(slices, [&](const Slice& slice) {
        return slice.image.item == shown.item && slice.image.frame == shown.frame;
    });
    // The shown image may have been refused by the condition or face another way. Then there is no
    // run to keep to and the plain nearest slice wins.
    if (current == slices.end() || !AreSlicesParallel(nearest.image, shown))
        return nearest;

    std::vector<SlicePlace> places;
    for (const Slice& slice : slices)
        if (AreSlicesParallel(slice.image, shown))
            places.push_back({(slice.plane.position - current->plane.position).Dot(current->plane.Normal()),
                slice.image.item->GetInstanceNumber(), static_cast<int>(&slice - slices.data())});
    // The shown slice is parallel to itself and so among the places; the run holds at least that
    // one, which the minimum below needs.
    const auto run = SelectRun(std::move(places), static_cast<int>(current - slices.begin()), kSamePlace);
    return slices[std::ranges::min(run, {}, [&](const SlicePlace& place) {
        return std::pair(distanceOf(slices[place.index]), place.index);
    }).index];
}

}

TStack::TStack(TSeriesArea& area)
    : m_area(area)
    , m_views(area.GetPictures() ? TViewsList::Items() : area.GetViewList())
{
    const auto shown = area.GetCurrentView();
    const auto image = shown ? shown->GetImageItem() : nullptr;
    if (image && image->IsMultiFrame()) {
        m_film = shown;
        m_index = shown->GetFrameIndex();
    } else if (shown) {
        // A view that is not in the list gets the list's size as index, for which GetImage returns
        // an empty image.
        m_index = static_cast<int>(std::ranges::find(m_views, shown) - m_views.begin());
    }
}

int TStack::GetCount() const
{
    const auto film = m_film ? m_film->GetImageItem() : nullptr;
    return film ? film->GetFrameCount() : m_views.Count();
}

StackImage TStack::GetImage(int index) const
{
    // Also catches the index -1 of an empty area, so GetShown needs no check of its own.
    if (index < 0 || index >= GetCount())
        return {};
    return m_film ? StackImage{m_film->GetImageItem(), index} : StackImage{m_views[index]->GetImageItem()};
}

void TStack::GoTo(int index) const
{
    // With a count of 0 the upper limit below would be -1, and std::clamp must not get a limit
    // under the lower one.
    if (GetCount() == 0)
        return;
    const int target = std::clamp(index, 0, GetCount() - 1);
    if (m_film)
        m_area.ShowFrame(*m_film, target);
    else
        m_area.ScrollToIndex(target);
}

bool AreSlicesParallel(const StackImage& a, const StackImage& b)
{
    const Vector3 difference = NormalOf(a) - NormalOf(b);
    // The squared length of the difference of two unit normals: about 0.0003 at one degree, which
    // passes, about 0.0012 at two degrees, which doesn't, and 4 for opposite ones.
    return difference.Dot(difference) < 0.001;
}

void ShowNearestImage(TSeriesArea& area, const Vector3& point, const StackCondition& condition)
{
    const auto views = area.GetViewList();
    if (const auto& pictures = area.GetPictures()) {
        const auto image = views.IsEmpty() ? nullptr : views[0]->GetImageItem();
        if (image && condition({image}))
            pictures->ShowPoint(point);
        return;
    }
    const std::vector<Slice> slices = CollectSlices(area, condition);
    if (slices.empty())
        return;
    const Slice& nearest = FindNearest(slices, TStack(area).GetShown(), point);
    area.ScrollToIndex(nearest.view);
    if (nearest.image.item->IsMultiFrame())
        area.ShowFrame(*views[nearest.view], nearest.image.frame);
}

bool Encloses(const TSeriesArea& area, const Vector3& point, const StackCondition& condition)
{
    bool isBehind = false;
    bool isBefore = false;
    for (const Slice& slice : CollectSlices(area, condition)) {
        // The sign tells the side of the slice. For slices at 0, 5 and 10 a point at 7 gives 7, 2
        // and -3, so it is enclosed; at 12 all are positive and it is not. A zero sets both flags.
        const double along = (point - slice.plane.position).Dot(slice.plane.Normal());
        isBehind |= along >= 0;
        isBefore |= along <= 0;
    }
    return isBehind && isBefore;
}
