#pragma once

class IViewerWindow;
class QStatusBar;

// Names the protocol and the layout that the window follows; their tool tips tell more.
void AddProtocolLabels(QStatusBar& bar, IViewerWindow& window);
