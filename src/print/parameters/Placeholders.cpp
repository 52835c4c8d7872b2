#include "print/parameters/Placeholders.h"

#include "foundation/dicom/Dataset.h"
#include "foundation/identity/PersonName.h"
#include "foundation/texts/DisplayText.h"

#include <array>

namespace {

using Format = QString (*)(const QString& value);

QString AsItIs(const QString& value)
{
    return value;
}

struct Row : Placeholder
{
    DicomTag tag = {}; // none for what concerns the print itself
    Format format = AsItIs;
};

constexpr Row kRows[] = {
    {{"Patient Name", "%PATIENTNAME%"}, tag::PatientName, PersonNameToDisplayText},
    {{"Patient ID", "%PATIENTID%"}, tag::PatientID},
    {{"Patient Birth Date", "%PATIENTBIRTHDATE%"}, tag::PatientBirthDate, DicomDateToDisplayText},
    {{"Accession Number", "%ACCESSIONNR%"}, tag::AccessionNumber},
    {{"Patient Birth Time", "%PATIENTBIRTHTIME%"}, tag::PatientBirthTime, DicomTimeToDisplayText},
    {{"Patient Sex", "%PATIENTSEX%"}, tag::PatientSex},
    {{"Patient Comments", "%PATIENTCOMMENTS%"}, tag::PatientComments},
    {{"Study ID", "%STUDYID%"}, tag::StudyID},
    {{"Study UID", "%STUDYIUID%"}, tag::StudyInstanceUID},
    {{"Study Date", "%STUDYDATE%"}, tag::StudyDate, DicomDateToDisplayText},
    {{"Study Time", "%STUDYTIME%"}, tag::StudyTime, DicomTimeToDisplayText},
    {{"Study Description", "%STUDYDESCRIPTION%"}, tag::StudyDescription},
    {{"Reading Physician", "%READINGPHYSICIAN%"}, tag::NameOfPhysiciansReadingStudy, PersonNameToDisplayText},
    {{"Referring Physician", "%REFERRINGPHYSICIAN%"}, tag::ReferringPhysicianName, PersonNameToDisplayText},
    {{"Date", "%DATE%"}},
    {{"Time", "%TIME%"}},
    {{"Modality AE Title", "%MODALITYAETITLE%"}, tag::StationAETitle},
    {{"Page Number", "%PAGENUMBER%"}},
};

QString CommonValue(const std::vector<const TDataset*>& headers, DicomTag tag)
{
    const QString value = headers.empty() ? QString() : headers.front()->GetString(tag);
    const bool isCommon =
        std::ranges::all_of(headers, [&](const TDataset* header) { return header->GetString(tag) == value; });
    return isCommon ? value : QString();
}

QString ValueOf(const Row& row, const std::vector<const TDataset*>& headers, int page)
{
    if (row.tag != DicomTag())
        return row.format(CommonValue(headers, row.tag));
    const QDateTime now = QDateTime::currentDateTime();
    const QLatin1String code(row.code);
    if (code == QLatin1String("%DATE%"))
        return DateToDisplayText(now.date());
    return code == QLatin1String("%TIME%") ? TimeToDisplayText(now.time()) : QString::number(page);
}

}

std::span<const Placeholder> GetPlaceholders()
{
    static const auto kPlaceholders = [] {
        std::array<Placeholder, std::size(kRows)> placeholders{};
        std::ranges::copy(kRows, placeholders.begin());
        return placeholders;
    }();
    return kPlaceholders;
}

QString FillPlaceholders(const QString& text, const std::vector<const TDataset*>& headers, int page)
{
    QString filled = text;
    for (const Row& row : kRows)
        if (const QLatin1String code(row.code); filled.contains(code))
            filled.replace(code, ValueOf(row, headers, page));
    return filled.simplified();
}
