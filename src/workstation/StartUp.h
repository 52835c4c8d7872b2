// Everything that the workstation starts, in its order.
#pragma once

#include "frame/startup/StepList.h"

class TMainForm;

StepList WorkstationSteps(TMainForm& mainForm);
