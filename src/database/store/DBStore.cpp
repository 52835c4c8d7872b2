#include "database/store/DBStore.h"

#include "database/DatabaseTexts.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/connection/Schema.h"
#include "database/correct/Corrections.h"
#include "database/records/RJournal.h"
#include "database/store/Companions.h"
#include "database/store/DeletedFiles.h"
#include "database/store/KnownImage.h"
#include "database/store/PictureFolder.h"
#include "database/store/SendJobs.h"
#include "database/store/SeriesThumbnails.h"
#include "database/store/StoreAccess.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/files/DirectoryHelper.h"
#include "foundation/services/Log.h"
#include "foundation/texts/Texts.h"
#include "frame/config/folders/DatabaseName.h"
#include "frame/config/folders/Paths.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/ImageNames.h"

#include <QFileInfo>

#include <bit>

namespace {

constexpr int kLongestUid = 64;

[[noreturn]] void RaiseExists(const ImageRow& stored, const QString& sopInstanceUID)
{
    if (!stored.isSameImage) {
        QString reason =
            QStringLiteral("The UID of the image belongs to another patient, study or series. (%1)")
                .arg(sopInstanceUID);
        if (stored.isSameSeries) // another station has corrected the patient
            reason += u' ' + Text(text::CorrectHereToo);
        throw EDBStoreSOPInstanceOfAnother(reason);
    }
    throw EDBStoreSOPInstanceAlreadyExists(
        QStringLiteral("The image is in the database already. (%1)").arg(sopInstanceUID));
}

// The server may have committed before the connection broke. Then the row counts, and needs its file.
void CommitWith(TSqlTransaction& transaction, TStoredFile& copy)
{
    try {
        transaction.Commit();
    } catch (const EDataBaseError& error) {
        if (error.IsConnectionLost())
            copy.Keep();
        throw;
    }
    copy.Keep();
}

// The copy takes the name of a damaged file, to which view settings and measurements belong. A program that
// is killed after the commit leaves the damaged file, and the next transfer replaces it. The row of an image
// that is on a disc forgets the disc: only when the file is in place.
void ReplaceFile(const IFullPath& damaged, bool isOnDisc, TStoredFile& copy, TSqlTransaction& transaction)
{
    const auto putInPlace = [&] {
        copy.Replace(ImageSubFolder(damaged.GetFileName()) + damaged.GetFileName());
        copy.Keep();
        copy.Flush();
    };
    copy.Flush();
    if (isOnDisc)
        putInPlace();
    transaction.Commit();
    if (!isOnDisc)
        putInPlace();
    const bool isArchived = damaged.IsResolved() && damaged.GetSearchPath()->GetFlag()
        && damaged.GetFullImagePath() != copy.GetPath();
    if (isArchived)
        QFile::remove(damaged.GetFullImagePath());
}

// Who has got the image with losses gets what is better with the next ones of its study, and at once by a job
// that is just being sent.
void SendOriginal(const IConnection& connection, int image, const QString& studyInstanceUID)
{
    TSqlFilter running;
    running.Add(QStringLiteral("studyuid = %1"), studyInstanceUID);
    running.Add(QStringLiteral("status = 'Sending'"));
    AddToJobs(connection, running, {image});
    TSqlQuery(connection,
        "UPDATE dicsendjob SET lastsent = MINVALUE(lastsent, :before), unsentrest = NULL WHERE studyuid = "
        ":study AND (lastsent >= :image OR unsentrest IS NOT NULL) AND status <> 'Sending'")
        .Bind("before", image - 1)
        .Bind("study", studyInstanceUID)
        .Bind("image", image)
        .Exec();
}

struct StoredName
{
    QString stem;
    int number = 0;
};

// "I0001267.01A" is number 26 of its series.
std::optional<StoredName> ParseStoredName(const QString& fileName)
{
    const QFileInfo file(fileName);
    bool isNumber = false;
    const StoredName name{file.completeBaseName(), file.suffix().toInt(&isNumber, 16)};
    return IsImageFileName(file.fileName()) && isNumber ? std::optional(name) : std::nullopt;
}

// Its image was stored under another name, to which the view settings and measurements go.
void RemoveMovedFile(const QString& from, const QString& to)
{
    const QFileInfo old(from);
    const QFileInfo stored(to);
    for (const Companion companion : {Companion::ViewSettings, Companion::Measurements})
        QFile::rename(old.path() + u'/' + CompanionFileName(old.fileName(), companion),
            stored.path() + u'/' + CompanionFileName(stored.fileName(), companion));
    QFile::remove(from);
}

// Renews the statistics of the database each time the number of images has doubled.
void KeepStatistics(const QString& databaseFile, int image)
{
    constexpr int kFirst = 64;
    if (image >= kFirst && std::has_single_bit(static_cast<unsigned>(image)))
        TryToUpdateStatistics(databaseFile);
}

}

