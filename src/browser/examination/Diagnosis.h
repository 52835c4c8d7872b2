// What a veterinarian has found on an image in the examination program.
#pragma once

#include <QStringList>

#include <optional>

class IDataItem;

struct AkuDiagnosis
{
    QString limb;
    QString projection;
    QString grade;
    QStringList findings{};
};
AkuDiagnosis ParseDiagnosis(const QString& text);

// From 1 for "I" over 4 for "II - III" to 7 for "IV"; 0 for any other text.
int ClassRank(const QString& grade);

// The row of an image that is on display, in the database that it was opened from.
struct ShownImage
{
    QString databaseFile;
    int id = -1;
    int studyID = -1;
};
// Nothing when it isn't stored.
std::optional<ShownImage> FindShownImage(const IDataItem& item);

QString ReadDiagnosis(const ShownImage& image);
// Raises when the image was deleted meanwhile.
void StoreDiagnosis(const ShownImage& image, const QString& text);
