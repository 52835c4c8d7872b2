/*
 * Ties a report to one study in one database file and stores the finished DICOM object there. The
 * constructor notes the id of the study and that of one of its images; Load reads patient and
 * study afresh through them. Store calls Load, lets the caller write the object to a temporary
 * file and hands that to the store. Its last step, bringing the report to a study on display, goes
 * to the main thread.
 */
#include "browser/reports/ReportTarget.h"

#include "browser/BrowserTexts.h"
#include "browser/correct/OpenImages.h"
#include "data/container/DataContainer.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/store/FoundImages.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/services/ServiceAccessors.h"
#include "platform/MainThread.h"
#include "platform/TempFile.h"

#include <QFile>

namespace {

// -1 for a study without images.
int FindImageOf(int study, const QString& database)
{
    TSqlQuery query(GetConnection(database), "SELECT FIRST 1 id FROM dicinstance WHERE dicstudid = :study");
    return query.Bind("study", study).ExecFirst() ? query.GetInt(0) : -1;
}

void AddToOpenStudy(const TUIDSet& report)
{
    if (HasOpenImages(report))
        GetDataContainer2().GetDataLoader().Load({.fileName = report.storagePath,
            .thumbnailFileName = report.smallPicPath,
            .options = DataItemOption::NoHangingProtocol,
            .loaded = true});
    else if (!TOpenImages(SelectByKeys(report, ImageLevel::Study)).IsEmpty()) // open images show an old name
        ShowMessage(
            Text(text::ReportOfCorrectedPatient).arg(PersonNameToDisplayText(report.GetPatientName())));
}

}

TReportTarget::TReportTarget(int studyDBID, const QString& databaseFile)
    : m_databaseFile(databaseFile)
    , m_store(GetDataBase()->OpenStore(m_databaseFile))
    , m_studyID(studyDBID)
    , m_imageID(FindImageOf(studyDBID, databaseFile))
{
}

std::pair<TDBPatient, TDBStudy> TReportTarget::Load() const
{
    TDBStudy study;
    // Gives a row only when no study has the noted id any more, and then names the study that
    // holds the image now: with study 7 joined into 9, image 52 leads to 9. While 7 exists there
    // is no row, and m_studyID is used.
    TSqlQuery joined(GetConnection(m_databaseFile),
        "SELECT dicstudid FROM dicinstance WHERE id = :image AND NOT EXISTS (SELECT id FROM dicstud WHERE id = "
        ":study)");
    const bool isJoined = joined.Bind("image", m_imageID).Bind("study", m_studyID).ExecFirst();
    try {
        study.LoadByID(isJoined ? joined.GetInt(0) : m_studyID, GetConnection(m_databaseFile));
    } catch (const EAbort&) {
        throw EReportedStudyGone(Text(text::StudyOfReportGone));
    }
    TDBPatient patient;
    patient.LoadByID(study.patientDBID, GetConnection(m_databaseFile));
    return {patient, study};
}

void TReportTarget::Store(const Writer& write) const
{
    const auto [patient, study] = Load();
    const QString object = GetTempFileName(QStringLiteral("Report*.dcm"));
    // Set up before the object is written, so the file also goes when writing or storing raises.
    const auto remove = qScopeGuard([&] { QFile::remove(object); });
    write(patient, study, object);
    m_store->Store(object);
    // The lambda carries the result and not this object, so it doesn't depend on how long the
    // target lives.
    RunInMainThread([stored = m_store->GetResult()] { Guarded([&] { AddToOpenStudy(stored); }); });
}
