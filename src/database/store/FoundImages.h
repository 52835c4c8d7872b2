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
    QString databaseFile;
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

// Finds the files of images, to show them or to hand them out. An image that is only on a disc is asked for,
// once a disc. There it keeps the name of a former patient: then it is stored first, so that its file names
// the patient of its row. That takes a while: not for the main thread.
class TImageLocator
{
public:
    explicit TImageLocator(MediaRequestor requestor, bool useCache = true);

    // An image that can't be stored is as good as not there. Raises EMediaRequestAbortException when the user
    // doesn't insert the disc.
    std::shared_ptr<IFullPath> Find(const FoundImage& image);
    // For the screen: it opens from the disc all the same, and the user is told.
    std::shared_ptr<IFullPath> FindToOpen(const FoundImage& image);

private:
    std::shared_ptr<IFullPath> FindAnywhere(const FoundImage& image);
    std::shared_ptr<IFullPath> FollowPatient(const FoundImage& image, const std::shared_ptr<IFullPath>& path);

    MediaRequestor m_requestor;
    const bool m_useCache;
    QSet<QString> m_requested; // labels of the discs that the user was asked for
    QString m_problem;         // why nothing can be stored at present
    bool m_hasTold = false;
};
