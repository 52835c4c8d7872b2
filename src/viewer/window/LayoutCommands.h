// Commands that part the window into series areas, and an area into tiles.
#pragma once

#include "frame/actions/Command.h"

#include <vector>

std::vector<Command> LayoutCommands();
