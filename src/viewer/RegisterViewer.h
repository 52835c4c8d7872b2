// What the room of the viewer brings to the program.
#pragma once

// Adds the cross on planes through a volume. To be called before RegisterFilters: what is measured on a plane
// lies over its cross, and gets the mouse first.
void RegisterPlanes();

// Adds the commands and panels of the viewer.
void RegisterViewerCommands();
