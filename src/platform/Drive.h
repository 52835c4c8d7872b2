// What kind of drive a folder lies on.
#pragma once

#include <QString>

enum class DriveKind
{
    Fixed,
    Remote, // a share of another computer
    Removable,
    Optical
};

// Quick also when asked for every file: an answer holds for some seconds.
DriveKind GetDriveKind(const QString& folder);
