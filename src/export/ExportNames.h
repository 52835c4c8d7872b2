// How exported files are called.
#pragma once

#include <QHash>
#include <QString>

class IDataItem;

// After the patient, "Doe,John"; who has no name goes by ID, else by the UID of the image. Never empty,
// hidden or a path.
QString GetExportName(const QString& patientName, const QString& patientID, const QString& sopInstanceUID);
QString GetExportName(const IDataItem& image);

// Names for the files of one run: "Doe,John.dcm", "Doe,John(1).dcm" and so on, whatever is there already.
class TFreeFileNames
{
public:
    QString Next(const QString& folder, const QString& name, const QString& extension);

private:
    QHash<QString, int> m_next; // by name
};
