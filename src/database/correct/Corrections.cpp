#include "database/correct/Corrections.h"

#include "database/connection/FixedConnectionPool.h"
#include "database/correct/FileExchange.h"
#include "database/correct/HeaderCorrection.h"
#include "database/store/StoreAccess.h"
#include "database/store/StoreChanges.h"
#include "foundation/dicom/DicomDateTime.h"
#include "foundation/services/Log.h"
#include "foundation/texts/Texts.h"

#include <QFileInfo>

namespace {

AttributeChanges ValuesOf(const TDBPatient& patient)
{
    const QString sex = QString(patient.sex).trimmed().toUpper();
    return {{tag::PatientName, patient.patientName}, {tag::PatientID, patient.patientID},
        {tag::PatientBirthDate, DateToDicomDate(patient.birthDate)}, {tag::PatientSex, sex}};
}

AttributeChanges ValuesOf(const TDBStudy& study)
{
    return {{tag::AccessionNumber, study.accessionNumber}, {tag::StudyDescription, study.studyDescription},
        {tag::ReferringPhysicianName, study.referringPhysician},
        {tag::StudyDate, DateToDicomDate(study.studyDate)},
        {tag::StudyTime, TimeToDicomTime(study.studyTime)}, {tag::StudyID, study.studyID},
        {tag::StationName, study.stationName}};
}

template <class Record> AttributeChanges Differences(const Record& before, const Record& now)
{
    const AttributeChanges old = ValuesOf(before);
    AttributeChanges changes = ValuesOf(now);
    std::erase_if(changes, [&](const AttributeChange& change) {
        return std::ranges::any_of(old, [&](const AttributeChange& value) {
            return value.tag == change.tag && value.value.trimmed() == change.value.trimmed();
        });
    });
    return changes;
}

bool IsSame(const TDBPatient& a, const TDBPatient& b)
{
    return Differences(a, b).empty() && a.address == b.address;
}

bool IsSame(const TDBStudy& a, const TDBStudy& b)
{
    return Differences(a, b).empty() && a.patientDBID == b.patientDBID;
}

[[noreturn]] void RaiseChangedMeanwhile()
{
    TellImagesChanged(); // the lists don't know yet what others did
    throw Exception(Text(text::ChangedMeanwhile));
}

TDBPatient LoadPatient(int id, const IConnection& connection)
{
    TDBPatient patient;
    try {
        patient.LoadByID(id, connection);
    } catch (const EAbort&) {
        RaiseChangedMeanwhile(); // deleted
    }
    return patient;
}

void WriteCorrected(const QString& source, const AttributeChanges& changes, const QString& target)
{
    TDICOMObjModifier modifier(source);
    for (const AttributeChange& change : changes)
        modifier.SetValue(change.tag, change.value);
    modifier.SaveToFile(target);
}

using StoredImages = std::map<QString, int>;

// A corrected file is of another size, and never deflated.
void UpdateImageRows(const IConnection& connection, const StoredImages& images)
{
    TSqlQuery update(connection,
        "UPDATE dicinstance SET filesize = :size, tag00020010 = IIF(tag00020010 = :deflated, :plain, "
        "tag00020010) WHERE id = :id");
    update.Bind("deflated", syntax::DeflatedLittleEndian).Bind("plain", syntax::ExplicitLittleEndian);
    for (const auto& [path, id] : images)
        update.Bind("size", QFileInfo(path).size()).Bind("id", id).Exec();
}

// A node would have images from before and after a correction: jobs with such images begin anew, and so does
// what follows a finished one. Also when the correction fails, as images may leave in their new form before
// that.
void SendAgain(const IConnection& connection, const TSqlFilter& images, bool hasFiles)
{
    TSqlFilter filter(QStringLiteral("jobs"));
    if (!hasFiles) // a picture of a view would get the name that the images don't have
        filter.Add(QStringLiteral("COALESCE(job.instanceuid, '') NOT STARTING WITH 'FN_DICOMSend'"));
    filter.Add(QStringLiteral("(status <> 'Finished' OR lastsent > 0)"));
    filter.AddNested(
        QStringLiteral("EXISTS (SELECT stud.id FROM dicstud stud JOIN dicpat pat ON pat.id = stud.dicpatid "
                       "WHERE (job.studyuid = stud.tag0020000D OR COALESCE(job.studyuid, '') = '') AND "
                       "(job.patientname IS NULL OR (UPPER(job.patientname) = UPPER(pat.tag00100010) AND "
                       "COALESCE(job.patientid, '') = COALESCE(pat.tag00100020, ''))) AND %1)"),
        images);
    TSqlQuery update(connection,
        QStringLiteral("UPDATE dicsendjob job SET corrected = 1, lastsent = 0, unsent = ''")
            + filter.Where());
    filter.BindTo(update).Exec();
}

// Images that wait to be sent or copied are named by their patient.
void UpdateWaitingJobs(const IConnection& connection, const TDBPatient& before, const TDBPatient& now,
    const QString& studyCondition, const QVariant& value)
{
    if (before.patientName == now.patientName && before.patientID == now.patientID)
        return;
    TSqlFilter filter;
    AddPatient(filter, before.GetIdentity(), QStringLiteral("patientname"), QStringLiteral("patientid"));
    filter.Add(studyCondition, value);
    for (const char* table : {"dicsendjob", "routing"}) {
        TSqlQuery update(connection,
            QStringLiteral("UPDATE %1 SET patientname = :name, patientid = :patient")
                    .arg(QLatin1String(table))
                + filter.Where());
        filter
            .BindTo(update.Bind("name", CutText(now.patientName, 255))
                        .Bind("patient", CutText(now.patientID, 64)))
            .Exec();
    }
}

// The file of an image that belongs to the store, empty when it isn't there. Nothing for images in the user's
// own folders and on discs, which are left alone.
std::optional<QString> FindStoredFile(const FoundImage& image)
{
    const auto path = GetPaths().FindFullPath(image.file, false);
    if (path->IsResolved())
        return path->GetSearchPath()->GetFlag() ? std::optional(path->GetFullImagePath()) : std::nullopt;
    if (!image.mediaLabel.isEmpty())
        return {};
    return QString();
}

// Whether the patient had the study before a correction. The images tell, whichever way it was corrected. An
// anonymous copy that kept the UID of its study is another patient's.
bool WasStudyOf(int studyDBID, const PatientIdentity& patient, const IConnection& connection)
{
    TSqlFilter filter;
    filter.Add(QStringLiteral("stud.id = %1"), studyDBID);
    std::vector<FoundImage> images =
        FindImages(filter, FindDatabase(connection->GetDatabaseName()), connection);
    if (images.empty())
        return true; // it was only entered
    // The first one of each series: later ones may have come after the correction.
    std::ranges::sort(images, {}, [](const FoundImage& image) { return image.record.instanceDBID; });
    std::set<int> series;
    return std::ranges::any_of(images, [&](const FoundImage& image) {
        if (!series.insert(image.record.seriesDBID).second)
            return false;
        try {
            TDicomObject header;
            header.LoadFromFile(GetPaths().FindFullPath(image.file, false)->GetFullImagePath());
            return WasImageOf(header.Data(), patient);
        } catch (const Exception&) {
            return false; // it can't be read, or is only on a disc
        }
    });
}

}

