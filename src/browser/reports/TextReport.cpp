/*
 * Builds a DICOM structured report from what the user typed and saves it as a file.
 * WriteTextReport fills a single dataset from top to bottom: the general attributes, the flags,
 * the evidence about the images, then the tree of content items. The helpers change the dataset
 * they are given, and those that return an item leave it to their caller to fill in. The content
 * helpers append, so the order of the calls is the order in which the report reads. Titles are
 * passed around as places in one constant table, which UsualTitle searches by modality.
 */
#include "browser/reports/TextReport.h"

#include "foundation/dicom/DicomDateTime.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/dicom/DicomUID.h"
#include "import/DicomConversion.h"

#include <QLocale>

namespace {

// Callers keep the place of a title in this table, so the order matters to them. Modalities are
// parted by blanks, and a title without any is not found by modality. UsualTitle falls back on
// "Diagnostic Imaging Report" by its exact wording, so that entry has to stay.
constexpr ReportTitle kTitles[] = {
    {"18745-0", "Cardiac Catheterization Report"},
    {"11540-2", "CT Abdomen Report"},
    {"11538-6", "CT Chest Report"},
    {"11539-4", "CT Head Report"},
    {"18747-6", "CT Report", "CT"},
    {"18748-4", "Diagnostic Imaging Report"},
    {"11522-0", "Echocardiography Report"},
    {"18760-9", "Ultrasound Report", "US"},
    {"11541-0", "MRI Head Report"},
    {"18755-9", "MRI Report", "MR"},
    {"18756-7", "MRI Spine Report"},
    {"18757-5", "Nuclear Medicine Report", "NM"},
    {"11525-3", "Ultrasound Obstetric and Gyn Report"},
    {"18758-3", "PET Scan Report", "PT"},
    {"11528-7", "Radiology Report"},
    {"18750-0", "Cardiac Electrophysiology Report"},
    {"11524-0", "ECG Report"},
    {"18752-6", "Exercise Stress Test Report"},
    {"18754-2", "Holter Study Report"},
    {"18782-3", "X-Ray Report", "CR DX IO MG PX RF XA"},
};

struct Code
{
    QString value;
    QString scheme;
    QString meaning;
};

Code DicomCode(const char* value, const char* meaning)
{
    return {QLatin1String(value), QStringLiteral("DCM"), QLatin1String(meaning)};
}

void SetCode(TDataset& data, DicomTag sequence, const Code& code)
{
    TDataset& item = data.MakeSequence(sequence).Add();
    item.SetString(tag::CodeValue, code.value);
    item.SetString(tag::CodingSchemeDesignator, code.scheme);
    item.SetString(tag::CodeMeaning, code.meaning);
}

// Appends a child to the content of the parent and returns it for the caller to complete. A
// returned container can be the parent of further items, as in AddImages.
TDataset& AddContent(TDataset& parent, const char* relationship, const char* valueType)
{
    TDataset& item = parent.MakeSequence(tag::ContentSequence).Add();
    item.SetString(tag::RelationshipType, QLatin1String(relationship));
    item.SetString(tag::ValueType, QLatin1String(valueType));
    return item;
}

void AddLanguage(TDataset& report)
{
    // The C locale names no language, so English stands in for it.
    const bool hasLanguage = QLocale().language() != QLocale::C;
    const QLocale::Language language = hasLanguage ? QLocale().language() : QLocale::English;
    const QString code = QLocale::languageToCode(language, QLocale::ISO639Part2B);
    TDataset& item = AddContent(report, "HAS CONCEPT MOD", "CODE");
    SetCode(item, tag::ConceptNameCodeSequence, DicomCode("121049", "Language of Content"));
    SetCode(item, tag::ConceptCodeSequence,
        {code.isEmpty() ? QStringLiteral("mis") : code, // stands for languages without a code
            QStringLiteral("ISO639_2"), QLocale::languageToString(language)});
}

// A text may have line breaks, but no other control characters: tabs of a pasted table become blanks.
QString ToTextValue(QString text)
{
    // Tabs are control characters too, so they must become blanks before the next line removes
    // what is left of those.
    text.replace(u'\t', QStringLiteral("    "));
    text.removeIf([](QChar c) { return c.category() == QChar::Other_Control && c != u'\n'; });
    // Carriage returns are gone by now, so each line break becomes exactly one pair: "a\r\nb" was
    // reduced to "a\nb" and ends as "a\r\nb" again.
    return text.trimmed().replace(u'\n', QStringLiteral("\r\n"));
}

void AddText(TDataset& report, const Code& name, const QString& typed)
{
    // Tested after the conversion, so that a field with nothing but blanks or line breaks gets no
    // heading in the report.
    const QString text = ToTextValue(typed);
    if (text.isEmpty())
        return;
    TDataset& item = AddContent(report, "CONTAINS", "TEXT");
    SetCode(item, tag::ConceptNameCodeSequence, name);
    item.SetString(tag::TextValue, text);
}

void Refer(TDataset& data, const ReportedImage& image)
{
    TDataset& item = data.MakeSequence(tag::ReferencedSOPSequence).Add();
    item.SetString(tag::ReferencedSOPClassUID, image.sopClassUID);
    item.SetString(tag::ReferencedSOPInstanceUID, image.sopInstanceUID);
}

void AddImages(TDataset& report, const std::vector<ReportedImage>& images)
{
    // Without images there is no library at all, rather than an empty container.
    if (images.empty())
        return;
    TDataset& library = AddContent(report, "CONTAINS", "CONTAINER");
    SetCode(library, tag::ConceptNameCodeSequence, DicomCode("111028", "Image Library"));
    library.SetString(tag::ContinuityOfContent, QStringLiteral("SEPARATE"));
    for (const ReportedImage& image : images)
        Refer(AddContent(library, "CONTAINS", "IMAGE"), image);
}

// The item of the sequence that has this UID. It is added when there is none.
TDataset& ItemFor(TDataset& data, DicomTag sequence, DicomTag uidTag, const QString& uid)
{
    // Relies on MakeSequence handing back the sequence when it exists already; otherwise each call
    // would start anew and nothing would be grouped.
    TSequence& items = data.MakeSequence(sequence);
    for (const auto& item : items)
        if (item->GetString(uidTag) == uid)
            return *item;
    TDataset& item = items.Add();
    item.SetString(uidTag, uid);
    return item;
}

// Says where the images are found, apart for those of the report's own study and of other studies.
void AddEvidence(TDataset& report, const std::vector<ReportedImage>& images, const QString& ownStudy)
{
    // Evidence is nested as study, series, image. Three images from two series of the own study
    // give one study item with two series items, which hold the three references between them.
    for (const ReportedImage& image : images) {
        const DicomTag sequence = image.studyInstanceUID == ownStudy
            ? tag::CurrentRequestedProcedureEvidenceSequence
            : tag::PertinentOtherEvidenceSequence;
        TDataset& study = ItemFor(report, sequence, tag::StudyInstanceUID, image.studyInstanceUID);
        Refer(ItemFor(study, tag::ReferencedSeriesSequence, tag::SeriesInstanceUID, image.seriesInstanceUID),
            image);
    }
}

// A backslash would part the text into two values.
QString ToOneValue(QString typed)
{
    return typed.replace(u'\\', u'/');
}

// "House, Gregory" as DICOM stores it. A name without parts is a family name.
QString ToPersonName(const QString& typed)
{
    if (typed.contains(u'^'))
        return typed;
    // Only the first comma parts the name: "House, Gregory" becomes "House^Gregory", and "House"
    // becomes "House^". What has a caret already counts as a DICOM name and isn't touched.
    return typed.section(u',', 0, 0).trimmed() + u'^' + typed.section(u',', 1).trimmed();
}

void AddFlags(TDataset& data, const TextReport& report, const QDate& today)
{
    // Only a complete report can be verified. With a partial one, the name in verifiedBy is
    // ignored and doesn't get into the file.
    const bool isVerified = report.isComplete && !report.verifiedBy.isEmpty();
    data.SetString(
        tag::CompletionFlag, report.isComplete ? QStringLiteral("COMPLETE") : QStringLiteral("PARTIAL"));
    data.SetString(
        tag::VerificationFlag, isVerified ? QStringLiteral("VERIFIED") : QStringLiteral("UNVERIFIED"));
    if (!isVerified)
        return;
    TDataset& observer = data.MakeSequence(tag::VerifyingObserverSequence).Add();
    observer.SetString(tag::VerificationDateTime, DateToDicomDate(today));
    observer.SetString(tag::VerifyingObserverName, ToPersonName(ToOneValue(report.verifiedBy)));
    observer.SetString(tag::VerifyingOrganization, ToOneValue(report.organization));
    // A TextReport knows the observer by name only, so there is no code to put in here.
    observer.MakeSequence(tag::VerifyingObserverIdentificationCodeSequence);
}

}

