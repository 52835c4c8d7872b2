/*
 * Reads from an image which patients it has had, and writes copies with corrected attributes. Both
 * sides rest on the same notes: TDICOMObjModifier adds an item with the values that it replaces,
 * and ReplacedValues reads such items back. OwnersOf turns them into a chain of patients, by which
 * two files are compared, while HaveSameBegin and FindMissingCorrections look at the old values
 * themselves. A copy is made by loading the source, setting values and saving under a name that
 * doesn't exist yet.
 */
#include "database/correct/HeaderCorrection.h"

#include "database/records/DBPatient.h"
#include "database/records/DBStudy.h"
#include "foundation/dicom/DicomDateTime.h"
#include "foundation/identity/IDService.h"
#include "frame/services/ServiceAccessors.h"
#include "platform/TempFile.h"

#include <QFileInfo>
#include <QScopeGuard>

#include <ranges>

namespace {

// The size of the file from its first frame on.
std::optional<qint64> SizeFromPixels(const TDicomObject& object)
{
    if (object.GetFrames().empty() || object.GetFrames().front().ranges.empty())
        return {};
    // The headers of a source and its copy may differ in length, so only what follows them can be
    // compared.
    return QFileInfo(object.GetFileName()).size()
        - static_cast<qint64>(object.GetFrames().front().ranges.front().offset);
}

struct Replaced
{
    const TDataset* values;
    QString time; // of the correction
};

// What corrections have noted of the values before them, the last one first.
std::vector<Replaced> ReplacedValues(const TDataset& image)
{
    std::vector<Replaced> values;
    const TSequence* notes = image.GetSequence(tag::OriginalAttributesSequence);
    for (int i = 0; notes && i < notes->GetCount(); ++i) {
        const TSequence* replaced = notes->GetItem(i).GetSequence(tag::ModifiedAttributesSequence);
        for (int item = 0; replaced && item < replaced->GetCount(); ++item)
            values.push_back(
                {&replaced->GetItem(item), notes->GetItem(i).GetString(tag::AttributeModificationDateTime)});
    }
    // NoteOldValue adds one item for each correction, so going backwards undoes them one by one,
    // as OwnersOf needs.
    std::ranges::reverse(values);
    return values;
}

// Some nodes write the empty parts at the end of a name, and others leave them out.
int KeyOf(PatientIdentity patient)
{
    // Smith^Ann^^ and Smith^Ann so get one key. The parameter is a copy, and the caller's name
    // stays whole.
    while (patient.name.endsWith(u'^') || patient.name.endsWith(u' '))
        patient.name.chop(1);
    return GetIDService().GetPatientKey(patient);
}

bool HasReplaced(const std::vector<Replaced>& replaced, DicomTag tag, const QString& value)
{
    // A note without the attribute tells nothing of it, while one that holds it empty tells that
    // it was empty. The value has to come trimmed.
    return std::ranges::any_of(replaced, [&](const Replaced& former) {
        return former.values->Find(tag) && former.values->GetString(tag).trimmed() == value;
    });
}

// The value of the attribute and those that corrections have replaced, as far as they can be read.
template <class Read> QStringList ValuesSoFar(const TDataset& image, DicomTag tag, Read read)
{
    QStringList values;
    const auto add = [&](const TDataset& data) {
        try {
            if (const QString text = data.GetString(tag).trimmed(); !text.isEmpty())
                values << read(text);
        } catch (const Exception&) {
        }
    };
    add(image);
    for (const Replaced& former : ReplacedValues(image))
        add(*former.values);
    return values;
}

struct Owner
{
    int key;
    QString until; // the time of the correction that gave the image to the next one
};

// The patients whose image it has been, the present one first.
std::vector<Owner> OwnersOf(const TDataset& image)
{
    PatientIdentity then{.id = image.GetString(tag::PatientID), .name = image.GetString(tag::PatientName)};
    std::vector<Owner> owners{{KeyOf(then), {}}};
    // Goes back step by step, changing only what each note holds. When Smith/12 was Smith/11
    // before, and Smiht/11 before that, the list is Smith/12, Smith/11, Smiht/11. Only neighbours
    // are compared: a patient who got the image back is in it twice, which FindNewer relies on.
    for (const auto& [values, time] : ReplacedValues(image)) {
        if (values->Find(tag::PatientID))
            then.id = values->GetString(tag::PatientID);
        if (values->Find(tag::PatientName))
            then.name = values->GetString(tag::PatientName);
        if (const int owner = KeyOf(then); owner != owners.back().key)
            owners.push_back({owner, time});
    }
    return owners;
}

bool HasOwner(const std::vector<Owner>& owners, int key)
{
    return std::ranges::find(owners, key, &Owner::key) != owners.end();
}

// By the clock of the device. Invalid when the image doesn't tell.
QDateTime AcquisitionTime(const TDataset& image)
{
    constexpr std::pair<DicomTag, DicomTag> kTimes[] = {{tag::AcquisitionDate, tag::AcquisitionTime},
        {tag::ContentDate, tag::ContentTime}, {tag::SeriesDate, tag::SeriesTime}};
    const QString dateTime = image.GetString(tag::AcquisitionDateTime);
    try {
        if (!dateTime.isEmpty())
            return DicomDateTimeToDateTime(dateTime);
        // The first time that is given decides, with the study date when its own date is missing.
        // If it can't be read, the later pairs aren't tried and the result is invalid.
        for (const auto& [date, time] : kTimes)
            if (const QString text = image.GetString(time); !text.isEmpty()) {
                const QString day = image.GetString(date);
                return {DicomDateToDate(day.isEmpty() ? image.GetString(tag::StudyDate) : day),
                    DicomTimeToTime(text)};
            }
    } catch (const Exception&) {
    }
    return {};
}

}

