// Pictures that the program makes of others, and changes while they are shown.
#pragma once

#include <memory>

class IDataItem;

// Reached by Supports on image items.
class IMadePicture
{
public:
    virtual ~IMadePicture() = default;
    // As it is now, for those who keep it. Main thread.
    virtual std::shared_ptr<IDataItem> MakeCopy() = 0;
};
