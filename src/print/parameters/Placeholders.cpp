/*
 * Fills codes such as %PATIENTNAME% in a text with values from the images and shortens the result
 * to a given length. A table ties each code to its DICOM tag and the function that makes its value
 * readable. GetPlaceholders hands out names and codes from that table, and FillPlaceholders works
 * out the values through ValueOf and CommonValue. The order of the rows matters, as the first two
 * are shortened last.
 */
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

// As a Placeholder with additions, a row can be copied into a plain Placeholder, which drops tag
// and format.
struct Row : Placeholder
{
    DicomTag tag = {}; // none for what concerns the print itself
    Format format = AsItIs;
};

// Name and ID of the patient must stay the first two rows, since FillPlaceholders finds them by
// index. A row without a tag needs its own case in ValueOf, or it gets the page number.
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

// The first image gives the value and the others must agree. Study IDs "7" and "8" give an empty
// text, and so does an empty list.
QString CommonValue(const std::vector<const TDataset*>& headers, DicomTag tag)
{
    const QString value = headers.empty() ? QString() : headers.front()->GetString(tag);
    const bool isCommon =
        std::ranges::all_of(headers, [&](const TDataset* header) { return header->GetString(tag) == value; });
    return isCommon ? value : QString();
}

// Takes a character off the value. Points at its end show that something is missing.
void Shorten(QString& value)
{
    const QString points = QStringLiteral("...");
    // "ABCDEFGHI" has 9 characters, so 5 are left and it becomes "ABCDE...", then "ABCD...". Four
    // characters or fewer become empty. The value gets shorter with each call, so the loops that
    // call this come to an end.
    const qsizetype left = value.size() - points.size() - 1;
    value = left > 0 ? value.left(left) + points : QString();
}

QString ValueOf(const Row& row, const std::vector<const TDataset*>& headers, int page)
{
    // The raw values are compared, and the common one is formatted afterwards.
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
    // Static, so the span that is handed out stays valid after the return.
    static const auto kPlaceholders = [] {
        std::array<Placeholder, std::size(kRows)> placeholders{};
        std::ranges::copy(kRows, placeholders.begin());
        return placeholders;
    }();
    return kPlaceholders;
}

QString FillPlaceholders(
    const QString& text, const std::vector<const TDataset*>& headers, int page, int longest)
{
    std::array<QString, std::size(kRows)> values; // name and ID of the patient come first
    // Values whose code isn't in the text stay empty. Otherwise the loop below would shorten them
    // without making the text shorter.
    for (std::size_t i = 0; i < values.size(); ++i)
        if (text.contains(QLatin1String(kRows[i].code)))
            values[i] = ValueOf(kRows[i], headers, page).simplified();
    // Begins with the untouched text each time, as the codes are needed again after a value was
    // shortened. simplified() closes the gaps that empty values leave.
    const auto fill = [&] {
        QString filled = text;
        for (std::size_t i = 0; i < values.size(); ++i)
            filled.replace(QLatin1String(kRows[i].code), values[i]);
        return filled.simplified();
    };
    for (;;) {
        const QString filled = fill();
        if (filled.size() <= longest)
            return filled;
        // The longest value loses a character in each round, so long values shrink towards the
        // others. Name and ID are left out by the + 2.
        const auto other = std::ranges::max_element(
            values.begin() + 2, values.end(), {}, [](const QString& value) { return value.size(); });
        if (other->isEmpty()) // only name, ID and the user's own text are left
            break;
        Shorten(*other);
    }
    // Name and ID are taken out of the values, so that fill() leaves them out and they can stand
    // at the front.
    const QString name = std::exchange(values[0], {});
    QString id = std::exchange(values[1], {});
    // The 1 is the blank between them. With 20 allowed, a name of 12 and an ID of 10 need 23, so
    // the ID shrinks to 7 characters, four of its own and the points.
    while (!id.isEmpty() && name.size() + 1 + id.size() > longest)
        Shorten(id);
    // The user's own text stands at the end and is cut first. The name is cut only when it alone
    // is too long.
    return QStringList({name, id, fill()}).join(u' ').simplified().left(longest);
}
