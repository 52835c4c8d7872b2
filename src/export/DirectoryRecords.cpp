/*
 * Builds the directory records from the dataset of a file, driven by tables. FindType picks a
 * table by the level, or for a file by its SOP class, and MakeDirectoryRecord goes through the
 * rows, cloning what the object has and filling in what it must not lack. Afterwards the study
 * date is settled for studies, while titles and verification times are settled for files. A new
 * kind of record or element mostly means a new row, but the order of the file types matters.
 */
#include "export/DirectoryRecords.h"

#include <QStringList>

#include <span>

namespace {

// Three outcomes are possible. A value in the object is copied; without one, an element marked
// "always" gets the text in "missing", which may be empty; any other is left out. The text has no
// effect unless "always" is set.
struct RecordElement
{
    DicomTag tag;
    bool always = false; // the record has the element also when it is empty
    const char* missing = "";
};

// The span only points to the rows, so these must live as long as the type does, as the constant
// tables below do.
struct RecordType
{
    const char* name;
    std::span<const RecordElement> elements;
};

constexpr RecordElement kPatient[] = {
    {tag::PatientName, true}, {tag::PatientID, true}, {tag::PatientBirthDate, true}, {tag::PatientSex, true}};
constexpr RecordElement kStudy[] = {{tag::StudyDate, true}, {tag::StudyTime, true, "000000"},
    {tag::AccessionNumber, true}, {tag::ReferringPhysicianName, true}, {tag::StudyDescription, true},
    {tag::StudyInstanceUID, true}, {tag::StudyID, true, "1"}};
constexpr RecordElement kSeries[] = {{tag::SeriesDate, true}, {tag::SeriesTime, true},
    {tag::Modality, true, "OT"}, {tag::SeriesDescription, true}, {tag::SeriesInstanceUID, true},
    {tag::SeriesNumber, true, "0"}};

constexpr RecordElement kImage[] = {{tag::ImageType}, {tag::ContentDate}, {tag::ContentTime},
    {tag::InstanceNumber, true, "0"}, {tag::ImageComments, true}};
constexpr RecordElement kReport[] = {{tag::ContentDate, true}, {tag::ContentTime, true, "000000"},
    {tag::InstanceNumber, true, "0"}, {tag::ConceptNameCodeSequence, true},
    {tag::CompletionFlag, true, "COMPLETE"}, {tag::VerificationFlag, true, "UNVERIFIED"},
    {tag::ContentSequence}};
constexpr RecordElement kKeyObjects[] = {{tag::ContentDate, true}, {tag::ContentTime, true, "000000"},
    {tag::InstanceNumber, true, "0"}, {tag::ConceptNameCodeSequence, true}, {tag::ContentSequence}};
constexpr RecordElement kDocument[] = {{tag::ContentDate, true}, {tag::ContentTime, true},
    {tag::InstanceNumber, true, "0"}, {tag::ConceptNameCodeSequence, true}, {tag::DocumentTitle, true},
    {tag::MIMETypeOfEncapsulatedDocument, true}, {tag::HL7InstanceIdentifier}};
constexpr RecordElement kPresentation[] = {{tag::ReferencedSeriesSequence}, {tag::InstanceNumber, true, "0"},
    {tag::ContentLabel, true, "UNNAMED"}, {tag::ContentDescription, true},
    {tag::PresentationCreationDate, true}, {tag::PresentationCreationTime, true, "000000"},
    {tag::ContentCreatorName, true}, {tag::BlendingSequence}};
constexpr RecordElement kContent[] = {{tag::ImageType}, {tag::ContentDate, true},
    {tag::ContentTime, true, "000000"}, {tag::InstanceNumber, true, "0"}, {tag::NumberOfFrames}, {tag::Rows},
    {tag::Columns}, {tag::DataPointRows}, {tag::DataPointColumns}, {tag::ContentLabel},
    {tag::ContentDescription}, {tag::ContentCreatorName}};
constexpr RecordElement kDose[] = {{tag::InstanceNumber, true, "0"}, {tag::DoseSummationType, true, "PLAN"}};
constexpr RecordElement kStructures[] = {{tag::InstanceNumber, true, "0"},
    {tag::StructureSetLabel, true, "UNNAMED"}, {tag::StructureSetDate, true}, {tag::StructureSetTime, true}};
constexpr RecordElement kPlan[] = {{tag::InstanceNumber, true, "0"}, {tag::RTPlanLabel, true, "UNNAMED"},
    {tag::RTPlanDate, true}, {tag::RTPlanTime, true}};
constexpr RecordElement kTreatment[] = {
    {tag::InstanceNumber, true, "0"}, {tag::TreatmentDate, true}, {tag::TreatmentTime, true}};

// The type of a record by the SOP class of its file, without the part that all storage classes begin with.
// The first row that fits counts.
struct FileType
{
    const char* sopClass;
    RecordType type;
};
// Texts are compared as beginnings, so a longer one must stand above a shorter one that it starts
// with. If "88." came before "88.59", key objects would be listed as reports. A rest of "66.4"
// passes the rows 66.1 to 66.3 and becomes an IMAGE at "66.", while a bare "66" goes on to RAW
// DATA. The empty text at the end takes the storage classes that no row above fits.
constexpr FileType kFileTypes[] = {
    {"88.59", {"KEY OBJECT DOC", kKeyObjects}},
    {"88.", {"SR DOCUMENT", kReport}},
    {"104.", {"ENCAP DOC", kDocument}},
    {"11.", {"PRESENTATION", kPresentation}},
    {"9.", {"WAVEFORM", kContent}},
    {"4.2", {"SPECTROSCOPY", kContent}},
    {"66.1", {"REGISTRATION", kContent}},
    {"66.2", {"FIDUCIAL", kContent}},
    {"66.3", {"REGISTRATION", kContent}},
    {"66.", {"IMAGE", kImage}},
    {"66", {"RAW DATA", kContent}},
    {"67", {"VALUE MAP", kContent}},
    {"481.2", {"RT DOSE", kDose}},
    {"481.3", {"RT STRUCTURE SET", kStructures}},
    {"481.5", {"RT PLAN", kPlan}},
    {"481.8", {"RT PLAN", kPlan}},
    {"481.1", {"IMAGE", kImage}},
    {"481.", {"RT TREAT RECORD", kTreatment}},
    {"", {"IMAGE", kImage}},
};

const RecordType& FindType(const TDataset& object, RecordLevel level)
{
    // Indexed by the level, so the order must be that of RecordLevel: Patient 0, Study 1, Series
    // 2.
    static constexpr RecordType kLevels[] = {{"PATIENT", kPatient}, {"STUDY", kStudy}, {"SERIES", kSeries}};
    if (level != RecordLevel::File)
        return kLevels[int(level)];
    const QString storage = QStringLiteral("1.2.840.10008.5.1.4.1.1.");
    const QString sopClass = object.GetString(tag::SOPClassUID);
    const QString own = sopClass.startsWith(storage) ? sopClass.sliced(storage.size()) : QString();
    return std::ranges::find_if(kFileTypes, [&](const FileType& type) {
        return own.startsWith(QLatin1String(type.sopClass));
    })->type;
}

// Leaves of the contents of a report only what describes its title.
void KeepTitle(TDataset& record)
{
    TSequence* contents = record.GetSequence(tag::ContentSequence);
    // Runs backwards, since taking an item moves the later ones forward. Without a sequence it
    // starts at -1 and does nothing.
    for (int i = contents ? contents->GetCount() - 1 : -1; i >= 0; --i)
        if (contents->GetItem(i).GetString(tag::RelationshipType) != QLatin1String("HAS CONCEPT MOD"))
            contents->Take(i);
    // When no item describes the title, the whole element goes, rather than staying as an empty
    // sequence.
    if (contents && contents->GetCount() == 0)
        record.Remove(tag::ContentSequence);
}

void PutOneLine(TDataset& record, std::unique_ptr<TElement> element)
{
    TElement& added = record.Put(std::move(element));
    // Long texts (LT) may have line breaks, and values that aren't text may contain such bytes by
    // chance; both stay as they are.
    const bool hasLines = added.GetVR() == VR::LT || !IsTextVR(added.GetVR());
    // Zero bytes and those above 127, as in multi-byte characters, don't count as control
    // characters. Only a text that has one is decoded and set again; the others keep their exact
    // bytes.
    if (!hasLines && std::ranges::any_of(added.GetRawData(), [](char c) { return c > 0 && c < ' '; }))
        added.SetAsString(OneLine(added.GetAsString()));
}

// The report may have been verified by several people: the last time counts.
void PutVerificationTime(const TDataset& report, TDataset& record)
{
    const TSequence* observers = report.GetSequence(tag::VerifyingObserverSequence);
    QString last;
    for (int i = 0; observers && i < observers->GetCount(); ++i)
        last = std::max(last, observers->GetItem(i).GetString(tag::VerificationDateTime));
    if (!last.isEmpty())
        record.SetString(tag::VerificationDateTime, last);
}

// Not every modality fills in the date of the study: then another date stands for it.
QString FindDate(const TDataset& object)
{
    // The first date with a value wins. If the study date is empty and the series date is
    // 20240305, the study is listed under 20240305. Without any date the result is empty.
    for (const DicomTag tag : {tag::StudyDate, tag::SeriesDate, tag::AcquisitionDate, tag::ContentDate})
        if (object.HasValue(tag))
            return object.GetString(tag);
    return {};
}

}