TDBStore::TDBStore(const QString& databaseFile, const QString& picDir, const QString& smallPicDir)
    : m_databaseFile(databaseFile)
    , m_picDir(picDir)
    , m_smallPicDir(smallPicDir)
{
}

void TDBStore::ReadImage(TDicomObject& image, const QString& fileName)
{
    image.LoadFromFile(fileName);
    TDataset& data = image.Data();
    data.SetString(tag::TransferSyntaxUID, image.GetTransferSyntax());

    m_result.patient =
        PatientIdentity{.id = data.GetString(tag::PatientID), .name = data.GetString(tag::PatientName)};
    const struct
    {
        DicomTag tag;
        QString& value;
        const char* name;
    } required[] = {
        {tag::StudyInstanceUID, m_result.studyInstanceUID, "Study Instance UID"},
        {tag::SeriesInstanceUID, m_result.seriesInstanceUID, "Series Instance UID"},
        {tag::SOPInstanceUID, m_result.sopInstanceUID, "SOP Instance UID"},
        {tag::SOPClassUID, m_result.sopClassUID, "SOP Class UID"},
    };
    for (const auto& identifier : required)
        identifier.value = data.GetString(identifier.tag);
    m_result.transferSyntaxUID = image.GetTransferSyntax();
    for (const auto& [tag, value, name] : required) {
        if (value.isEmpty())
            throw EDBStoreInvalidImage(
                QStringLiteral("The file is no DICOM image: it has no %1.").arg(QLatin1String(name)));
        if (value.size() > kLongestUid) // a shortened UID would be another image's
            throw EDBStoreInvalidImage(
                QStringLiteral("The image has an invalid %1. (%2)").arg(QLatin1String(name), value));
    }
}

QString TDBStore::ThumbnailOf(const QString& fileName) const
{
    const QString stem = CompanionFileName(fileName.first(8), Companion::Thumbnail);
    return m_smallPicDir + ImageSubFolder(stem) + InstanceFileName(stem, 1);
}

bool TDBStore::HasFilesOf(const QString& stem) const
{
    const QString first = InstanceFileName(stem, 1);
    return QFileInfo::exists(m_picDir + ImageSubFolder(stem) + first) || QFileInfo::exists(ThumbnailOf(stem))
        || HasCompanions(first);
}

bool TDBStore::HasCompanions(const QString& fileName) const
{
    const QString folder = m_picDir + ImageSubFolder(fileName);
    return QFileInfo::exists(folder + CompanionFileName(fileName, Companion::ViewSettings))
        || QFileInfo::exists(folder + CompanionFileName(fileName, Companion::Measurements));
}

std::shared_ptr<IFullPath> TDBStore::FindStoredFile(const QString& name)
{
    auto file = GetPaths().FindFullPath({name, m_result.sopInstanceUID, m_picDir, m_smallPicDir}, false);
    m_result.storagePath = file->GetFullImagePath();
    return file;
}

// Only raises for images whose stored files are whole, whatever has become of the rows since these were read.
void TDBStore::SkipKnown(const QString& fileName)
{
    TDicomObject image;
    ReadImage(image, fileName);
    const QStringList series{
        m_result.patient->name, m_result.patient->id, m_result.studyInstanceUID, m_result.seriesInstanceUID};
    try {
        if (!m_knownSeries.contains(series))
            m_knownSeries[series] = TImageRows(GetConnection(m_databaseFile), image.Data()).FindSeries();
    } catch (const EDataBaseError&) {
        return; // storing asks the database again
    }
    const QString name = m_knownSeries[series].value(m_result.sopInstanceUID);
    if (!name.isEmpty())
        RequireLacking({.fileName = name, .isSameImage = true}, image);
}

