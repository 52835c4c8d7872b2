// The thumbnail of a data item.
#pragma once

#include <QImage>

// Reached by Supports on data items. May be used from any thread.
class ISmallPic
{
public:
    virtual ~ISmallPic() = default;

    // Nothing was put into it yet.
    virtual bool IsEmpty() const = 0;
    // A square picture of the thumbnail size, black while empty.
    virtual QImage GetBitmap() const = 0;
    // Fits a picture into the square.
    virtual void Assign(const QImage& picture) = 0;
    virtual void Clear() = 0;
    // Keeps what is there when the file is missing or no picture.
    virtual void LoadFromJPEGFile(const QString& fileName) = 0;
};