bool IsSameOwner(const PatientIdentity& one, const PatientIdentity& other)
{
    return KeyOf(one) == KeyOf(other);
}

bool HasOtherPatientNow(const TDataset& image)
{
    return OwnersOf(image).size() > 1;
}

bool WasImageOf(const TDataset& image, const PatientIdentity& patient)
{
    return HasOwner(OwnersOf(image), KeyOf(patient));
}

Correction FindNewer(const TDataset& first, const TDataset& second)
{
    const std::vector<Owner> one = OwnersOf(first);
    const std::vector<Owner> other = OwnersOf(second);
    if (one.front().key == other.front().key)
        return Correction::None;
    // The file that once had the patient whom the other one still names was corrected later: with
    // B, formerly A, in the first file and only A in the second, the first is newer.
    const bool isFirst = HasOwner(one, other.front().key);
    const bool isSecond = HasOwner(other, one.front().key);
    // With A, B, A in one and B, A in the other, each knows the other's patient, and the longer
    // list is the newer. Equal lengths decide nothing and end as a conflict.
    if (isFirst && isSecond && one.size() != other.size()) // one was corrected, and back again
        return one.size() > other.size() ? Correction::First : Correction::Second;
    if (isFirst == isSecond)
        return Correction::Conflict;
    return isFirst ? Correction::First : Correction::Second;
}

std::optional<bool> HaveSameBegin(const TDataset& one, const TDataset& other)
{
    const auto haveSame = [&](DicomTag tag, auto read) -> std::optional<bool> {
        const auto a = ValuesSoFar(one, tag, read);
        const auto b = ValuesSoFar(other, tag, read);
        if (a.empty() || b.empty())
            return {};
        // One common value is enough, be it present or replaced.
        return std::ranges::find_first_of(a, b) != a.end();
    };
    const auto isSameDay =
        haveSame(tag::StudyDate, [](const QString& text) { return DateToDicomDate(DicomDateToDate(text)); });
    const auto isSameTime =
        haveSame(tag::StudyTime, [](const QString& text) { return TimeToDicomTime(DicomTimeToTime(text)); });
    // Different days settle it, whatever the times say. If the day isn't told, the time alone
    // decides; if the day agrees and the time isn't told, the result is empty.
    return isSameDay == false ? isSameDay : isSameTime;
}

bool IsFromBeforeCorrection(const TDataset& corrected, const TDataset& other)
{
    // Only a known difference ends it here; an image that doesn't tell when its study began goes
    // on to the comparison below.
    if (HaveSameBegin(corrected, other) == false)
        return false;
    const std::vector<Owner> owners = OwnersOf(corrected);
    // The first match from the front is the latest turn of this patient, so the time compared
    // below is when he last lost the image.
    const auto former = std::ranges::find(owners, OwnersOf(other).front().key, &Owner::key);
    const QDateTime acquired = AcquisitionTime(other);
    try {
        return former != owners.end() && acquired.isValid()
            && acquired <= DicomDateTimeToDateTime(former->until);
    } catch (const Exception&) {
        return false; // not every program notes the time of a correction
    }
}

AttributeValues FindMissingCorrections(const TDataset& stored, const TDataset& other)
{
    // Other programs note what they change in an image, too, such as its UID.
    AttributeValues corrected = ValuesOf(TDBPatient());
    std::ranges::move(ValuesOf(TDBStudy()), std::back_inserter(corrected));
    const std::vector<Replaced> replaced = ReplacedValues(stored);
    AttributeValues changes;
    for (const DicomTag tag : corrected | std::views::transform(&AttributeValue::tag)) {
        const QString now = stored.GetString(tag).trimmed();
        const QString value = other.GetString(tag).trimmed();
        // With the ID 12 stored and 11 noted as replaced, another image with 11 gets the change to
        // 12. One with 13 keeps it, as no correction has replaced that value.
        const bool isFormer = HasReplaced(replaced, tag, value);
        // What the user has added isn't noted. Each device has its own name.
        const bool isLacking = value.isEmpty() && !replaced.empty() && tag != tag::StationName;
        if ((isFormer || isLacking) && value != now)
            changes.push_back({tag, now});
    }
    return changes;
}

