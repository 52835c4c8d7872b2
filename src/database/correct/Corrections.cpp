/*
 * Corrects patients and studies that are stored already, their database rows together with their
 * image files. ChangePatient, ChangeStudy and Move each describe the work as a Task: a filter for
 * the images, the attribute values for the files and a function that changes the rows. Run carries
 * it out: it prepares most corrected files beforehand, then takes store access for the latecomers,
 * resets send jobs, and commits rows and files through one TFileExchange. A task's row function
 * can run more than once, so it must start afresh each time. The functions at the end look up
 * patients, studies and receivers, mostly without changing anything.
 */
#include "database/correct/Corrections.h"

#include "database/DatabaseTexts.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/correct/FileExchange.h"
#include "database/correct/HeaderCorrection.h"
#include "database/correct/StudyJoin.h"
#include "database/correct/StudyOwner.h"
#include "database/records/RJournal.h"
#include "database/store/ImageRows.h"
#include "database/store/NamesakeRows.h"
#include "database/store/SendJobs.h"
#include "database/store/StoreAccess.h"
#include "database/store/StoreChanges.h"
#include "foundation/identity/IDService.h"
#include "foundation/identity/Namesakes.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Log.h"
#include "foundation/texts/Texts.h"

#include <QFileInfo>

namespace {

// Gives the values of "now" that "before" doesn't have under the same tag. Spaces at the ends
// don't count: "DOE^JOHN " and "DOE^JOHN" are no difference. A tag that only "before" has is not
// reported, so the order of the arguments matters.
template <class Record> AttributeValues Differences(const Record& before, const Record& now)
{
    const AttributeValues old = ValuesOf(before);
    AttributeValues changes = ValuesOf(now);
    std::erase_if(changes, [&](const AttributeValue& change) {
        return std::ranges::any_of(old, [&](const AttributeValue& value) {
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
    TellImagesChanged(); // the lists on the screen don't show yet what others did
    throw Exception(Text(text::ChangedMeanwhile));
}

using StoredImages = std::map<QString, int>;

// A corrected file is of another size, and never deflated.
void UpdateImageRows(const IConnection& connection, const StoredImages& images)
{
    TSqlQuery update(connection,
        "UPDATE dicinstance SET filesize = :size, tag00020010 = IIF(tag00020010 = :deflated, :plain, "
        "tag00020010) WHERE id = :id");
    // These two stay bound while the loop below binds size and id anew. The IIF touches the
    // transfer syntax only of rows that said deflated; others keep theirs. Without files to
    // correct the map is empty and no statement runs.
    update.Bind("deflated", syntax::DeflatedLittleEndian).Bind("plain", syntax::ExplicitLittleEndian);
    for (const auto& [path, id] : images)
        update.Bind("size", QFileInfo(path).size()).Bind("id", id).Exec();
}

struct SentStudy
{
    QString uid;
    PatientIdentity patient;
};

std::vector<SentStudy> FindStudies(const IConnection& connection, const TSqlFilter& filter)
{
    TSqlQuery query(connection,
        QStringLiteral("SELECT stud.tag0020000D, pat.tag00100020, pat.tag00100010")
            + JoinedTables(ImageLevel::Study) + filter.Where());
    filter.BindTo(query).Exec();
    std::vector<SentStudy> studies;
    while (query.Next())
        studies.push_back(
            {query.GetText(0), PatientIdentity{.id = query.GetText(1), .name = query.GetText(2)}});
    return studies;
}

// Selects the send jobs that concern a study: those that name it and those for all of its
// patient's images, which have no study UID. A job without a patient name is taken as well, so one
// that gives only the study UID is found too.
TSqlFilter JobsOf(const SentStudy& study)
{
    TSqlFilter patient(QStringLiteral("patient"));
    AddPatient(patient, study.patient, QStringLiteral("patientname"), QStringLiteral("patientid"));
    TSqlFilter filter;
    filter.Add(QStringLiteral("(studyuid = %1 OR studyuid = '' OR studyuid IS NULL)"), study.uid);
    filter.AddNested(QStringLiteral("(patientname IS NULL OR (%1))"), patient);
    return filter;
}

// A picture of a view would get the name that the images don't have.
void LeaveOutFiles(TSqlFilter& jobs)
{
    // Without COALESCE, a job whose instanceuid is NULL would make the condition NULL, and the
    // WHERE clause would drop it, although it names no picture at all.
    jobs.Add(QStringLiteral("COALESCE(instanceuid, '') NOT STARTING WITH 'FN_DICOMSend'"));
}

// Whose images have another patient after a correction.
enum class Renamed
{
    Nobody,
    Study,  // those of one study, which goes to another patient
    Patient // all of a patient, who gets another name or ID
};

void BeginAnew(const IConnection& connection, const TSqlFilter& jobs, Renamed renamed)
{
    // Jobs of one study and jobs of a whole patient can get different news. When a study goes to
    // another patient, its own jobs become Renamed, but the former patient's general jobs only
    // Changed, as his other images keep their name. A NULL studyuid falls into the ELSE branch, as
    // an empty one does. A job with corrected = 1 keeps that value.
    const auto news = [](bool isRenamed) { return int(isRenamed ? JobNews::Renamed : JobNews::Changed); };
    TSqlQuery update(connection,
        QStringLiteral("UPDATE dicsendjob SET corrected = CASE WHEN corrected = 1 THEN 1 "
                       "WHEN studyuid <> '' THEN :ofstudy ELSE :ofpatient END, lastsent = 0, unsent = '', "
                       "refused = ''")
            + jobs.Where());
    update.Bind("ofstudy", news(renamed != Renamed::Nobody))
        .Bind("ofpatient", news(renamed == Renamed::Patient));
    jobs.BindTo(update).Exec();
}

// A node would have images from before and after a correction: jobs with such images begin anew, and so does
// what follows a finished one. Also when the correction fails, as images may leave in their new form before
// that.
void SendAgain(const IConnection& connection, const TSqlFilter& studies, Renamed renamed, bool hasFiles)
{
    // One after the other: the engine would look for the studies again for each of many thousand jobs.
    for (const SentStudy& study : FindStudies(connection, studies)) {
        TSqlFilter jobs = JobsOf(study);
        // Only a finished job with lastsent = 0 is left alone. All others may have sent images in
        // their old form, or may still send some.
        jobs.Add(QStringLiteral("(status <> 'Finished' OR lastsent > 0)"));
        if (!hasFiles)
            LeaveOutFiles(jobs);
        BeginAnew(connection, jobs, renamed);
    }
    // Counted up after all jobs are reset, so that whoever sees the new number finds the rows
    // already changed.
    ++CorrectedSendJobs();
}

std::vector<int> FindImageIDs(const IConnection& connection, const TSqlFilter& images)
{
    TSqlQuery query(
        connection, QStringLiteral("SELECT inst.id") + JoinedTables(ImageLevel::Image) + images.Where());
    images.BindTo(query).Exec();
    std::vector<int> ids;
    while (query.Next())
        ids.push_back(query.GetInt(0));
    return ids;
}

// The patient has got these images of the study, beside those that he had: his jobs only lack the new ones.
// What follows a finished job begins anew.
void SendToo(const IConnection& connection, const SentStudy& study, const std::vector<int>& images)
{
    // The jobs are split by status, so that they are handled in one of two ways: waiting ones only
    // get the image ids added and keep their progress, finished ones with lastsent above 0 start
    // over. Finished ones with lastsent = 0 are in neither group.
    TSqlFilter waiting = JobsOf(study);
    waiting.Add(QStringLiteral("(status < 'Finished' OR status > 'Finished')"));
    LeaveOutFiles(waiting);
    AddToJobs(connection, waiting, images);
    TSqlFilter finished = JobsOf(study);
    finished.Add(QStringLiteral("status = 'Finished' AND lastsent > 0"));
    LeaveOutFiles(finished);
    BeginAnew(connection, finished, Renamed::Nobody);
}

// An empty UID stands for orders of all that is the patient's.
TSqlFilter OrdersOf(const PatientIdentity& patient, const QString& uidColumn, const QString& uid)
{
    TSqlFilter filter;
    AddPatient(filter, patient, QStringLiteral("patientname"), QStringLiteral("patientid"));
    // In the first branch arg() puts the column name in place of %1 at once. In the second, %1
    // stays in the text until Add fills it with the UID as a value. The column name becomes part
    // of the SQL, so it must be a fixed name from the code.
    if (uid.isEmpty())
        filter.Add(QStringLiteral("(%1 = '' OR %1 IS NULL)").arg(uidColumn));
    else
        filter.Add(uidColumn + QStringLiteral(" = %1"), uid);
    return filter;
}

// The user has looked at the pictures of a job up to this one, whether letters in them name the patient. A
// correction may add others that came earlier.
void ForgetSeenLetters(
    const IConnection& connection, const PatientIdentity& patient, const QStringList& studyUIDs)
{
    // Jobs for all of a patient's images are reached only through an empty string in the list.
    // Callers that mean those too must put one in.
    for (const QString& uid : studyUIDs) {
        TSqlFilter filter = OrdersOf(patient, QStringLiteral("studyuid"), uid);
        filter.Add(QStringLiteral("(status < 'Finished' OR status > 'Finished')")); // <> would use no index
        TSqlQuery update(
            connection, QStringLiteral("UPDATE dicsendjob SET lastchecked = 0") + filter.Where());
        filter.BindTo(update).Exec();
    }
}

bool HasNamesake(const IConnection& connection, const TDBPatient& patient)
{
    TSqlFilter filter;
    AddPatient(filter, patient.GetIdentity());
    filter.Add(QStringLiteral("pat.id <> %1"), patient.id);
    TSqlQuery query(connection, QStringLiteral("SELECT FIRST 1 pat.id FROM dicpat pat") + filter.Where());
    return filter.BindTo(query).ExecFirst();
}

// Images that wait to be sent or copied are named by their patient, and so are orders that tell where a study
// goes when it is closed. An empty UID stands for all that is his.
void UpdateWaitingJobs(const IConnection& connection, const PatientIdentity& before, const TDBPatient& now,
    const QStringList& studyUIDs)
{
    // Jobs are found by the patient's name and ID, not by a row id. With the same identity there
    // is nothing to rewrite.
    if (before == now.GetIdentity())
        return;
    constexpr std::pair<const char*, const char*> tables[] = {
        {"dicsendjob", "studyuid"}, {"routing", "studyuid"}, {"worklistscu", "studyinstanceuid"}};
    for (const auto& [table, uidColumn] : tables)
        for (const QString& uid : studyUIDs) {
            // There is no condition on the status, so finished jobs are renamed too and can still
            // be found under the new identity. Whatever needs the jobs under the former name has
            // to run before this.
            const TSqlFilter filter = OrdersOf(before, QLatin1String(uidColumn), uid);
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

// Who gets a mail was chosen for the former patient: it only goes when the user restarts it. Nobody knows
// which study a picture shows.
void HoldMails(const IConnection& connection, const TDBStudy& study, const TDBPatient& target)
{
    const PatientIdentity former = LoadPatient(study.patientDBID, connection).GetIdentity();
    // Compared by patient key, not by the texts: when both identities give the same key, the mail
    // still goes to the right person's receivers and is not stopped.
    if (GetIDService().GetPatientKey(former) == GetIDService().GetPatientKey(target.GetIdentity()))
        return;
    TSqlFilter filter;
    AddPatient(filter, former, QStringLiteral("patientname"), QStringLiteral("patientid"));
    filter.Add(QStringLiteral("(studyuid = %1 OR instanceuid STARTING WITH 'FN_DICOMSend')"),
        study.studyInstanceUID);
    // An index finds these; "<>" would read all jobs that ever were.
    filter.Add(QStringLiteral(
        "(status < 'Finished' OR status > 'Finished') AND BIN_AND(COALESCE(protocol, 0), 1) = 1"));
    TSqlQuery update(connection,
        QStringLiteral("UPDATE dicsendjob SET status = 'Failed', messagelog = :message") + filter.Where());
    filter
        .BindTo(update.Bind("message",
            Text(text::MailOfMovedStudy).arg(PatientToDisplayText(target.GetIdentity())).left(1024)))
        .Exec();
}

// The file of an image that belongs to the store, empty when it isn't there. Nothing for images in the user's
// own folders and on discs, which are left alone.
std::optional<QString> FindStoredFile(const FoundImage& image)
{
    // There are three answers, which FindFiles tells apart: a path is corrected, no value is
    // skipped, and an empty path raises an error. Note that "return {}" gives no value here, while
    // "return QString()" gives a value that is empty.
    const auto path = GetPaths().FindFullPath(image.file, false);
    if (path->IsResolved())
        return path->GetSearchPath()->GetFlag() ? std::optional(path->GetFullImagePath()) : std::nullopt;
    if (!image.mediaLabel.isEmpty())
        return {};
    return QString();
}

// The study becomes the target's, and is joined with a part of it that he has. A patient who is left without
// studies goes.
void MoveRows(
    const TDBStudy& study, const TDBPatient& target, TStudyJoin& join, const IConnection& connection)
{
    TSqlFilter images;
    images.Add(QStringLiteral("stud.id = %1"), study.id);
    TRJournal::SetPatient(connection, images, target);
    // The order counts from here on. HoldMails looks for the jobs under the former patient's name,
    // so it must come before UpdateWaitingJobs gives them the target's. SendToo searches under the
    // target's name, so it comes after that. The image ids are read while the rows still hang on
    // study.id, before a join can move them to the other study.
    HoldMails(connection, study, target);
    const PatientIdentity former = LoadPatient(study.patientDBID, connection).GetIdentity();
    NoteFormerOwner(study.id, former, connection);
    UpdateWaitingJobs(connection, former, target, {study.studyInstanceUID});
    ForgetSeenLetters(connection, target.GetIdentity(), {QString()});
    if (former != target.GetIdentity()) // else the patient's jobs have the images already
        SendToo(connection, {study.studyInstanceUID, target.GetIdentity()}, FindImageIDs(connection, images));

    TSqlQuery part(connection, "SELECT id FROM dicstud WHERE dicpatid = :patient AND tag0020000D = :uid");
    // The target may own a study with the same UID already, for instance when its images came in
    // under two patients. Then both rows are joined into his, and what follows uses the id of that
    // row. His jobs for this study may have been looked through already, so their mark is reset as
    // well.
    if (part.Bind("patient", target.id).Bind("uid", study.studyInstanceUID).ExecFirst()) {
        ForgetSeenLetters(connection, target.GetIdentity(), {study.studyInstanceUID});
        join.Run(connection, study.id, part.GetInt(0));
        RemovePatientWithoutStudies(study.patientDBID, connection);
        NoteFormerName(part.GetInt(0), former, connection);
        return;
    }
    GiveStudy(study.id, target.id, connection);
}

bool IsStillHis(const TDBStudy& study, const IConnection& connection)
{
    // Also false when the study was deleted, as then there is no row to read.
    TSqlQuery found(connection, "SELECT dicpatid FROM dicstud WHERE id = :id");
    return found.Bind("id", study.id).ExecFirst() && found.GetInt(0) == study.patientDBID;
}

}

TDBPatient LoadPatient(int id, const IConnection& connection)
{
    TDBPatient patient;
    try {
        patient.LoadByID(id, connection);
    } catch (const EAbort&) {
        RaiseChangedMeanwhile(); // somebody has deleted the patient
    }
    return patient;
}

// What Run needs to know about one correction. The check runs under store access before send jobs
// are reset, so a refusal there leaves them as they are. changeRows runs inside the commit and may
// be called again after a database error, so results that it leaves in captured variables must be
// replaced, not added to.
struct TCorrection::Task
{
    TSqlFilter images;
    AttributeValues changes; // for the files of these images
    Renamed renamed = Renamed::Nobody;
    std::function<void(const IConnection&)> check = {}; // before anything changes: may raise
    std::function<void(const IConnection&)> changeRows = {};

    // With the ids of their rows.
    StoredImages FindFiles(const ImageDatabase& database, const IConnection& connection) const
    {
        StoredImages files;
        // The map has one entry for each path, so a file is corrected once even if two rows should
        // name it; the id of the first is kept.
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

void TCorrection::EndIfStopped() const
{
    if (stop.stop_requested())
        throw ECorrectionStopped(QStringLiteral("The correction was stopped."));
}

void TCorrection::BeginToSave() const
{
    // The last moment at which a stop is heeded: after it, saving begins. It may be called again
    // when a commit is repeated, so onSaving has to bear more than one call.
    EndIfStopped();
    if (onSaving)
        onSaving();
}

void TCorrection::Run(const Task& task) const
{
    TFileExchange::Recover(OriginalsFolder());
    TFileExchange exchange(database.file, OriginalsFolder());
    const auto correct = [&](const QString& stored) {
        exchange.Add(stored, [&](const QString& original, const QString& target) {
            WriteCorrected(original, task.changes, target);
        });
    };
    // When only rows change, no files are looked up. Then the list is empty, the first pass
    // through the loop below finds nothing late, and the commit follows at once.
    const bool hasFiles = files == StoredFiles::Correct && !task.changes.empty();
    const auto findFiles = [&](const IConnection& connection) {
        return hasFiles ? task.FindFiles(database, connection) : StoredImages();
    };

    // Images may come and go while others are corrected: then new ones are corrected too, and it is tried
    // again. The last few are corrected while no more can come, or there would be no end before the study's.
    constexpr std::size_t kFewImages = 20;
    constexpr int kTries = 3;
    int tries = 0;
    std::exception_ptr failure;
    StoredImages images = findFiles(GetConnection(database.file));
    // A pass prepares what is known without holding up others, then looks again under store
    // access. Say 500 images are prepared and 50 more have come meanwhile: that is more than 20,
    // so another pass corrects just these 50. If 12 have come by then, they are corrected under
    // store access and all is committed.
    for (bool isDone = false; !isDone;) {
        qsizetype count = 0;
        for (const auto& [path, id] : images) {
            EndIfStopped();
            if (!exchange.Has(path) && QFile::exists(path)) // else the file was deleted or moved meanwhile
                correct(path);
            // Images from an earlier pass count too, so the number starts low again in a new pass
            // but moves fast. The 10th of 40 images gives 1000 / 40 = 25.
            if (onProgress)
                onProgress(static_cast<int>(100 * ++count / images.size()));
        }
        // The bulk is flushed before store access is taken. Inside, only the few late files
        // remain, so others wait for a short time.
        exchange.Flush();
        WithStoreAccess(database.file, [&](const IConnection& connection) {
            // A commit can raise an error although it went through, for instance when the
            // connection breaks during the answer. Running changeRows again would then find its
            // own changes and take them for somebody else's.
            isDone = exchange.WasCommitted(connection);
            if (isDone)
                return;
            images = findFiles(connection);
            StoredImages late = images;
            std::erase_if(late, [&](const auto& image) { return exchange.Has(image.first); });
            isDone = late.size() <= kFewImages;
            if (!isDone)
                return;
            for (const auto& [path, id] : late)
                correct(path);
            if (!late.empty())
                exchange.Flush();
            if (task.check)
                task.check(connection);
            BeginToSave();
            // Images that were deleted or moved since they were prepared are no longer in the
            // fresh list. Their corrected files must not be put back into the store.
            exchange.KeepOnly([&](const QString& file) { return images.contains(file); });
            if (!task.changes.empty())
                SendAgain(connection, task.images, task.renamed, hasFiles);
            // With kTries = 3, the first two database errors leave through WithStoreAccess. The
            // third is only remembered, so that WithStoreAccess ends normally, and is raised after
            // it. Other exceptions, such as the one for rows changed meanwhile, aren't caught here
            // and end the correction at once.
            try {
                exchange.Commit(connection, [&] {
                    task.changeRows(connection);
                    UpdateImageRows(connection, images);
                });
            } catch (const EDataBaseError&) {
                if (++tries < kTries)
                    throw; // all are prepared anew
                failure = std::current_exception();
            }
        });
        if (failure)
            std::rethrow_exception(failure);
    }
}

void TCorrection::ChangePatient(
    const TDBPatient& before, const TDBPatient& now, const std::optional<std::vector<int>>& studies) const
{
    Task task;
    task.images.Add(QStringLiteral("pat.id = %1"), before.id);
    task.changes = Differences(before, now);
    task.renamed = before.GetIdentity() == now.GetIdentity() ? Renamed::Nobody : Renamed::Patient;
    QStringList corrected;
    task.changeRows = [&](const IConnection& connection) {
        // Preparing the files takes time, so the rows are compared once more with what the user
        // saw. When studies are given, the patient may have lost some since, but not gained any:
        // with {3, 5, 8} given, {3, 8} passes and {3, 9} raises. std::ranges::includes needs both
        // lists in ascending order.
        if (!IsSame(LoadPatient(before.id, connection), before)
            || (studies && !std::ranges::includes(*studies, FindStudyIds(before.id, connection))))
            RaiseChangedMeanwhile();
        TDBPatient(now).Save(connection);
        if (before.GetIdentity() != now.GetIdentity() || before.birthDate != now.birthDate)
            for (const int study : FindStudyIds(before.id, connection))
                NoteFormerName(study, before.GetIdentity(), connection);
        TRJournal::SetPatient(connection, task.images, now);
        // The empty first entry stands for jobs that concern the whole patient. This local list
        // hides the parameter of the same name from here on.
        QStringList studies{QString()};
        for (const SentStudy& study : FindStudies(connection, task.images))
            studies << study.uid;
        corrected = studies;
        UpdateWaitingJobs(connection, before.GetIdentity(), now, studies);
        // Another patient may already go by the new name and ID. Jobs under that identity were
        // made without these images, so they get them study by study, and what the user has
        // checked in them counts no more.
        if (before.GetIdentity() != now.GetIdentity() && HasNamesake(connection, now)) {
            ForgetSeenLetters(connection, now.GetIdentity(), studies);
            for (const SentStudy& study : FindStudies(connection, task.images)) {
                TSqlFilter images = task.images;
                images.Add(QStringLiteral("stud.tag0020000D = %1"), study.uid);
                SendToo(connection, study, FindImageIDs(connection, images));
            }
        }
    };
    Run(task);
    // Others are told only after Run has returned, as an error would mean that the former name is
    // still valid. The filter goes by the row id and therefore still finds the studies under the
    // new name.
    if (task.renamed == Renamed::Patient)
        TellPatientCorrected(before.GetIdentity(), corrected);
    for (const SentStudy& study : FindStudies(GetConnection(database.file), task.images))
        ReconsiderPatient(GetIDService().GetStudyKey(study.uid));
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
        // The status is taken from the row as it is now. If it changed while the files were being
        // corrected, saving the older one would undo that.
        changed.status = current.status;
        changed.Save(connection);
    };
    Run(task);
}

void TCorrection::MoveStudy(const TDBStudy& study, const TDBPatient& target) const
{
    if (study.patientDBID == target.id)
        throw Exception(QStringLiteral("Study is already assigned to patient."));
    // The files are prepared with the target's values before his row is read again. If that row
    // differs by then, they would carry outdated values, so the move is given up.
    Move(study, ValuesOf(target), [&](const IConnection& connection) {
        if (!IsSame(LoadPatient(target.id, connection), target))
            RaiseChangedMeanwhile();
        return target.id;
    });
}

void TCorrection::MoveStudy(const TDBStudy& study, const TDataset& image) const
{
    // The values for the files come from the image, and the patient is looked for, or added, only
    // when the rows change. A correction that ends earlier thus leaves no new patient behind.
    Move(
        study, PatientValuesIn(image),
        [&](const IConnection& connection) { return TImageRows(connection, image).FindOrAddPatient(); },
        [&](const IConnection& connection) {
            if (HasOwnExamination(study.id, image, database, connection)) // it may have come meanwhile
                RaiseChangedMeanwhile();
        });
}

void TCorrection::Move(const TDBStudy& study, const AttributeValues& changes,
    const std::function<int(const IConnection&)>& findTarget,
    const std::function<void(const IConnection&)>& check) const
{
    // The joins live outside the task because they are needed after its commit, when Run below
    // ends them. changeRows clears the list first, so that only the join of the last attempt is
    // left.
    std::list<TStudyJoin> joins;
    std::optional<PatientIdentity> former;
    Task task;
    task.check = check;
    task.images.Add(QStringLiteral("stud.id = %1"), study.id);
    task.changes = changes;
    task.renamed = Renamed::Study;
    task.changeRows = [&](const IConnection& connection) {
        joins.clear();
        const TDBPatient target = LoadPatient(findTarget(connection), connection);
        if (!IsStillHis(study, connection))
            RaiseChangedMeanwhile();
        // No rows are moved then, and "former" stays empty unless an earlier attempt set it. The
        // files still get the values, as this sender's images may differ from what is stored.
        if (target.id == study.patientDBID) // another sender of corrected images was quicker
            return;
        if (const auto patient = LoadPatient(study.patientDBID, connection).GetIdentity();
            patient != target.GetIdentity())
            former = patient;
        MoveRows(study, target, joins.emplace_back(database), connection);
    };
    Run(task, joins);
    if (former)
        TellPatientCorrected(*former, {study.studyInstanceUID});
    ReconsiderPatient(GetIDService().GetStudyKey(study.studyInstanceUID));
    LogMessage(QStringLiteral("Application"), QStringLiteral("Merge Study"),
        QStringLiteral("Study merged with patient."), LogLevel::Information);
}

void TCorrection::Run(const Task& task, std::list<TStudyJoin>& joins) const
{
    try {
        Run(task);
    } catch (const EDataBaseError& error) {
        // When the connection breaks, nobody can tell whether the commit reached the server, so
        // the joins are told to leave things as they are. After other errors they are just
        // destroyed with the list in Move. End is called only once Run has returned.
        if (error.IsConnectionLost())
            std::ranges::for_each(joins, &TStudyJoin::Leave);
        throw;
    }
    std::ranges::for_each(joins, &TStudyJoin::End);
}

void TCorrection::AddStudy(TDBPatient& patient, TDBStudy& study) const
{
    // Works on copies, and the caller's objects get the new ids only after the commit. After a
    // failure they are as before and can be used again. A patient with a negative id is new and
    // must be saved first, because the study's row needs his id; for others, LoadPatient is called
    // only to raise if he is gone.
    ChangeImages(database.file, [&](const IConnection& connection, TSqlTransaction& transaction) {
        TDBPatient newPatient = patient;
        TDBStudy newStudy = study;
        if (newPatient.id >= 0)
            LoadPatient(newPatient.id, connection); // may have been deleted meanwhile
        newStudy.patientDBID = newPatient.id < 0 ? newPatient.Save(connection) : newPatient.id;
        newStudy.Save(connection);
        BeginToSave();
        transaction.Commit();
        patient = newPatient;
        study = newStudy;
    });
}

void CorrectFile(const QString& fileName, const AttributeValues& changes)
{
    // The corrected file is written beside the old one and then renamed over it, so a failure
    // while writing leaves the old file whole. On POSIX systems std::rename replaces an existing
    // file in one step, while QFile::rename would refuse to.
    const QString corrected = fileName + QStringLiteral(".new");
    QFile::remove(corrected); // left by a killed program
    WriteCorrected(fileName, changes, corrected);
    if (std::rename(QFile::encodeName(corrected).constData(), QFile::encodeName(fileName).constData()) != 0)
        throw EInOutError(QStringLiteral("%1: %2").arg(fileName, qt_error_string(errno)));
}

void WritePatient(const TDBPatient& patient, const QString& fileName)
{
    CorrectFile(fileName, ValuesOf(patient));
}

TDBPatient FindPatient(const TImageKeys& keys)
{
    TDBPatient patient;
    // A study UID leads to the patient through the study's own row, which is surer than name and
    // ID. Without one, the first patient who fits the keys is taken. EAbort is raised when there
    // is none.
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
    // Looks for the study under the patient in the keys first. If he doesn't have it, it may have
    // been moved while it was open, so studies with this UID are searched whoever owns them. Those
    // known not to have been his are struck out, and just one must be left: if of studies 4 and 9
    // only 4 is ruled out, 9 is the answer; if neither is, there is none.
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
    const ImageDatabase database = FindDatabase(connection->GetDatabaseName());
    if (keys.patient) // nothing speaks against a study that has no images yet
        std::erase_if(found,
            [&](int id) { return !WasStudyOf(id, *keys.patient, database, connection).value_or(true); });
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
    // Leaves out the patient who is being edited, or he would be found as his own double.
    filter.Add(QStringLiteral("id <> %1"), exceptID);
    TSqlQuery query(GetConnection(), QStringLiteral("SELECT FIRST 1 id FROM dicpat") + filter.Where());
    return filter.BindTo(query).ExecFirst();
}

std::optional<QString> FindOwnerOfID(const QString& patientID, int exceptID)
{
    TSqlFilter filter;
    filter.AddText(QStringLiteral("tag00100020"), patientID, Wildcards::None);
    filter.Add(QStringLiteral("id <> %1"), exceptID);
    TSqlQuery query(GetConnection(), QStringLiteral("SELECT tag00100010 FROM dicpat") + filter.Where());
    // Compares only the first two parts of a name, in upper case: "Doe^John^M" and "DOE^JOHN" both
    // become "DOE^JOHN" and count as one owner. As soon as two names differ in these parts, the
    // answer is empty, just as when nobody has the ID. Otherwise it is the name read last, in
    // full.
    const auto plain = [](const QString& name) { return DbUpper(name.section(u'^', 0, 1)); };
    std::optional<QString> owner;
    for (filter.BindTo(query).Exec(); query.Next();) {
        const QString name = query.GetText(0);
        if (owner && plain(*owner) != plain(name))
            return {};
        owner = name;
    }
    return owner;
}

int CountOnDiscs(const TSqlFilter& images, const ImageDatabase& database)
{
    TSqlFilter filter = images;
    filter.Add(QStringLiteral("inst.archivestatus >= 80"));
    TSqlQuery query(GetConnection(database.file),
        QStringLiteral("SELECT COUNT(*)") + JoinedTables(ImageLevel::Image) + filter.Where());
    return filter.BindTo(query).ExecFirst() ? query.GetInt(0) : 0;
}

QStringList FindReceivers(const TSqlFilter& studies, const ImageDatabase& database)
{
    const IConnection connection = GetConnection(database.file);
    QStringList stations;
    const std::vector<SentStudy> corrected = FindStudies(connection, studies);
    for (const SentStudy& study : corrected) {
        TSqlFilter ofPatient;
        AddPatient(ofPatient, study.patient);
        // True when the patient has studies besides the corrected ones: with three in all and one
        // corrected, 3 > 1. Then a job for a picture may belong to another study and is left out.
        const bool hasOthers = std::ssize(FindStudies(connection, ofPatient))
            > std::ranges::count(corrected, study.patient, &SentStudy::patient);
        const auto find = [&](const QString& condition) {
            TSqlFilter jobs = JobsOf(study);
            if (hasOthers) // pictures don't tell of which study they are
                LeaveOutFiles(jobs);
            // Neither by mail nor anonymously.
            jobs.Add(QStringLiteral("BIN_AND(COALESCE(protocol, 0), 1 + 16 + 32) = 0"));
            jobs.Add(condition);
            TSqlQuery query(
                connection, QStringLiteral("SELECT DISTINCT aetitle FROM dicsendjob") + jobs.Where());
            QStringList found;
            for (jobs.BindTo(query).Exec(); query.Next();)
                found << query.GetText(0);
            return found;
        };
        // Stations with a waiting job for everything, not just a series or an image, will get the
        // corrected images anyway. They are left out for this study, but can still be listed
        // because of another one.
        const QStringList again =
            find(QStringLiteral("status IN ('Pending', 'Sending') AND COALESCE(seriesuid, '') = '' AND "
                                "COALESCE(instanceuid, '') = ''"));
        for (const QString& station : find(QStringLiteral("status = 'Finished'")))
            if (!again.contains(station))
                stations << station;
    }
    stations.removeDuplicates();
    stations.sort();
    return stations;
}

bool ChangesFiles(const TDBPatient& before, const TDBPatient& now)
{
    // Uses the same comparison that ChangePatient uses for its task, so the answer agrees with
    // whether files would be rewritten there.
    return !Differences(before, now).empty();
}

bool ChangesFiles(const TDBStudy& before, const TDBStudy& now)
{
    return !Differences(before, now).empty();
}
