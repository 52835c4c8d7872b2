// The command that shows the report of a breast MR in place of its images.
#pragma once

#include "frame/actions/Command.h"

#include <vector>

// None unless somebody has registered the filter that draws the report.
std::vector<Command> MammaMRReportCommands();
