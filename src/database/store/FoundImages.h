#pragma once

#include "database/store/ImageSelection.h"
#include "interfaces/FullPath.h"

#include <QSet>

#include <functional>

struct FoundImage
{
    TImageRecord record;
    int instanceNumber = 0;
    int fileNumber = 0;        // in the series
    QString sopClassUID;       // empty in rows of older programs
    QString transferSyntaxUID; // likewise
    QString fileName;
    QString mediaLabel; // of the disc that the image was written to, if any
};

// The images of the current database that meet the conditions, by patient, date of the study, and numbers of
// series and image.
std::vector<FoundImage> FindImages(const TSqlFilter& filter);

// Where the store would keep the file.
QString ExpectedPath(const QString& fileName);

using MediaRequestor = std::function<bool(const std::shared_ptr<IFullPath>&)>;

// Finds the files of images. An image that is only on a disc is asked for, once a disc.
class TImageLocator
{
public:
    explicit TImageLocator(MediaRequestor requestor);

    // Raises EMediaRequestAbortException when the user doesn't insert the disc.
    std::shared_ptr<IFullPath> Find(const FoundImage& image);

private:
    MediaRequestor m_requestor;
    QSet<QString> m_requested; // labels
};
