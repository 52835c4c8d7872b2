// The current patient: whom the user works on. New images of a scanner or a camera are his, and the study
// that they come to stays open while it has none.
#pragma once

#include "foundation/identity/DicomIdfrs.h"

class IDataContainer2;
class TLoadAction;

// The data container tells who he is (GetCurrentPatientKey, GetCurrentStudyKey; -1 for nobody). Only these
// functions change that, and only for what the user has done himself. Main thread.

// The user has picked, opened or entered the study. A requested study comes later: it doesn't become current
// when he has picked or entered another one since the request.
void TurnToStudy(IDataContainer2& container, const TDicomIdfrs& study, const TLoadAction* request = nullptr);
// The user has turned to loaded images of another patient. New ones come to the study that was current when
// he left that patient.
void TurnToPatient(IDataContainer2& container, int patientKey);
// Whether the current study has no image yet. Until then images of others that come to the screen don't
// change who is current.
bool AwaitsFirstImage(IDataContainer2& container);
// The user has closed the study, whatever its patient is called by now. Further images may be somebody
// else's, so nobody is current.
void LeaveStudy(IDataContainer2& container, int studyKey);

// The study that the user has just entered, until he turns to another one: he means it for the next image,
// whereas one that he opens or picks may only be looked at.
void SetEntered(int studyKey);
bool IsEntered(int studyKey);

// The study that a list has selected since, without being asked to. The user may mean it: whoever assigns
// something to the current patient asks him first.
void SetLookedUp(const TDicomIdfrs& study);
std::optional<TDicomIdfrs> GetLookedUp();
