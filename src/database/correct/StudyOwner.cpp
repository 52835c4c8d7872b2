#include "database/correct/StudyOwner.h"

#include "database/connection/Schema.h"
#include "database/connection/SqlQuery.h"
#include "database/records/DBStudy.h"
#include "database/store/ImageRows.h"
#include "foundation/dicom/DicomDateTime.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/texts/DisplayText.h"

#include <array>
#include <ranges>

namespace {

std::vector<int> FindIds(const IConnection& connection, const char* statement, int study)
{
    TSqlQuery query(connection, QLatin1String(statement));
    query.Bind("study", study).Exec();
    std::vector<int> ids;
    while (query.Next())
        if (!query.IsNull(0))
            ids.push_back(query.GetInt(0));
    return ids;
}

// Nothing when it can't be read, or is only on a disc.
std::unique_ptr<TDicomObject> ReadHeader(const FoundImage& image)
{
    try {
        auto header = std::make_unique<TDicomObject>();
        header->LoadFromFile(GetPaths().FindFullPath(image.file, false)->GetFullImagePath());
        return header;
    } catch (const Exception&) {
        return nullptr;
    }
}

std::unique_ptr<TDicomObject> ReadHeader(
    int image, const ImageDatabase& database, const IConnection& connection)
{
    TSqlFilter filter;
    filter.Add(QStringLiteral("inst.id = %1"), image);
    const std::vector<FoundImage> found = FindImages(filter, database, connection);
    return found.empty() ? nullptr : ReadHeader(found.front());
}

// The headers that tell what became of a study, until one is what is looked for. False without images.
bool FindHeader(int study, const ImageDatabase& database, const IConnection& connection,
    const std::function<bool(const TDataset&)>& isWanted)
{
    const auto isFound = [&](int image) {
        const auto header = ReadHeader(image, database, connection);
        return header && isWanted(header->Data());
    };
    // The last one of each series is found quickly. But it may have come under another name than the first.
    const std::vector<int> last = FindIds(connection,
        "SELECT (SELECT FIRST 1 id FROM dicinstance WHERE dicserid = ser.id ORDER BY dicserid DESC, fileext "
        "DESC) FROM dicseries ser WHERE ser.dicstudid = :study ORDER BY ser.id DESC",
        study);
    if (last.empty())
        return false;
    if (!std::ranges::any_of(last, isFound))
        std::ranges::any_of(
            FindIds(connection, "SELECT MIN(id) FROM dicinstance WHERE dicstudid = :study GROUP BY dicserid",
                study),
            isFound);
    return true;
}

bool IsNoted(TSqlQuery& query, const PatientIdentity& patient)
{
    query.Exec();
    while (query.Next())
        if (IsSameOwner({.id = query.GetText(0), .name = query.GetText(1)}, patient))
            return true;
    return false;
}

// Whether the study's patient was called so before somebody corrected his data.
bool IsFormerName(int study, const PatientIdentity& name, const IConnection& connection)
{
    if (!HasTable(connection, "formername"))
        return false;
    TSqlQuery query(connection,
        "SELECT former.patientid, former.patientname FROM formername former JOIN dicstud stud "
        "ON stud.id = former.dicstudid AND stud.dicpatid = former.dicpatid WHERE stud.id = :study");
    return IsNoted(query.Bind("study", study), name);
}

struct StoredStudy
{
    int id;
    int patient;
    bool hasSeries; // it has the series of the arriving image
};

// Whether letters were only mistaken: "Smiht^Ann" is "Smith^Ann".
bool IsMisspelt(const QString& name, const QString& right)
{
    const qsizetype mostMistakes = std::min<qsizetype>(right.size() / 4, 2);
    const QString a = name.trimmed().toLower();
    const QString b = right.trimmed().toLower();
    // The mistakes up to each letter of b, for the last three letters of a.
    std::array<std::vector<int>, 3> lines;
    for (qsizetype i = 0; i <= a.size(); ++i) {
        std::ranges::rotate(lines, lines.end() - 1);
        auto& [line, last, lastButOne] = lines;
        line.assign(b.size() + 1, int(i));
        for (qsizetype j = 0; j <= b.size(); ++j) {
            if (i == 0)
                line[j] = int(j);
            if (i == 0 || j == 0)
                continue;
            line[j] = std::min({last[j] + 1, line[j - 1] + 1, last[j - 1] + (a[i - 1] != b[j - 1])});
            if (i > 1 && j > 1 && a[i - 1] == b[j - 2] && a[i - 2] == b[j - 1])
                line[j] = std::min(line[j], lastButOne[j - 2] + 1);
        }
    }
    return lines.front().back() <= mostMistakes;
}

bool AreTwoPersons(const QString& name, QDate birthDate, const TDataset& image)
{
    constexpr int kOldestAge = 120;
    const QDate imagedDate = DateOfDicomText(image.GetString(tag::PatientBirthDate));
    return birthDate.isValid() && imagedDate.isValid() && birthDate != imagedDate
        && birthDate.addYears(kOldestAge) > QDate::currentDate()
        && !IsMisspelt(name, image.GetString(tag::PatientName));
}

// Whether the image most likely names the same person, though name or ID differ.
bool IsSamePerson(const TDBPatient& patient, const TDataset& image)
{
    const QString before = image.GetString(tag::PatientID).trimmed();
    const QString now = patient.patientID.trimmed();
    const QString name = image.GetString(tag::PatientName);
    const QString birthDate = DateToDicomDate(patient.birthDate);
    const QString imagedDate = image.GetString(tag::PatientBirthDate).trimmed();
    // Some devices give everybody the same ID, like "0".
    if (!now.isEmpty() && now == before)
        return birthDate.isEmpty() || imagedDate.isEmpty() ? IsMisspelt(name, patient.patientName)
                                                           : birthDate == imagedDate;
    // Two IDs of one name without a date of birth may be two persons.
    const bool isTold = !birthDate.isEmpty() || now.isEmpty() || before.isEmpty();
    return isTold && birthDate == imagedDate
        && IsSameOwner({.id = {}, .name = patient.patientName}, {.id = {}, .name = name});
}

bool HasBeginOfRow(int study, const TDataset& image, const IConnection& connection)
{
    TDBStudy stored;
    stored.LoadByID(study, connection);
    TDataset row;
    row.SetString(tag::StudyDate, DateToDicomDate(stored.studyDate));
    row.SetString(tag::StudyTime, TimeToDicomTime(stored.studyTime));
    return HaveSameBegin(row, image).value_or(false);
}

// Whether the image is of an examination that began when the study did, or one of its series. Nothing when
// that isn't told.
std::optional<bool> HasBeginOf(
    int study, const TDataset& image, const ImageDatabase& database, const IConnection& connection)
{
    std::optional<bool> isSame;
    if (HasBeginOfRow(study, image, connection)) // for studies that can't be read
        isSame = true;
    else
        FindHeader(study, database, connection, [&](const TDataset& header) {
            if (const auto same = HaveSameBegin(header, image))
                isSame = same;
            return isSame.value_or(false);
        });
    return isSame;
}

// Whether a series that names another patient may go on with the study all the same.
bool MayGoOnWith(
    const StoredStudy& study, const TDBPatient& patient, const TDataset& image, const IConnection& connection)
{
    const PatientIdentity given{
        .id = image.GetString(tag::PatientID), .name = image.GetString(tag::PatientName)};
    // Who has no ID has no worklist entry that somebody could take for another patient.
    return given.id.trimmed().isEmpty() || IsFormerName(study.id, given, connection)
        || IsSamePerson(patient, image);
}

// Of a study that is stored under the patient, and an image that arrives under another one. All of it follows
// a patient whose data were corrected. When the study went to somebody else, a series that isn't there may be
// of another examination: unless it is surely older, or surely goes on with the study, it stays with the
// patient whom it names. Two parts can be seen and joined, and a wrong name can't.
Correction FindNewer(const StoredStudy& study, const TDBPatient& patient, std::optional<int> own,
    const TDataset& image, const ImageDatabase& database, const IConnection& connection)
{
    // When the images were made with a wrong worklist entry, whom this names gets the same study UID for his
    // own examination, and perhaps the same series UIDs. But that begins at another time.
    const auto hasBeginOf = [&](int id) { return HasBeginOf(id, image, database, connection); };
    const bool isWhole = study.hasSeries ? hasBeginOf(study.id).value_or(true)
                                         : MayGoOnWith(study, patient, image, connection)
            && hasBeginOf(study.id).value_or(false) && !(own && hasBeginOf(*own).value_or(false));
    Correction newer = Correction::Conflict;
    FindHeader(study.id, database, connection, [&](const TDataset& header) {
        newer = ::FindNewer(header, image);
        const bool isSecond = newer == Correction::Second;
        if (!isWhole && !IsFromBeforeCorrection(isSecond ? image : header, isSecond ? header : image))
            newer = Correction::Conflict;
        return newer != Correction::Conflict;
    });
    if (newer == Correction::None) // only the row was corrected, not the files
        return Correction::First;
    if (newer != Correction::Conflict || !isWhole)
        return newer;
    if (WasImageOf(image, patient.GetIdentity()))
        return Correction::Second;
    const PatientIdentity given{
        .id = image.GetString(tag::PatientID), .name = image.GetString(tag::PatientName)};
    return IsNotedOwner(study.id, given, connection) ? Correction::First : newer;
}

// Looks for an image of the former patient's own examination, and hands it over.
bool FindOwnExamination(int studyDBID, const TDataset& image, const ImageDatabase& database,
    const IConnection& connection, const std::function<void(const TDataset& own)>& use)
{
    TDBStudy study;
    study.LoadByID(studyDBID, connection);
    TDBPatient patient;
    patient.LoadByID(study.patientDBID, connection);
    const bool isDated = patient.birthDate.isValid(); // else his images may be
    if (!DateOfDicomText(image.GetString(tag::PatientBirthDate)).isValid()
        || (isDated && !AreTwoPersons(patient.patientName, patient.birthDate, image)))
        return false; // no image needs to be read
    const auto isOwn = [&](const TDataset& header) {
        const bool isFound = ::AreTwoPersons(image, header) && HaveSameBegin(header, image) == false;
        if (isFound && use)
            use(header);
        return isFound;
    };
    bool isFound = false;
    FindHeader(
        studyDBID, database, connection, [&](const TDataset& header) { return isFound = isOwn(header); });
    if (isFound || !isDated)
        return isFound;
    // A device that makes series UIDs of the study UID has both examinations in one series.
    TSqlFilter filter;
    filter.Add(QStringLiteral("stud.id = %1"), studyDBID);
    return std::ranges::any_of(FindImages(filter, database, connection), [&](const FoundImage& each) {
        const auto header = ReadHeader(each);
        return header && isOwn(header->Data());
    });
}

}

