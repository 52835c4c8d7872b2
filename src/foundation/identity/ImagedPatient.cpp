/*
 * Reads who is shown on an image and merges such records into a list of patients. An ID and name
 * settle the matter when there is an ID; otherwise birth dates and shared studies decide. Merging
 * also collects studies and fills in missing birth dates, so what is known of a patient grows with
 * each record.
 */
#include "foundation/identity/ImagedPatient.h"

#include "foundation/dicom/Dataset.h"
#include "foundation/dicom/DicomDateTime.h"
#include "foundation/identity/IDService.h"
#include "foundation/identity/Namesakes.h"
#include "interfaces/DataItem.h"
#include "platform/Exception.h"

#include <algorithm>

namespace {

// What the image database can't read as a date is none.
QString BirthDateOf(const TDataset& object)
{
    const QString text = object.GetString(tag::PatientBirthDate).trimmed();
    try {
        // Converting there and back gives a date one spelling, so that birth dates can be compared
        // as texts.
        return text.isEmpty() ? text : DateToDicomDate(DicomDateToDate(text));
    } catch (const Exception&) {
        return {};
    }
}

QStringList StudyOf(const QString& uid)
{
    return uid.isEmpty() ? QStringList() : QStringList(uid);
}

// The place of the one that is the same. When there is none the patient comes last.
template <class IsSame>
int Join(std::vector<ImagedPatient>& known, const ImagedPatient& patient, IsSame isSame)
{
    const auto same =
        std::ranges::find_if(known, [&](const ImagedPatient& other) { return isSame(other, patient); });
    // Taken before push_back, which may move the list and make the iterator invalid. For a new
    // patient it is the old size, which is the index of the added one.
    const auto place = static_cast<int>(same - known.begin());
    if (same == known.end()) {
        known.push_back(patient);
        return place;
    }
    // A date that is already known is never replaced.
    if (same->birthDate.isEmpty())
        same->birthDate = patient.birthDate;
    for (const QString& study : patient.studies)
        if (!same->studies.contains(study))
            same->studies << study;
    return place;
}

}

ImagedPatient PatientOf(const TDataset& object)
{
    return {{.id = object.GetString(tag::PatientID), .name = object.GetString(tag::PatientName)},
        BirthDateOf(object), StudyOf(object.GetString(tag::StudyInstanceUID))};
}

ImagedPatient PatientOf(const IDataItem& item)
{
    const TDataset* data = DatasetOf(const_cast<IDataItem*>(&item)); // it is only read
    ImagedPatient patient = data
        ? PatientOf(*data)
        : ImagedPatient{{.id = item.GetPatientID(), .name = item.GetPatientName()}, {},
            StudyOf(item.GetStudyInstanceUID())};
    if (patient.birthDate.isEmpty())
        patient.birthDate =
            FindBirthDate(patient.identity, GetIDService().GetStudyKey(item.GetStudyInstanceUID()));
    return patient;
}

bool IsSamePatient(const ImagedPatient& a, const ImagedPatient& b)
{
    TIDService& ids = GetIDService();
    if (ids.GetPatientKey(a.identity) != ids.GetPatientKey(b.identity))
        return false;
    const auto isOfA = [&](const QString& study) { return a.studies.contains(study); };
    // Equal keys mean equal IDs, so testing one is enough. Without an ID, equal dates match, even
    // two missing ones. A missing date and 19500101 match only through a common study; 19500101
    // and 19600101 never do.
    return !a.identity.id.trimmed().isEmpty() || a.birthDate == b.birthDate
        || ((a.birthDate.isEmpty() || b.birthDate.isEmpty()) && std::ranges::any_of(b.studies, isOfA));
}

int JoinStudy(std::vector<ImagedPatient>& studies, const ImagedPatient& image)
{
    return Join(studies, image, [](const ImagedPatient& study, const ImagedPatient& other) {
        return study.studies == other.studies && IsSamePatient(study, other);
    });
}

int JoinPatient(std::vector<ImagedPatient>& known, const ImagedPatient& patient)
{
    return Join(known, patient, IsSamePatient);
}

std::vector<ImagedPatient> JoinPatients(const std::vector<ImagedPatient>& images)
{
    // Images are joined by study first, so that a date found in one image reaches its whole study
    // before patients are compared. Otherwise an undated image of study A, then a dated one of
    // study B and a dated one of A could leave the same patient in the list twice.
    std::vector<ImagedPatient> studies;
    for (const ImagedPatient& image : images)
        JoinStudy(studies, image);
    std::vector<ImagedPatient> patients;
    for (const ImagedPatient& study : studies)
        JoinPatient(patients, study);
    return patients;
}
