/*
 * Translates between rows of the browser and DICOM data sets, in both directions. MakeFindRequest
 * merges the conditions of the columns with the keys of the rows above, by rules that differ
 * between a node and the database. ReadAnswer turns an answer back into one value per column, and
 * drops answers that the request couldn't exclude: those of another patient, and those with a
 * value where none was wanted. Both must be given the same FindRequest, since the filter relies on
 * its rows and columns.
 */
#include "browser/sources/RowTranslator.h"

#include "browser/rows/Columns.h"
#include "browser/sources/RowText.h"
#include "database/store/FindStatement.h"
#include "foundation/dicom/CharacterSet.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/identity/PersonName.h"
#include "foundation/texts/DisplayText.h"

#include <QtEndian>

#include <span>

namespace {

constexpr std::uint16_t kBrowserGroup = 0x7777; // columns that only this program knows

// What every request of a level asks for, with the values that the rows above have.
constexpr DicomTag kPatientKeys[] = {tag::PatientName, tag::PatientID};
constexpr DicomTag kStudyKeys[] = {tag::PatientName, tag::PatientID, tag::StudyDate, tag::StudyTime,
    tag::AccessionNumber, tag::StudyID, tag::StudyInstanceUID};
constexpr DicomTag kSeriesKeys[] = {
    tag::PatientID, tag::StudyInstanceUID, tag::Modality, tag::SeriesNumber, tag::SeriesInstanceUID};
constexpr DicomTag kImageKeys[] = {
    tag::PatientID, tag::StudyInstanceUID, tag::SeriesInstanceUID, tag::InstanceNumber, tag::SOPInstanceUID};
// Indexed by RowLevel, so the order must stay that of the enum.
constexpr std::span<const DicomTag> kKeys[] = {kPatientKeys, kStudyKeys, kSeriesKeys, kImageKeys};

// Floating-point representations are left out, so AddColumn puts no element for such a column.
bool IsNumber(VR vr)
{
    return vr == VR::SL || vr == VR::SS || vr == VR::UL || vr == VR::US;
}

// The value of an attribute in the nearest row above that has one.
QString ValueAbove(const FindRequest& request, DicomTag tag)
{
    // The row nearest to the searched level is the last one, so the search runs from the back.
    for (auto row = request.rows.rbegin(); row != request.rows.rend(); ++row)
        if (const QString value = ValueOf(*row, tag); !value.isEmpty())
            return value;
    return {};
}

// True only at depth 1 of a view that starts with patients. In vkPatientStudyView the row at depth
// 0 is already a study, so nothing there counts as below a patient.
bool IsBelowPatient(const FindRequest& request)
{
    return request.depth > 0 && LevelOfRow(request.viewKind, request.depth - 1) == RowLevel::Patient;
}

bool IsBelowNamelessPatient(const FindRequest& request)
{
    return IsBelowPatient(request) && ValueAbove(request, tag::PatientID).isEmpty()
        && ValueAbove(request, tag::PatientName).isEmpty();
}

// The database can be asked for what has neither name nor ID, and a node can't.
bool AreRowsNamed(const FindRequest& request, bool isNode)
{
    if (request.depth == 0)
        return true;
    // A name or an ID alone is enough here. Deeper down, the UID of the row above is required.
    if (IsBelowPatient(request))
        return !isNode || !IsBelowNamelessPatient(request);
    return !ValueAbove(request, KeyOfLevel(LevelOfRow(request.viewKind, request.depth - 1))).isEmpty();
}

// Puts the condition of one column into the request. An element without a value still asks for the
// attribute, but sets no condition.
void AddColumn(TDataset& dataset, const TQueryItem& column, const RequestRules& rules)
{
    // Columns of the browser's group are dropped even when private attributes are taken.
    if (TagGroup(column.tag) == kBrowserGroup || (IsPrivate(column.tag) && !rules.takesPrivate))
        return;
    if (IsTextVR(column.vr)) {
        // A node can't be asked for rows without a value: its answers are sorted out later.
        const bool isUnknown = rules.isNode && column.value == kWithoutValue;
        dataset.Put(TElement::CreateFromString(
            column.tag, isUnknown ? QString() : column.value.trimmed(), column.vr));
    } else if (IsNumber(column.vr) && (rules.isNode || IsPrivate(column.tag))) {
        // Text that isn't a whole number, the empty text included, gives an empty element: "12" is
        // sent as 12, "abc" as no condition.
        bool isNumber = false;
        const qlonglong number = column.value.toLongLong(&isNumber);
        dataset.Put(isNumber ? TElement::CreateFromInteger(column.tag, number, column.vr)
                             : TElement::CreateFromData(column.tag, {}, column.vr));
    }
}

// Needs the columns to be in the data set already. A value from the rows above replaces the
// column's condition, and without one the condition stays. Only a patient name at the top that has
// neither becomes "*".
void AddKey(TDataset& dataset, const FindRequest& request, DicomTag tag)
{
    QString value = ValueAbove(request, tag);
    if (value.isEmpty())
        value = dataset.GetString(tag);
    if (value.isEmpty() && tag == tag::PatientName && request.depth == 0)
        value = QStringLiteral("*");
    dataset.SetString(tag, value);
}

// Below a patient without an ID: others may have his name. Not every node searches by the date, but its
// answers tell it.
void AddBirthDate(TDataset& dataset, const FindRequest& request, bool isNode)
{
    if (!IsBelowPatient(request) || !ValueAbove(request, tag::PatientID).isEmpty())
        return;
    // Relies on the caller passing at least one row when the depth is above 0.
    const TQueryItem* const birthDate = FindItem(request.rows.back(), tag::PatientBirthDate);
    if (!birthDate)
        return;
    // The database gets the date as a condition, or kWithoutValue when the patient has none. A
    // node gets an empty element, so that its answer carries the date for IsOfOtherPatient to
    // compare. Without a known date there is nothing to compare, and a node isn't asked.
    const bool isKnown = !birthDate->value.trimmed().isEmpty();
    if (!isNode)
        dataset.SetString(tag::PatientBirthDate, isKnown ? birthDate->value : QString(kWithoutValue));
    else if (isKnown)
        dataset.SetString(tag::PatientBirthDate, {});
}

bool IsPlain(const std::unique_ptr<TElement>& element)
{
    return !IsTextVR(element->GetVR()) || IsPlainText(element->GetRawData());
}

QString PlainName(const QString& name)
{
    return TDICOMPersonName(name).GetFullName().toLower();
}

// An empty value in the answer never counts as a difference. The birth date is compared only when
// the rows above have no ID.
bool IsOfOtherPatient(const TDataset& answer, const FindRequest& request)
{
    if (request.depth == 0)
        return false;
    const QString id = ValueAbove(request, tag::PatientID);
    const QString name = ValueAbove(request, tag::PatientName);
    // Many nodes answer nothing where they were told it.
    const QString answeredID = answer.GetString(tag::PatientID);
    const QString answeredName = answer.GetString(tag::PatientName);
    const QString birthDate = id.isEmpty() ? ValueAbove(request, tag::PatientBirthDate) : QString();
    const QString answeredDate = answer.GetString(tag::PatientBirthDate);
    if (!birthDate.isEmpty() && !answeredDate.isEmpty() && answeredDate != birthDate)
        return true;
    // When the rows above have no ID, an answer with any ID is of another patient: "4711" differs
    // from the empty text. Names are compared without regard to case.
    return (!answeredID.isEmpty() && answeredID != id)
        || (!answeredName.isEmpty() && !name.isEmpty() && PlainName(answeredName) != PlainName(name));
}

// Nodes that write without representations leave those of our own attributes open.
QString ReadValue(const TDataset& answer, const TQueryItem& column)
{
    const TElement* element = answer.Find(column.tag);
    if (!element || element->GetSequence())
        return {};
    // In a representation that isn't text, the raw bytes are read as Latin-1 and the zero bytes
    // removed, since padding would otherwise end up in the file name.
    if (IsFilenameColumn(column.tag)) // the element may hold several names
        return IsTextVR(element->GetVR())
            ? element->GetAsString().trimmed()
            : QString::fromLatin1(element->GetRawData()).remove(QChar(0)).trimmed();
    // Without this case RowTextOf would show the number as (BLOB). The bytes 02 00 00 00 give "2",
    // and any length other than four gives an empty text.
    if (column.tag == tag::StudyState && element->GetVR() == VR::UN) {
        const QByteArray& bytes = element->GetRawData();
        return bytes.size() == 4 ? QString::number(qFromLittleEndian<qint32>(bytes.constData())) : QString();
    }
    return RowTextOf(*element);
}

}

