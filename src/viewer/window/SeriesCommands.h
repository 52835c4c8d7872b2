// Commands for the series of the active area and its images.
#pragma once

#include "frame/actions/Command.h"

#include <vector>

std::vector<Command> SeriesCommands();
