// Displayed images become DICOM objects that other programs show the same way.
#pragma once

#include "foundation/dicom/DicomObject.h"
#include "frame/config/ExportOptions.h"
#include "interfaces/ViewItem.h"

struct DicomExportResult
{
    std::unique_ptr<TDicomObject> object; // never null
    QString sopInstanceUID{};
    QString seriesInstanceUID{};
    // The pixels were rendered anew, and the object has a UID of its own. Else it is the source's copy.
    bool pixelDataModified = false;

    // What the user chose in the view and drew there, as far as it isn't in the object: as its companion
    // files hold it; empty when nothing is left.
    QByteArray viewSettings{};
    QByteArray measurements{};

    // Write no file for an empty text. Raise when it can't be written.
    void SaveViewSettingsToFile(const QString& fileName) const;
    void SaveMeasurementsToFile(const QString& fileName) const;
};

// Main thread, or another when nobody else has the view's image. The user's view never changes.
class TDicomExporter
{
public:
    // Whether an export with these options renders new pixels. Then the image needs a series UID of its own
    // (TUidMapper); else it keeps the source's.
    static bool PixelDataNeedsModification(const IViewItem& view, const DicomExportOptions& options);

    // Raises with a text for the user when the view can't be exported. An empty series UID, and one for
    // pixels that need no change, leave that of the source.
    static DicomExportResult ExportImage(const std::shared_ptr<IViewItem>& view,
        const QString& seriesInstanceUID, const DicomExportOptions& options);

    // Why no new pixels can be rendered from the view; empty when they can.
    static QString ValidateViewItem(const std::shared_ptr<IViewItem>& view);
};
