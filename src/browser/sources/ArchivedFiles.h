// Images of other workstations whose files can be read directly: from a share, or a disc that the user has.
#pragma once

#include "browser/sources/DicomSource.h"

struct ArchivedFile
{
    QString name;
    QString mediumLabel; // empty: on no medium

    bool operator==(const ArchivedFile&) const = default;
};
// From the text of a row: "I0000123.001@0007, I0000124@0007". Names that could lead out of a folder are left
// out.
std::vector<ArchivedFile> ParseArchivedFiles(const QString& text);

// Loads those of a row that hold its images, and asks for the media that they lie on.
void LoadArchivedFiles(const MoveRequest& request, const std::vector<ArchivedFile>& files,
    const std::function<void(const MoveCounts&)>& notify, const std::stop_token& stop);