std::span<const ReportTitle> ReportTitles()
{
    return kTitles;
}

// The first title that lists the modality wins: "CT" gives 4 and "DX" gives 19. An unknown or
// empty modality gives 5, the title for all.
int UsualTitle(const QString& modality)
{
    const auto suits = [&](const ReportTitle& title) {
        // Split into whole words, so that a part of a modality's name doesn't match.
        return QString(QLatin1String(title.modalities)).split(u' ', Qt::SkipEmptyParts).contains(modality);
    };
    const auto isForAll = [](const ReportTitle& title) {
        return title.meaning == QLatin1String("Diagnostic Imaging Report");
    };
    const auto found = std::ranges::find_if(kTitles, suits);
    return int((found == std::end(kTitles) ? std::ranges::find_if(kTitles, isForAll) : found) - kTitles);
}

void WriteTextReport(
    const TextReport& report, const TDBPatient& patient, const TDBStudy& study, const QString& target)
{
    // Read once, so that date and time belong together even when midnight passes meanwhile.
    const QDateTime now = QDateTime::currentDateTime();
    TDicomObject object;
    TDataset& data = object.Data();
    DescribeNewObject(data, "1.2.840.10008.5.1.4.1.1.88.11", "SR", now, patient, study);
    if (study.studyDescription.isEmpty())
        data.Remove(tag::StudyDescription);
    data.SetString(tag::InstanceCreationDate, DateToDicomDate(now.date()));
    data.SetString(tag::InstanceCreationTime, TimeToDicomTime(now.time()));
    data.SetString(tag::InstanceCreatorUID, NewDicomUID());
    data.SetString(tag::Manufacturer, QStringLiteral("KESTRIVO medical solutions"));
    // DICOM wants these two sequences in a report even when there is nothing to tell, so they are
    // made without items.
    data.MakeSequence(tag::ReferencedPerformedProcedureStepSequence);
    data.MakeSequence(tag::PerformedProcedureCodeSequence);
    AddFlags(data, report, now.date());
    AddEvidence(data, report.images, study.studyInstanceUID);

    // The title is used without a check, so it must be a place in kTitles, such as UsualTitle
    // returns.
    const ReportTitle& title = kTitles[report.title];
    // The dataset itself is the root of the content tree: it gets a value type and a concept name
    // like the items below it.
    data.SetString(tag::ValueType, QStringLiteral("CONTAINER"));
    SetCode(data, tag::ConceptNameCodeSequence,
        {QLatin1String(title.code), QStringLiteral("LN"), QLatin1String(title.meaning)});
    data.SetString(tag::ContinuityOfContent, QStringLiteral("SEPARATE"));
    AddLanguage(data);
    AddText(data, DicomCode("121060", "History"), report.history);
    AddText(data, DicomCode("121070", "Findings"), report.findings);
    AddText(data, DicomCode("121076", "Conclusions"), report.conclusion);
    AddImages(data, report.images);
    object.SaveToFileAs(target, QLatin1String(syntax::ExplicitLittleEndian), {.groupLengths = false});
}
