// Commands that show and hide the panels beside the images.
#pragma once

#include "frame/actions/Command.h"

#include <vector>

// To be asked once all panels are registered: those whose panel is missing have no function.
std::vector<Command> PanelCommands();

// GUID of the panel that the user chose last.
std::string_view LastToolPanel();
