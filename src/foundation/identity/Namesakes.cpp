#include "foundation/identity/Namesakes.h"

#include "foundation/identity/IDService.h"
#include "foundation/identity/ImagedPatient.h"

namespace {

struct Namesakes
{
    std::vector<ImagedPatient> patients;
    int latest = 0;          // of those patients
    QHash<int, int> studies; // whose they are, by their keys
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
            IsOneMoreOf(namesakes.patients[*study], patient); // it may be the first one with a date of birth
        return ids.GetPatientKey(patient.identity, *study);
    }
    // An image without a date of birth may be anybody's: most likely it belongs to those that came before it.
    const int place = hasStudy && patient.birthDate.isEmpty() && !namesakes.patients.empty()
        ? namesakes.latest
        : JoinPatient(namesakes.patients, patient);
    namesakes.latest = place;
    if (hasStudy)
        namesakes.studies.insert(studyKey, place);
    return ids.GetPatientKey(patient.identity, place);
}

void KeepPatientKey(const PatientIdentity& patient, int studyKey)
{
    if (HasID(patient) || GetIDService().GetStudyUID(studyKey).isEmpty())
        return;
    const int key = GetIDService().GetPatientKey(patient);
    KnownNames& known = GetKnownNames();
    const std::lock_guard lock(known.mutex);
    QHash<int, int>& studies = known.names[key].studies;
    if (!studies.contains(studyKey))
        studies.insert(studyKey, 0);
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
    return namesakes == known.names.cend()
        ? key
        : ids.GetPatientKey(patient, namesakes->studies.value(studyKey, 0));
}
