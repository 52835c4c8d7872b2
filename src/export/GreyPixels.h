// The grey values behind a view.
#pragma once

#include "data/items/FrameInMemory.h"
#include "interfaces/ViewItem.h"

// Filters in the order in which they run.
using Enhancements = std::vector<std::shared_ptr<IFilterSetting>>;

// Runs these filters over a grey image and looks each value up in the table. Answers a 16-bit value for each
// pixel, in rows without gaps. Raises when a filter fails.
QByteArray RenderGreyPixels(IViewItem& view, const FrameInMemory& frame, const Enhancements& enhancements,
    const std::vector<std::uint16_t>& table);
