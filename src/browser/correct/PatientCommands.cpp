#include "browser/correct/PatientCommands.h"

#include "browser/correct/PatientForm.h"
#include "data/container/DataContainer.h"
#include "foundation/texts/Texts.h"
#include "frame/services/ServiceAccessors.h"

namespace {

// Those of earlier selections, for which no image has come.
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

}

bool MayEnterPatient()
{
    const auto container = FindService<IDataContainer2>();
    return !container || container->SelectInstances([](const TInstance&) { return true; }).empty();
}

std::optional<EnteredStudy> EnterPatient(IViewerWindow& window, QWidget* parent)
{
    if (!MayEnterPatient())
        throw Exception(Text(text::CloseImagesFirst));
    TNewPatientForm form(PatientTask::NewPatient, {}, TDBStudy(), window, parent);
    if (form.exec() != QDialog::Accepted)
        return {};
    ShowAsCurrent(KeysOf(form.GetPatient(), form.GetStudy()));
    return EnteredStudy{form.GetPatient(), form.GetStudy()};
}

bool EnterStudy(const TImageKeys& patient, IViewerWindow& window, QWidget* parent)
{
    TNewPatientForm form(PatientTask::NewStudy, FindPatient(patient), TDBStudy(), window, parent);
    if (form.exec() != QDialog::Accepted)
        return false;
    ShowAsCurrent(KeysOf(form.GetPatient(), form.GetStudy()));
    return true;
}

std::optional<TDBPatient> EditPatient(const TImageKeys& patient, IViewerWindow& window, QWidget* parent)
{
    TNewPatientForm form(PatientTask::EditPatient, FindPatient(patient), TDBStudy(), window, parent);
    return form.exec() == QDialog::Accepted ? std::optional(form.GetPatient()) : std::nullopt;
}

bool EditStudy(const TImageKeys& study, IViewerWindow& window, QWidget* parent)
{
    TNewPatientForm form(PatientTask::EditStudy, FindPatient(study), FindStudy(study), window, parent);
    return form.exec() == QDialog::Accepted;
}

void ShowAsCurrent(const TImageKeys& study)
{
    const auto container = FindService<IDataContainer2>();
    if (!container || !GetDataBase()->StudyExists(study))
        return;
    const auto node = container->GetOrAddStudy(
        TDicomIdfrs::CreateForStudy(study.GetPatientID(), study.GetPatientName(), study.studyInstanceUID));
    container->SetCurrentPatientKey(node->GetKeys().patient);
    container->SetCurrentStudyKey(node->GetKey());
    container->GetPatientsList().Tell(&IDataContainerEvents::PatientRequested, node->GetPatient());
    RemoveEmptyPatients(*container);
}
