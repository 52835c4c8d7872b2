#pragma once

#include <QString>

// Reads a file in the system's character set, or in UTF-8 with its mark, as WriteTextFile and other programs
// write them. Raises when it can't be read.
QString ReadTextFile(const QString& path);
