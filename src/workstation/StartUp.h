// Everything that the workstation starts, in its order.
#pragma once

#include "frame/startup/StepList.h"

class TMainForm;

StepList WorkstationSteps(TMainForm& mainForm);

// What the user sees first when no files are to be shown: the studies of the image database, or those of the
// patient's disc that the program runs from.
void ShowPatientList();
