// What a veterinarian has found on an image in the examination program.
#pragma once

#include "database/store/ShownImage.h"

#include <QStringList>

struct AkuDiagnosis
{
    QString limb;
    QString projection;
    QString grade;
    QStringList findings{};
};
AkuDiagnosis ParseDiagnosis(const QString& text);
// False for what the examination program leaves when it ends with an error.
bool IsDiagnosis(const QString& text);

// From 1 for "I" over 4 for "II - III" to 7 for "IV"; 0 for any other text.
int ClassRank(const QString& grade);

QString ReadDiagnosis(const ShownImage& image);
// Raises when the image was deleted meanwhile.
void StoreDiagnosis(const ShownImage& image, const QString& text);
