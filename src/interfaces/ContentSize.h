// Pictures with room around what they show.
#pragma once

#include <QSizeF>

// Reached by Supports on image items. "The whole image" is as large as this then, around the middle.
class IContentSize
{
public:
    virtual ~IContentSize() = default;
    virtual QSizeF GetContentSize() const = 0; // image pixels
};
