/*
 * Enters and edits patients and studies through one form, and keeps the viewer's current study in
 * step with the database. An accepted entry ends in BeginStudy(), which drops former requests,
 * marks the study as entered and lets ShowAsCurrent() put it into the container, though it may
 * have no images yet. LeaveDeletedStudy() takes such a study back when the database no longer has
 * it. RemoveEmptyPatients() clears up after both and spares the current patient, so the current
 * study has to be set or left before it runs. PatientCommands() offers the entry and editing
 * functions for the active view.
 */
#include "browser/correct/PatientCommands.h"

#include "browser/BrowserTexts.h"
#include "browser/correct/PatientForm.h"
#include "browser/reports/Reports.h"
#include "data/container/CurrentPatient.h"
#include "data/container/DataContainer.h"
#include "data/container/StudyLoader.h"
#include "database/connection/FixedConnectionPool.h"
#include "foundation/dicom/DicomDateTime.h"
#include "foundation/dicom/DicomUID.h"
#include "foundation/identity/IDService.h"
#include "foundation/identity/ImagedPatient.h"
#include "foundation/identity/Namesakes.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/config/folders/DatabaseName.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/ViewItem.h"

namespace {

// Removes patients from the viewer who were selected earlier, and for whom no image has come.
void RemoveEmptyPatients(IDataContainer2& container)
{
    const int current = container.GetCurrentPatientKey();
    for (const auto& patient : container.GetPatientsList().GetReadAccess()) {
        bool hasImages = false;
        patient->ForEachInstance([&](const auto&) { hasImages = true; });
        if (patient->GetKey() != current && !hasImages)
            container.RemovePatient(patient->GetIdentifiers());
    }
}

TImageKeys KeysOf(const TDBPatient& patient, const TDBStudy& study)
{
    return {.patient = patient.GetIdentity(), .studyInstanceUID = study.studyInstanceUID};
}

// Dereferences the view, so it's for the commands that need a stored study, not for entering a
// patient.
TImageKeys ActiveStudy(const CommandContext& context)
{
    const TDicomIdfrs study = TDicomIdfrs::CreateForItem(*context.view->GetDataItem());
    return {.patient = study.GetPatient(), .studyInstanceUID = study.GetStudyInstanceUID()};
}

}

// Asks when the file is one of the configured databases but not the standard one. Consent is
// remembered per study until the program ends; a refusal isn't, so the next call asks again.
bool MayFillDatabase(const QString& databaseFile, const QString& studyInstanceUID)
{
    static QSet<QString> confirmed; // UIDs of studies that the user has agreed to
    const auto isIt = [file = ParseDatabaseName(databaseFile)](const TDatabaseItem& item) {
        return ParseDatabaseName(item.databaseFilepath) == file;
    };
    const TDatabaseItem standard = MultiDatabaseConfig().GetStandardDatabase();
    const std::vector<TDatabaseItem> others = MultiDatabaseConfig().Databases;
    const auto other = std::ranges::find_if(others, isIt);
    if (other == others.end() || isIt(standard) || confirmed.contains(studyInstanceUID))
        return true;
    if (!AskOkCancel(Text(text::NewImagesOfOtherDatabase).arg(other->name, standard.name)))
        return false;
    confirmed.insert(studyInstanceUID);
    return true;
}

// Opened files count as well: a single loaded instance, whatever its origin, forbids it. Without a
// container it's allowed.
bool MayEnterPatient()
{
    const auto container = FindService<IDataContainer2>();
    return !container || container->SelectInstances([](const TInstance&) { return true; }).empty();
}

std::optional<EnteredStudy> EnterPatient(IViewerWindow& window, QWidget* parent)
{
    if (!MayEnterPatient())
        throw Exception(Text(text::CloseImagesFirst));
    TDBStudy study;
    // The UID has to exist before the question, since consent is remembered by it. As each call
    // makes a new one, an earlier consent doesn't spare the user the question here.
    study.studyInstanceUID = NewDicomUID();
    if (!MayFillDatabase(GetApplication()->GetDatabaseFile(), study.studyInstanceUID))
        return {};
    TNewPatientForm form(PatientTask::NewPatient, {}, study, window, parent);
    if (form.exec() != QDialog::Accepted)
        return {};
    BeginStudy(KeysOf(form.GetPatient(), form.GetStudy()), window);
    return EnteredStudy{form.GetPatient(), form.GetStudy()};
}

bool EnterStudy(const TImageKeys& patient, IViewerWindow& window, QWidget* parent)
{
    TNewPatientForm form(PatientTask::NewStudy, FindPatient(patient), TDBStudy(), window, parent);
    if (form.exec() != QDialog::Accepted)
        return false;
    BeginStudy(KeysOf(form.GetPatient(), form.GetStudy()), window);
    return true;
}

std::optional<TDBPatient> EditPatient(const TImageKeys& patient, IViewerWindow& window, QWidget* parent)
{
    const TDBPatient found = FindPatient(patient);
    // The next one of that name may have the same date of birth or none, and come at any time.
    std::optional<std::vector<int>> studies;
    if (found.patientID.trimmed().isEmpty() || !found.birthDate.isValid())
        studies = FindStudyIds(found.id, GetConnection());
    // For a patient with an ID but no date of birth and three studies, the question names the
    // number 3. With one study there's no question, yet the form still gets the list; with both ID
    // and date it gets none.
    if (studies && studies->size() > 1 && !AskOkCancel(Text(text::StudiesWithoutID).arg(studies->size())))
        return {};
    TNewPatientForm form(PatientTask::EditPatient, found, TDBStudy(), window, parent, studies);
    return form.exec() == QDialog::Accepted ? std::optional(form.GetPatient()) : std::nullopt;
}