TDBStore::KnownFile TDBStore::FindKnownFile(const ImageRow& row)
{
    const auto path = FindStoredFile(row.fileName);
    return {row, path, QFileInfo(path->GetFullImagePath()).lastModified()};
}

// An image with this UID is stored under another patient. One of the two has been corrected since the other
// one left for elsewhere.
Correction TDBStore::FindCorrected(const ImageRow& row, const TDicomObject& image)
{
    if (!row.isSameSeries)
        return Correction::Conflict;
    const auto path = FindStoredFile(row.fileName);
    try {
        TDicomObject stored;
        stored.LoadFromFile(path->GetFullImagePath());
        const Correction newer = FindNewer(stored.Data(), image.Data());
        if (newer == Correction::Second
            && CompareWithStored(image, path->GetFullImagePath()) == KnownImage::Other)
            return Correction::Conflict;
        if (newer != Correction::None)
            return newer;
        // Where the files agree, only the row was corrected. Or it is older than they are: the database was
        // restored.
        const bool wasRestored = WasImageOf(stored.Data(), OwnerOf(row).GetIdentity())
            && !IsNotedOwner(row.study, *m_result.patient, GetConnection(m_databaseFile));
        return wasRestored ? Correction::Second : Correction::First;
    } catch (const Exception&) {
        // The other images of the study can tell whose it was.
        const bool wasHis =
            WasStudyOf(row.study, *m_result.patient, GetDatabase(), GetConnection(m_databaseFile))
                .value_or(false);
        return wasHis ? Correction::First : Correction::Conflict;
    }
}

TDBPatient TDBStore::OwnerOf(const ImageRow& row) const
{
    const IConnection connection = GetConnection(m_databaseFile);
    TDBStudy study;
    study.LoadByID(row.study, connection);
    TDBPatient patient;
    patient.LoadByID(study.patientDBID, connection);
    return patient;
}

// The study goes to the patient whom the image names. False when it also has its patient's own examination.
bool TDBStore::TakeStudyOver(int id, const TDicomObject& image) const
{
    const auto hasOwn = [&] {
        return HasOwnExamination(id, image.Data(), GetDatabase(), GetConnection(m_databaseFile));
    };
    try {
        if (hasOwn())
            return false;
        TDBStudy study;
        study.LoadByID(id, GetConnection(m_databaseFile)); // not held meanwhile: several senders may be here
        TCorrection{.database = GetDatabase()}.MoveStudy(study, image.Data());
    } catch (const Exception& error) {
        const TImageRows rows(GetConnection(m_databaseFile), image.Data());
        const auto known = rows.FindImage();
        const bool isDone = known ? known->isSameImage : rows.FindStudy().has_value();
        if (isDone) // another sender of the study was quicker
            return true;
        if (!hasOwn())
            throw EDBStore(error.Message());
        return false; // it has come meanwhile
    }
    return true;
}

// Outside the store's lock: the pictures may be large.
TDBStore::KnownFile TDBStore::RequireLacking(const ImageRow& row, const TDicomObject& image)
{
    KnownFile known = FindKnownFile(row);
    if (!row.isSameImage || !image.IsComplete())
        RaiseExists(row, m_result.sopInstanceUID);
    if (!known.path->IsResolved())
        return known;
    const KnownImage comparison = CompareWithStored(image, m_result.storagePath);
    if (comparison == KnownImage::Other)
        throw EDBStoreSOPInstanceOfAnother(
            QStringLiteral("The picture differs from the stored one that has its UID. (%1)")
                .arg(m_result.sopInstanceUID));
    // Who imports a disc wants its images back, also where the disc itself is searched.
    const bool isOnlyOnDisc = row.isOnDisc && !known.path->GetSearchPath()->GetFlag();
    known.hasLosses = comparison == KnownImage::Lossy;
    if (comparison != KnownImage::Damaged && !known.hasLosses && !isOnlyOnDisc)
        RaiseExists(row, m_result.sopInstanceUID);
    return known;
}

