// What the room of the scanners brings to the program.
#pragma once

void RegisterAcquisition();

// Asks the user about images that a killed workstation has left.
void StartAcquisition();
// Called before the windows close, as images may be on their way to them.
void StopAcquisition();
