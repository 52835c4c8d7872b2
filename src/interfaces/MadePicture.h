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
    // The size of the picture in image pixels, without the margins around it. The picture lies in the middle.
    virtual QSizeF GetContentSize() const = 0;
    // A copy that no longer changes, for those who keep the picture. Main thread.
    virtual std::shared_ptr<IDataItem> MakeCopy() = 0;
    // Somebody has corrected whose images it was made of, or their study. Main thread, while no view of it is
    // being rendered.
    virtual void TakeNames(IDataItem& source) = 0;
};
