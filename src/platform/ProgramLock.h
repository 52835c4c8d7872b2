#pragma once

#include <QLockFile>

// Takes a lock that its holder keeps for as long as it likes; only its end frees it. That holds for a program
// too that was killed while it took the lock: its file says nothing yet, and is removed after two seconds.
bool TryProgramLock(QLockFile& lock);