void TDBStore::StoreFrom(const QString& fileName, FileOwner owner)
try {
    m_result = {};
    m_result.databaseFile = m_databaseFile;
    if (m_picDir.isEmpty())
        throw EDBStore(QStringLiteral("The database has no folder for images. (\"%1\")").arg(m_databaseFile));
    // Another workstation may have stored images on a share that isn't mounted here yet.
    RequirePictureFolder(m_picDir, [&] {
        if (ParseDatabaseName(m_databaseFile).IsEmbedded()) // its own notes lie beside it
            return true;
        TSqlQuery stored(GetConnection(m_databaseFile), "SELECT FIRST 1 id FROM dicinstance");
        return !stored.ExecFirst() || HoldsStoredImages(m_picDir);
    });

    // In a folder that was imported before, one known image follows the other. They needn't be copied.
    if (m_wasKnown)
        SkipKnown(fileName);

    OwnFile ownFile = OwnFile::Stays;
    if (owner == FileOwner::User && IsInside(fileName, m_picDir))
        ownFile = StoreInPlace(fileName);
    if (ownFile == OwnFile::Stored)
        return;
    const bool isMoving = ownFile == OwnFile::Moves;

    // The image may come late, or again, from where a correction isn't known. Another correction may follow
    // meanwhile.
    constexpr int kMostCorrections = 10;
    m_storedInstead.clear();
    AttributeValues corrections;
    AttributeValues lacking = TryToStore(fileName, isMoving ? FileOwner::Program : owner);
    for (int i = 0; !lacking.empty() && i < kMostCorrections; ++i) {
        std::erase_if(corrections, [&](const AttributeValue& former) {
            return std::ranges::find(lacking, former.tag, &AttributeValue::tag) != lacking.end();
        });
        std::ranges::move(lacking, std::back_inserter(corrections));
        const QString source = m_storedInstead.isEmpty() ? fileName : m_storedInstead;
        UseCorrected(source, corrections, [&](const QString& corrected) {
            RequirePictureFolder(m_picDir); // its disk may have gone meanwhile
            lacking = TryToStore(corrected, FileOwner::Program);
        });
    }
    if (!lacking.empty())
        throw EDBStoreUnavailable(QStringLiteral("The patient is being corrected just now."));
    if (isMoving)
        RemoveMovedFile(fileName, m_result.storagePath);
} catch (const EStoreBusy& error) {
    throw EDBStoreUnavailable(error.Message());
}

AttributeValues TDBStore::TryToStore(const QString& fileName, FileOwner owner)
{
    // The header is read from the copy, so that row and file belong together whatever happens to the source.
    TStoredFile copy(fileName, m_picDir, owner);
    TDicomObject image;
    ReadImage(image, copy.GetPath());
    NoteDamage(image, fileName);

    int id = 0;
    Obstacle obstacle = AddOrReplace(image, copy, {}, id);
    if (obstacle.known && !obstacle.known->isSameImage) {
        const Correction corrected = FindCorrected(*obstacle.known, image);
        if (corrected == Correction::First)
            return ValuesOf(OwnerOf(*obstacle.known));
        if (corrected == Correction::Second) {
            if (!TakeStudyOver(obstacle.known->study, image))
                return TakeImageOver(*obstacle.known, image, copy);
            obstacle = AddOrReplace(image, copy, {}, id);
        }
    } else if (obstacle.moved && obstacle.moved->newer == Correction::Second) {
        TakeStudyOver(obstacle.moved->id, image);
        obstacle = AddOrReplace(image, copy, {}, id);
    }
    while (obstacle.known)
        obstacle = AddOrReplace(image, copy, RequireLacking(*obstacle.known, image), id);
    return Conclude(obstacle, copy, id);
}

