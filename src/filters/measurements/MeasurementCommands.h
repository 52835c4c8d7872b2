// The commands of measuring, and the panel that has them all.
#pragma once

#include "filters/measurements/MeasurementTool.h"
#include "frame/actions/Command.h"
#include "frame/panels/Panel.h"

#include <vector>

std::vector<Command> MeasurementCommands();

// The next clicks on an image place a graphic of the kind, as TMeasurementTool::Take tells.
void PickMeasuringTool(
    const GraphicKind* kind, const QStringList& details = {}, TMeasurementTool::Receiver receiver = {});
Panel MeasurementsPanel();
bool HasMeasuringTool(const GraphicKind* kind);