std::optional<bool> WasStudyOf(int studyDBID, const PatientIdentity& patient, const ImageDatabase& database,
    const IConnection& connection)
{
    bool wasHis = false;
    const bool hasImages = FindHeader(studyDBID, database, connection,
        [&](const TDataset& header) { return wasHis = WasImageOf(header, patient); });
    if (!hasImages)
        return {};
    return wasHis || IsNotedOwner(studyDBID, patient, connection);
}

bool IsNotedOwner(int study, const PatientIdentity& patient, const IConnection& connection)
{
    return std::ranges::any_of(
        std::initializer_list<const char*>{"formerowner", "formername"}, [&](const char* table) {
            if (!HasTable(connection, table))
                return false;
            TSqlQuery query(connection,
                QStringLiteral("SELECT patientid, patientname FROM %1 WHERE dicstudid = :study")
                    .arg(QLatin1String(table)));
            return IsNoted(query.Bind("study", study), patient);
        });
}

void NoteFormerOwner(int studyDBID, const PatientIdentity& former, const IConnection& connection)
{
    if (!HasTable(connection, "formerowner"))
        return;
    TSqlQuery(connection,
        "INSERT INTO formerowner (dicstudid, patientid, patientname) SELECT id, "
        "CAST(:patient AS VARCHAR(64)), CAST(:name AS VARCHAR(255)) FROM dicstud WHERE id = :study AND "
        "(NOT EXISTS (SELECT id FROM dicinstance WHERE dicstudid = dicstud.id) OR "
        "EXISTS (SELECT id FROM dicinstance WHERE dicstudid = dicstud.id AND archivestatus >= 80))")
        .Bind("patient", CutText(former.id, 64))
        .Bind("name", CutText(former.name, 255))
        .Bind("study", studyDBID)
        .Exec();
}

