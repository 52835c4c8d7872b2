// A stored file with other attributes of patient and study.
#pragma once

#include "database/records/RowAttributes.h"
#include "foundation/dicom/DicomObject.h"
#include "interfaces/PatientIdentity.h"

#include <functional>

// Whether both are the same patient. Some nodes leave out empty parts at the end of a name.
bool IsSameOwner(const PatientIdentity& one, const PatientIdentity& other);
// Whether a correction has given the image to a patient of another name or ID.
bool HasOtherPatientNow(const TDataset& image);
// Whether it is that patient's, or was before corrections.
bool WasImageOf(const TDataset& image, const PatientIdentity& patient);

// Of two files with the same image, one may have been corrected since the other one left for elsewhere.
enum class Correction
{
    None, // they have the same patient
    First,
    Second,
    Conflict // neither patient follows from the other
};
Correction FindNewer(const TDataset& first, const TDataset& second);

// Whether both are of a study that began at one time, as they tell it or did before corrections. Nothing when
// one of them doesn't tell.
std::optional<bool> HaveSameBegin(const TDataset& one, const TDataset& other);

// Whether an image that names a former patient of the corrected one was surely made before that correction,
// in the same examination. When his worklist entry was used for somebody else by mistake, his own examination
// gets the same study UID.
bool IsFromBeforeCorrection(const TDataset& corrected, const TDataset& other);

// What corrections have changed of patient and study in the stored image, and the other one of the same study
// still has as it was.
AttributeValues FindMissingCorrections(const TDataset& stored, const TDataset& other);

// What the image says of its patient.
AttributeValues PatientValuesIn(const TDataset& image);

// Writes a corrected copy of a file, which stays as it is: only the attributes that are set differ, and what
// they held before is noted in the copy. One object a file and correction.
class TDICOMObjModifier
{
public:
    // Raises for a damaged file, of which a copy would lack what can't be read.
    explicit TDICOMObjModifier(const QString& fileName);

    void SetValue(DicomTag tag, const QString& value);
    // Into a new file.
    void SaveToFile(const QString& fileName);

private:
    void KeepOther(DicomTag listTag, const QString& value);
    void NoteOldValue(DicomTag tag, const QString& value);

    TDicomObject m_object;
    TDataset* m_note = nullptr; // in the copy: what this correction has replaced
};

// Into a new file.
void WriteCorrected(const QString& source, const AttributeValues& changes, const QString& target);
// Hands over a corrected copy, which is there only so long.
void UseCorrected(const QString& source, const AttributeValues& changes,
    const std::function<void(const QString& corrected)>& use);
