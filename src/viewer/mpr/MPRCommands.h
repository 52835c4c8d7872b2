// From slices to planes in any direction, and back.
#pragma once

#include "frame/actions/Command.h"

#include <vector>

std::vector<Command> MPRCommands();