AttributeValues TDBStore::Conclude(const Obstacle& obstacle, const TStoredFile& copy, int id)
{
    if (obstacle.moved)
        return ValuesOf(obstacle.moved->patient);
    if (!obstacle.corrections.empty())
        return obstacle.corrections;
    m_result.storagePath = copy.GetPath();
    MakeThumbnail(m_result.storagePath, m_result.smallPicPath);
    KeepStatistics(m_databaseFile, id);
    return {};
}

// The former patient keeps his own examination, and all that is known of it: each image of the other one
// leaves his study when its corrected copy arrives.
AttributeValues TDBStore::TakeImageOver(const ImageRow& row, const TDicomObject& image, TStoredFile& copy)
{
    const KnownFile known = FindKnownFile(row);
    const QString path = known.path->GetFullImagePath();
    const KnownImage comparison = CompareWithStored(image, path);
    const bool isBetter =
        image.IsComplete() && (comparison == KnownImage::Damaged || comparison == KnownImage::Lossy);
    if (!isBetter && m_storedInstead.isEmpty()) { // the stored one may have corrections that were made here
        m_storedInstead = path;
        return PatientValuesIn(image.Data());
    }
    int id = 0;
    const Obstacle obstacle = AddOrReplace(image, copy, known, id);
    if (obstacle.known)
        throw EDBStoreUnavailable(QStringLiteral("The patient is being corrected just now."));
    const AttributeValues lacking = Conclude(obstacle, copy, id);
    if (lacking.empty())
        RemoveDeletedFiles(GetDatabase());
    return lacking;
}

void TDBStore::NoteDamage(const TDicomObject& image, const QString& fileName)
{
    m_result.isDamaged = !image.IsComplete();
    if (m_result.isDamaged)
        LogWarning(QStringLiteral("Database"),
            QStringLiteral("%1 is damaged and stored as it is. %2").arg(fileName, image.GetReadError()));
}

// The database was restored or lost, and doesn't know the image any more.
TDBStore::OwnFile TDBStore::StoreInPlace(const QString& fileName)
{
    const auto name = ParseStoredName(fileName);
    if (!name
        || QFileInfo(FindStoredFile(InstanceFileName(name->stem, name->number))->GetFullImagePath())
            != QFileInfo(fileName))
        return OwnFile::Stays;
    TDicomObject image;
    ReadImage(image, fileName);
    OwnFile result = OwnFile::Stays;
    int id = 0;
    ChangeImages(m_databaseFile, [&](const IConnection& connection, TSqlTransaction& transaction) {
        const TImageRows rows(connection, image.Data());
        result = OwnFile::Stays;
        if (!QFileInfo::exists(fileName) || rows.FindImage()
            || HasRowOfFile(connection, name->stem, name->number))
            return;
        result = OwnFile::Moves;
        if (!rows.FindPlace() && FindMovedStudy(image.Data(), GetDatabase(), connection))
            return;
        const ImagePlace place = rows.FindOrAddPlace(name->stem);
        if (place.stem != name->stem)
            return;
        id = rows.AddImage(place, name->number, QFileInfo(fileName).size());
        transaction.Commit();
        result = OwnFile::Stored;
    });
    if (result == OwnFile::Stored) {
        NoteDamage(image, fileName);
        m_result.smallPicPath = ThumbnailOf(name->stem);
        MakeThumbnail(m_result.storagePath, m_result.smallPicPath);
        KeepStatistics(m_databaseFile, id);
    }
    return result;
}

