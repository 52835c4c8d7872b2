// The command that shows and hides a panel beside the images.
#pragma once

#include "frame/actions/Command.h"

class QDockWidget;
struct Panel;

Command CommandOf(const Panel& panel);

// Of several panels in one place only the front one can be seen.
bool IsInFront(const QDockWidget& panel);

// Property of a panel that isn't seen: as wide as it shall be then.
inline constexpr char kPanelWidth[] = "panelWidth";
