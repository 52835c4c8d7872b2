// Where a report goes that somebody is writing.
#pragma once

#include "database/records/DBPatient.h"
#include "database/records/DBStudy.h"
#include "interfaces/DataBase.h"

// The study of the report was deleted: trying again doesn't help.
class EReportedStudyGone : public Exception
{
    using Exception::Exception;
};

// The study that a report is about. It stays in its database, also when the user changes to another one
// meanwhile.
class TReportTarget
{
public:
    TReportTarget(int studyDBID, const QString& databaseFile);

    int GetStudyID() const { return m_studyID; }
    const QString& GetDatabaseFile() const { return m_databaseFile; }

    // The patient and the study as they are called now: somebody may correct them while the report is
    // written. Raises EReportedStudyGone when the study was deleted. Any thread.
    std::pair<TDBPatient, TDBStudy> Load() const;

    // "write" makes the DICOM object with patient and study as they are called now. Where the study is on
    // display, the report stands beside the images at once. Any thread; raises, and may be called again then.
    using Writer =
        std::function<void(const TDBPatient& patient, const TDBStudy& study, const QString& object)>;
    void Store(const Writer& write) const;

private:
    const QString m_databaseFile;
    const std::shared_ptr<IDBStore> m_store;
    const int m_studyID;
    const int m_imageID; // finds the study when somebody joins it with another part of it
};