struct TCorrection::Task
{
    TSqlFilter images;
    AttributeChanges changes; // for their files
    std::function<void(const IConnection&)> changeRows;

    // With the ids of their rows.
    StoredImages FindFiles(const ImageDatabase& database, const IConnection& connection) const
    {
        StoredImages files;
        for (const FoundImage& image : FindImages(images, database, connection)) {
            const std::optional<QString> file = FindStoredFile(image);
            if (file && !file->isEmpty())
                files.emplace(*file, image.record.instanceDBID);
            else if (file)
                throw Exception(QStringLiteral("File %1 not found!").arg(ExpectedPath(image.file)));
        }
        return files;
    }
};

void TCorrection::Run(const Task& task) const
{
    TFileExchange::Recover(OriginalsFolder());
    TFileExchange exchange(database.file, OriginalsFolder());
    const auto correct = [&](const QString& stored) {
        exchange.Add(stored, [&](const QString& original, const QString& target) {
            WriteCorrected(original, task.changes, target);
        });
    };
    const bool hasFiles = files == StoredFiles::Correct && !task.changes.empty();
    const auto findFiles = [&](const IConnection& connection) {
        return hasFiles ? task.FindFiles(database, connection) : StoredImages();
    };

    // Images may come and go while others are corrected: then new ones are corrected too, and it is tried
    // again.
    StoredImages images = findFiles(GetConnection(database.file));
    for (bool isDone = false; !isDone;) {
        qsizetype count = 0;
        for (const auto& [path, id] : images) {
            if (stop.stop_requested())
                throw ECorrectionStopped(QStringLiteral("The correction was stopped."));
            if (!exchange.Has(path) && QFile::exists(path)) // else it was deleted or moved meanwhile
                correct(path);
            if (onProgress)
                onProgress(static_cast<int>(100 * ++count / images.size()));
        }
        exchange.Flush();
        WithStoreAccess(database.file, [&](const IConnection& connection) {
            isDone = exchange.WasCommitted(connection);
            if (isDone)
                return;
            images = findFiles(connection);
            isDone =
                std::ranges::all_of(images, [&](const auto& image) { return exchange.Has(image.first); });
            if (!isDone)
                return;
            exchange.KeepOnly([&](const QString& file) { return images.contains(file); });
            if (!task.changes.empty())
                SendAgain(connection, task.images, hasFiles);
            exchange.Commit(connection, [&] {
                task.changeRows(connection);
                UpdateImageRows(connection, images);
            });
        });
    }
}

