#include "foundation/identity/ImagedPatient.h"

#include "foundation/dicom/Dataset.h"
#include "foundation/identity/IDService.h"
#include "interfaces/DataItem.h"

#include <algorithm>

ImagedPatient PatientOf(const TDataset& object)
{
    return {{.id = object.GetString(tag::PatientID), .name = object.GetString(tag::PatientName)},
        object.GetString(tag::PatientBirthDate).trimmed()};
}

ImagedPatient PatientOf(const IDataItem& item)
{
    const TDataset* data = DatasetOf(const_cast<IDataItem*>(&item)); // it is only read
    return data ? PatientOf(*data)
                : ImagedPatient{{.id = item.GetPatientID(), .name = item.GetPatientName()}, {}};
}

bool IsSamePatient(const ImagedPatient& a, const ImagedPatient& b)
{
    TIDService& ids = GetIDService();
    if (ids.GetPatientKey(a.identity) != ids.GetPatientKey(b.identity))
        return false;
    return !a.identity.id.trimmed().isEmpty() || a.birthDate.isEmpty() || b.birthDate.isEmpty()
        || a.birthDate == b.birthDate;
}

bool IsOneMoreOf(ImagedPatient& known, const ImagedPatient& image)
{
    if (!IsSamePatient(known, image))
        return false;
    if (known.birthDate.isEmpty())
        known.birthDate = image.birthDate;
    return true;
}

ImagedPatient CompletedBy(const std::vector<ImagedPatient>& others, ImagedPatient patient)
{
    const ImagedPatient given = patient;
    for (const ImagedPatient& other : others)
        if (IsSamePatient(given, other) && !IsOneMoreOf(patient, other)) {
            patient.birthDate = QStringLiteral("?");
            break;
        }
    return patient;
}

int JoinPatient(std::vector<ImagedPatient>& known, const ImagedPatient& patient)
{
    const auto same =
        std::ranges::find_if(known, [&](ImagedPatient& other) { return IsOneMoreOf(other, patient); });
    const auto place = static_cast<int>(same - known.begin());
    if (same == known.end())
        known.push_back(patient);
    return place;
}
