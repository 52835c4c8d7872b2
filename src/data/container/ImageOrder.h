// The order in which a series is paged through.
#pragma once

#include "interfaces/DataItem.h"

#include <algorithm>
#include <compare>

// Images are ordered by Instance Number (0020,0013). Slices that have none, or the same, follow each other as
// they lie in the patient.
struct ImageRank
{
    int instanceNumber = 0;
    double slicePosition = 0;

    friend auto operator<=>(const ImageRank&, const ImageRank&) = default;
};

inline ImageRank RankOf(const IImageItem& image)
{
    const std::optional<ImagePlane> plane = image.GetImagePlane(0);
    return {image.GetInstanceNumber(), plane ? plane->SlicePosition() : 0};
}

// An entry without an image has zeros.
template <class Entry> ImageRank RankOfEntry(const Entry& entry)
{
    const auto image = Supports<IImageItem>(entry.GetDataItem());
    return image ? RankOf(*image) : ImageRank();
}

// Images of equal rank stay as they were, and entries without an image keep their places.
template <class Entry>
void SortByInstanceNumber(std::vector<std::shared_ptr<Entry>>& entries, bool descending)
{
    struct Image
    {
        ImageRank rank;
        std::shared_ptr<Entry> entry;
    };
    std::vector<std::size_t> places;
    std::vector<Image> images;
    for (std::size_t i = 0; i < entries.size(); ++i)
        if (const auto image = Supports<IImageItem>(entries[i]->GetDataItem())) {
            places.push_back(i);
            images.push_back({RankOf(*image), entries[i]});
        }

    std::ranges::stable_sort(images, [descending](const Image& a, const Image& b) {
        return descending ? a.rank > b.rank : a.rank < b.rank;
    });
    for (std::size_t i = 0; i < places.size(); ++i)
        entries[places[i]] = std::move(images[i].entry);
}
