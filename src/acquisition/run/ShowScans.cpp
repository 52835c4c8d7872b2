#include "acquisition/run/ShowScans.h"

#include "acquisition/AcquisitionTexts.h"
#include "data/container/CurrentPatient.h"
#include "data/container/DataContainer.h"
#include "data/container/LoadActions.h"
#include "data/container/SeriesConnection.h"
#include "data/items/UnsavedScans.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/correct/Corrections.h"
#include "filters/macros/FilterMakroFilter.h"
#include "filters/macros/MakroPages.h"
#include "filters/windowlevel/WindowLevelFilter.h"
#include "foundation/dicom/DicomDateTime.h"
#include "foundation/identity/IDService.h"
#include "foundation/identity/ImagedPatient.h"
#include "foundation/identity/Namesakes.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/config/viewer/ViewerInternalConfig.h"
#include "frame/gui/ActiveWindowKeeper.h"
#include "frame/services/ServiceAccessors.h"
#include "viewer/grid/SeriesPlacement.h"
#include "viewer/index/PicIndex.h"
#include "viewer/index/PicIndexForm.h"
#include "viewer/protocols/LayoutManager.h"
#include "viewer/views/StateFiles.h"

namespace {

// The window with this tag, or the first one when that was closed meanwhile.
IViewerWindow& WindowFor(int tag)
{
    const auto windows = GetViewerWindows();
    windows->SetLoadingWindow(tag);
    return *windows->GetLoadingWindow();
}

TDicomIdfrs StudyOf(const ScanOrder& order)
{
    const TDBPatient& patient = order.patient;
    const QString& uid = order.study.studyInstanceUID;
    RememberPatient(
        {patient.GetIdentity(), DateToDicomDate(patient.birthDate)}, GetIDService().GetStudyKey(uid));
    return TDicomIdfrs::CreateForStudy(patient.patientID, patient.patientName, uid);
}

// Whether the shown patient is the one of the order, who may have been corrected since his study was opened.
bool IsOpenAs(int patientKey, const ScanOrder& order)
{
    const PatientIdentity shown = GetIDService().GetPatient(patientKey);
    const QString& uid = order.study.studyInstanceUID;
    TDicomIdfrs study = TDicomIdfrs::CreateForStudy(shown.id, shown.name, uid);
    study.SetPatientKey(patientKey); // without an ID, others have the same name
    if (order.study.id < 0 || !GetDataContainer2().FindStudy(study))
        return false;
    const auto opened =
        FindOpenedStudy({.patient = shown, .studyInstanceUID = uid}, GetConnection(order.database.file));
    return opened && opened->id == order.study.id;
}

QString NameOf(int patientKey)
{
    const PatientIdentity patient = GetIDService().GetPatient(patientKey);
    const auto opened = GetDataContainer2().GetPatientsList().Find(patientKey);
    const int study =
        opened && opened->GetCount() > 0 ? opened->GetReadAccess().begin()->get()->GetKey() : -1;
    return PatientToDisplayText(patient, DateOfDicomText(FindBirthDate(patient, study)));
}

bool MayComeTo(const IViewerWindow& window, const ScanOrder& order, bool isVideo)
{
    if (order.study.id < 0)
        return true; // images of a former run, which the user has just agreed to open
    const TPicIndex* const index = FindPicIndex(window);
    const int shown = index ? index->GetPatientKey() : -1;
    if (shown < 0 || shown == StudyOf(order).GetPatientKey())
        return true;
    if (IsOpenAs(shown, order))
        return true;
    const auto question = isVideo ? text::VideoOfAnother : text::ScansOfAnother;
    // The scanner's program may have stayed open, and nobody has pressed Scan for the patient whom it exposed.
    const Answer preselected = isVideo ? Answer::Ok : Answer::Cancel;
    return AskOkCancel(
        Text(question).arg(
            PatientToDisplayText(order.patient.GetIdentity(), order.patient.birthDate), NameOf(shown)),
        preselected);
}

// The window turns to the patient, unless it shows him already.
void TurnTo(const TDicomIdfrs& patient)
{
    const auto node = GetDataContainer2().GetOrAddPatient(patient);
    GetDataContainer2().GetPatientsList().Tell(&IDataContainerEvents::PatientRequested, node);
}

std::shared_ptr<TInstance> FindByFile(const QString& fileName)
{
    const auto found = GetDataContainer2().SelectInstances(
        [&](const TInstance& image) { return image.GetDataItem()->GetFileName() == fileName; });
    return found.empty() ? nullptr : found.front();
}

// Whether the image was shown before, and has its settings from then: a program that was killed has left it.
bool HasStoredSettings(const IViewItem& view)
{
    return std::ranges::any_of(GetLastingSettings(view),
        [](const auto& setting) { return !IsMeasurement(*setting) && setting->GetStoredRevision() != 0; });
}

void BeginWithFilters(const std::shared_ptr<IViewItem>& view)
{
    if (const FilterMakroPtr makro = FindMakroForScans())
        ApplyFilterMakro({view}, makro);
    if (ViewerInternalConfig().WLAutoExecuteToNewScans)
        GetWindowLevelFilter()->AutoWindow(*view, SettingScope::View);
}

// Loads a new image. Its request doesn't stand among those of the user, which are dropped when he opens
// something else. When he closes all that is open, the image that is just being loaded is given up, too; then
// it is loaded once more.
void Load(const QString& file, int windowTag)
{
    constexpr int kTries = 3;
    bool isThere = false;
    for (int tries = 0; tries < kTries && !isThere; ++tries) {
        const auto action = TLoadAction::CreateForFiles({file});
        action->SetWindowTag(windowTag);
        action->SetOnFirstImage(HangFirst);
        const LoadItem item{.fileName = file,
            .action = action,
            .options = {OriginOfScan(file), DataItemOption::NoHangingProtocol}};
        GetDataContainer2().GetDataLoader().LoadNow(item);
        Synchronize([&] { isThere = FindByFile(file) != nullptr; });
    }
    if (!isThere)
        throw EAbort(QStringLiteral("The image %1 can't be shown.").arg(file));
}

}

