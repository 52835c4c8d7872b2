// Whose a study is that was corrected, and what else images don't know that still come of it: the stored ones
// tell, whichever way that was done, and the database tells it of those on discs.
//
// What comes of a corrected study                                    goes to
// -----------------------------------------------------------------  ----------------------------------------
// The patient's name, ID or date of birth was corrected, and it names him as he was called before:
//   it has the date and time of the study                            him, as he is called now
//   it has others: this is another examination                       whom it names, also in a known series
//   it has none, and its series is new                               whom it names
// The study was moved to another patient, and it names the former one:
//   its series is there, and has no other date and time              whom the study has now
//   it was made before the study was moved                           whom the study has now
//   it has the date and time of the study, and both are one person*  whom the study has now
//   else                                                             whom it names, until this is moved, too
// It was corrected elsewhere, and the study is stored under the former patient:
//   he has no other examination in the study                         whom it names, with the whole study
//   he has                                                           whom it names; the other one stays his
//
// * The former one has no ID. Or both have the same ID and date of birth; without dates, the name is only
//   misspelt. Or both have the same name and date of birth; without dates, one of them has no ID.
#pragma once

#include "database/correct/HeaderCorrection.h"
#include "database/records/DBPatient.h"
#include "database/store/FoundImages.h"

// Whether the patient had the study before a correction, or has it. An anonymous copy that kept the UID of
// its study is another patient's. Nothing without images.
std::optional<bool> WasStudyOf(int studyDBID, const PatientIdentity& patient, const ImageDatabase& database,
    const IConnection& connection);

// Whether a correction has noted that the study was his, or called so. Of patients without an ID, both may
// have the same name.
bool IsNotedOwner(int study, const PatientIdentity& patient, const IConnection& connection);

// To be called before a study gets another patient: files on discs can't note whose they were, and no file
// tells it of a study without images, for which some may wait to be stored.
void NoteFormerOwner(int studyDBID, const PatientIdentity& former, const IConnection& connection);
// To be called when the study's patient has got another name or ID, or a part of it that came under another
// one: all that still comes of it under the former name is his.
void NoteFormerName(int studyDBID, const PatientIdentity& former, const IConnection& connection);

// A study that is stored under another patient than an arriving image of it says, since one of the two was
// corrected.
struct MovedStudy
{
    int id;
    TDBPatient patient;
    Correction newer; // which one was corrected: First is the stored study, Second the image
};
// Nothing when none is there, and for another examination of the same study UID, which stays with its
// patient.
std::optional<MovedStudy> FindMovedStudy(
    const TDataset& image, const ImageDatabase& database, const IConnection& connection);

// Whether a corrected image and one that names its former patient are surely of two persons: his worklist
// entry was used for somebody else. An emergency patient who has got his name since had no date of birth, or
// one that nobody living has.
bool AreTwoPersons(const TDataset& corrected, const TDataset& other);
// The study is stored under the former patient of an image that was corrected elsewhere. Whether it also has
// his own examination, which stays his.
bool HasOwnExamination(
    int studyDBID, const TDataset& image, const ImageDatabase& database, const IConnection& connection);
// The same before the image leaves the study, whose row tells of his own examination from then on.
bool LeaveToOwner(
    int studyDBID, const TDataset& image, const ImageDatabase& database, const IConnection& connection);

// One of the study's images. Nothing when it has none, or it can't be read or is only on a disc.
std::unique_ptr<TDicomObject> ReadSample(
    int studyDBID, const ImageDatabase& database, const IConnection& connection);

// What an arriving image of the study lacks of corrections that were made here.
AttributeValues FindMissingCorrections(
    int studyDBID, const TDataset& image, const ImageDatabase& database, const IConnection& connection);
