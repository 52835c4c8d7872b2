// Patients and studies of the image database are entered and corrected, from the patient list or the viewer
// window.
#pragma once

#include "database/records/DBPatient.h"
#include "database/records/DBStudy.h"
#include "frame/actions/Command.h"
#include "interfaces/DataBase.h"

class IViewerWindow;
class TLoadAction;
class QWidget;

// Before something new is stored for a study. Who has only looked into another database than the standard one
// doesn't mean to fill it: he is asked, once for each study.
bool MayFillDatabase(const QString& databaseFile, const QString& studyInstanceUID);

// Whether a new patient may be entered. Not while images are loaded: the next images would come to the new
// patient, though others are on the screen.
bool MayEnterPatient();
inline constexpr char kEnterPatientCommand[] = "{C63DAA59-2833-4813-B7BF-7D929E7C2DBC}";

struct EnteredStudy
{
    TDBPatient patient;
    TDBStudy study;
};
// All of them show a form above the parent, and answer nothing or false when the user cancels it. What was
// entered becomes the current study.
std::optional<EnteredStudy> EnterPatient(IViewerWindow& window, QWidget* parent);
bool EnterStudy(const TImageKeys& patient, IViewerWindow& window, QWidget* parent);
std::optional<TDBPatient> EditPatient(const TImageKeys& patient, IViewerWindow& window, QWidget* parent);
bool EditStudy(const TImageKeys& study, IViewerWindow& window, QWidget* parent);

// New images belong to the study from now on, and the viewer shows whose they will be.
void ShowAsCurrent(const TImageKeys& study, const TLoadAction* request = nullptr);
// Shows a study that the user has entered just now. Images that he asked for before don't take the window
// from it.
void BeginStudy(const TImageKeys& study, const IViewerWindow& window);
// Nobody is current when the user has deleted the study that was, and the viewer doesn't name its patient.
void LeaveDeletedStudy();

// The commands of the viewer windows that do this for the study on the screen, and the one for its report.
std::vector<Command> PatientCommands();
