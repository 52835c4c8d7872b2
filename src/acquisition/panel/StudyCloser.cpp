#include "acquisition/panel/StudyCloser.h"

#include "acquisition/AcquisitionTexts.h"
#include "acquisition/gdt/GDTResult.h"
#include "acquisition/run/Scanner.h"
#include "data/container/CurrentPatient.h"
#include "data/container/DataContainer.h"
#include "data/items/UnsavedScans.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/connection/SqlQuery.h"
#include "database/records/StudyStates.h"
#include "filters/measurements/MeasurementsFilter.h"
#include "foundation/identity/IDService.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/services/ServiceAccessors.h"
#include "import/ImageImport.h"
#include "routing/worklist/WorklistRouting.h"

namespace {

using Items = std::vector<std::shared_ptr<IDataItem>>;

void Log(const QString& text, LogLevel level = LogLevel::Information)
{
    LogMessage(QStringLiteral("Close study"), QStringLiteral("SCU ROUTING"), text, level);
}

Items ItemsOf(const std::vector<std::shared_ptr<TInstance>>& images)
{
    Items items;
    for (const auto& image : images)
        items.push_back(image->GetDataItem());
    return items;
}

// Whether the image is one of the study. Images that were acquired for it belong to it whatever the patient
// is called by now.
bool IsOf(const ScanOrder& study, const IDataItem& item)
{
    if (item.GetStudyInstanceUID() != study.study.studyInstanceUID)
        return false;
    const QString database = DatabaseOfScan(item.GetFileName());
    const PatientIdentity patient{.id = item.GetPatientID(), .name = item.GetPatientName()};
    return database.isEmpty() ? patient == study.patient.GetIdentity() : database == study.database.file;
}

Items FindImages(const ScanOrder& study)
{
    Items items = ItemsOf(GetDataContainer2().GetUnsavedInstances());
    std::erase_if(items, [&](const auto& item) { return !IsOf(study, *item); });
    return items;
}

std::shared_ptr<TImageImport> GetImport()
{
    return Supports<TImageImport>(RequireService<IImageImport>("IImageImport"));
}

bool StoreAll(const Items& items, const std::stop_token& stop)
{
    const auto failures = GetImport()->Store(items, stop);
    TellFailures(failures);
    return failures.empty() && !stop.stop_requested();
}

// One of those who are told about a closed study. When a step fails, the others are still done.
struct Step
{
    const char* name;
    std::function<void()> run;
};

void MarkAsProcessed(const ScanOrder& study)
{
    const TImageKeys keys{
        .patient = study.patient.GetIdentity(), .studyInstanceUID = study.study.studyInstanceUID};
    if (GetDataBase()->UpdateStudyState(keys, kStudyFinished, false) < 0)
        throw EAbort(QStringLiteral("The study isn't stored."));
}

bool TellOthers(const ScanOrder& study)
{
    const TDBPatient& patient = study.patient;
    const Step steps[] = {
        {"Modifying studystate to processed", [&] { MarkAsProcessed(study); }},
        {"Creating DICOM send jobs",
            [&] { RouteStudy(patient.patientName, patient.patientID, study.study.studyInstanceUID); }},
        {"Writing Response File", [&] { WriteGDTResult(patient, study.study, study.database); }},
    };
    QStringList problems;
    for (const Step& step : steps) {
        Log(QLatin1String(step.name));
        try {
            step.run();
        } catch (const std::exception& error) {
            problems +=
                QStringLiteral("%1: %2").arg(QLatin1String(step.name), QString::fromUtf8(error.what()));
            Log(problems.last(), LogLevel::Error);
        }
    }
    if (!problems.isEmpty())
        RunInMainThread([problems] { ShowMessage(JoinFirst(problems), MessageKind::Error); });
    return problems.isEmpty();
}

// A study can only be closed while its database is on display, as all who are told look there.
void RequireOnDisplay(const ImageDatabase& database)
{
    if (GetCurrentDatabase().file != database.file)
        throw Exception(Text(text::StudyOfOtherDatabase));
}

// Refuses to close a study without images: the practice's software would take a slip of the mouse for an
// examination.
void RequireImages(const ScanOrder& study)
{
    TSqlQuery image(
        GetConnection(study.database.file), "SELECT FIRST 1 id FROM dicinstance WHERE dicstudid = :study");
    if (!image.Bind("study", study.study.id).ExecFirst())
        throw EAbort(Text(text::StudyStaysOpen));
}

// The study and its patient are no longer current: whoever is exposed next may be somebody else.
void Leave(const ScanOrder& study)
{
    LeaveStudy(GetDataContainer2(), GetIDService().GetStudyKey(study.study.studyInstanceUID));
    if (const auto scanner = FindService<TScanner>())
        scanner->Release(study);
    const auto windows = GetViewerWindows();
    windows->SetLoadingWindow(study.windowTag);
    if (IViewerWindow* const window = windows->GetLoadingWindow())
        window->ShowStatusText(Text(text::StudyIsClosed));
}

}

void TStudyCloser::Finalize()
{
    m_worker.Stop();
    ServeSynchronizedCalls(); // the last calls still find the objects that they use
    m_running = 0;            // jobs that hadn't begun were dropped
}

bool TStudyCloser::MayEnd()
{
    return !IsBusy() || AskOkCancel(Text(text::StudyIsBeingClosed));
}

void TStudyCloser::Run(std::function<void(const std::stop_token&)> work)
{
    if (const auto drawing = FindFilter<TMeasurementsFilter>())
        drawing->Take(nullptr); // else an image would wait until what is begun there is drawn
    ++m_running;
    m_worker.Enqueue([this, work = std::move(work)](const std::stop_token& stop) {
        const auto end = qScopeGuard([this] {
            RunInMainThread([this] {
                --m_running;
                Q_EMIT BusyChanged();
            });
        });
        work(stop);
    });
    Q_EMIT BusyChanged();
}

void TStudyCloser::Store(const Items& items)
{
    if (!items.empty())
        Run([items](const std::stop_token& stop) { StoreAll(items, stop); });
}

void TStudyCloser::Close(const ScanOrder& study)
{
    Log(QStringLiteral("Closing Study for %1/%2 StudyUID = %3")
            .arg(study.patient.patientName, study.patient.patientID, study.study.studyInstanceUID));
    Run([study, items = FindImages(study)](const std::stop_token& stop) {
        if (!StoreAll(items, stop))
            return;
        bool isDone = false;
        try {
            RequireOnDisplay(study.database);
            RequireImages(study);
            isDone = TellOthers(ReadAgain(study));
        } catch (const Exception& error) {
            RunInMainThread([text = error.Message()] { ShowMessage(text, MessageKind::Error); });
        }
        RunInMainThread([isDone, study] {
            GetImport()->Save(ItemsOf(GetDataContainer2().GetUnsavedInstances()));
            if (isDone)
                Leave(study);
        });
    });
}
