#pragma once

#include "frame/config/folders/OnlineArchiveConfig.h"
#include "interfaces/DataBase.h"

#include <mutex>
#include <thread>

// The image store of the program. Initialize makes the database at the first start. Every call takes a
// connection of its own, so threads don't wait for each other except while one stores or deletes.
class TImageStore : public IDataBase, private IConfigChangeNotification
{
public:
    QString GetServiceName() const override { return QStringLiteral("IDataBase"); }
    void Initialize() override;
    // What the user has to know since then; empty when there is nothing.
    QString GetWarning() const { return m_warning; }

    std::unique_ptr<IDBStore> OpenStore(const QString& databaseFile) override;
    std::unique_ptr<IDBStore> OpenStoreOn(const TDatabaseItem* item) override;
    TUIDSet ImportFile(const QString& fileName) override;

    std::unique_ptr<IDataBaseFind> CreateFind(std::function<void()> onLimitReached) override;
    std::unique_ptr<IDataBaseRetrieval> CreateRetrieval() override;
    void SetMediaRequestor(MediaRequestor requestor) override;

    bool StudyExists(const TImageKeys& keys) override;
    std::shared_ptr<IFullPath> FindStored(const QString& fileName, const QString& sopInstanceUID) override;
    int DeletePatient(const TImageKeys& keys, bool manually) override;
    int DeleteStudy(const TImageKeys& keys, bool manually) override;
    int DeleteSeries(const TImageKeys& keys, bool manually) override;
    int DeleteInstance(const TImageKeys& keys, bool manually) override;
    int UpdateStudyState(const TImageKeys& keys, int state, bool onlyFromNew) override;

    void ForEachImage(const TImageKeys& keys, const TImageCallback& callback) override;
    void ListStoredFiles(int patientDBID, int studyDBID, const std::function<void(const QString&)>& callback,
        bool reportMissing) override;
    bool GetFirstSeriesFile(const TImageKeys& series, QString& file) override;

    QString GetSeriesComment(const TImageKeys& series) override;
    void SetSeriesComment(const TImageKeys& series, const QString& comment) override;
    void AddSendJob(const TSendJobRequest& request) override;

private:
    void ConfigurationChanged(TConfigBase& sender, const QString& key) override;
    MediaRequestor GetMediaRequestor() const;

    QString m_warning;
    mutable std::mutex m_mutex;
    MediaRequestor m_mediaRequestor;
    std::vector<TOnlineArchive> m_archives; // as they were last seen
    Subscription m_archiveSettings;
    std::jthread m_tidying; // removes what killed programs have left
};
