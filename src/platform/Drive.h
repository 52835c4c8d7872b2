// What kind of drive a file or folder lies on.
#pragma once

#include <QString>

enum class DriveKind
{
    Fixed,
    Remote, // a share of another computer
    Removable,
    Optical
};

// Quick enough to be asked for every file: the answer for a drive holds for some seconds.
DriveKind GetDriveKind(const QString& path);