void NoteFormerName(int studyDBID, const PatientIdentity& former, const IConnection& connection)
{
    if (HasTable(connection, "formername"))
        TSqlQuery(connection,
            "INSERT INTO formername (dicstudid, dicpatid, patientid, patientname) SELECT id, dicpatid, "
            "CAST(:patient AS VARCHAR(64)), CAST(:name AS VARCHAR(255)) FROM dicstud WHERE id = :study")
            .Bind("patient", CutText(former.id, 64))
            .Bind("name", CutText(former.name, 255))
            .Bind("study", studyDBID)
            .Exec();
}

std::optional<MovedStudy> FindMovedStudy(
    const TDataset& image, const ImageDatabase& database, const IConnection& connection)
{
    constexpr int kMost = 20; // the latest ones: some devices give all studies the same UID
    std::vector<StoredStudy> studies;
    TSqlQuery query(connection,
        "SELECT id, dicpatid, (SELECT COUNT(*) FROM dicseries WHERE dicstudid = dicstud.id AND tag0020000E = "
        ":series) FROM dicstud WHERE tag0020000D = :uid");
    query.Bind("series", image.GetString(tag::SeriesInstanceUID))
        .Bind("uid", image.GetString(tag::StudyInstanceUID))
        .Exec();
    while (query.Next())
        studies.push_back({query.GetInt(0), query.GetInt(1), query.GetInt(2) > 0});
    // His own study has the same UID when another examination was corrected, or a part stayed with him.
    const std::optional<int> own = TImageRows(connection, image).FindStudy();
    std::erase_if(studies, [&](const StoredStudy& study) { return study.id == own; });
    std::ranges::sort(studies, std::greater(),
        [](const StoredStudy& study) { return std::pair(study.hasSeries, study.id); });
    std::optional<MovedStudy> former;
    for (const StoredStudy& study : studies | std::views::take(kMost)) {
        TDBPatient patient;
        patient.LoadByID(study.patient, connection);
        const Correction newer = FindNewer(study, patient, own, image, database, connection);
        if (newer == Correction::First)
            return MovedStudy{study.id, patient, newer};
        if (newer == Correction::Second && !former && !own
            && !HasOwnExamination(study.id, image, database, connection))
            former = MovedStudy{study.id, patient, newer};
    }
    return former;
}

