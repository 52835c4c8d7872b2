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

// Not while images are loaded: new ones would come to the new patient.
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
// The user has entered it just now: what he asked for before doesn't take the window from it.
void BeginStudy(const TImageKeys& study, const IViewerWindow& window);

// The same and the report for the study on the screen, as commands of the viewer windows.
std::vector<Command> PatientCommands();
