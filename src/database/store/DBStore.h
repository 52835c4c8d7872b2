#pragma once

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
    void ReadImage(TDicomObject& image, const QString& fileName);
    std::shared_ptr<IFullPath> FindStoredFile(const QString& name);
    // The stored file of an image that arrives again.
    struct KnownFile
    {
        ImageRow row;
        std::shared_ptr<IFullPath> path;
        QDateTime changed;
    };
    KnownFile FindKnownFile(const ImageRow& row);
    void SkipKnown(const QString& fileName);
    // Raises unless the stored file is damaged or lost, and the image that arrives may take its place.
    KnownFile RequireLacking(const ImageRow& row, const TDicomObject& image);
    std::optional<ImageRow> AddOrReplace(
        const TDicomObject& image, TStoredFile& copy, const std::optional<KnownFile>& lacking, int& id);
    QString ThumbnailOf(const QString& fileName) const; // of the series that an image or stem belongs to

    const QString m_databaseFile;
    const QString m_picDir;
    const QString m_smallPicDir;
    TUIDSet m_result;
    bool m_wasKnown = false;                                   // the last image
    QHash<QStringList, QHash<QString, QString>> m_knownSeries; // by what names them: files of their images
};
