// Views as pictures, for other programs, mails, reports and films.
#pragma once

#include "frame/config/ExportOptions.h"

#include <QImage>

#include <memory>
#include <optional>

class IViewItem;

// Larger pictures are looked at whole in about this size: their texts are as much larger.
inline constexpr QSize kSeenWhole(1000, 700);

// The size in which the whole image keeps all its pixels, turned as the options say; those that aren't square
// have their true shape.
QSize GetPictureSize(const IViewItem& view, const BitmapExportOptions& options = {});

// The shown frame, or another, in exactly the size of the options, with what they name of the view's filters
// and drawings. Shutters and side markers are always there. Texts are large enough to be read where the
// picture is seen whole. Any thread, but for pictures that change while they are shown (IMadePicture). Raises
// when an option can't be right, or when the image can't be rendered.
QImage MakePicture(const std::shared_ptr<IViewItem>& view, const BitmapExportOptions& options,
    std::optional<int> frame = {});

// Renders a copy (TViewItemCloner) with all its settings and drawings, as large as it is needed. By the
// resolution letters and lines grow: at kMonitorDPI they have the size of the screen. Any thread; pixels that
// weren't in memory don't stay there. Raises when it can't be rendered.
QImage RenderCopy(IViewItem& copy, QSize size, int dpi);
// The same of all its image, whatever part of it the copy shows. Texts are as large as MakePicture has them.
QImage RenderWhole(IViewItem& copy, QSize size);
