#pragma once

#include "foundation/dicom/DicomObject.h"

// What an image that arrives is to the stored one, which has the same UID.
enum class KnownImage
{
    Same,
    Similar, // as far as can be told: one of them was compressed with losses
    Lossy,   // the stored one was compressed with losses, the other seems to be its original
    Other,   // the user has changed it at the console, for example; or nobody can tell
    Damaged  // the stored one is, and lacks what the other has
};

// Compares the pictures, or what a document says. What other nodes write anew into a header, or compress in
// another way, remains the same image. Raises EDBStore when the stored file can't be read just now, or is
// that of another image.
KnownImage CompareWithStored(const TDicomObject& image, const QString& storedFile);

// Nothing of the image is missing in the other, header and all, but for the window with which it was last
// seen.
bool HasContentOf(const TDataset& other, const TDataset& image);