QString NameOfLevel(RowLevel level)
{
    constexpr const char* kNames[] = {"PATIENT", "STUDY", "SERIES", "IMAGE"};
    return QLatin1String(kNames[static_cast<int>(level)]);
}

DicomTag KeyOfLevel(RowLevel level)
{
    constexpr DicomTag kTags[] = {
        tag::PatientID, tag::StudyInstanceUID, tag::SeriesInstanceUID, tag::SOPInstanceUID};
    return kTags[static_cast<int>(level)];
}

// The order of the steps matters: columns first, then the keys that may override them, then the
// conditions for a patient without name and ID. The character set is chosen last, because it
// depends on all the text put in before.
std::unique_ptr<TDataset> MakeFindRequest(const FindRequest& request, const RequestRules& rules)
{
    if (!AreRowsNamed(request, rules.isNode))
        return nullptr;
    const RowLevel level = LevelOfRow(request.viewKind, request.depth);
    auto dataset = std::make_unique<TDataset>();
    dataset->SetString(tag::SpecificCharacterSet, QStringLiteral("ISO_IR 192"));
    dataset->SetString(tag::QueryRetrieveLevel, NameOfLevel(level));
    for (const TQueryItem& column : request.columns)
        AddColumn(*dataset, column, rules);
    if (request.depth == 0 && rules.wantsPictures)
        dataset->MakeSequence(tag::IconImageSequence);

    // A node that finds a patient by the ID takes no name below it.
    const bool isNameKnown = rules.isNode && request.viewKind == vkPatientView && request.depth > 0
        && !ValueAbove(request, tag::PatientID).isEmpty();
    for (const DicomTag tag : kKeys[static_cast<int>(level)])
        if (tag != tag::PatientName || !isNameKnown)
            AddKey(*dataset, request, tag);
    // The keys of series and images lack the name, but the database gets it at every level.
    if (!rules.isNode)
        AddKey(*dataset, request, tag::PatientName);
    // Only requests to the database get here, as AreRowsNamed has refused those to a node. This
    // replaces the values that AddKey has just written.
    if (IsBelowNamelessPatient(request))
        for (const DicomTag tag : {tag::PatientName, tag::PatientID})
            dataset->SetString(tag, kWithoutValue);
    AddBirthDate(*dataset, request, rules.isNode);
    // Many nodes answer in the character set of the request, which then should hold any text. But few old
    // ones would find a name in UTF-8.
    if (!std::ranges::all_of(*dataset, IsPlain))
        dataset->SetString(tag::SpecificCharacterSet, QStringLiteral("ISO_IR 100"));
    return dataset;
}

