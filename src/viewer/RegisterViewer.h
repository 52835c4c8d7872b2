// What the room of the viewer brings to the program.
#pragma once

// Its commands. After the panels of all rooms, each of which gets a command.
void RegisterViewerCommands();
