// New images come to the window for which they were made.
#pragma once

#include "acquisition/run/ScanOrder.h"

// For a thread that waits for the user's answer: the window may show somebody else by now. False when he
// doesn't want them there; then nothing is shown.
bool ShowScans(const QStringList& files, const ScanOrder& order);
