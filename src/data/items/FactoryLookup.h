// Finds out who can read a file.
#pragma once

#include "interfaces/DataItem.h"

#include <atomic>

// Asks the registered factories for an item, first the one that made the last item: files of one kind come
// together. May be used from any thread.
class FactoryLookup
{
public:
    enum class Scope
    {
        Usual, // DICOM files and single pictures
        All    // other picture files too
    };

    // Null when nobody can read the source. A factory that raises counts as one that can't.
    std::shared_ptr<IDataItem> CreateItem(const ItemSource& source, Scope scope);

private:
    std::atomic<const IDataItemFactory*> m_last = nullptr;
};
