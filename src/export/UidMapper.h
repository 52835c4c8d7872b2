// New UIDs for the images of one export.
#pragma once

#include "foundation/dicom/DicomUID.h"

#include <QHash>

// Images that had a series in common have one again. Lives as long as the job that exports them; another job
// makes other UIDs.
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
