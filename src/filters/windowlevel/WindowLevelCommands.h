// Commands that choose which values of an image are shown in which brightness.
#pragma once

#include "frame/actions/Command.h"

#include <vector>

std::vector<Command> WindowLevelCommands();