bool ShowScans(const QStringList& files, const ScanOrder& order)
{
    const TDicomIdfrs study = StudyOf(order);
    const int windowTag = order.windowTag;
    const bool isVideo = OriginOfScan(files.first()) == DataItemOption::VideoFrame;
    bool isWanted = false;
    Synchronize([&] {
        isWanted = MayComeTo(WindowFor(windowTag), order, isVideo);
        if (isWanted) {
            const TActiveWindowKeeper keeper;
            // A correction may have given the current study to another patient, who had an own one before.
            const IDataContainer2& container = GetDataContainer2();
            if (container.GetCurrentStudyKey() == study.GetStudyKey()
                && container.GetCurrentPatientKey() != study.GetPatientKey())
                TurnToStudy(GetDataContainer2(), study);
            TurnTo(study);
        }
    });
    for (const QString& file : isWanted ? files : QStringList()) {
        const DataItemOption origin = OriginOfScan(file);
        ISeriesArea* area = nullptr;
        Synchronize([&] {
            if (origin == DataItemOption::TemporaryCopy)
                return; // many pictures may come, which take no place from other images
            const TActiveWindowKeeper keeper;
            area = PrepareSeriesAreaForScan(WindowFor(windowTag).GetSeriesGrid(), study.GetPatientKey());
            if (area)
                area->SetLayout(1, 1);
        });
        Load(file, windowTag);
        Synchronize([&] {
            const TActiveWindowKeeper keeper;
            const auto image = FindByFile(file);
            const auto view = image ? FindView(*image) : nullptr;
            if (!view)
                return;
            if (origin == DataItemOption::Scanned && !HasStoredSettings(*view))
                BeginWithFilters(view);
            view->GetOwner()->ShowView(0);
        });
    }
    return isWanted;
}
