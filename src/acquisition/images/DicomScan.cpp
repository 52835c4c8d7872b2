/*
 * Takes over images from programs that write DICOM files themselves. ReadDicomScan loads the file
 * and expands it if its pixels can't be used as they are. SetIdentity then drops what belongs to
 * another patient or examination and writes the identity of the order. DescribeDicomScan calls it
 * first and afterwards corrects device and institution, but only in elements that the image
 * already has.
 */
#include "acquisition/images/DicomScan.h"

#include "acquisition/drivers/ScannerDriver.h"
#include "data/codecs/TransferSyntaxConverter.h"
#include "database/store/FoundImages.h"
#include "foundation/dicom/DicomDateTime.h"
#include "foundation/dicom/DicomUID.h"
#include "frame/config/viewer/InstitutionConfig.h"
#include "platform/TempFile.h"

#include <QFile>

namespace {

constexpr DicomTag kPatientGroup = 0x0010;
constexpr DicomTag kRequestGroup = 0x0032;
constexpr DicomTag kVisitGroup = 0x0038;

ScannedImage Load(const QString& fileName)
{
    auto image = std::make_unique<TDicomObject>();
    image->LoadFromFile(fileName, {.loadPixelData = true, .raiseErrors = true});
    return image;
}

// Runs from the end, because Take moves the later elements down by one and a forward loop would
// skip the next. The group is the upper half of a tag: 0x00100020 >> 16 gives 0x0010.
void RemoveGroups(TDataset& image, std::initializer_list<DicomTag> groups)
{
    for (int i = image.GetCount() - 1; i >= 0; --i)
        if (std::ranges::find(groups, image.GetElement(i).GetTag() >> 16) != groups.end())
            image.Take(i);
}

// Removes age, weight, other IDs and the like when the file named another patient: they are his.
void ForgetOtherPatient(TDataset& image, const PatientIdentity& patient)
{
    // Must run before the new identity is written, as it compares with the one in the file. A file
    // that names nobody keeps its patient data.
    const PatientIdentity named{
        .id = image.GetString(tag::PatientID), .name = image.GetString(tag::PatientName)};
    if (named != PatientIdentity() && named != patient)
        RemoveGroups(image, {kPatientGroup});
}

// Removes who has ordered the examination, why, and under which numbers, unless the file has the same
// accession number: then it tells of this examination.
void ForgetOtherExamination(TDataset& image, const TDBStudy& study)
{
    // A file without an accession number counts as one of another examination, even when the order
    // has none either.
    const QString named = image.GetString(tag::AccessionNumber);
    if (!named.isEmpty() && named == study.accessionNumber.trimmed())
        return;
    RemoveGroups(image, {kRequestGroup, kVisitGroup});
    // These are removed one by one, since their groups also hold elements that must stay, such as
    // the modality.
    for (const DicomTag tag : {tag::RequestAttributesSequence, tag::RequestedProcedureID,
             tag::ReasonForTheRequestedProcedure, tag::PlacerOrderNumberImagingServiceRequest,
             tag::FillerOrderNumberImagingServiceRequest, tag::IssuerOfAccessionNumberSequence,
             tag::ReferencedStudySequence, tag::ReferencedPerformedProcedureStepSequence,
             tag::ReferencedPatientSequence, tag::ProcedureCodeSequence})
        image.Remove(tag);
}

}

ScannedImage ReadDicomScan(const QString& fileName)
{
    ScannedImage image = Load(fileName);
    // Big endian files are converted too, because the pixel operations read 16-bit values with the
    // low byte first.
    if (!image->IsCompressed() && EncodingOf(image->GetTransferSyntax()) != DicomEncoding::ExplicitBig)
        return image;
    const QString plain = GetTempFileName(QStringLiteral("Scan*.dcm"));
    // Removes the temporary file even when the conversion or the loading raises. It goes as soon
    // as the function returns, so Load has to bring the pixels into memory.
    const auto remove = qScopeGuard([&] { QFile::remove(plain); });
    ConvertTransferSyntax(fileName, plain, QLatin1String(syntax::ExplicitLittleEndian));
    return Load(plain);
}

void SetIdentity(TDataset& image, const ScanOrder& order)
{
    const QDateTime now = QDateTime::currentDateTime();
    // Both calls judge by the patient and accession number that the file came with, so they have
    // to stay ahead of the writing below.
    ForgetOtherPatient(image, order.patient.GetIdentity());
    ForgetOtherExamination(image, order.study);

    const std::pair<DicomTag, QString> always[] = {
        {tag::SOPInstanceUID, NewDicomUID()},
        {tag::SeriesDate, DateToDicomDate(now.date())},
        {tag::SeriesTime, TimeToDicomTime(now.time())},
        {tag::ContentDate, DateToDicomDate(now.date())},
        {tag::ContentTime, TimeToDicomTime(now.time())},
        {tag::SeriesInstanceUID, NewDicomUID()},
    };
    for (const auto& [tag, value] : always)
        image.SetString(tag, value);
    for (const auto& [tag, value] : ValuesForNewImage(order.patient, order.study))
        if (tag != tag::StudyDescription || image.Find(tag)) // not every program describes the study
            image.SetString(tag, value);
}

void DescribeDicomScan(TDataset& image, const ScanOrder& order, const ScannerDriver& driver)
{
    SetIdentity(image, order);
    // Adds nothing: an element that the program left out stays out.
    const auto replace = [&image](DicomTag tag, const QString& value) {
        if (image.Find(tag))
            image.SetString(tag, value);
    };
    // Replaced even when the order has no station name, unlike the values below, where a blank
    // setting leaves the program's own entry.
    replace(tag::StationName, order.study.stationName);
    const std::pair<DicomTag, QString> ifSetUp[] = {
        {tag::Modality, QLatin1String(driver.modality)},
        {tag::Manufacturer, order.scanner.manufacturer},
        {tag::ManufacturerModelName, order.scanner.model},
        {tag::InstitutionName, InstitutionConfig().Name},
        {tag::InstitutionAddress, InstitutionConfig().Address},
    };
    for (const auto& [tag, value] : ifSetUp)
        if (!value.trimmed().isEmpty())
            replace(tag, value);
}