AttributeValues PatientValuesIn(const TDataset& image)
{
    AttributeValues values = ValuesOf(TDBPatient());
    for (AttributeValue& value : values)
        value.value = image.GetString(value.tag);
    return values;
}

void WriteCorrected(const QString& source, const AttributeValues& changes, const QString& target)
{
    TDICOMObjModifier modifier(source);
    for (const AttributeValue& change : changes)
        modifier.SetValue(change.tag, change.value);
    modifier.SaveToFile(target);
}

void UseCorrected(const QString& source, const AttributeValues& changes,
    const std::function<void(const QString& corrected)>& use)
{
    const QString reserved =
        GetTempFileNameIn(GetApplication()->GetTempDir(), QStringLiteral("Corrected*.~dcm"));
    // SaveToFile refuses a name that is taken, so the copy gets one of its own beside the reserved
    // one.
    const QString corrected = reserved + QStringLiteral(".new");
    // Set up before the copy is written, so that a partial one goes too when writing or use
    // raises. Whoever needs the file longer must copy it within use.
    const auto removed = qScopeGuard([&] {
        QFile::remove(corrected);
        QFile::remove(reserved);
    });
    WriteCorrected(source, changes, corrected);
    use(corrected);
}

TDICOMObjModifier::TDICOMObjModifier(const QString& fileName)
{
    m_object.LoadFromFile(fileName);
    // Pixels that are cut off can still be copied.
    if (!m_object.GetReadError().isEmpty() && m_object.GetFrames().empty())
        throw EDicomException(m_object.GetReadError());
}

void TDICOMObjModifier::SetValue(DicomTag tag, const QString& value)
{
    TDataset& data = m_object.Data();
    const QString now = value.trimmed();
    // Some consoles leave out an ID that they don't have: it was empty, and more images may come without it.
    if (data.Find(tag) || tag == tag::PatientName || tag == tag::PatientID) {
        // Read before SetString below overwrites it. A former name or ID also goes to the list of
        // other ones, unless it was empty or stays the same; NoteOldValue gets it in either case.
        const QString before = data.GetString(tag);
        if (!before.isEmpty() && before != now) {
            if (tag == tag::PatientName)
                KeepOther(tag::OtherPatientNames, before);
            if (tag == tag::PatientID)
                KeepOther(tag::OtherPatientIDs, before);
        }
        NoteOldValue(tag, before);
    }
    data.SetString(tag, now);
}

void TDICOMObjModifier::KeepOther(DicomTag listTag, const QString& value)
{
    const QString others = m_object.Data().GetString(listTag);
    // Backslashes separate the entries: 13 added to 11\12 gives 11\12\13, and adding 12 changes
    // nothing.
    for (const QString& other : others.split(u'\\'))
        if (other.trimmed() == value)
            return;
    m_object.Data().SetString(listTag, others.isEmpty() ? value : others + u'\\' + value);
}

void TDICOMObjModifier::NoteOldValue(DicomTag tag, const QString& value)
{
    // One note serves all values that this object sets, with a single time for the whole
    // correction. The pointer leads into m_object.
    if (!m_note) {
        TDataset& data = m_object.Data();
        TDataset& item = data.MakeSequence(tag::OriginalAttributesSequence).Add();
        item.SetString(tag::SourceOfPreviousValues,
            data.GetString(tag::InstitutionName)); // the source of the old values
        item.SetString(
            tag::AttributeModificationDateTime, DateTimeToDicomDateTime(QDateTime::currentDateTime()));
        item.SetString(tag::ModifyingSystem, QStringLiteral("KORVU YT")); // the system that changes them
        item.SetString(tag::ReasonForTheAttributeModification, QStringLiteral("CORRECT"));
        m_note = &item.MakeSequence(tag::ModifiedAttributesSequence).Add();
    }
    // Setting one attribute twice, from A to B to C, still notes A, which is what the source held.
    if (!m_note->Find(tag))
        m_note->SetString(tag, value);
}

void TDICOMObjModifier::SaveToFile(const QString& fileName)
{
    QFile file(fileName);
    if (!file.open(QFile::WriteOnly | QFile::NewOnly))
        throw EStreamError(file.errorString());
    // Whatever wasn't changed stays as it was written, down to the forms of its lengths.
    m_object.SaveToStream(file, {.newMetaGroup = false, .groupLengths = false, .keepLengthForms = true});
    // An error in writing what is still buffered would otherwise go unseen when the file closes.
    // The check below also needs the whole file on its path.
    if (!file.flush())
        throw EStreamError(file.errorString());
    if (!m_object.GetReadError().isEmpty()) {
        TDicomObject copy;
        copy.LoadFromFile(fileName);
        // From the first frame on, both must be equally long. A source of 1000 bytes whose pixels
        // begin at 200 has 800 left, so a copy whose pixels begin at 240 must have 1040 bytes.
        if (SizeFromPixels(copy) != SizeFromPixels(m_object))
            throw EDicomException(m_object.GetReadError());
    }
}
