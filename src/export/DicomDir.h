// The directory by which other programs find the DICOM files of a disc.
#pragma once

#include "foundation/identity/ImagedPatient.h"
#include "network/services/StoreImages.h"

#include <optional>

struct DicomDirOptions
{
    QString fileSetID{}; // empty: the usual one
    // A text about the disc that lies below its folder, and the character set of the text.
    QString descriptorFile{};
    QString descriptorCharacterSet{};
    bool explicitLengths = true; // else sequences and items end with delimiters
    // With it, Patient.cd tells the patient and the studies beside the directory.
    std::optional<QString> institution{};
};

struct DicomDirResult
{
    std::int64_t size = 0;                 // bytes of the listed files and of the directory
    QStringList unreadableFiles{};         // that are missing in the directory: the user must be told
    std::vector<ImagedPatient> patients{}; // of whom it names images
};

// Writes DICOMDIR into the folder, in place of an old one. Files are found by their paths from that folder.
// Without a readable file nothing is written. Raises when the directory can't be written.
DicomDirResult WriteDicomDir(
    const TStoreImages& files, const QString& folder, const DicomDirOptions& options = {});
