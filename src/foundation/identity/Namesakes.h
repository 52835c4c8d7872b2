// Patients of one name without an ID, as animals often have none. Whoever groups images by patient tells them
// apart as IsSamePatient does.
#pragma once

struct ImagedPatient;
struct PatientIdentity;

// The key of the patient of an image, who is the patient of its study from then on. Any thread.
int RememberPatient(const ImagedPatient& patient, int studyKey);

// The same for a study that is about to be loaded, with the date of birth in its row. The first image
// decides: a former version has kept one row for all patients of a name.
int ExpectPatient(const ImagedPatient& patient, int studyKey);

// To be called when a study was corrected: the next one of its images that gives a date of birth decides
// anew.
void ReconsiderPatient(int studyKey);

// For a study whose first image is made here: it stays with the patient whose key FindPatientKey gives now.
// The image may get the date of birth of another one, where a former version has kept one for all of that
// name.
void KeepPatientKey(const PatientIdentity& patient, int studyKey);

// The key of the patient of a study. Before it was seen or expected, ID and name alone decide. Any thread.
int FindPatientKey(const PatientIdentity& patient, int studyKey);
