#pragma once

// The printers.
void RegisterPrint();
