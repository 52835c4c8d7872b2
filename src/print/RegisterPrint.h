#pragma once

// The printers and the command for them.
void RegisterPrint();
