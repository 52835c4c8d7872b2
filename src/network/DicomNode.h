// Another DICOM node, and who calls it.
#pragma once

#include <QString>

// Titles have at most 16 characters.
struct DicomNode
{
    QString callingAETitle; // our own
    QString calledAETitle;
    QString host; // name or address
    std::uint16_t port = 104;

    bool operator==(const DicomNode&) const = default;
};
