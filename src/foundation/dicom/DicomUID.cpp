/*
 * Spells a UUID as five decimal numbers behind the root, at most 62 of a UID's 64 characters.
 */
#include "foundation/dicom/DicomUID.h"

#include <QtEndian>

QString NewDicomUID(const QUuid& uuid)
{
    return QStringLiteral("%1%2.%3.%4.%5.%6")
        .arg(QLatin1String(kUidRoot))
        .arg(uuid.data1)
        .arg(uuid.data2)
        .arg(uuid.data3)
        .arg(qFromLittleEndian<quint32>(uuid.data4))
        .arg(qFromLittleEndian<quint32>(uuid.data4 + 4));
}
