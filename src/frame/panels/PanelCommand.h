// The command that shows and hides a panel beside the images.
#pragma once

#include "frame/actions/Command.h"

class QDockWidget;
struct Panel;

Command CommandOf(const Panel& panel);

// Whether the panel can be seen: of several in one place only the front one can.
bool IsInFront(const QDockWidget& panel);

// Property of a hidden panel: its width when it is shown again.
inline constexpr char kPanelWidth[] = "panelWidth";
