// New UIDs for the images of one export.
#pragma once

#include "foundation/dicom/DicomUID.h"

#include <QHash>

// Gives images that had a series in common a new one in common. One object serves one export; another export
// gets other UIDs.
class TUidMapper
{
public:
    QString MapUid(const QString& oldUid)
    {
        QString& newUid = m_map[oldUid];
        if (newUid.isEmpty())
            newUid = NewDicomUID();
        return newUid;
    }

private:
    QHash<QString, QString> m_map;
};
