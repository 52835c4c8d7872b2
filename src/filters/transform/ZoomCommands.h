// The commands of the category "Zoom".
#pragma once

#include "frame/actions/Command.h"

#include <vector>

std::vector<Command> ZoomCommands();
