// The grey values behind a view.
#pragma once

#include "data/items/FrameInMemory.h"
#include "interfaces/ViewItem.h"

// In the order in which they run.
using Enhancements = std::vector<std::shared_ptr<IFilterSetting>>;

// The values of a grey image behind these filters, one a pixel, in rows without gaps. Each is replaced by
// that of the table. Raises when a filter fails.
QByteArray RenderGreyPixels(IViewItem& view, const FrameInMemory& frame, const Enhancements& enhancements,
    const std::vector<std::uint16_t>& table);
