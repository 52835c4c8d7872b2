// Calls into the main thread, where all windows live.
#pragma once

#include <functional>

bool IsMainThread();

// Queued: returns at once, also in the main thread. Without a running application the call is dropped.
void RunInMainThread(std::function<void()> call);

// Waits until the call is done and passes its exception on; direct when already in the main thread.
void Synchronize(const std::function<void()>& call);

// For the main thread while it waits for another thread: runs the calls that others wait for. Errors of calls
// that nobody waits for go to the log of the system.
void ServeSynchronizedCalls();
