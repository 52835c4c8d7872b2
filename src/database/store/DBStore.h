#pragma once

#include "database/correct/StudyOwner.h"
#include "database/store/FoundImages.h"
#include "database/store/ImageRows.h"
#include "database/store/StoredFile.h"
#include "interfaces/DataBase.h"

class IFullPath;
class TDicomObject;

class TDBStore : public IDBStore
{
public:
    // Folders end in a slash. The database of an archive medium has none.
    explicit TDBStore(
        const QString& databaseFile, const QString& picDir = {}, const QString& smallPicDir = {});

    void Store(const QString& fileName) override { StoreFrom(fileName, FileOwner::User); }
    void StoreTemporary(const QString& fileName) override { StoreFrom(fileName, FileOwner::Program); }
    void StoreForArchive(const QString& fileName) override;
    const TUIDSet& GetResult() const override { return m_result; }

private:
    void StoreFrom(const QString& fileName, FileOwner owner);
    // What keeps an image from being added.
    struct Obstacle
    {
        std::optional<ImageRow> known; // the row that has the image's UID
        std::optional<MovedStudy> moved;
        AttributeValues corrections; // those that the image lacks
    };
    // Answers the corrections that the image lacks: it has to be stored with them.
    AttributeValues TryToStore(const QString& fileName, FileOwner owner);
    void ReadImage(TDicomObject& image, const QString& fileName);
    void NoteDamage(const TDicomObject& image, const QString& fileName);
    std::shared_ptr<IFullPath> FindStoredFile(const QString& name);
    // The stored file of an image that arrives again.
    struct KnownFile
    {
        ImageRow row;
        std::shared_ptr<IFullPath> path;
        QDateTime changed;
        bool hasLosses = false; // it was compressed with losses, and the arriving image wasn't
    };
    KnownFile FindKnownFile(const ImageRow& row);
    void SkipKnown(const QString& fileName);
    // Raises unless the stored file is damaged, lost or compressed with losses, and the image that arrives
    // may take its place.
    KnownFile RequireLacking(const ImageRow& row, const TDicomObject& image);
    Correction FindCorrected(const ImageRow& row, const TDicomObject& image);
    TDBPatient OwnerOf(const ImageRow& row) const;
    bool TakeStudyOver(int study, const TDicomObject& image) const;
    // Both answer the same as TryToStore.
    AttributeValues Conclude(const Obstacle& obstacle, const TStoredFile& copy, int id);
    AttributeValues TakeImageOver(const ImageRow& row, const TDicomObject& image, TStoredFile& copy);
    void TakeAlong(
        const ImageRow& former, int patient, const QString& file, const IConnection& connection) const;
    Obstacle AddOrReplace(
        const TDicomObject& image, TStoredFile& copy, const std::optional<KnownFile>& lacking, int& id);
    ImageDatabase GetDatabase() const { return {m_databaseFile, m_picDir, m_smallPicDir}; }
    QString ThumbnailOf(const QString& fileName) const; // of the series that an image or stem belongs to
    // Whether the folders have something of a series with that stem, which the database needn't know.
    bool HasFilesOf(const QString& stem) const;
    bool HasCompanions(const QString& fileName) const; // view settings or measurements
    // What becomes of a file that lies in the picture folder already.
    enum class OwnFile
    {
        Stored, // it stays where it is, and has a row now
        Moves,  // its name belongs to another series, or its series has another name
        Stays   // it is no image of its own
    };
    OwnFile StoreInPlace(const QString& fileName);

    const QString m_databaseFile;
    const QString m_picDir;
    const QString m_smallPicDir;
    TUIDSet m_result;
    QString m_storedInstead; // the stored file of the arriving image, when its corrected copy is to be stored
    bool m_wasKnown = false; // whether the last image was stored before
    // By the patient's name and ID and the UIDs of study and series: the file of each SOP Instance UID.
    QHash<QStringList, QHash<QString, QString>> m_knownSeries;
};
