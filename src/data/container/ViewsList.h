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

    // At its place in the order; gives the index.
    int AddView(int instanceKey, const ViewPtr& view);
    void ReplaceView(const IViewItem& former, int instanceKey, const ViewPtr& view);
    void DeleteView(int index);
    // Give the former index, or -1.
    int RemoveView(const IViewItem& view);
    int RemoveViewByKey(int instanceKey);
    void Clear();

    ViewSortType GetSortType() const { return m_sortType; }
    // For views that are still to come; Sort puts the others in order.
    void SetSortType(ViewSortType type) { m_sortType = type; }
    bool GetDescending() const { return m_descending; }
    void SetDescending(bool descending);
    void Sort();

    // Changes between these are told as one. They nest.
    void BeginUpdate() { ++m_updateCount; }
    void EndUpdate();

private:
    int PlaceOf(const IViewItem& view) const;
    void Changed();
    bool TellsNow();

    ISeriesArea* m_area = nullptr;
    ViewSortType m_sortType = ViewSortType::ImageNumber; // files come in any order
    bool m_descending = false;
    std::unordered_map<const IViewItem*, int> m_arrivals; // when the views came: numbers that grow
    int m_lastArrival = 0;
    int m_updateCount = 0;
    bool m_changedInUpdate = false;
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
