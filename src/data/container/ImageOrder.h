// The order in which a series is paged through.
#pragma once

#include "interfaces/DataItem.h"

#include <algorithm>

// 0 without an image.
template <class Entry> int InstanceNumberOf(const Entry& entry)
{
    const auto image = Supports<IImageItem>(entry.GetDataItem());
    return image ? image->GetInstanceNumber() : 0;
}

// By Instance Number (0020,0013), equal numbers as they were. Entries without an image keep their places.
template <class Entry>
void SortByInstanceNumber(std::vector<std::shared_ptr<Entry>>& entries, bool descending)
{
    struct Image
    {
        int number;
        std::shared_ptr<Entry> entry;
    };
    std::vector<std::size_t> places;
    std::vector<Image> images;
    for (std::size_t i = 0; i < entries.size(); ++i)
        if (const auto image = Supports<IImageItem>(entries[i]->GetDataItem())) {
            places.push_back(i);
            images.push_back({image->GetInstanceNumber(), entries[i]});
        }

    std::ranges::stable_sort(images, [descending](const Image& a, const Image& b) {
        return descending ? a.number > b.number : a.number < b.number;
    });
    for (std::size_t i = 0; i < places.size(); ++i)
        entries[places[i]] = std::move(images[i].entry);
}
