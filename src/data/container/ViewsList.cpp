#include "data/container/ViewsList.h"

#include "data/container/ImageOrder.h"
#include "interfaces/ViewItem.h"
#include "interfaces/Viewer.h"

int TViewsList::AddView(int instanceKey, const ViewPtr& view)
{
    const int index = PlaceOf(*view);
    Put(index, instanceKey, view);
    m_arrivals[view.get()] = ++m_lastArrival;
    if (TellsNow())
        m_area->ViewAdded(index);
    return index;
}

int TViewsList::PlaceOf(const IViewItem& view) const
{
    const Items views = GetReadAccess();
    if (m_sortType == ViewSortType::Loaded)
        return views.Count();
    const auto isBefore = [this](const ImageRank& a, const ImageRank& b) {
        return m_descending ? a > b : a < b;
    };
    const auto next = std::ranges::upper_bound(
        views, RankOfEntry(view), isBefore, [](const ViewPtr& other) { return RankOfEntry(*other); });
    return static_cast<int>(next - views.begin());
}

void TViewsList::ReplaceView(const IViewItem& former, int instanceKey, const ViewPtr& view)
{
    const int index = IndexOf(&former);
    const ViewPtr taken = Take(index);
    Put(index, instanceKey, view);
    m_arrivals[view.get()] = m_arrivals.extract(taken.get()).mapped();
    if (TellsNow())
        m_area->Rebuild(); // all others keep their places
}

void TViewsList::DeleteView(int index)
{
    const ViewPtr view = Take(index);
    m_arrivals.erase(view.get());
    if (TellsNow())
        m_area->ViewRemoved(index);
}

int TViewsList::RemoveView(const IViewItem& view)
{
    const int index = IndexOf(&view);
    if (index >= 0)
        DeleteView(index);
    return index;
}

int TViewsList::RemoveViewByKey(int instanceKey)
{
    const ViewPtr view = Find(instanceKey);
    return view ? RemoveView(*view) : -1;
}

void TViewsList::Clear()
{
    const Items views = TakeAll();
    m_arrivals.clear();
    if (!views.IsEmpty() && TellsNow())
        m_area->ViewsCleared();
}

void TViewsList::SetDescending(bool descending)
{
    if (std::exchange(m_descending, descending) != descending)
        Changed();
}

void TViewsList::Sort()
{
    if (m_sortType == ViewSortType::ImageNumber)
        Reorder([this](std::vector<ViewPtr>& views) { SortByInstanceNumber(views, m_descending); });
    else
        Reorder([this](std::vector<ViewPtr>& views) {
            std::ranges::sort(views, {}, [this](const ViewPtr& view) { return m_arrivals[view.get()]; });
        });
    Changed();
}

void TViewsList::EndUpdate()
{
    if (--m_updateCount == 0 && std::exchange(m_changedInUpdate, false))
        Changed();
}

void TViewsList::Changed()
{
    if (TellsNow())
        m_area->ViewsChanged();
}

// Within an update the change is remembered and told at its end.
bool TViewsList::TellsNow()
{
    if (m_updateCount > 0)
        m_changedInUpdate = true;
    return m_area && m_updateCount == 0;
}
