// Drags that go on beyond the edge of the monitor.
#pragma once

#include "interfaces/ViewItem.h"

// Near an edge of the monitor on which the drag began, the mouse pointer goes on at the opposite edge.
class PointerWrap
{
public:
    PointerWrap() = default;
    PointerWrap(IViewPort& viewPort, QPoint pressed);

    // How far the pointer was moved. What a drag measures from moves along.
    QPoint Move(IViewPort& viewPort, QPoint position) const;

private:
    QRect m_monitor;
};
