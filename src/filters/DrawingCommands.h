// Commands that show and hide what is drawn on images.
#pragma once

#include "frame/actions/Command.h"

#include <vector>

// Those whose filter isn't registered have no function.
std::vector<Command> DrawingCommands();
