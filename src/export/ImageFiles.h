// Images as DICOM files for other programs, and for patient discs.
#pragma once

#include "export/UidMapper.h"
#include "foundation/identity/ImagedPatient.h"
#include "frame/config/ExportProfiles.h"

#include <memory>

class IDataItem;
class IViewItem;

// Writes the image of the view as the options want it. An image that can't be rendered, such as a film or one
// in colour, goes out as it was taken: the answer tells that to the user, and is empty otherwise. What lies
// outside a shutter never goes out. Raises when the image can't be exported. The main thread calls it;
// another one may when nobody else has the view's image.
QString ExportView(const std::shared_ptr<IViewItem>& view, TUidMapper& series,
    const DicomExportOptions& options, const QString& fileName, bool withCompanionFiles = false);

struct ImageToExport
{
    QString fileName;
    QString sopInstanceUID;
};

// A stored image that is exported as the user last saw it. Not for the main thread.
class TStoredImageFile
{
public:
    // Finds the image also when it has gone to an archive since the user chose it, and its file holds another
    // one by now. Raises when it isn't there any more.
    explicit TStoredImageFile(const ImageToExport& image);

    QString GetName() const { return m_name; } // the file name after the patient, by GetExportName
    const ImagedPatient& GetPatient() const { return m_patient; }

    // Exports the image as ExportView does. What isn't an image is copied.
    QString Export(TUidMapper& series, const DicomExportProfile& profile, const QString& fileName) const;

private:
    const QString m_source;
    const std::shared_ptr<IDataItem> m_item; // null when the program doesn't know such files
    QString m_name;
    ImagedPatient m_patient;
};
