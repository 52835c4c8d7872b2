// Commands whose windows are still to come.
#pragma once

#include "frame/actions/Command.h"

#include <vector>

// Greyed. A row moves to the room that brings its window, and gets its function there.
std::vector<Command> PlannedCommands();