void TCorrection::ChangePatient(const TDBPatient& before, const TDBPatient& now) const
{
    Task task;
    task.images.Add(QStringLiteral("pat.id = %1"), before.id);
    task.changes = Differences(before, now);
    task.changeRows = [&](const IConnection& connection) {
        if (!IsSame(LoadPatient(before.id, connection), before))
            RaiseChangedMeanwhile();
        TDBPatient(now).Save(connection);
        UpdateWaitingJobs(connection, before, now,
            QStringLiteral(
                "(COALESCE(studyuid, '') = '' OR studyuid IN (SELECT tag0020000D FROM dicstud WHERE "
                "dicpatid = %1))"),
            before.id);
    };
    Run(task);
}

void TCorrection::ChangeStudy(const TDBStudy& before, const TDBStudy& now) const
{
    Task task;
    task.images.Add(QStringLiteral("stud.id = %1"), before.id);
    task.changes = Differences(before, now);
    task.changeRows = [&](const IConnection& connection) {
        TDBStudy current;
        current.LoadByID(before.id, connection);
        if (!IsSame(current, before))
            RaiseChangedMeanwhile();
        TDBStudy changed = now;
        changed.status = current.status;
        changed.Save(connection);
    };
    Run(task);
}

void TCorrection::MoveStudy(const TDBStudy& study, const TDBPatient& target) const
{
    if (study.patientDBID == target.id)
        throw Exception(QStringLiteral("Study is already assigned to patient."));
    Task task;
    task.images.Add(QStringLiteral("stud.id = %1"), study.id);
    task.changes = ValuesOf(target);
    task.changeRows = [&](const IConnection& connection) {
        if (!IsSame(LoadPatient(target.id, connection), target))
            RaiseChangedMeanwhile();
        TSqlQuery taken(
            connection, "SELECT id FROM dicstud WHERE dicpatid = :patient AND tag0020000D = :uid");
        if (taken.Bind("patient", target.id).Bind("uid", study.studyInstanceUID).ExecFirst())
            throw Exception(
                QStringLiteral("The target Patient already contains a study with equal studyinstanceuid."));
        const auto move = [&](const char* table, const char* key) {
            return TSqlQuery(connection,
                QStringLiteral("UPDATE %1 SET dicpatid = :target WHERE %2 = :study AND dicpatid = :patient")
                    .arg(QLatin1String(table), QLatin1String(key)))
                .Bind("target", target.id)
                .Bind("study", study.id)
                .Bind("patient", study.patientDBID)
                .Exec();
        };
        if (move("dicstud", "id") == 0)
            RaiseChangedMeanwhile();
        UpdateWaitingJobs(connection, LoadPatient(study.patientDBID, connection), target,
            QStringLiteral("studyuid = %1"), study.studyInstanceUID);
        move("dicseries", "dicstudid");
        move("dicinstance", "dicstudid");
        TSqlQuery(connection,
            "DELETE FROM dicpat WHERE id = :id AND NOT EXISTS (SELECT id FROM dicstud WHERE dicpatid = "
            "dicpat.id)")
            .Bind("id", study.patientDBID)
            .Exec();
    };
    Run(task);
    LogMessage(QStringLiteral("Application"), QStringLiteral("Merge Study"),
        QStringLiteral("Study merged with patient."), LogLevel::Information);
}

