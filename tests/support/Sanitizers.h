#pragma once

// Called so that the linker brings along what the sanitizers ask a test program for.
void PrepareForSanitizers();
