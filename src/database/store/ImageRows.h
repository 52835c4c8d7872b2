#pragma once

#include "database/connection/SqlFilter.h"
#include "foundation/dicom/Dataset.h"

// The rows above an image.
struct ImagePlace
{
    int patient = -1;
    int study = -1;
    int series = -1;
    QString stem;       // of the names of the series' files
    int lastNumber = 0; // that an image of the series has or had; never given again
};

// The rows of one image in the image database: those above it are found, or added when they are missing. Rows
// that are there stay as they are.
class TImageRows
{
public:
    TImageRows(IConnection connection, const TDataset& image);

    bool ImageExists() const;
    // A new series takes the stem, or one of its own.
    ImagePlace FindOrAddPlace(const QString& stem = {}) const;
    // Answers the id of the image's row.
    int AddImage(const ImagePlace& place, int number, qint64 fileSize) const;

private:
    TSqlFilter PatientFilter() const;
    std::optional<ImagePlace> FindPlace() const;
    int FindOrAddPatient() const;
    int FindOrAddStudy(int patient) const;
    // Adds a row with the attributes of the image and the other values given.
    int Add(const char* table, std::initializer_list<std::pair<const char*, QVariant>> values) const;
    QString NewSeriesStem(int series) const;

    IConnection m_connection;
    const TDataset& m_image;
};

// "\6\7" for the stem I0001267: how rows name the folders of a series.
QString SeriesPathNumber(const QString& stem);
