/*
 * Fills in the DICOM attributes around the pixels that a reader has delivered. DescribeNewObject
 * lays the ground from patient and study. Then come values that each image gets, and last those
 * that are written when known and removed otherwise. All steps write to the same data set, so a
 * later one wins over an earlier one.
 */
#include "acquisition/drivers/ScannerDriver.h"
#include "foundation/dicom/DicomDateTime.h"
#include "foundation/files/FileUtilities.h"
#include "frame/config/viewer/InstitutionConfig.h"
#include "import/DicomConversion.h"

namespace {

// The comparison is exact: "CHEST" matches, "Chest" doesn't and would keep its empty laterality.
bool IsUnpaired(const QString& bodyPart)
{
    static constexpr const char* kParts[] = {"ABDOMEN", "BLADDER", "BRAIN", "CHEST", "COCCYX", "CSPINE",
        "HEAD", "HEART", "LIVER", "LSPINE", "NECK", "PELVIS", "SKULL", "SPINE", "SSPINE", "STERNUM",
        "TSPINE"};
    return std::ranges::any_of(kParts, [&](const char* part) { return bodyPart == QLatin1String(part); });
}

}

void DescribeScan(TDataset& image, const ScanOrder& order, const ScannerDriver& driver)
{
    const QDateTime now = QDateTime::currentDateTime();
    // Read before DescribeNewObject writes to the data set, so it is what the reader left there.
    // It goes right behind the manufacturer's name below.
    const QString serial = image.GetString(tag::DeviceSerialNumber);
    DescribeNewObject(image, "1.2.840.10008.5.1.4.1.1.1", driver.modality, now, order.patient, order.study);

    // Position, laterality and orientation are emptied, whatever the reader has set. Body part and
    // view position are written back with the value they have at this point.
    const std::pair<DicomTag, QString> always[] = {
        {tag::ImageType, QStringLiteral("ORIGINAL\\PRIMARY")},
        {tag::SeriesDate, DateToDicomDate(now.date())},
        {tag::SeriesTime, TimeToDicomTime(now.time())},
        {tag::AcquisitionDate, DateToDicomDate(now.date())},
        {tag::AcquisitionTime, TimeToDicomTime(now.time())},
        {tag::Manufacturer, order.scanner.manufacturer + serial},
        {tag::DerivationDescription, QStringLiteral("0000")},
        {tag::SoftwareVersions,
            driver.namesWorkstation ? GetDicomSoftwareVersion() : QStringLiteral("CRGEN02")},
        {tag::PatientPosition, {}},
        {tag::Laterality, {}},
        {tag::PatientOrientation, {}},
        {tag::BodyPartExamined, image.GetString(tag::BodyPartExamined)},
        {tag::ViewPosition, image.GetString(tag::ViewPosition)},
    };
    for (const auto& [tag, value] : always)
        image.SetString(tag, value);
    if (IsUnpaired(image.GetString(tag::BodyPartExamined)))
        image.Remove(tag::Laterality); // this body part has no left and right

    const std::pair<DicomTag, QString> ifKnown[] = {
        {tag::InstitutionName, InstitutionConfig().Name},
        {tag::InstitutionAddress, InstitutionConfig().Address},
        {tag::StationName, order.study.stationName},
        {tag::StudyDescription, order.study.studyDescription},
        {tag::ManufacturerModelName, order.scanner.model},
    };
    // A blank value, even one of spaces only, also removes what was there before, so no empty
    // institution or model stays in the image.
    for (const auto& [tag, value] : ifKnown)
        if (value.trimmed().isEmpty())
            image.Remove(tag);
        else
            image.SetString(tag, value);
}