bool AreTwoPersons(const TDataset& corrected, const TDataset& other)
{
    return AreTwoPersons(other.GetString(tag::PatientName),
        DateOfDicomText(other.GetString(tag::PatientBirthDate)), corrected);
}

bool HasOwnExamination(
    int studyDBID, const TDataset& image, const ImageDatabase& database, const IConnection& connection)
{
    return FindOwnExamination(studyDBID, image, database, connection, {});
}

bool LeaveToOwner(
    int studyDBID, const TDataset& image, const ImageDatabase& database, const IConnection& connection)
{
    return FindOwnExamination(studyDBID, image, database, connection, [&](const TDataset& own) {
        if (!HasBeginOfRow(studyDBID, image, connection))
            return;
        TDBStudy study;
        study.LoadByID(studyDBID, connection);
        study.studyDate = DateOfDicomText(own.GetString(tag::StudyDate));
        study.studyTime = TimeOfDicomText(own.GetString(tag::StudyTime));
        study.Save(connection);
    });
}

std::unique_ptr<TDicomObject> ReadSample(
    int studyDBID, const ImageDatabase& database, const IConnection& connection)
{
    const std::vector<int> sample = FindIds(connection,
        "SELECT FIRST 1 id FROM dicinstance WHERE dicserid = (SELECT MIN(id) FROM dicseries WHERE dicstudid = "
        ":study) ORDER BY dicserid DESC, fileext DESC",
        studyDBID);
    return sample.empty() ? nullptr : ReadHeader(sample.front(), database, connection);
}

AttributeValues FindMissingCorrections(
    int studyDBID, const TDataset& image, const ImageDatabase& database, const IConnection& connection)
{
    // Most images say what their study's row says: no file is read for them.
    if (TImageRows(connection, image).IsStudyAsInImage(studyDBID))
        return {};
    const auto stored = ReadSample(studyDBID, database, connection);
    return stored ? FindMissingCorrections(stored->Data(), image) : AttributeValues();
}
