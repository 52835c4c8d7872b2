// Where loaded series appear.
#pragma once

#include "interfaces/RegisteredInterface.h"

#include <memory>

class IDataItem;
class IImageItem;
class TSeries;

// Knows the places in the window that shows what is being loaded. It is asked before the first image of a
// series is filed. Main thread only.
class ISeriesPlacement : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{35861373-F4CB-422F-8365-9EC7B38F1C90}";

    virtual bool HasRoom(const TSeries& series, IImageItem& firstImage) const = 0;
    // Divides the window for images that have places of their own; false for all others.
    virtual bool LayOut(const IImageItem& image) = 0;
    virtual void Place(TSeries& series, IImageItem& firstImage) = 0;
    // Shows a report, document or video in a window of its own. Returns at once.
    virtual void ShowDocument(const std::shared_ptr<IDataItem>& document) = 0;
};
