// Commands that show and hide what is drawn on images.
#pragma once

#include "frame/actions/Command.h"

#include <vector>

// Commands whose filter isn't registered have no function, so they aren't offered.
std::vector<Command> DrawingCommands();
