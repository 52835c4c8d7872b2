// The firm for which this workstation is built.
#pragma once

#include <QString>

struct TOEMVersion
{
    int kind = 5;
    QString applicationTitle = QStringLiteral("Tavik DICOM CD Viewer");
    QString productName = QStringLiteral("Tavik DICOM CD Viewer");
    // Files of the data folder; they may be missing.
    QString loginPicture = QStringLiteral("sthTavik.bmp");
    QString pictureIndexPicture = QStringLiteral("sthTavik2.bmp");
};

inline const TOEMVersion& Edition()
{
    static const TOEMVersion edition;
    return edition;
}
