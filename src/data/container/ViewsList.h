// The views that a series area pages through.
#pragma once

#include "data/container/KeyedList.h"

class ISeriesArea;
class IViewItem;

enum class ViewSortType
{
    Loaded = 0,     // as they came
    ImageNumber = 1 // Instance Number (0020,0013)
};

// Changed by the main thread; each change is told to the area. A view is found by the key of its instance.
class TViewsList : public KeyedList<IViewItem>
{
public:
    using ViewPtr = std::shared_ptr<IViewItem>;

    // The area that is told of every change; null for none.
    void SetSeriesArea(ISeriesArea* area) { m_area = area; }

    // Inserts the view at its place in the order, and answers the index.
    int AddView(int instanceKey, const ViewPtr& view);
    void ReplaceView(const IViewItem& former, int instanceKey, const ViewPtr& view);
    void DeleteView(int index) { Delete(index); }
    // Both answer the former index, or -1.
    int RemoveView(const IViewItem& view) { return Remove(view); }
    int RemoveViewByKey(int instanceKey) { return RemoveByKey(instanceKey); }
    using KeyedList::Clear;

    // The order holds for views that are still to come. Sort puts the others in order.
    ViewSortType GetSortType() const { return m_sortType; }
    void SetSortType(ViewSortType type) { m_sortType = type; }
    bool GetDescending() const { return m_descending; }
    void SetDescending(bool descending) { m_descending = descending; }
    void Sort();

    using KeyedList::BeginUpdate;
    using KeyedList::EndUpdate;

private:
    void ItemAdded(const ViewPtr& view, int index) override;
    void ItemRemoved(const ViewPtr& view, int formerIndex) override;
    void ItemsCleared(const Items& former) override;
    void ItemsChanged() override;

    ISeriesArea* m_area = nullptr;
    ViewSortType m_sortType = ViewSortType::ImageNumber; // files come in any order
    bool m_descending = false;
};

class ViewsUpdate
{
public:
    explicit ViewsUpdate(TViewsList& views)
        : m_views(views)
    {
        m_views.BeginUpdate();
    }
    ~ViewsUpdate() { m_views.EndUpdate(); }
    ViewsUpdate(const ViewsUpdate&) = delete;
    ViewsUpdate& operator=(const ViewsUpdate&) = delete;

private:
    TViewsList& m_views;
};
