// An image store over a database and folders of its own, and images to put into it.
#pragma once

#include "database/TestDatabase.h"
#include "database/store/ImageStore.h"
#include "foundation/dicom/Dataset.h"

// A little image of the given identity.
struct TestImage
{
    QString patientName = "Doe^Jane";
    QString patientID = "7";
    QString study = "1.2.3";
    QString series = "1.2.3.4";
    QString instance = "1.2.3.4.5";
    std::vector<std::pair<DicomTag, QString>> others = {};
    bool hasPixels = false; // without them it counts as damaged

    // Writes it as a DICOM file.
    void Write(const QString& fileName) const;
};

class StoreFixture : public DatabaseTest
{
protected:
    // Stores the image and answers where it is now.
    QString Store(const TestImage& image);
    // The answers of a search, each as "value/value" of the attributes asked for.
    QStringList Find(
        const QString& level, const std::vector<std::pair<DicomTag, QString>>& request, int depth = 0);
    // All files below the picture and the thumbnail folder, without their paths.
    QStringList StoredFiles() const;

    TImageStore m_store;
    int m_limitReached = 0;
};
