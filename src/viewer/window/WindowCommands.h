// Commands for the window itself and for the program.
#pragma once

#include "frame/actions/Command.h"

#include <vector>

std::vector<Command> WindowCommands();
