#pragma once

#include "frame/actions/Command.h"

#include <vector>

// Commands for mammograms, while their module is on. Some of their keys choose windows of other images.
std::vector<Command> MammoCommands();
