#pragma once

#include "database/SqlQuery.h"
#include "foundation/dicom/Dataset.h"

struct SeriesRow
{
    int id = -1;
    QString fileName;   // the stem of its images' names
    int lastNumber = 0; // that an image of it has or had; never given again
    bool isNew = false;
};

// The rows of one image in the image database: those above it are found, or added when they are missing. Rows
// that are there stay as they are.
class TImageRows
{
public:
    TImageRows(IConnection connection, const TDataset& image);

    bool ImageExists() const;

    int FindOrAddPatient() const;
    int FindOrAddStudy(int patient) const;
    // A new series takes the stem, or one of its own.
    SeriesRow FindOrAddSeries(int patient, int study, const QString& stem = {}) const;
    int AddImage(int patient, int study, const SeriesRow& series, int number, qint64 fileSize) const;

private:
    // Adds a row with the attributes of the image and the other values given.
    int Add(const char* table, std::initializer_list<std::pair<const char*, QVariant>> values) const;
    QString NewSeriesStem(int series) const;

    IConnection m_connection;
    const TDataset& m_image;
};

// "\6\7" for the stem I0001267: how rows name the folders of a series.
QString SeriesPathNumber(const QString& stem);
