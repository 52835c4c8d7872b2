// Patients of one name without an ID, as animals often have none: only equal dates of birth are one patient,
// and a missing one is a date of its own.
#pragma once

#include <QString>

struct ImagedPatient;
struct PatientIdentity;

// The key of the patient of an image, who is the patient of its study from then on. So is that of a row, when
// new images are made for its study. Any thread.
int RememberPatient(const ImagedPatient& patient, int studyKey);

// The same for a study that is about to be loaded, with the date of birth in its row. It counts when the
// first image has none: a former version has kept one row for all patients of a name.
int ExpectPatient(const ImagedPatient& patient, int studyKey);

// To be called when a study was corrected: the next one of its images that gives a date of birth decides
// anew.
void ReconsiderPatient(int studyKey);

// The date of birth of the patient of a study, as DICOM writes it. Empty when none was seen or expected, and for
// patients with an ID. Any thread.
QString FindBirthDate(const PatientIdentity& patient, int studyKey);

// The key of the patient of a study. Before it was seen or expected, ID and name alone decide. Any thread.
int FindPatientKey(const PatientIdentity& patient, int studyKey);