// Changes nothing when there is an obstacle, unless that is the row to replace.
TDBStore::Obstacle TDBStore::AddOrReplace(
    const TDicomObject& image, TStoredFile& copy, const std::optional<KnownFile>& lacking, int& id)
{
    Obstacle obstacle;
    const auto lacksCorrections = [&](int study, const IConnection& connection) {
        if (!image.GetReadError().isEmpty()) // a damaged image is stored as it is, until it comes whole
            return false;
        obstacle.corrections = FindMissingCorrections(study, image.Data(), GetDatabase(), connection);
        return !obstacle.corrections.empty();
    };
    ChangeImages(m_databaseFile, [&](const IConnection& connection, TSqlTransaction& transaction) {
        copy.BeginFlush(); // not earlier: the start of a transaction waits for the disk
        const TImageRows rows(connection, image.Data());
        obstacle = {rows.FindImage(), {}, {}};
        m_wasKnown = obstacle.known.has_value();
        std::optional<KnownFile> former; // the file that gives way to the copy
        if (obstacle.known) {
            former = FindKnownFile(*obstacle.known);
            const bool isAsBefore =
                lacking && former->row == lacking->row && former->changed == lacking->changed;
            if (!isAsBefore
                || (!former->row.isSameImage
                    && !LeaveToOwner(former->row.study, image.Data(), GetDatabase(), connection)))
                return;
            obstacle.known.reset();
        }
        if (former && former->row.isSameImage) {
            const ImageRow& row = former->row;
            if (lacksCorrections(row.study, connection))
                return;
            rows.UpdateImage(row.id, copy.GetSize());
            if (lacking->hasLosses)
                SendOriginal(connection, row.id, m_result.studyInstanceUID);
            ReplaceFile(*former->path, row.isOnDisc, copy, transaction);
            m_result.smallPicPath = ThumbnailOf(row.fileName);
            return;
        }
        std::optional<ImagePlace> place = rows.FindPlace();
        if (!place)
            obstacle.moved = FindMovedStudy(image.Data(), GetDatabase(), connection);
        if (obstacle.moved)
            return;
        if (const auto study = place ? place->study : rows.FindStudy();
            study && lacksCorrections(*study, connection))
            return;
        if (place)
            place->patient = rows.FollowBirthDate(*place);
        else
            place = rows.FindOrAddPlace({}, [this](const QString& stem) { return HasFilesOf(stem); });

        const QString folder = ImageSubFolder(place->stem);
        int number = place->lastNumber + 1;
        const auto take = [&](const QString& name) {
            return !HasCompanions(name) && copy.MoveTo(folder + name);
        };
        while (!take(InstanceFileName(place->stem, number)))
            ++number; // the files were left by a killed program, or are newer than a restored database
        if (former) {
            id = rows.AddInsteadOf(former->row.id, *place, number, copy.GetSize());
            TakeAlong(former->row, place->patient, copy.GetPath(), connection);
        } else {
            id = rows.AddImage(*place, number, copy.GetSize());
        }
        copy.Flush();
        CommitWith(transaction, copy);

        m_result.smallPicPath = ThumbnailOf(place->stem);
    });
    return obstacle;
}

// The image has another patient now, and another file: its view settings and measurements go there.
void TDBStore::TakeAlong(
    const ImageRow& former, int patient, const QString& file, const IConnection& connection) const
{
    TSqlFilter image;
    image.Add(QStringLiteral("inst.tag00080018 = %1"), m_result.sopInstanceUID);
    TRJournal::SetPatient(connection, image, LoadPatient(patient, connection));
    CopyCompanionFiles(ExpectedPath(GetDatabase().FileOf(former.fileName, {})), file);
    const auto name = ParseStoredName(former.fileName);
    NoteDeletedFiles(connection, {{name->stem, name->number, m_result.sopInstanceUID}});
}

void TDBStore::StoreForArchive(const QString& fileName)
{
    m_result = {};
    m_result.databaseFile = m_databaseFile;
    const auto name = ParseStoredName(fileName);
    if (!name)
        throw EDBStore(QStringLiteral("The file has no name of a stored image. (%1)").arg(fileName));

    TDicomObject image;
    ReadImage(image, fileName);
    int id = 0;
    ChangeImages(m_databaseFile, [&](const IConnection& connection, TSqlTransaction& transaction) {
        const TImageRows rows(connection, image.Data());
        if (const auto stored = rows.FindImage())
            RaiseExists(*stored, m_result.sopInstanceUID);
        const ImagePlace place = rows.FindOrAddPlace(name->stem);
        if (place.stem != name->stem)
            throw EDBStore(
                QStringLiteral("The archive has the series under another name. (%1)").arg(place.stem));
        id = rows.AddImage(place, name->number, QFileInfo(fileName).size());
        transaction.Commit();
    });
    m_result.storagePath = SeriesPathNumber(name->stem);
    KeepStatistics(m_databaseFile, id);
}
