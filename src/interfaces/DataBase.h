// The image store as the other rooms see it: it files DICOM objects into the image database and the picture
// folder, finds them again, hands them out and deletes them.
#pragma once

#include "interfaces/PatientIdentity.h"
#include "interfaces/RegisteredInterface.h"
#include "platform/Exception.h"

#include <QDateTime>

#include <functional>
#include <optional>

class IFullPath;
class TDataset;

// One of the image databases that the workstation knows.
struct TDatabaseItem
{
    QString name;             // shown to the user
    QString databaseFilepath; // "host:path" when it lies on a server
    QString imageDirectory;   // holds the folders of the images and of the thumbnails

    bool operator==(const TDatabaseItem&) const = default;
};

// What names a patient, a study, a series or an image. The same study may lie under two patients, as when a
// console sends its first images before the patient's ID is typed in. So whoever knows the patient says it;
// without one it is any. Every stored image has UIDs: an empty one names nothing. A series may be named by
// the key of one that was parted from it.
struct TImageKeys
{
    std::optional<PatientIdentity> patient = {};
    QString studyInstanceUID = {};
    QString seriesInstanceUID = {};
    QString sopInstanceUID = {};
    // Which one of several patients of that name without an ID: an invalid date is that of one who has none.
    // Only asked for a whole patient, since a study tells it by itself; without one it is all of them.
    std::optional<QDate> birthDate = {};
    // Of a whole patient only studies up to this row: the next unknown one has the same name.
    std::optional<int> lastStudy = {};

    // For texts that are shown or written: empty without a patient.
    QString GetPatientID() const { return patient ? patient->id : QString(); }
    QString GetPatientName() const { return patient ? patient->name : QString(); }

    bool operator==(const TImageKeys&) const = default;
};

// What is known of an image after it was stored: its patient too, once its file was read.
struct TUIDSet : TImageKeys
{
    QString storagePath; // the stored file; in an archive the folder on the medium, as in "\6\7"
    QString sopClassUID;
    QString transferSyntaxUID;
    QString smallPicPath; // the thumbnail of its series
    QString databaseFile;
    bool isDamaged = false; // half an image, stored as it is
};

class EDBStore : public EAbort
{
    using EAbort::EAbort;
};

// Nothing can be stored at present, whatever the file is.
class EDBStoreUnavailable : public EDBStore
{
    using EDBStore::EDBStore;
};

// The file is no DICOM image, or lacks what names its patient's study: trying again doesn't help.
class EDBStoreInvalidImage : public EDBStore
{
    using EDBStore::EDBStore;
};

// The image is in the database already. The result of the store tells its file.
class EDBStoreSOPInstanceAlreadyExists : public EDBStore
{
    using EDBStore::EDBStore;
};

// What is stored under its UID is another picture, or belongs to another patient, study or series.
class EDBStoreSOPInstanceOfAnother : public EDBStoreSOPInstanceAlreadyExists
{
    using EDBStoreSOPInstanceAlreadyExists::EDBStoreSOPInstanceAlreadyExists;
};

// The user doesn't insert the disc that holds an image.
class EMediaRequestAbortException : public Exception
{
    using Exception::Exception;
};

// Stores images in one database. It stays with that database when the user changes to another.
class IDBStore
{
public:
    virtual ~IDBStore() = default;

    // Copies the file into the store and never changes it. A whole image takes the place of a damaged or lost
    // one, as a transfer that was cut off leaves it. Raises EDBStore when that fails; nothing is left then.
    virtual void Store(const QString& fileName) = 0;
    // The same for a temporary file of the program, which nobody writes to any more. It may become the stored
    // one instead of a copy; its own name stays, and is deleted by the caller.
    virtual void StoreTemporary(const QString& fileName) = 0;
    // Adds an image to the database of an archive medium, where it lies under the same name. Copies nothing.
    virtual void StoreForArchive(const QString& fileName) = 0;
    // Tells of the last image, as far as it is known also after a failure.
    virtual const TUIDSet& GetResult() const = 0;
};

enum TViewKind
{
    vkPatientStudyView, // studies, series, images
    vkPatientView       // patients, studies, series, images
};

class IDataBaseFind
{
public:
    virtual ~IDataBaseFind() = default;

    // Called for every match, in the thread of Execute; "cancel" ends the search.
    virtual void SetOnResponse(std::function<void(TDataset& answer, bool& cancel)> onResponse) = 0;
    // Depth 0 are the top rows of the view. The request holds the attributes asked for, with a value where it
    // must match; its (0008,0052) names the level.
    virtual void Execute(TViewKind viewKind, int depth, const TDataset& request) = 0;
};

