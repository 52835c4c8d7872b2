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
    // When it is given, a file Patient.cd beside the directory tells the patient and the studies.
    std::optional<QString> institution{};
};

struct DicomDirResult
{
    std::int64_t size = 0;                 // bytes of the listed files and of the directory
    QStringList unreadableFiles{};         // these are missing in the directory: the user must be told
    std::vector<ImagedPatient> patients{}; // the directory names images of theirs
};

// Writes the file DICOMDIR into the folder, in place of an old one. It names the files by their paths from
// that folder. When none of them can be read nothing is written. Raises when the directory can't be written.
DicomDirResult WriteDicomDir(
    const TStoreImages& files, const QString& folder, const DicomDirOptions& options = {});
