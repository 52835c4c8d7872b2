// Keys that move and enlarge the image itself.
#pragma once

class IViewPort;
class QKeyEvent;

// The keypad moves the image, with Ctrl it shows one ninth of it, laid out as the keys are; plus and minus
// zoom. All as the user sees the image, however it is turned. False for other keys.
bool ChangeViewByKey(IViewPort& viewPort, const QKeyEvent& event);
