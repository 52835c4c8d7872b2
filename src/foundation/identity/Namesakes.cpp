#include "foundation/identity/Namesakes.h"

#include "foundation/identity/IDService.h"
#include "foundation/identity/ImagedPatient.h"

namespace {

struct Namesakes
{
    std::vector<ImagedPatient> patients;
    int latest = 0;           // place of the patient who was met last
    QHash<int, int> studies;  // places of their patients, by the keys of the studies
    QHash<int, int> expected; // the same as rows tell it, for studies of which no image was seen

    int PlaceOf(int studyKey) const { return studies.value(studyKey, expected.value(studyKey, 0)); }
};

struct KnownNames
{
    std::mutex mutex;
    QHash<int, Namesakes> names; // by the key that ID and name give
};

KnownNames& GetKnownNames()
{
    static KnownNames known;
    return known;
}

// The place of the patient of a study of which no image was seen. Without a date of birth it may be
// anybody's: most likely it belongs to those that came before it.
int JoinWithStudy(Namesakes& namesakes, const ImagedPatient& patient, int studyKey)
{
    return patient.birthDate.isEmpty() && !namesakes.patients.empty()
        ? namesakes.expected.value(studyKey, namesakes.latest)
        : JoinPatient(namesakes.patients, patient);
}

bool HasID(const PatientIdentity& patient)
{
    return !patient.id.trimmed().isEmpty();
}

}

int RememberPatient(const ImagedPatient& patient, int studyKey)
{
    TIDService& ids = GetIDService();
    const int key = ids.GetPatientKey(patient.identity);
    if (HasID(patient.identity))
        return key;

    KnownNames& known = GetKnownNames();
    const std::lock_guard lock(known.mutex);
    Namesakes& namesakes = known.names[key];
    const bool hasStudy = !ids.GetStudyUID(studyKey).isEmpty();
    if (const auto study = namesakes.studies.constFind(studyKey); study != namesakes.studies.cend()) {
        if (namesakes.patients.empty())
            namesakes.patients.push_back(patient);
        else
            IsOneMoreOf(namesakes.patients[*study], patient); // takes over a date of birth that was missing
        return ids.GetPatientKey(patient.identity, *study);
    }
    const int place =
        hasStudy ? JoinWithStudy(namesakes, patient, studyKey) : JoinPatient(namesakes.patients, patient);
    namesakes.latest = place;
    if (hasStudy)
        namesakes.studies.insert(studyKey, place);
    return ids.GetPatientKey(patient.identity, place);
}

int ExpectPatient(const ImagedPatient& patient, int studyKey)
{
    TIDService& ids = GetIDService();
    const int key = ids.GetPatientKey(patient.identity);
    if (HasID(patient.identity))
        return key;
    KnownNames& known = GetKnownNames();
    const std::lock_guard lock(known.mutex);
    Namesakes& namesakes = known.names[key];
    const auto study = namesakes.studies.constFind(studyKey);
    const int place =
        study != namesakes.studies.cend() ? *study : JoinWithStudy(namesakes, patient, studyKey);
    if (!ids.GetStudyUID(studyKey).isEmpty())
        namesakes.expected.insert(studyKey, place);
    return ids.GetPatientKey(patient.identity, place);
}

void KeepPatientKey(const PatientIdentity& patient, int studyKey)
{
    if (HasID(patient) || GetIDService().GetStudyUID(studyKey).isEmpty())
        return;
    const int key = GetIDService().GetPatientKey(patient);
    KnownNames& known = GetKnownNames();
    const std::lock_guard lock(known.mutex);
    Namesakes& namesakes = known.names[key];
    namesakes.studies.insert(studyKey, namesakes.PlaceOf(studyKey));
}

int FindPatientKey(const PatientIdentity& patient, int studyKey)
{
    TIDService& ids = GetIDService();
    const int key = ids.GetPatientKey(patient);
    if (HasID(patient))
        return key;
    KnownNames& known = GetKnownNames();
    const std::lock_guard lock(known.mutex);
    const auto namesakes = known.names.constFind(key);
    return namesakes == known.names.cend() ? key : ids.GetPatientKey(patient, namesakes->PlaceOf(studyKey));
}
