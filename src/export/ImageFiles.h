// Images as DICOM files for other programs, and for patient discs.
#pragma once

#include "export/UidMapper.h"
#include "frame/config/ExportProfiles.h"

#include <memory>

class IViewItem;

// The view as the options want it. An image that can't be rendered, as a film or one in colour, goes out as
// it was taken: the answer tells it to the user, else it is empty. What lies outside a shutter never goes
// out. Raises when the image can't be exported. Main thread, or another when nobody else has the view's
// image.
QString ExportView(const std::shared_ptr<IViewItem>& view, TUidMapper& series,
    const DicomExportOptions& options, const QString& fileName, bool withCompanionFiles = false);

struct StoredImage
{
    QString fileName;
    QString sopInstanceUID;
};

// The same for a stored image as it was last seen. What isn't an image is copied. Not from the main thread.
// Raises, too, when the file holds another image by now.
QString ExportStoredImage(
    const StoredImage& image, TUidMapper& series, const DicomExportProfile& profile, const QString& fileName);
