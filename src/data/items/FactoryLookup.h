// Finds out who can read a file.
#pragma once

#include "interfaces/DataItem.h"

#include <atomic>

// Called by factories when a file is of their kind, but can't be read.
void RefuseItem(const ItemSource& source, const QString& factory, const QString& reason);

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

    // Null when nobody can read the source; then the log tells why. A factory that raises counts as one that
    // can't.
    std::shared_ptr<IDataItem> CreateItem(const ItemSource& source, Scope scope);

private:
    std::atomic<const IDataItemFactory*> m_last = nullptr;
};
