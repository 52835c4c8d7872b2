// The commands that put something of the active image into the letter in the word processor.
#pragma once

#include "frame/actions/Command.h"

std::vector<Command> LetterCommands();
