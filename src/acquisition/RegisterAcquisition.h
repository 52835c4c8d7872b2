// What the room of the scanners brings to the program.
#pragma once

void RegisterAcquisition();

// Asks the user about images that a killed workstation has left.
void StartAcquisition();
// Before the windows close to which images may be on their way.
void StopAcquisition();
