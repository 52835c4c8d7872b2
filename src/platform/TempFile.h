// Files for data on its way. They hold what concerns patients, so only the user can read them.
#pragma once

#include <QString>

// The user's own folder below the temporary folder of the system. Ends in a slash.
QString GetTempPath();

// Makes a new, empty file and gives its name. The star in the pattern becomes a unique part: "Import*.dcm";
// without one it stands before the extension, which is ".tmp" when missing. Folders in the pattern are made.
QString GetTempFileName(const QString& pattern);
QString GetTempFileNameIn(const QString& folder, const QString& pattern);