// The values stand in the order of request.columns, with an empty text for a missing attribute, so
// callers can find a value by the index of its column.
std::optional<FoundRow> ReadAnswer(const TDataset& answer, const FindRequest& request)
{
    if (IsOfOtherPatient(answer, request))
        return {};
    FoundRow row;
    for (const TQueryItem& column : request.columns) {
        row.values.push_back(ReadValue(answer, column));
        // Sorts out what AddColumn couldn't express to a node, where kWithoutValue was sent as an
        // empty element.
        if (column.value == kWithoutValue && !row.values.back().isEmpty())
            return {};
    }
    return row;
}

TImageKeys ImageKeysOf(const TQueryItems& keys)
{
    // Stays unset when the keys hold neither attribute, which differs from a patient whose name
    // and ID are present but empty.
    std::optional<PatientIdentity> patient;
    if (FindItem(keys, tag::PatientName) || FindItem(keys, tag::PatientID))
        patient = {.id = ValueOf(keys, tag::PatientID), .name = ValueOf(keys, tag::PatientName)};
    TImageKeys result{.patient = patient,
        .studyInstanceUID = ValueOf(keys, tag::StudyInstanceUID),
        .seriesInstanceUID = ValueOf(keys, tag::SeriesInstanceUID),
        .sopInstanceUID = ValueOf(keys, tag::SOPInstanceUID)};
    const TQueryItem* birthDate = FindItem(keys, tag::PatientBirthDate);
    // The date is passed on only where neither a study UID nor a patient ID identifies what is
    // meant.
    if (birthDate && result.studyInstanceUID.isEmpty() && result.GetPatientID().isEmpty())
        result.birthDate = DateOfDicomText(birthDate->value);
    return result;
}
