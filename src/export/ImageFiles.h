// Images as DICOM files for other programs, and for patient discs.
#pragma once

#include "export/UidMapper.h"
#include "foundation/identity/ImagedPatient.h"
#include "frame/config/ExportProfiles.h"

#include <memory>

class IDataItem;
class IViewItem;

// The view as the options want it. An image that can't be rendered, as a film or one in colour, goes out as
// it was taken: the answer tells it to the user, else it is empty. What lies outside a shutter never goes
// out. Raises when the image can't be exported. Main thread, or another when nobody else has the view's
// image.
QString ExportView(const std::shared_ptr<IViewItem>& view, TUidMapper& series,
    const DicomExportOptions& options, const QString& fileName, bool withCompanionFiles = false);

struct ImageToExport
{
    QString fileName;
    QString sopInstanceUID;
};

// One on its way into another file, as it was last seen. Not in the main thread.
class TStoredImageFile
{
public:
    // Raises when it isn't there any more. It may have gone to an archive since the user chose it; its file
    // may hold another image by now.
    explicit TStoredImageFile(const ImageToExport& image);

    QString GetName() const { return m_name; } // after its patient (GetExportName)
    const ImagedPatient& GetPatient() const { return m_patient; }

    // As above. What isn't an image is copied.
    QString Export(TUidMapper& series, const DicomExportProfile& profile, const QString& fileName) const;

private:
    const QString m_source;
    const std::shared_ptr<IDataItem> m_item; // null when the program doesn't know such files
    QString m_name;
    ImagedPatient m_patient;
};
