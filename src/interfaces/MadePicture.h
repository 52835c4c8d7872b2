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

    // There may be room around what it shows: "the whole image" is as large as this, around the middle. In
    // image pixels.
    virtual QSizeF GetContentSize() const = 0;
    // As it is now, for those who keep it. Main thread.
    virtual std::shared_ptr<IDataItem> MakeCopy() = 0;
};
