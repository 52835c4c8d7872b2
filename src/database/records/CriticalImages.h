#pragma once

#include <QString>

// Puts a file that can't be read or stored aside, for someone to look at. Answers its name in the folder of
// critical images, or nothing when it stayed where it was.
QString MoveToCriticalImages(const QString& fileName);
