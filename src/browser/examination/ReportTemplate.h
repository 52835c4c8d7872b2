// The report of a pre-purchase examination, made from the practice's own template.
#pragma once

#include "browser/examination/Diagnosis.h"

#include <QMap>

#include <vector>

struct ExaminationReport
{
    struct Picture
    {
        QByteArray jpeg;
        AkuDiagnosis diagnosis;
    };
    QMap<QString, QString> texts; // by the bookmarks that they replace
    QString title;                // of the pages after the first
    std::vector<Picture> pictures{};
};

// The template and the result are flat OpenDocument texts. The pictures begin behind the bookmark "AkuBild":
// one on the first page, two on each that follows. Raises without that bookmark; "missing" takes the names of
// others that the template lacks.
QByteArray FillTemplate(const QByteArray& document, const ExaminationReport& report, QStringList& missing);
