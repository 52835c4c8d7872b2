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
    // The pixels were rendered anew, and the object has a UID of its own. Else the object is a copy of the
    // source.
    bool pixelDataModified = false;

    // The content of the companion files: what the user chose in the view and drew there, as far as it isn't
    // in the object. Empty when nothing is left for them.
    QByteArray viewSettings{};
    QByteArray measurements{};

    // Both write no file when the text is empty, and raise when the file can't be written.
    void SaveViewSettingsToFile(const QString& fileName) const;
    void SaveMeasurementsToFile(const QString& fileName) const;
};

// Exports views, which stay as they are. The main thread does it; another one may when nobody else has the
// view's image.
class TDicomExporter
{
public:
    // Whether an export with these options renders new pixels. Then the image needs a new series UID
    // (TUidMapper), else it keeps that of the source.
    static bool PixelDataNeedsModification(const IViewItem& view, const DicomExportOptions& options);

    // Raises with a text for the user when the view can't be exported. The series UID of the source stays
    // when the given one is empty, and when no new pixels are rendered.
    static DicomExportResult ExportImage(const std::shared_ptr<IViewItem>& view,
        const QString& seriesInstanceUID, const DicomExportOptions& options);

    // Tells why no new pixels can be rendered from the view; empty when they can.
    static QString ValidateViewItem(const std::shared_ptr<IViewItem>& view);
};
