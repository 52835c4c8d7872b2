// What the room of the scanners brings to the program.
#pragma once

void RegisterAcquisition();
