#include "viewer/stack/Stack.h"

#include "interfaces/ViewItem.h"
#include "viewer/grid/SeriesArea.h"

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
    if (index < 0 || index >= GetCount())
        return {};
    return m_film ? StackImage{m_film->GetImageItem(), index} : StackImage{m_views[index]->GetImageItem()};
}

void TStack::GoTo(int index) const
{
    if (GetCount() == 0)
        return;
    const int target = std::clamp(index, 0, GetCount() - 1);
    if (m_film)
        m_area.ShowFrame(*m_film, target);
    else
        m_area.ScrollToIndex(target);
}

void ShowNearestImage(
    TSeriesArea& area, const Vector3& point, const std::function<bool(const IImageItem&)>& condition)
{
    const auto views = area.GetViewList();
    if (const auto& pictures = area.GetPictures()) {
        const auto image = views.IsEmpty() ? nullptr : views[0]->GetImageItem();
        if (image && condition(*image))
            pictures->ShowPoint(point);
        return;
    }
    double smallest = std::numeric_limits<double>::max();
    int nearestView = -1;
    int nearestFrame = 0;
    for (int i = 0; i < views.Count(); ++i) {
        const auto image = views[i]->GetImageItem();
        if (!image || !condition(*image))
            continue;
        for (int frame = 0; frame < image->GetFrameCount(); ++frame) {
            const auto plane = image->GetImagePlane(frame);
            const double distance = plane ? plane->DistanceTo(point) : smallest;
            if (distance < smallest) {
                smallest = distance;
                nearestView = i;
                nearestFrame = frame;
            }
        }
    }
    if (nearestView < 0)
        return;
    area.ScrollToIndex(nearestView);
    if (views[nearestView]->GetImageItem()->IsMultiFrame())
        area.ShowFrame(*views[nearestView], nearestFrame);
}
