/*
 * Remembers what the user chose last and sets the container's current patient and study from it.
 * TurnToStudy and TurnToPatient both end in SetCurrent, which also drops the notes that a new
 * choice outdates, whereas LeaveStudy resets the container's keys itself. All share the one
 * UserChoice, which has no lock.
 */
#include "data/container/CurrentPatient.h"

#include "data/container/LoadActions.h"
#include "data/container/PatientTree.h"

#include <QHash>

namespace {

struct UserChoice
{
    QHash<int, int> studies; // by the key of the patient: that of his study that was current last
    std::optional<TDicomIdfrs> lookedUp;
    int entered = -1;
    std::shared_ptr<const TLoadAction> moment; // when the user last picked or entered a study himself
};

UserChoice& Choice()
{
    static UserChoice choice;
    return choice;
}

// A study that was entered keeps that mark only if it is the one turned to. What was looked up is
// forgotten in either case.
void SetCurrent(IDataContainer2& container, int patientKey, int studyKey)
{
    container.SetCurrentPatientKey(patientKey);
    container.SetCurrentStudyKey(studyKey);
    Choice().lookedUp.reset();
    if (studyKey != Choice().entered)
        Choice().entered = -1;
}

bool HasImages(TStudy& study)
{
    bool hasImages = false;
    study.ForEachInstance([&](const auto&) { hasImages = true; });
    return hasImages;
}

}

void TurnToStudy(IDataContainer2& container, const TDicomIdfrs& study, const TLoadAction* request)
{
    // Without a request it is the user's own act, which sets the moment that later requests are
    // measured against. A request that passes doesn't move that moment.
    if (!request)
        Choice().moment = TLoadAction::CreateWish();
    else if (Choice().moment && request->IsOlderThan(*Choice().moment))
        return;
    Choice().studies[study.GetPatientKey()] = study.GetStudyKey();
    SetCurrent(container, study.GetPatientKey(), study.GetStudyKey());
}

void TurnToPatient(IDataContainer2& container, int patientKey)
{
    // For the same patient nothing happens, so his current study and the notes stay. A patient
    // without a remembered study gets -1.
    if (patientKey != container.GetCurrentPatientKey())
        SetCurrent(container, patientKey, Choice().studies.value(patientKey, -1));
}

bool AwaitsFirstImage(IDataContainer2& container)
{
    const int patient = container.GetCurrentPatientKey();
    const int study = container.GetCurrentStudyKey();
    const auto node = patient >= 0 && study >= 0
        ? container.FindStudy(IdentifiersOf({.patient = patient, .study = study}))
        : nullptr;
    return node && !HasImages(*node);
}

void LeaveStudy(IDataContainer2& container, int studyKey)
{
    // Done even if another study is current, or TurnToPatient would lead back to the closed one.
    Choice().studies.removeIf([&](const auto& last) { return last.value() == studyKey; });
    if (container.GetCurrentStudyKey() != studyKey)
        return;
    const TDicomIdfrs study = IdentifiersOf({.patient = container.GetCurrentPatientKey(), .study = studyKey});
    container.SetCurrentPatientKey(-1);
    container.SetCurrentStudyKey(-1);
    // A study without images was only open to await them, so it goes. One that has images is left
    // to the caller.
    if (const auto node = container.FindStudy(study); node && !HasImages(*node))
        container.RemoveStudy(study);
}

void SetEntered(int studyKey)
{
    Choice().entered = studyKey;
}

bool IsEntered(int studyKey)
{
    // Without the first check -1 would count as entered, since that is also the value for none.
    return studyKey >= 0 && studyKey == Choice().entered;
}

void SetLookedUp(const TDicomIdfrs& study)
{
    Choice().lookedUp = study;
}

std::optional<TDicomIdfrs> GetLookedUp()
{
    return Choice().lookedUp;
}
