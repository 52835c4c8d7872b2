// Pictures that the program makes of others, and changes while they are shown.
#pragma once

#include <QSizeF>

#include <memory>

class IDataItem;

// Reached by Supports on image items.
class IMadePicture
{
public:
    virtual ~IMadePicture() = default;
    // Without the margins around what it shows, in image pixels. That part lies in the middle.
    virtual QSizeF GetContentSize() const = 0;
    // As it is now, for those who keep it. Main thread.
    virtual std::shared_ptr<IDataItem> MakeCopy() = 0;
    // Somebody has corrected whose images it was made of, or their study. Main thread, while no view of it is
    // being rendered.
    virtual void TakeNames(IDataItem& source) = 0;
};