bool EditStudy(const TImageKeys& study, IViewerWindow& window, QWidget* parent)
{
    TNewPatientForm form(PatientTask::EditStudy, FindPatient(study), FindStudy(study), window, parent);
    return form.exec() == QDialog::Accepted;
}

// Does nothing for a study that the database no longer has, so that a stale selection puts no
// empty study into the viewer.
void ShowAsCurrent(const TImageKeys& study, const TLoadAction* request)
{
    const auto container = FindService<IDataContainer2>();
    if (!container || !GetDataBase()->StudyExists(study))
        return;
    // Only his date of birth tells a patient without an ID from others of his name.
    if (study.GetPatientID().trimmed().isEmpty()) {
        const TDBPatient patient = FindPatient(study);
        // Given before GetOrAddStudy(), with the study's key, so that the date is known by the
        // time the patient enters the container.
        ExpectPatient({patient.GetIdentity(), DateToDicomDate(patient.birthDate)},
            GetIDService().GetStudyKey(study.studyInstanceUID));
    }
    const TDicomIdfrs chosen =
        TDicomIdfrs::CreateForStudy(study.GetPatientID(), study.GetPatientName(), study.studyInstanceUID);
    const auto node = container->GetOrAddStudy(chosen);
    // Has to come before RemoveEmptyPatients(): the chosen study may be without images, and its
    // patient is then spared just for being the current one.
    TurnToStudy(*container, chosen, request);
    container->GetPatientsList().Tell(&IDataContainerEvents::PatientRequested, node->GetPatient());
    RemoveEmptyPatients(*container);
}

void BeginStudy(const TImageKeys& study, const IViewerWindow& window)
{
    LeaveFormerRequests(window.GetWindowTag());
    SetEntered(GetIDService().GetStudyKey(study.studyInstanceUID));
    ShowAsCurrent(study);
}

// Acts just while AwaitsFirstImage() holds; otherwise the current study stays, even if its rows
// are gone.
void LeaveDeletedStudy()
{
    const auto container = FindService<IDataContainer2>();
    if (!container || !AwaitsFirstImage(*container))
        return;
    // The container knows the study by integer keys, the database by patient and UID, hence the
    // way through IdentifiersOf().
    const int key = container->GetCurrentStudyKey();
    const TDicomIdfrs study = IdentifiersOf({.patient = container->GetCurrentPatientKey(), .study = key});
    if (GetDataBase()->StudyExists(
            {.patient = study.GetPatient(), .studyInstanceUID = study.GetStudyInstanceUID()}))
        return;
    // Comes first, because RemoveEmptyPatients() would keep the patient as long as he is current.
    LeaveStudy(*container, key);
    RemoveEmptyPatients(*container);
}

// MayEnterPatient() is checked twice for a new patient: here for the state of the command, and
// again in EnterPatient(), which raises if images have come in between. The others work on the
// study of the active view and need it to be stored. What the forms return is dropped.
std::vector<Command> PatientCommands()
{
    return {
        {.guid = kEnterPatientCommand,
            .name = "actNewPatient",
            .category = "QueryDialogs",
            .caption = text::NewPatient,
            .hint = text::NewPatientHint,
            .icon = "list-add-user",
            .run = [](const CommandContext& c) { EnterPatient(c.window, c.window.GetWidget()); },
            .isPossible = [](const CommandContext&) { return MayEnterPatient(); }},
        {.guid = "{157F89FF-E7C5-4E9F-8921-3B3C3699F93D}",
            .name = "actEditPatientdata",
            .category = "QueryDialogs",
            .caption = text::EditPatient,
            .icon = "user-properties",
            .needs = CommandNeeds::StoredStudy,
            .run =
                [](const CommandContext& c) { EditPatient(ActiveStudy(c), c.window, c.window.GetWidget()); }},
        {.guid = "{9DEF907F-1592-4FC1-AC11-584F8FB60858}",
            .name = "actEditStudydata",
            .category = "QueryDialogs",
            .caption = text::EditStudy,
            .icon = "document-edit",
            .needs = CommandNeeds::StoredStudy,
            .run =
                [](const CommandContext& c) { EditStudy(ActiveStudy(c), c.window, c.window.GetWidget()); }},
        {.guid = "{DBA6ACB5-86BB-48A3-97B8-4CE43155CE7E}",
            .name = "actAddNewStudy",
            .category = "QueryDialogs",
            .caption = text::NewStudy,
            .icon = "document-new",
            .needs = CommandNeeds::StoredStudy,
            .run =
                [](const CommandContext& c) { EnterStudy(ActiveStudy(c), c.window, c.window.GetWidget()); }},
        {.guid = "{36FF9BEF-35F5-41EB-BCC1-8DA016B6AA4E}",
            .name = "actNewReport",
            .category = "QueryDialogs",
            .caption = text::ReportFromTemplate,
            .icon = "x-office-document",
            .needs = CommandNeeds::StoredStudy,
            .run = [](const CommandContext& c) { WriteReport(ActiveStudy(c)); }},
    };
}
