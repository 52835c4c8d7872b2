/*
 * Declares the function that returns the exchange commands as a new list.
 */
#pragma once

#include "frame/actions/Command.h"

#include <vector>

std::vector<Command> ExchangeCommands();