void TCorrection::AddStudy(TDBPatient& patient, TDBStudy& study) const
{
    ChangeImages(database.file, [&](const IConnection& connection, TSqlTransaction& transaction) {
        TDBPatient newPatient = patient;
        TDBStudy newStudy = study;
        if (newPatient.id >= 0)
            LoadPatient(newPatient.id, connection); // may have been deleted meanwhile
        newStudy.patientDBID = newPatient.id < 0 ? newPatient.Save(connection) : newPatient.id;
        newStudy.Save(connection);
        transaction.Commit();
        patient = newPatient;
        study = newStudy;
    });
}

void WritePatient(const TDBPatient& patient, const QString& fileName)
{
    const QString corrected = fileName + QStringLiteral(".new");
    QFile::remove(corrected); // left by a killed program
    WriteCorrected(fileName, ValuesOf(patient), corrected);
    if (std::rename(QFile::encodeName(corrected).constData(), QFile::encodeName(fileName).constData()) != 0)
        throw EInOutError(QStringLiteral("%1: %2").arg(fileName, qt_error_string(errno)));
}

TDBPatient FindPatient(const TImageKeys& keys)
{
    TDBPatient patient;
    if (!keys.studyInstanceUID.isEmpty()) {
        patient.LoadByID(FindStudy(keys).patientDBID);
        return patient;
    }
    const TSqlFilter filter = SelectByKeys(keys, ImageLevel::Patient);
    TSqlQuery query(GetConnection(),
        QStringLiteral("SELECT pat.id") + JoinedTables(ImageLevel::Patient) + filter.Where());
    if (!filter.BindTo(query).ExecFirst())
        throw EAbort(
            QStringLiteral("Patient not found - '%1'/'%2'").arg(keys.GetPatientName(), keys.GetPatientID()));
    patient.LoadByID(query.GetInt(0));
    return patient;
}

TDBStudy FindStudy(const TImageKeys& keys)
{
    TDBStudy study;
    study.LoadByStudyInstanceUID(keys.studyInstanceUID, {}, keys.patient);
    return study;
}

std::optional<TDBStudy> FindOpenedStudy(const TImageKeys& keys, const IConnection& connection)
{
    TDBStudy study;
    if (keys.patient)
        try {
            study.LoadByStudyInstanceUID(keys.studyInstanceUID, connection, keys.patient);
            return study;
        } catch (const EAbort&) {
        }
    std::vector<int> found;
    TSqlQuery query(connection, "SELECT id FROM dicstud WHERE tag0020000D = :uid");
    query.Bind("uid", keys.studyInstanceUID).Exec();
    while (query.Next())
        found.push_back(query.GetInt(0));
    if (keys.patient)
        std::erase_if(found, [&](int id) { return !WasStudyOf(id, *keys.patient, connection); });
    if (found.size() != 1)
        return {};
    study.LoadByID(found.front(), connection);
    return study;
}

bool IsPatientTaken(const QString& name, const QString& patientID, int exceptID)
{
    TSqlFilter filter;
    filter.AddText(QStringLiteral("tag00100010"), name, Wildcards::None);
    filter.AddText(QStringLiteral("tag00100020"), patientID, Wildcards::None);
    filter.Add(QStringLiteral("id <> %1"), exceptID);
    TSqlQuery query(GetConnection(), QStringLiteral("SELECT FIRST 1 id FROM dicpat") + filter.Where());
    return filter.BindTo(query).ExecFirst();
}

int CountOnDiscs(const TSqlFilter& images, const ImageDatabase& database)
{
    TSqlFilter filter = images;
    filter.Add(QStringLiteral("inst.archivestatus >= 80"));
    TSqlQuery query(GetConnection(database.file),
        QStringLiteral("SELECT COUNT(*)") + JoinedTables(ImageLevel::Image) + filter.Where());
    return filter.BindTo(query).ExecFirst() ? query.GetInt(0) : 0;
}

bool ChangesFiles(const TDBPatient& before, const TDBPatient& now)
{
    return !Differences(before, now).empty();
}

bool ChangesFiles(const TDBStudy& before, const TDBStudy& now)
{
    return !Differences(before, now).empty();
}
