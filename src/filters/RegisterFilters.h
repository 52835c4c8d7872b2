// What the room of the filters brings to the program: the filters with their panels, the tools of the mouse,
// and commands.
#pragma once

void RegisterFilters();
