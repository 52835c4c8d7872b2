#pragma once

#include <QString>

// Adds a line to the log of the scanners, which whoever sets up a maker's program reads. Any thread.
void WriteScanLog(const QString& text);
