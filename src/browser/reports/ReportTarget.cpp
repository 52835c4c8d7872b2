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
{
}

std::pair<TDBPatient, TDBStudy> TReportTarget::Load() const
{
    TDBStudy study;
    try {
        study.LoadByID(m_studyID, GetConnection(m_databaseFile));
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
    const auto remove = qScopeGuard([&] { QFile::remove(object); });
    write(patient, study, object);
    m_store->Store(object);
    RunInMainThread([stored = m_store->GetResult()] { Guarded([&] { AddToOpenStudy(stored); }); });
}