// An image with the rows above it. The numbers are ids of the database.
struct TImageRecord
{
    QString patientName = {};
    QString patientID = {};
    QDate patientBirthDate = {};
    int patientDBID = -1;
    QString studyInstanceUID = {};
    int studyDBID = -1;
    QString studyDescription = {};
    QDate studyDate = {};
    QString studyTime = {}; // HHMMSS
    QString seriesInstanceUID = {};
    int seriesDBID = -1;
    QString seriesDescription = {};
    QDate seriesDate = {};
    QString modality = {};
    QString seriesNumber = {};
    QString sopInstanceUID = {};
    QString sopClassUID = {}; // empty in rows of older programs
    int instanceDBID = -1;
};

// Hands out the images of a patient, a study, a series, or one image. All calls come in the thread of
// Execute, in the order of the functions here; those for a file and its record for every image.
class IDataBaseRetrieval
{
public:
    virtual ~IDataBaseRetrieval() = default;

    virtual void SetOnLevelItem(
        std::function<void(const TDataset& identifiers, int expectedFiles)> onLevelItem) = 0;
    virtual void SetOnFile(
        std::function<void(const QString& name, const std::shared_ptr<IFullPath>& path)> onFile) = 0;
    virtual void SetOnRecord(
        std::function<void(const TImageRecord& record, const std::shared_ptr<IFullPath>& path)> onRecord) = 0;
    virtual void SetOnEnd(std::function<void()> onEnd) = 0;
    virtual void Execute(const TDataset& identifiers) = 0;
    virtual int GetItemCount() const = 0; // images found
};

// Images to be sent in the background: those that the keys select, or a file in the folder for temporary
// files.
struct TSendJobRequest
{
    TImageKeys images = {};
    QString fileName = {};
    QString priority = {}; // "LOW", "MED" or "HIGH"
    QString description = {};
    QString aeTitle = {};
    QString host = {};
    int port = 0;
    int protocol = 0;
    int retries = 0;
    int delayMinutes = 0;
};

using TImageCallback = std::function<void(const QString& fileName, const QString& sopClassUID,
    const QString& sopInstanceUID, const QString& transferSyntaxUID)>;

// Asks the user to insert the disc or medium with that label, and returns when it is there; false when the
// user doesn't. Called in the thread of the retrieve. "isThere" looks again; it may be called from any
// thread, also after the retrieve has ended.
using MediaRequestor = std::function<bool(const QString& label, const std::function<bool()>& isThere)>;

// May be used from any thread. Keys that select nothing never select everything.
class IDataBase : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{250443D5-697E-4117-A6B1-B1A513DBC2CB}";

    virtual std::unique_ptr<IDBStore> OpenStore(const QString& databaseFile) = 0;
    virtual std::unique_ptr<IDBStore> OpenStoreOn(const TDatabaseItem* item) = 0; // null raises

    // Takes over a file that another program left: stores it in the standard database and deletes it when the
    // store has it. One that can't be stored goes to the folder of critical images, and the error is raised.
    virtual TUIDSet ImportFile(const QString& fileName) = 0;

    // The function is called when there are more answers than may be shown.
    virtual std::unique_ptr<IDataBaseFind> CreateFind(std::function<void()> onLimitReached) = 0;
    virtual std::unique_ptr<IDataBaseRetrieval> CreateRetrieval() = 0;
    virtual void SetMediaRequestor(MediaRequestor requestor) = 0;

    virtual bool StudyExists(const TImageKeys& keys) = 0;
    // The stored file of an image that the user opened by any name: the same file, or one with the same
    // content but for the window. Null when no database has the image, or has another one under its UID.
    virtual std::shared_ptr<IFullPath> FindStored(const QString& fileName, const QString& sopInstanceUID) = 0;

    // These delete rows and files, and answer how many rows went. "manually" goes into the log of deleted
    // images.
    virtual int DeletePatient(const TImageKeys& keys, bool manually) = 0;
    virtual int DeleteStudy(const TImageKeys& keys, bool manually) = 0;
    virtual int DeleteSeries(const TImageKeys& keys, bool manually) = 0;
    virtual int DeleteInstance(const TImageKeys& keys, bool manually) = 0;

    // The state is a number of StudyStates(). With "onlyFromNew" another state than new stays. Answers -1
    // when there is no such study.
    virtual int UpdateStudyState(const TImageKeys& keys, int state, bool onlyFromNew) = 0;

    virtual void ForEachImage(const TImageKeys& keys, const TImageCallback& callback) = 0;
    // The files of a patient or a study, named by their ids or -1. "reportMissing" names files too that
    // aren't there.
    virtual void ListStoredFiles(int patientDBID, int studyDBID,
        const std::function<void(const QString&)>& callback, bool reportMissing) = 0;
    virtual bool GetFirstSeriesFile(const TImageKeys& series, QString& file) = 0;

    virtual QString GetSeriesComment(const TImageKeys& series) = 0;
    virtual void SetSeriesComment(const TImageKeys& series, const QString& comment) = 0;

    // Raises when the job has no images and no file.
    virtual void AddSendJob(const TSendJobRequest& request) = 0;
};

inline QString BuildJobDescription(const QString& target, const QString& origin)
{
    return origin.isEmpty() ? target : origin + QStringLiteral(" -> ") + target;
}
