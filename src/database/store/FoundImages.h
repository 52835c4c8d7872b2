#pragma once

#include "database/records/RowAttributes.h"
#include "database/store/ImageSelection.h"
#include "frame/config/folders/Paths.h"

#include <QSet>

#include <functional>

// An image database with its folders. The files of all databases have the same names.
struct ImageDatabase
{
    QString file;
    QString pictures;
    QString smallPics;

    ImageFile FileOf(const QString& name, const QString& sopInstanceUID) const
    {
        return {name, sopInstanceUID, pictures, smallPics};
    }
};

// The one that the user looks at. Asked for once in a piece of work: the user may change to another one
// meanwhile.
ImageDatabase GetCurrentDatabase();
ImageDatabase FoldersOf(const TDatabaseItem& item);
// With its folders. Raises EAbort when no database of that name is configured any more.
ImageDatabase FindDatabase(const QString& file);

struct FoundImage
{
    TImageRecord record;
    int instanceNumber = 0;
    int fileNumber = 0;        // in the series
    QString transferSyntaxUID; // empty in rows of older programs
    ImageFile file;
    QString mediaLabel; // of the disc that the image was written to, if any
};

// The images of the database that meet the conditions, by patient, date of the study, and numbers of
// series and image.
std::vector<FoundImage> FindImages(
    const TSqlFilter& filter, const ImageDatabase& database = GetCurrentDatabase());
std::vector<FoundImage> FindImages(
    const TSqlFilter& filter, const ImageDatabase& database, const IConnection& connection);

// What a new image says of its patient and study, whatever device it comes from. The time of the study has
// the fractions of its other images, which the row doesn't keep.
AttributeValues ValuesForNewImage(const TDBPatient& patient, const TDBStudy& study);

// Where the store would keep the file.
QString ExpectedPath(const ImageFile& file);

// Finds the files of images. An image that is only on a disc is asked for, once a disc.
class TImageLocator
{
public:
    explicit TImageLocator(MediaRequestor requestor);

    // Raises EMediaRequestAbortException when the user doesn't insert the disc.
    std::shared_ptr<IFullPath> Find(const FoundImage& image);

private:
    MediaRequestor m_requestor;
    QSet<QString> m_requested; // labels of the discs that the user was asked for
};
