// What the room of exports brings to the program.
#pragma once

void RegisterExport();
