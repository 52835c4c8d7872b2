// What there is to hang: plain data, made from what is loaded or from rows of the image database.
#pragma once

#include <QDateTime>
#include <QStringList>

#include <memory>
#include <vector>

class IImageItem;
class TPatient;
class TSeries;
class TStudyTree;

struct HangableSeries
{
    QString key;       // of the displayed series; of a stored one that isn't loaded yet, its UID
    QString storedUID; // of the series in its file
    QString description;
    QString number;
    QString modality;
    int mammoView = 0; // as IImageItem::GetMammoView says; 0 until it is loaded
};

struct HangableStudy
{
    QString uid;
    QString description = {};
    QDateTime date = {};
    std::vector<HangableSeries> series = {}; // by number
    QStringList companions = {};             // stored series that only accompany images
};

// Reports, key objects and presentation states accompany images; they aren't pictures to hang.
bool IsCompanion(const QString& modality);

// The studies of one patient, the newest first.
using HangableStudies = std::vector<HangableStudy>;

// Series without images aren't among them.
HangableStudies GetLoadedStudies(const TPatient& patient);

// The stored studies of the patient to whom the first image belongs. Studies without images aren't among
// them.
HangableStudies GetStoredStudies(const TStudyTree& tree);

// Adds what isn't loaded yet. A stored series may be displayed in parts: it is left out as soon as some of it
// is there, unless each of its images is a displayed series.
HangableStudies JoinStudies(HangableStudies loaded, const HangableStudies& stored);

// Adds the series of an image that is about to be loaded.
void AddSeriesOf(HangableStudies& studies, IImageItem& image);

// Null for reports and documents.
std::shared_ptr<IImageItem> FirstImage(const TSeries& series);
