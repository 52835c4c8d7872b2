// Thumbnails that look like the images on the screen.
#pragma once

#include <QImage>

#include <memory>

class IDataItem;

// The first frame as its view would show it, whole and without drawings, in the middle of a square of the
// thumbnail size. Reports and documents give the picture of their kind. Null when the item can't be shown;
// the log tells why. Any thread; pixels that weren't in memory are given up again.
QImage TryRenderSmallPic(const std::shared_ptr<IDataItem>& item);
