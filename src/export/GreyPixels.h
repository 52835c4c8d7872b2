// The grey values behind a view.
#pragma once

#include "interfaces/DataItem.h"
#include "interfaces/ViewItem.h"

// Keeps the pixels of a frame in memory while it lives. Raises when they can't be read.
class FrameInMemory
{
public:
    FrameInMemory(std::shared_ptr<IImageItem> image, int frame);
    ~FrameInMemory();
    FrameInMemory(const FrameInMemory&) = delete;
    FrameInMemory& operator=(const FrameInMemory&) = delete;

    IImgBuffer& Pixels() const { return *m_pixels; }

private:
    const std::shared_ptr<IImageItem> m_image;
    const int m_frame;
    bool m_wasThere = true;
    std::shared_ptr<IImgBuffer> m_pixels;
};

// In the order in which they run.
using Enhancements = std::vector<std::shared_ptr<IFilterSetting>>;

// The values of a grey image behind these filters, one a pixel, in rows without gaps. Each is replaced by
// that of the table. Raises when a filter fails.
QByteArray RenderGreyPixels(IViewItem& view, const FrameInMemory& frame, const Enhancements& enhancements,
    const std::vector<std::uint16_t>& table);
