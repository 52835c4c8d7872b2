#include "database/correct/HeaderCorrection.h"

#include "foundation/dicom/DicomDateTime.h"
#include "foundation/identity/IDService.h"

#include <QFileInfo>

namespace {

// The size of the file from its first frame on.
std::optional<qint64> SizeFromPixels(const TDicomObject& object)
{
    if (object.GetFrames().empty() || object.GetFrames().front().ranges.empty())
        return {};
    return QFileInfo(object.GetFileName()).size()
        - static_cast<qint64>(object.GetFrames().front().ranges.front().offset);
}

// What corrections have noted of the values before them, the last one first.
std::vector<const TDataset*> ReplacedValues(const TDataset& image)
{
    std::vector<const TDataset*> values;
    const TSequence* notes = image.GetSequence(tag::OriginalAttributesSequence);
    for (int i = 0; notes && i < notes->GetCount(); ++i) {
        const TSequence* replaced = notes->GetItem(i).GetSequence(tag::ModifiedAttributesSequence);
        for (int item = 0; replaced && item < replaced->GetCount(); ++item)
            values.push_back(&replaced->GetItem(item));
    }
    std::ranges::reverse(values);
    return values;
}

}

bool HasOtherPatientNow(const TDataset& image)
{
    return std::ranges::any_of(ReplacedValues(image), [](const TDataset* values) {
        return values->Find(tag::PatientName) || values->Find(tag::PatientID);
    });
}

bool WasImageOf(const TDataset& image, const PatientIdentity& patient)
{
    TIDService& ids = GetIDService();
    const int wanted = ids.GetPatientKey(patient);
    PatientIdentity then{.id = image.GetString(tag::PatientID), .name = image.GetString(tag::PatientName)};
    if (ids.GetPatientKey(then) == wanted)
        return true;
    return std::ranges::any_of(ReplacedValues(image), [&](const TDataset* values) {
        if (values->Find(tag::PatientID))
            then.id = values->GetString(tag::PatientID);
        if (values->Find(tag::PatientName))
            then.name = values->GetString(tag::PatientName);
        return ids.GetPatientKey(then) == wanted;
    });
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
    if (data.Find(tag)) {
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
    for (const QString& other : others.split(u'\\'))
        if (other.trimmed() == value)
            return;
    m_object.Data().SetString(listTag, others.isEmpty() ? value : others + u'\\' + value);
}

void TDICOMObjModifier::NoteOldValue(DicomTag tag, const QString& value)
{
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
    if (!file.flush())
        throw EStreamError(file.errorString());
    if (!m_object.GetReadError().isEmpty()) {
        TDicomObject copy;
        copy.LoadFromFile(fileName);
        if (SizeFromPixels(copy) != SizeFromPixels(m_object))
            throw EDicomException(m_object.GetReadError());
    }
}
