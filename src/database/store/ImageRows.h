#pragma once

#include "database/connection/SqlFilter.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/identity/ImagedPatient.h"

#include <QHash>

#include <functional>

// The rows above an image.
struct ImagePlace
{
    int patient = -1;
    int study = -1;
    int series = -1;
    QString stem = {};  // of the names of the series' files
    int lastNumber = 0; // the highest number that an image of the series has or had; none is given twice
};

// The row that has an image's SOP Instance UID.
struct ImageRow
{
    int id = 0;
    int study = 0;
    QString fileName;
    bool isSameSeries = false; // of the same study and series
    bool isSameImage = false;  // and of the same patient
    bool isOnDisc = false;     // the image is no longer in the picture folder
    bool operator==(const ImageRow&) const = default;
};

// Whether the image names the patient of a row. Some nodes write names in another way.
bool IsPatientOf(const PatientIdentity& row, const TDataset& image);

// The rows of one image in the image database: those above it are found, or added when they are missing. Rows
// that are there stay as they are, but for a missing date of birth that tells patients without an ID apart.
class TImageRows
{
public:
    TImageRows(IConnection connection, const TDataset& image);

    std::optional<ImageRow> FindImage() const;
    // File names of all images of its series but those on discs, by their SOP Instance UID.
    QHash<QString, QString> FindSeries() const;
    // Nothing when its series isn't there.
    std::optional<ImagePlace> FindPlace() const;
    // A new series takes the stem when it is free, or one of its own that isn't in use otherwise either.
    using StemCheck = std::function<bool(const QString& stem)>;
    ImagePlace FindOrAddPlace(const QString& stem = {}, const StemCheck& isInUse = {}) const;
    // Answers the id of the image's row.
    int AddImage(const ImagePlace& place, int number, qint64 fileSize) const;
    // The same for an image that leaves its row in another series: for jobs it is a new one.
    int AddInsteadOf(int former, const ImagePlace& place, int number, qint64 fileSize) const;
    // The row of the patient whom the image names, as his date of birth tells where he has no ID.
    int FindOrAddPatient() const;
    // The first image of a study may lack the date of birth, which tells a patient without an ID from others
    // of his name. Answers whose the study is now.
    int FollowBirthDate(const ImagePlace& place) const;
    // The row of his study; nothing when it isn't there.
    std::optional<int> FindStudy() const;
    // Whether the rows of the study and its patient say the same as the image. Not asked are his name and ID,
    // in which only the case of letters may differ, and his address, which few images have.
    bool IsStudyAsInImage(int study) const;
    // Takes over the values of an image whose damaged file is replaced. The rows above it get what they lack.
    void UpdateImage(int id, qint64 fileSize) const;

private:
    TSqlFilter PatientFilter() const;
    void AddSeries(TSqlFilter& filter) const;
    TSqlFilter SeriesFilter() const;            // also asks for its patient and study
    std::pair<int, int> FindOrAddStudy() const; // the ids of the patient and of the study
    using Values = std::vector<std::pair<QString, QVariant>>;
    // Adds a row with the attributes of the image and the other values given.
    int Add(const char* table, Values values) const;
    Values AttributesFor(const char* table) const;
    void FillGaps(const char* table, int id) const;
    bool HasStem(const QString& stem) const;
    QString NewSeriesStem(int series, const StemCheck& isInUse) const;

    IConnection m_connection;
    const TDataset& m_image;
};

// Whether a row names the file of that number.
bool HasRowOfFile(const IConnection& connection, const QString& stem, int number);

// The highest that an image of the series has or had; never given again.
int FindLastNumber(const IConnection& connection, int series);

// To be called when an image has left the series. Its number is never given again, as copies and companions
// may still have its name. A series without images goes: answers how many rows that are.
int LeaveSeries(const IConnection& connection, int series, int number);

// "\6\7" for the stem I0001267: how rows name the folders of a series.
QString SeriesPathNumber(const QString& stem);
