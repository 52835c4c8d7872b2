// Elements that an image gets when it is stored.
#pragma once

#include "foundation/dicom/Dataset.h"
#include "interfaces/DataItem.h"

// The data set that is merged into the object of an item when that is stored, made when missing. Main thread
// only.
inline TDataset& OverridesOf(IDataItem& item)
{
    using Owned = std::shared_ptr<TDataset>;
    if (!std::any_cast<Owned>(&item.UserValue()))
        item.UserValue() = std::make_shared<TDataset>();
    return **std::any_cast<Owned>(&item.UserValue());
}

// What the user has entered takes the place of what the object says. An empty value removes the element, but
// for two that stay empty.
inline void MergeOverrides(IDataItem& item, TDataset& object)
{
    for (const auto& element : OverridesOf(item)) {
        const DicomTag tag = element->GetTag();
        object.Put(element->Clone());
        if (!object.HasValue(tag) && tag != tag::BodyPartExamined && tag != tag::ViewPosition)
            object.Remove(tag);
    }
}
