// Thumbnails that look like the images on the screen.
#pragma once

#include "platform/Exception.h"
#include "viewer/views/StateFiles.h"

#include <QImage>

class IDataItem;

// The first frame as its view would show it, whole and without drawings, in the middle of a square of the
// thumbnail size; with these settings in place of those of a new view. Reports and documents have the picture
// of their kind. Any thread; pixels that weren't in memory are given up again.
//
// Raises when the item can't be shown, and ERenderLater when memory or another thread is in the way.
QImage RenderSmallPic(const std::shared_ptr<IDataItem>& item, const FilterSettings& settings = {});

class ERenderLater : public Exception
{
    using Exception::Exception;
};

// Null instead of an exception, whose text goes to the log of the thumbnails.
QImage TryRenderSmallPic(const std::shared_ptr<IDataItem>& item, const FilterSettings& settings = {});
void LogSmallPicError(const QString& fileName, const QString& reason);

// What the user has done to a view, for RenderSmallPic: the thumbnail shows the whole image all the same.
// Main thread.
FilterSettings SettingsForSmallPic(const FilterSettings& settings);
