// What the room of the viewer brings to the program.
#pragma once

// The cross on planes through a volume. Before RegisterFilters: what is measured on a plane lies over its
// cross, and gets the mouse first.
void RegisterPlanes();

// Its commands and panels.
void RegisterViewerCommands();
