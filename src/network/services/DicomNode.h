// Another DICOM node, and who calls it.
#pragma once

#include <QString>

struct DicomNode
{
    QString callingAETitle; // our own; titles have at most 16 characters
    QString calledAETitle;
    QString host; // name or address
    std::uint16_t port = 104;
};
