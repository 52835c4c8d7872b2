/*
 * Keeps a series area in step with its views. AddView picks the index by the sort type, and Sort
 * puts views already held into that order. The hooks pass changes on to the area and do nothing
 * when there is none.
 */
#include "data/container/ViewsList.h"

#include "data/container/ImageOrder.h"
#include "interfaces/ViewItem.h"
#include "interfaces/Viewer.h"

int TViewsList::AddView(int instanceKey, const ViewPtr& view)
{
    // Taken before Insert, while GetCount still names the free end: with three views held, Loaded
    // gives 3.
    const int index = m_sortType == ViewSortType::Loaded
        ? GetCount()
        : PlaceFor(*view, m_descending, RankOfEntry<IViewItem>);
    Insert(index, instanceKey, view);
    return index;
}

void TViewsList::ReplaceView(const IViewItem& former, int instanceKey, const ViewPtr& view)
{
    Exchange(IndexOf(&former), instanceKey, view);
    if (m_area && !IsUpdating())
        m_area->Rebuild(); // all others keep their places
}

void TViewsList::Sort()
{
    // Descending counts for instance numbers alone; the order of arrival isn't turned round.
    if (m_sortType == ViewSortType::ImageNumber)
        Reorder([this](std::vector<ViewPtr>& views) { SortByInstanceNumber(views, m_descending); });
    else
        ReorderByArrival();
}

void TViewsList::ItemAdded(const ViewPtr&, int index)
{
    if (m_area)
        m_area->ViewAdded(index);
}

void TViewsList::ItemRemoved(const ViewPtr&, int formerIndex)
{
    if (m_area)
        m_area->ViewRemoved(formerIndex);
}

void TViewsList::ItemsCleared(const Items&)
{
    if (m_area)
        m_area->ViewsCleared();
}

void TViewsList::ItemsChanged()
{
    if (m_area)
        m_area->ViewsChanged();
}
