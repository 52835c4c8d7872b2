// Puts loaded items into the tree and on the screen.
#pragma once

#include "interfaces/DataContainer.h"

#include <set>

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

    // Whether an image of the same UID is open that comes from another file and has another picture. Any
    // thread but the main one: both pictures are looked at.
    bool IsNumberTaken(IImageItem& image) const;

    // To be called when everything has been loaded. Brings to the front what the last request asked to see.
    // Of several series of a patient that is the first; the others stand beside it as far as there is room.
    void ShowWhatWasAskedFor();

private:
    // Another workstation may correct whose study it is while it is being loaded. What came before that is
    // loaded again: nobody shall take a part of a series for the whole.
    void ReloadCorrected(const LoadItem& request, const TDicomIdfrs& identifiers);
    // The instance under which an image is loaded already; null when it isn't.
    std::shared_ptr<TInstance> FindKnown(const TDicomIdfrs& identifiers, const IImageItem& image) const;
    std::shared_ptr<TInstance> FileImage(const LoadItem& request, const std::shared_ptr<IImageItem>& image);
    // Puts the image that was just read in the place of the former one.
    std::shared_ptr<TInstance> Replace(
        const LoadItem& request, const TInstance& former, const std::shared_ptr<IImageItem>& image);
    void FileDocument(const LoadItem& request, const std::shared_ptr<IDataItem>& item);
    std::shared_ptr<TInstance> Add(const TDicomIdfrs& identifiers, const std::shared_ptr<IDataItem>& item);

    void RememberToShow(
        const std::shared_ptr<TLoadAction>& request, const std::shared_ptr<TInstance>& instance);

    void BringBack(const LoadItem& request, const std::shared_ptr<IImageItem>& image, const TInstance& known);
    // Finds a place on the screen for a series that has none.
    void FindPlace(const LoadItem& request, const std::shared_ptr<IImageItem>& image, TSeries& series);
    void Place(const LoadItem& request, const std::shared_ptr<IImageItem>& image, TSeries& series);

    IDataContainer2& m_owner;
    ItemEvent m_onItemLoaded;
    std::weak_ptr<TInstance> m_toShow;
    std::shared_ptr<TLoadAction> m_toShowRequest;
    std::set<int> m_broughtSeries; // the keys of all series that came with the request
};
