// What the room of the filters brings to the program.
#pragma once

// The tools of the mouse, and the commands and panels of window, level and zoom. The filters themselves are
// registered by start-up, which knows those of all rooms and so their order.
void RegisterFilterTools();
