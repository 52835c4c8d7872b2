// Commands that turn and mirror the active image.
#pragma once

#include "frame/actions/Command.h"

#include <vector>

std::vector<Command> OrientationCommands();