QString OneLine(QString text)
{
    // Replaces character by character, so the length stays and a carriage return with line feed
    // becomes two blanks.
    for (QChar& character : text)
        if (character.category() == QChar::Other_Control)
            character = u' ';
    return text;
}

std::unique_ptr<TDataset> MakeDirectoryRecord(const TDataset& object, RecordLevel level)
{
    const RecordType& type = FindType(object, level);
    auto record = std::make_unique<TDataset>();
    const QByteArray characterSet = object.GetCharacterSet();
    // The cloned texts keep the bytes of the object, so the record has to name the same character
    // set. Without one, or with plain ASCII, Latin 1 is named, which reads ASCII bytes the same
    // way.
    const bool isNamed = !characterSet.isEmpty() && characterSet != "ISO_IR 6";
    record->SetString(tag::SpecificCharacterSet,
        isNamed ? QString::fromLatin1(characterSet) : QStringLiteral("ISO_IR 100"));
    record->SetInt(tag::RecordInUseFlag, 0xFFFF);
    record->SetString(tag::DirectoryRecordType, QLatin1String(type.name));
    // For example, an image without number and content date gets the number "0" and no date
    // element at all, as only the number is marked "always".
    for (const RecordElement& element : type.elements) {
        if (object.HasValue(element.tag))
            PutOneLine(*record, object.Find(element.tag)->Clone());
        else if (element.always)
            record->Put(TElement::CreateFromData(element.tag, element.missing));
    }
    // Replaces what the loop has put there, so the element exists even when no date was found.
    if (level == RecordLevel::Study)
        record->SetString(tag::StudyDate, FindDate(object));
    if (level == RecordLevel::File) {
        KeepTitle(*record);
        PutVerificationTime(object, *record);
    }
    return record;
}
