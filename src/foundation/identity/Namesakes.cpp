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

// The key of the patient, whose place among those of his name the action answers when he has no ID.
template <class Action> int KeyAmongNamesakes(const PatientIdentity& patient, Action findPlace)
{
    TIDService& ids = GetIDService();
    const int key = ids.GetPatientKey(patient);
    if (!patient.id.trimmed().isEmpty())
        return key;
    KnownNames& known = GetKnownNames();
    const std::lock_guard lock(known.mutex);
    return ids.GetPatientKey(patient, findPlace(known.names[key]));
}

bool IsKnownStudy(int studyKey)
{
    return !GetIDService().GetStudyUID(studyKey).isEmpty();
}

}

int RememberPatient(const ImagedPatient& patient, int studyKey)
{
    return KeyAmongNamesakes(patient.identity, [&](Namesakes& namesakes) {
        if (const auto study = namesakes.studies.constFind(studyKey); study != namesakes.studies.cend()) {
            if (namesakes.patients.empty())
                namesakes.patients.push_back(patient);
            else
                IsOneMoreOf(
                    namesakes.patients[*study], patient); // takes over a date of birth that was missing
            return *study;
        }
        const bool hasStudy = IsKnownStudy(studyKey);
        namesakes.latest =
            hasStudy ? JoinWithStudy(namesakes, patient, studyKey) : JoinPatient(namesakes.patients, patient);
        if (hasStudy)
            namesakes.studies.insert(studyKey, namesakes.latest);
        return namesakes.latest;
    });
}

int ExpectPatient(const ImagedPatient& patient, int studyKey)
{
    return KeyAmongNamesakes(patient.identity, [&](Namesakes& namesakes) {
        const auto study = namesakes.studies.constFind(studyKey);
        const int place =
            study != namesakes.studies.cend() ? *study : JoinWithStudy(namesakes, patient, studyKey);
        if (IsKnownStudy(studyKey))
            namesakes.expected.insert(studyKey, place);
        return place;
    });
}

void ReconsiderPatient(int studyKey)
{
    KnownNames& known = GetKnownNames();
    const std::lock_guard lock(known.mutex);
    for (Namesakes& namesakes : known.names)
        if (const auto study = namesakes.studies.constFind(studyKey); study != namesakes.studies.cend()) {
            namesakes.expected.insert(studyKey, *study);
            namesakes.studies.erase(study);
        }
}

void KeepPatientKey(const PatientIdentity& patient, int studyKey)
{
    KeyAmongNamesakes(patient, [&](Namesakes& namesakes) {
        const int place = namesakes.PlaceOf(studyKey);
        if (IsKnownStudy(studyKey))
            namesakes.studies.insert(studyKey, place);
        return place;
    });
}

int FindPatientKey(const PatientIdentity& patient, int studyKey)
{
    return KeyAmongNamesakes(
        patient, [&](const Namesakes& namesakes) { return namesakes.PlaceOf(studyKey); });
}
