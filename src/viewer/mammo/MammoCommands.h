#pragma once

#include "frame/actions/Command.h"

#include <vector>

// They have their keys only while the module for mammography is on: some of them choose windows otherwise.
std::vector<Command> MammoCommands();
