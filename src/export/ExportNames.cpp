/*
 * Builds an export name from patient data and then finds a path for it that is still free. The
 * name comes from the first of display name, ID and UID that leaves something after cleaning. The
 * counter of a run then adds a number where files are in the way.
 */
#include "export/ExportNames.h"

#include "foundation/files/FileUtilities.h"
#include "foundation/identity/PersonName.h"
#include "interfaces/DataItem.h"

#include <QDir>
#include <QFileInfo>

namespace {

QString AsFileName(QString text)
{
    while (text.startsWith(u'.')) // such files are hidden
        text.remove(0, 1);
    return SafeFileName(text);
}

}

QString GetExportName(const QString& patientName, const QString& patientID, const QString& sopInstanceUID)
{
    const QString name =
        PersonNameToDisplayText(patientName).replace(QLatin1String(", "), QLatin1String(","));
    for (const QString& text : {name, patientID, sopInstanceUID})
        if (const QString safe = AsFileName(text); !safe.isEmpty())
            return safe;
    return QStringLiteral("_");
}

QString GetExportName(const IDataItem& image)
{
    return GetExportName(image.GetPatientName(), image.GetPatientID(), image.GetSOPInstanceUID());
}

QString TFreeFileNames::Next(const QString& folder, const QString& name, const QString& extension)
{
    const QDir directory(folder);
    // The reference writes into the map, so the next call goes on from here. With Doe,John.dcm on
    // disk, the first call answers Doe,John(1).dcm and leaves 2.
    int& number = m_next[name];
    while (true) {
        const QString numbered = number == 0 ? name : QStringLiteral("%1(%2)").arg(name).arg(number);
        ++number;
        if (const QString path = directory.filePath(numbered + extension); !QFileInfo::exists(path))
            return path;
    }
}
