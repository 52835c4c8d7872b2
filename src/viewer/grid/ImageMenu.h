// The menu of the right mouse button.
#pragma once

class IViewPort;
class QPoint;

// What can be done with the image, and after it what the picked tool adds. Returns at once.
void ShowImageMenu(IViewPort& viewPort, QPoint position);
