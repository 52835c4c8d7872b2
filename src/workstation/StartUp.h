// Everything that the workstation starts, in its order.
#pragma once

#include "frame/startup/StepList.h"

class TMainForm;

StepList WorkstationSteps(TMainForm& mainForm);

// Whether images are open or on their way: another program may have asked for some during the start, and the
// user for those that weren't stored when the program ended.
bool HasImages();

// What the user sees first when no files are to be shown: the studies of the image database, or those of the
// patient's disc that the program runs from.
void ShowPatientList();
