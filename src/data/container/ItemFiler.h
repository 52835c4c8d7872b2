// Puts loaded items into the tree and on the screen.
#pragma once

#include "interfaces/DataContainer.h"

class ISeriesGrid;

// Main thread only.
class TItemFiler
{
public:
    using ItemEvent = std::function<void(const LoadItem&, const std::shared_ptr<IDataItem>&)>;

    explicit TItemFiler(IDataContainer2& owner)
        : m_owner(owner)
    {
    }

    void SetOnItemLoaded(ItemEvent event) { m_onItemLoaded = std::move(event); }

    // Counts the item as loaded or, when it is there already, as failed.
    void File(const LoadItem& request, const std::shared_ptr<IDataItem>& item);

    // Everything has been loaded: brings the last image to the front whose request asks for it.
    void ShowLastItem();

private:
    std::shared_ptr<TInstance> FileImage(const LoadItem& request, const std::shared_ptr<IImageItem>& image);
    std::shared_ptr<TInstance> FileDocument(const LoadItem& request, const std::shared_ptr<IDataItem>& item);
    std::shared_ptr<TInstance> Add(const TDicomIdfrs& identifiers, const std::shared_ptr<IDataItem>& item);

    void FindPlace(const LoadItem& request, const std::shared_ptr<IImageItem>& image, TSeries& series);
    void PlaceMammogram(ISeriesGrid& grid, bool isFirst, int view, TSeries& series);

    IDataContainer2& m_owner;
    ItemEvent m_onItemLoaded;
    std::weak_ptr<TInstance> m_lastItem;
};
