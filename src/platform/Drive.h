// What kind of drive a file or folder lies on.
#pragma once

#include <QString>

#include <optional>

enum class DriveKind
{
    Fixed,
    Remote, // a share of another computer
    Removable,
    Optical
};

// Quick enough to be asked for every file: the answer for a drive holds for some seconds.
DriveKind GetDriveKind(const QString& path);

// Bytes on the drive that has the folder, or will have it. Nothing when that can't be found out.
std::optional<std::int64_t> FreeSpace(const QString& folder);

// Whether the system's table of drives names one for that place that isn't mounted now. What is written to
// the folder would go to the disk below, and be out of sight when the drive is back.
bool IsDriveMissing(const QString& folder, const QString& table = QStringLiteral("/etc/fstab"));
