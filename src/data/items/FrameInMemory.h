// Pixels that are needed only for a while.
#pragma once

#include "interfaces/DataItem.h"

// Keeps the pixels of a frame in memory while it lives; those that nobody needed before go with it. Any
// thread. Raises when they can't be read.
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
