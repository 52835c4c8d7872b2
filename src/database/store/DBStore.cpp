#include "database/store/DBStore.h"

#include "database/connection/FixedConnectionPool.h"
#include "database/connection/Schema.h"
#include "database/store/ImageRows.h"
#include "database/store/SeriesThumbnails.h"
#include "database/store/StoreAccess.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/services/Log.h"
#include "frame/config/folders/Paths.h"
#include "interfaces/ImageNames.h"

#include <QFileInfo>

#include <bit>

namespace {

constexpr int kLongestUid = 64;

[[noreturn]] void RaiseExists(const ImageRow& stored, const QString& sopInstanceUID)
{
    if (!stored.isSameImage)
        throw EDBStoreSOPInstanceOfAnother(
            QStringLiteral("The UID of the image belongs to another patient, study or series. (%1)")
                .arg(sopInstanceUID));
    throw EDBStoreSOPInstanceAlreadyExists(
        QStringLiteral("The image is in the database already. (%1)").arg(sopInstanceUID));
}

// Whether a stored file holds all of its image; one that can't be opened just now may do so. Another image in
// its place may be the only copy of that one.
bool IsWhole(const QString& fileName, const QString& sopInstanceUID)
{
    if (fileName.isEmpty())
        return false;
    TDicomObject image;
    try {
        image.LoadFromFile(fileName);
    } catch (const EDicomException&) {
        return false;
    } catch (const Exception&) {
        return true;
    }
    const QString found = image.Data().GetString(tag::SOPInstanceUID);
    if (!found.isEmpty() && found != sopInstanceUID)
        throw EDBStore(QStringLiteral("The stored file holds another image. (%1)").arg(fileName));
    return !found.isEmpty() && image.IsComplete();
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
// is killed after the commit leaves the damaged file, and the next transfer replaces it.
void ReplaceFile(const IFullPath& damaged, TStoredFile& copy, TSqlTransaction& transaction)
{
    copy.Flush();
    transaction.Commit();
    copy.Replace(ImageSubFolder(damaged.GetFileName()) + damaged.GetFileName());
    copy.Keep();
    copy.Flush();
    const bool isArchived = damaged.IsResolved() && damaged.GetSearchPath()->GetFlag()
        && damaged.GetFullImagePath() != copy.GetPath();
    if (isArchived)
        QFile::remove(damaged.GetFullImagePath());
}

// Each time the number of images has doubled.
void KeepStatistics(const QString& databaseFile, int image)
{
    constexpr int kFirst = 64;
    if (image < kFirst || !std::has_single_bit(static_cast<unsigned>(image)))
        return;
    try {
        UpdateStatistics(GetConnection(databaseFile));
    } catch (const Exception& error) {
        LogWarning(QStringLiteral("Database"), error.Message()); // searches are slower, nothing else
    }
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
        if (value.size() > kLongestUid) // cut short it would be another one
            throw EDBStoreInvalidImage(
                QStringLiteral("The image has an invalid %1. (%2)").arg(QLatin1String(name), value));
    }
}

QString TDBStore::ThumbnailOf(const QString& fileName) const
{
    const QString stem = CompanionFileName(fileName.first(8), Companion::Thumbnail);
    return m_smallPicDir + ImageSubFolder(stem) + InstanceFileName(stem, 1);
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
        return; // what follows tries again
    }
    const QString name = m_knownSeries[series].value(m_result.sopInstanceUID);
    if (!name.isEmpty() && IsWhole(FindStoredFile(name)->GetFullImagePath(), m_result.sopInstanceUID))
        RaiseExists({.fileName = name, .isSameImage = true}, m_result.sopInstanceUID);
}

void TDBStore::StoreFrom(const QString& fileName, FileOwner owner)
{
    m_result = {};
    m_result.databaseFile = m_databaseFile;
    if (m_picDir.isEmpty())
        throw EDBStore(QStringLiteral("The database has no folder for images. (\"%1\")").arg(m_databaseFile));

    // In a folder that was imported before, one known image follows the other. They needn't be copied.
    if (m_wasKnown)
        SkipKnown(fileName);

    // The header is read from the copy, so that row and file belong together whatever happens to the source.
    TStoredFile copy(fileName, m_picDir, owner);
    TDicomObject image;
    ReadImage(image, copy.GetPath());
    if (!image.IsComplete())
        LogWarning(QStringLiteral("Database"),
            QStringLiteral("%1 is damaged and stored as it is. %2").arg(fileName, image.GetReadError()));

    int id = 0;
    ChangeImages(m_databaseFile, [&](const IConnection& connection, TSqlTransaction& transaction) {
        copy.BeginFlush(); // not earlier: the start of a transaction waits for the disk
        const TImageRows rows(connection, image.Data());
        const auto stored = rows.FindImage();
        m_wasKnown = stored.has_value();
        if (stored) {
            const auto file = FindStoredFile(stored->fileName);
            // Who imports a disc wants its images back, also where the disc itself is searched.
            const bool isOnlyOnDisc =
                stored->isOnDisc && !(file->IsResolved() && file->GetSearchPath()->GetFlag());
            if (!stored->isSameImage || !image.IsComplete()
                || (!isOnlyOnDisc && IsWhole(m_result.storagePath, m_result.sopInstanceUID)))
                RaiseExists(*stored, m_result.sopInstanceUID);
            rows.UpdateImage(stored->id, copy.GetSize());
            ReplaceFile(*file, copy, transaction);
            m_result.smallPicPath = ThumbnailOf(stored->fileName);
            return;
        }
        const ImagePlace place = rows.FindOrAddPlace();

        const QString folder = ImageSubFolder(place.stem);
        int number = place.lastNumber + 1;
        while (!copy.MoveTo(folder + InstanceFileName(place.stem, number)))
            ++number; // left by a killed program, or newer than a restored database
        id = rows.AddImage(place, number, copy.GetSize());
        copy.Flush();
        CommitWith(transaction, copy);

        m_result.smallPicPath = ThumbnailOf(place.stem);
    });
    m_result.storagePath = copy.GetPath();
    MakeThumbnail(m_result.storagePath, m_result.smallPicPath);
    KeepStatistics(m_databaseFile, id);
}

void TDBStore::StoreForArchive(const QString& fileName)
{
    m_result = {};
    m_result.databaseFile = m_databaseFile;
    const QFileInfo file(fileName);
    const QString stem = file.completeBaseName();
    bool isNumber = false;
    const int number = file.suffix().toInt(&isNumber, 16);
    if (!IsImageFileName(file.fileName()) || !isNumber)
        throw EDBStore(QStringLiteral("The file has no name of a stored image. (%1)").arg(file.fileName()));

    TDicomObject image;
    ReadImage(image, fileName);
    int id = 0;
    ChangeImages(m_databaseFile, [&](const IConnection& connection, TSqlTransaction& transaction) {
        const TImageRows rows(connection, image.Data());
        if (const auto stored = rows.FindImage())
            RaiseExists(*stored, m_result.sopInstanceUID);
        const ImagePlace place = rows.FindOrAddPlace(stem);
        if (place.stem != stem)
            throw EDBStore(
                QStringLiteral("The archive has the series under another name. (%1)").arg(place.stem));
        id = rows.AddImage(place, number, file.size());
        transaction.Commit();
    });
    m_result.storagePath = SeriesPathNumber(stem);
    KeepStatistics(m_databaseFile, id);
}
