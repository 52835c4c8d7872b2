/*
 * Tells patients without an ID apart within one name by giving each date of birth a place, which
 * goes into the patient key. Images settle the place of their study, rows only propose one, and a
 * correction turns a settled place back into a proposed one. Lookups ask for the settled place
 * first, then for the proposed one. All of it sits in one table per process behind one mutex. With
 * an ID, ID and name alone make the key.
 */
#include "foundation/identity/Namesakes.h"

#include "foundation/identity/IDService.h"
#include "foundation/identity/ImagedPatient.h"

namespace {

struct Namesakes
{
    QStringList birthDates;   // each is a patient, also the missing one
    QHash<int, int> studies;  // places of their patients, by the keys of the studies
    QHash<int, int> expected; // the same as rows tell it, for studies of which no image was seen

    // Place 0 for a study neither seen nor expected, which is also the place of the first date of
    // birth.
    int PlaceOf(int studyKey) const { return studies.value(studyKey, expected.value(studyKey, 0)); }
    int PlaceOf(const QString& birthDate)
    {
        // Dates are only appended, so places already used in keys stay valid: with "20190304"
        // first and a missing date next, they are 0 and 1.
        if (!birthDates.contains(birthDate))
            birthDates << birthDate;
        return static_cast<int>(birthDates.indexOf(birthDate));
    }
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

// The key of the patient, whose place among those of his name the action answers when he has no ID.
template <class Action> int KeyAmongNamesakes(const PatientIdentity& patient, Action findPlace)
{
    TIDService& ids = GetIDService();
    const int key = ids.GetPatientKey(patient);
    if (!patient.id.trimmed().isEmpty())
        return key;
    KnownNames& known = GetKnownNames();
    // Held while the action runs, as it reads and changes the entry. The action must not lock this
    // mutex again.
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
        // A settled study ignores the dates of later images, so its key stays the same from image
        // to image.
        if (const auto study = namesakes.studies.constFind(studyKey); study != namesakes.studies.cend())
            return *study;
        const int place = patient.birthDate.isEmpty() && namesakes.expected.contains(studyKey)
            ? namesakes.expected[studyKey]
            : namesakes.PlaceOf(patient.birthDate);
        // Without a study UID nothing is kept, and each image goes by its own date.
        if (IsKnownStudy(studyKey))
            namesakes.studies.insert(studyKey, place);
        return place;
    });
}

int ExpectPatient(const ImagedPatient& patient, int studyKey)
{
    return KeyAmongNamesakes(patient.identity, [&](Namesakes& namesakes) {
        const auto study = namesakes.studies.constFind(studyKey);
        const int place = study != namesakes.studies.cend() ? *study : namesakes.PlaceOf(patient.birthDate);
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
            // An image without a date thus keeps the old place, while one with a date may choose
            // another.
            namesakes.expected.insert(studyKey, *study);
            namesakes.studies.erase(study);
        }
}

QString FindBirthDate(const PatientIdentity& patient, int studyKey)
{
    if (!patient.id.trimmed().isEmpty())
        return {};
    const int key = GetIDService().GetPatientKey(patient);
    KnownNames& known = GetKnownNames();
    const std::lock_guard lock(known.mutex);
    // Unlike [], value() adds no entry for a name that is merely asked for. The -1 below lies
    // outside the list and yields an empty text.
    const Namesakes namesakes = known.names.value(key);
    return namesakes.birthDates.value(
        namesakes.studies.value(studyKey, namesakes.expected.value(studyKey, -1)));
}

int FindPatientKey(const PatientIdentity& patient, int studyKey)
{
    return KeyAmongNamesakes(
        patient, [&](const Namesakes& namesakes) { return namesakes.PlaceOf(studyKey); });
}
