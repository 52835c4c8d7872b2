// How exported files are called.
#pragma once

#include <QHash>
#include <QString>

class IDataItem;

// The file is named after the patient, "Doe,John". Without a name his ID counts, and without an ID the UID of
// the image. The answer is never empty, hidden or a path.
QString GetExportName(const QString& patientName, const QString& patientID, const QString& sopInstanceUID);
QString GetExportName(const IDataItem& image);

// Finds free names for the files of one run: "Doe,John.dcm", "Doe,John(1).dcm" and so on.
class TFreeFileNames
{
public:
    QString Next(const QString& folder, const QString& name, const QString& extension);

private:
    QHash<QString, int> m_next; // the next number for each name
};
