// The commands of measuring, and the panel that has them all.
#pragma once

#include "frame/actions/Command.h"
#include "frame/panels/Panel.h"

#include <vector>

std::vector<Command> MeasurementCommands();
Panel MeasurementsPanel();
