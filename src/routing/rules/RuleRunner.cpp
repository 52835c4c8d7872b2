/*
 * Applies the routing rules to studies that have arrived and carries out the resulting tasks,
 * which wait as rows of the routing table. One thread looks again and again: it follows changes of
 * the rules, turns arrived studies into tasks and starts those that are due. Copying goes to a
 * second worker, so that it doesn't hold up the looks; other actions run at once, inside the
 * transaction that removes their row. Edits, tries and faults already told are shared between
 * threads and guarded by m_mutex.
 */
#include "routing/rules/RuleRunner.h"

#include "database/connection/FixedConnectionPool.h"
#include "database/store/PictureFolder.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "platform/NetworkAdapter.h"
#include "platform/ProgramLock.h"
#include "routing/OwnRows.h"
#include "routing/Patience.h"
#include "routing/Pause.h"
#include "routing/rules/RuleChanges.h"

#include <QFileInfo>

namespace {

using namespace std::chrono_literals;

const QString kSource = QStringLiteral("Autorouting");

// The first image of each series that can be read: conditions ask for what all images of a series share.
std::vector<std::unique_ptr<TDicomObject>> ReadSeries(const ImageDatabase& database, const TImageKeys& study)
{
    std::vector<std::unique_ptr<TDicomObject>> headers;
    std::set<int> series;
    for (const FoundImage& image : FindImages(SelectByKeys(study, ImageLevel::Study), database)) {
        if (series.contains(image.record.seriesDBID))
            continue;
        const QString file = GetPaths().FindFullPath(image.file, false)->GetFullImagePath();
        if (file.isEmpty())
            continue;
        try {
            auto header = std::make_unique<TDicomObject>();
            header->LoadFromFile(file);
            headers.push_back(std::move(header));
            // The series is noted only after a successful load, so that its next image is tried
            // when this one can't be read.
            series.insert(image.record.seriesDBID);
        } catch (const std::exception& error) {
            LogWarning(kSource, QString::fromUtf8(error.what()));
        }
    }
    return headers;
}

// One image and one pair of titles that fit together are enough; without images or titles, no rule
// matches. Conditions that can't be parsed are logged and count as no match, so that the other
// rules are still applied.
bool IsMatch(const RoutingRuleTexts& rule, const std::vector<std::unique_ptr<TDicomObject>>& headers,
    const std::vector<AssociationTitles>& titles)
{
    try {
        const Constraint constraint = ParseConstraint(rule.constraint);
        return std::ranges::any_of(headers, [&](const auto& header) {
            return std::ranges::any_of(titles,
                [&](const AssociationTitles& pair) { return Matches(constraint, header->Data(), pair); });
        });
    } catch (const Exception& error) {
        LogError(kSource, rule.name + QStringLiteral(": ") + error.Message());
        return false;
    }
}

void AddTask(const IConnection& connection, const TImageKeys& study, const QString& rule,
    const RoutingActionTexts& action)
{
    TSqlQuery(connection,
        "INSERT INTO routing (mac, patientname, patientid, studyuid, rulename, actiontype, actiondata) "
        "VALUES (:mac, :name, :patientid, :study, :rule, :type, :data)")
        .Bind("mac", GetOwnerTexts().first())
        .Bind("name", study.GetPatientName())
        .Bind("patientid", study.GetPatientID())
        .Bind("study", study.studyInstanceUID)
        .Bind("rule", CutText(rule, 255))
        .Bind("type", action.type)
        .Bind("data", action.data)
        .Exec();
}

void LogStart(const RoutingAction& action)
{
    LogMessage({}, kSource, QStringLiteral("Executing: ") + ToText(Describe(action)), LogLevel::Information);
}

// The answer is false when the patient or the rule of the task was corrected since it was read.
bool RemoveTask(const IConnection& connection, int id, const TImageKeys& study, const QString& data)
{
    // Patient and data are compared as they were read, so a row changed meanwhile is not deleted.
    // A NULL in actiondata is compared as an empty text.
    TSqlQuery remove(connection,
        "DELETE FROM routing WHERE id = :id AND patientname = :name AND patientid = :patient "
        "AND COALESCE(actiondata, '') = :data");
    remove.Bind("id", id)
        .Bind("name", study.GetPatientName())
        .Bind("patient", study.GetPatientID())
        .Bind("data", data);
    return remove.Exec() == 1;
}

struct WaitingAction
{
    int id = 0;
    RuleAction action;
};

std::vector<WaitingAction> FindWaitingActions(const IConnection& connection, const QString& databaseFile)
{
    TSqlFilter filter;
    // In SQL this leaves out rows with NULL as well as those with an empty type.
    filter.Add(QStringLiteral("actiontype <> ''"));
    AddOwnRows(filter, databaseFile);
    TSqlQuery rows(connection,
        QStringLiteral("SELECT id, rulename, actiontype, actiondata FROM routing") + filter.Where());
    filter.BindTo(rows).Exec();
    std::vector<WaitingAction> waiting;
    while (rows.Next())
        waiting.push_back({rows.GetInt(0), {rows.GetText(1), {rows.GetText(2), rows.GetText(3)}}});
    return waiting;
}

// Nothing as the new action means that it was deleted from the rules, and its task goes with it.
void ChangeTask(const IConnection& connection, int id, const std::optional<RuleAction>& now)
{
    if (!now) {
        TSqlQuery(connection, "DELETE FROM routing WHERE id = :id").Bind("id", id).Exec();
        return;
    }
    TSqlQuery(connection,
        "UPDATE routing SET rulename = :rule, actiontype = :type, actiondata = :data WHERE id = :id")
        .Bind("rule", CutText(now->rule, 255))
        .Bind("type", now->action.type)
        .Bind("data", now->action.data)
        .Bind("id", id)
        .Exec();
}

void NoteRulesCheck()
{
    // The configuration is written in the main thread. The exception is caught in there, since the
    // caller's handlers don't cover that thread; a failed note is only a warning.
    RunInMainThread([] {
        try {
            AutoroutingConfig().WriteStringValue(QStringLiteral("AUTOROUTING_GENERAL"),
                QStringLiteral("LastAutoroutingrulesCheck"),
                QDateTime::currentDateTime().toString(QStringLiteral("yyyy-MM-dd HH:mm:ss")));
        } catch (const Exception& error) {
            LogWarning(kSource, error.Message());
        }
    });
}

}

void TRuleRunner::Start()
{
    if (m_thread.joinable())
        return;
    // The rules are taken before attaching, as the state with which ConfigurationChanged compares
    // the first edit. The start time and the copier must also be there before the thread that uses
    // them.
    m_rules = AutoroutingConfig().Rules;
    m_configuration = AutoroutingConfig().Attach(this);
    m_begin = std::chrono::steady_clock::now() + m_times.copyDelay;
    m_copier = std::make_unique<TWorker<Task>>(
        QStringLiteral("RoutingCopy"),
        [this](const Task& task, const std::stop_token& stop) {
            // Nothing is copied before m_begin. If the program stops during this pause, the task
            // is skipped and its row stays for the next start.
            Pause(stop,
                std::chrono::duration_cast<std::chrono::milliseconds>(
                    m_begin - std::chrono::steady_clock::now()));
            if (!stop.stop_requested())
                Copy(task, stop);
        },
        WorkerPriority::Low);
    m_thread = std::jthread([this](std::stop_token stop) { Run(std::move(stop)); });
}

void TRuleRunner::Stop()
{
    if (!m_thread.joinable())
        return;
    // The order matters: first no more edits come in, then the thread ends after a last look at
    // those noted. The copier goes after it, because the thread hands it tasks, and m_waiting
    // last, because both use it.
    m_configuration.End();
    m_thread.request_stop();
    m_thread.join();
    m_copier.reset();
    m_waiting.clear();
}

void TRuleRunner::ConfigurationChanged(TConfigBase& /*sender*/, const QString& /*key*/)
{
    const std::lock_guard lock(m_mutex);
    // Each change is kept as a pair of old and new rules, so that the thread can follow several
    // edits one after the other. A change elsewhere in the configuration leaves the rules equal
    // and adds nothing.
    const Rules before = std::exchange(m_rules, AutoroutingConfig().Rules);
    if (before != m_rules)
        m_edits.emplace_back(before, m_rules);
}

void TRuleRunner::Run(std::stop_token stop)
{
    PrepareWorkerThread(QStringLiteral("Routing"), WorkerPriority::Low);
    QLockFile lock(MachineLockFile(QStringLiteral("RoutingRules"))); // one program is enough
    QString fault;
    // At the end, the last edits are still followed: the next start doesn't know of them.
    for (bool isLast = false; !isLast; Pause(stop, m_times.look)) {
        // Read before the work, so a stop that comes during a look still brings one more full pass
        // through FollowEdits.
        isLast = stop.stop_requested();
        try {
            const ImageDatabase database = FoldersOf(MultiDatabaseConfig().GetStandardDatabase());
            // Edits are followed before tasks are started, so that a task doesn't run with an
            // action that the user has already changed or deleted.
            FollowFile();
            FollowEdits(database);
            if (isLast || !IsOurTurn(lock))
                continue;
            ApplyRules(database);
            StartTasks(database, stop);
            fault.clear();
        } catch (const std::exception& error) {
            // When another workstation changes the same rows, the next look finds them as they are then.
            const auto* database = dynamic_cast<const EDataBaseError*>(&error);
            const bool isPassing = database && database->IsConflict();
            const QString text = QString::fromUtf8(error.what());
            // A fault that repeats at each look is logged once; it is logged again only after
            // another fault or after a look that got through.
            if (std::exchange(fault, text) != text)
                LogMessage({}, kSource, text, isPassing ? LogLevel::Information : LogLevel::Error);
        }
    }
}

// Another program on the same data folder may have changed the rules. What the user is editing here is joined
// with them when he saves it.
void TRuleRunner::FollowFile()
{
    const QFileInfo file(AutoroutingConfig().GetDefaultDataFile());
    const std::pair now(file.lastModified(), file.size());
    if (now != m_file) {
        try {
            m_saved = AutoroutingConfig().FindSavedRules();
            // Set only after the rules were read, so that a failed attempt doesn't count as having
            // seen the file.
            m_file = now;
        } catch (const Exception&) { // the next look tries again
        }
    }
    // Compared at every look, not only when the file has changed: a load put off while the user
    // was editing is made up for later. After a save from here both sides are equal, and nothing
    // is loaded.
    if (m_saved && *m_saved != AutoroutingConfig().Rules.Get())
        RunInMainThread([] {
            if (AutoroutingConfig().IsEditing())
                return;
            if (const QString error = AutoroutingConfig().Load(); !error.isEmpty())
                LogWarning(kSource, error);
        });
}

void TRuleRunner::FollowEdits(const ImageDatabase& database)
{
    std::vector<std::pair<Rules, Rules>> edits;
    {
        const std::lock_guard lock(m_mutex);
        // The edits are copied, so that the lock isn't held during the work on the database. They
        // stay in the list until the commit; if the database fails, the next look follows them
        // again.
        edits = m_edits;
    }
    if (edits.empty())
        return;
    const IConnection connection = GetConnection(database.file);
    TSqlTransaction transaction(connection);
    std::vector<int> changed;
    for (const auto& [id, action] : FindWaitingActions(connection, database.file)) {
        std::optional<RuleAction> now = action;
        // The edits are applied in their order, each to the result of the one before. With A
        // changed to B and then B to C, a task for A ends as C; once it is deleted, later edits
        // don't bring it back.
        for (const auto& [before, after] : edits)
            if (now)
                now = FollowAction(*now, before, after);
        if (now == action)
            continue;
        ChangeTask(connection, id, now);
        changed.push_back(id);
    }
    transaction.Commit();
    const std::lock_guard lock(m_mutex);
    // Only the edits followed here are removed; those that arrived meanwhile stand behind them and
    // stay.
    m_edits.erase(m_edits.begin(), m_edits.begin() + std::ssize(edits));
    // After an edit, a fault that was already told may be told once more, and changed tasks
    // needn't wait for the end of their pause.
    m_told.clear();
    for (const int id : changed)
        if (const auto waiting = m_waiting.find(id); waiting != m_waiting.end())
            waiting->second.next = {};
}

void TRuleRunner::ApplyRules(const ImageDatabase& database)
{
    const std::vector<TArrivedStudies::Study> studies = m_arrived.FindComplete(database.file);
    if (studies.empty())
        return;
    // While the disk or server of the images is away, the notes of the studies stay.
    if (!QFileInfo(database.pictures).isDir() || IsPictureFolderMissing(database.pictures))
        throw EAbort(QStringLiteral("The images in %1 can't be read.").arg(database.pictures));
    for (const TArrivedStudies::Study& study : studies)
        ApplyRules(database, study);
    NoteRulesCheck();
}

void TRuleRunner::ApplyRules(const ImageDatabase& database, const TArrivedStudies::Study& study)
{
    const auto headers = ReadSeries(database, study.keys);
    const std::vector<RoutingRuleTexts> rules = AutoroutingConfig().Rules;
    const IConnection connection = GetConnection(database.file);
    TSqlTransaction transaction(connection);
    for (const RoutingRuleTexts& rule : rules)
        if (rule.active && IsMatch(rule, headers, study.titles))
            for (const RoutingActionTexts& action : rule.actions)
                AddTask(connection, study.keys, rule.name, action);
    // The new tasks and the taking of the arrival are committed together. If the study can't be
    // taken, the tasks aren't committed either, and it isn't routed twice. A study that matches no
    // rule is taken too.
    if (m_arrived.Take(study, connection))
        transaction.Commit();
}

void TRuleRunner::StartTasks(const ImageDatabase& database, const std::stop_token& stop)
{
    TSqlFilter filter;
    filter.Add(QStringLiteral("actiontype <> ''"));
    AddOwnRows(filter, database.file);
    const IConnection connection = GetConnection(database.file);
    TSqlQuery rows(connection,
        QStringLiteral("SELECT id, patientname, patientid, studyuid, rulename, actiontype, actiondata, "
                       "insertdate FROM routing")
            + filter.Where() + QStringLiteral(" ORDER BY insertdate, id"));
    filter.BindTo(rows).Exec();
    // All rows are read before the first one is removed. The data is kept as stored beside the
    // parsed action, because RemoveTask compares it.
    std::vector<Task> tasks;
    while (rows.Next())
        tasks.push_back({rows.GetInt(0), rows.GetText(6), ReadAction(rows.GetText(5), rows.GetText(6)),
            {database,
                {.patient = PatientIdentity{.id = rows.GetText(2), .name = rows.GetText(1)},
                    .studyInstanceUID = rows.GetText(3)},
                rows.GetText(4), rows.GetDateTime(7).date()},
            rows.GetDateTime(7)});

    const Rules rules = AutoroutingConfig().Rules;
    for (const Task& task : tasks) {
        const auto rule = std::ranges::find(rules, task.study.rule, &RoutingRuleTexts::name);
        // Tasks of an inactive rule wait until it is active again. A task whose rule isn't found
        // still runs, since its row holds all of the action.
        if ((rule != rules.end() && !rule->active) || IsPostponed(task.id))
            continue;
        const ActionKind* kind = FindActionKind(task.action.type);
        if (kind && kind->isCopy) {
            // IsDue also marks the task as running, so that the next look doesn't enqueue it a
            // second time. Its row stays until Copy has finished.
            if (IsDue(task.id))
                m_copier->Enqueue(task);
            continue;
        }
        // One transaction removes the task and queues the study, so that it is never queued twice.
        TSqlTransaction transaction(connection);
        if (!RemoveTask(connection, task.id, task.study.keys, task.data))
            continue;
        try {
            LogStart(task.action);
            if (kind)
                kind->run(task.action, task.study, connection, stop);
        } catch (const EDataBaseError&) {
            // Faults of the database end this look and leave the row uncommitted for the next one.
            // These handlers must come before the one for Exception, which gives the task up.
            throw;
        } catch (const EViewerDB&) {
            throw;
        } catch (const EConnPoolException&) {
            throw;
        } catch (const ERuleToCorrect& fault) {
            TellUser(fault.Message());
            Postpone(task.id);
            // Leaves without a commit, so the task stays and is tried again after its pause.
            continue;
        } catch (const Exception& error) { // the study is gone, or the rule is wrong
            LogError(kSource, error.Message());
        }
        // Also reached after a logged fault and for an unknown type of action: such tasks are
        // removed, not repeated.
        transaction.Commit();
    }
}

void TRuleRunner::Copy(const Task& task, const std::stop_token& stop)
{
    try {
        LogStart(task.action);
        RoutedStudy study = task.study;
        // Tells the action whether it may put the study off when images are missing.
        study.mayWait = MayWait(task);
        QString leftOut;
        try {
            FindActionKind(task.action.type)->run(task.action, study, nullptr, stop);
        } catch (const EImagesLeftOut& images) {
            leftOut = images.Message();
        }
        // The row goes only after the copying, so an interrupted copy is started again. If the row
        // no longer fits, the task was corrected meanwhile, and images left out aren't reported,
        // because it is repeated.
        if (!RemoveTask(GetConnection(task.study.database.file), task.id, task.study.keys, task.data))
            Repeat(task.id);
        else if (!leftOut.isEmpty())
            TellUser(leftOut);
    } catch (const ERuleToCorrect& fault) {
        TellUser(fault.Message());
        Postpone(task.id);
    } catch (const std::exception& error) {
        // A fault after a stop request may come from the interruption itself and isn't logged.
        if (!stop.stop_requested())
            LogError(kSource, QString::fromUtf8(error.what()));
        Postpone(task.id, dynamic_cast<const EImagesAbsent*>(&error));
    }
}

// The user is told once, however many studies wait, and not while the program starts: the next try comes
// soon.
void TRuleRunner::TellUser(const QString& fault)
{
    if (std::chrono::steady_clock::now() < m_begin)
        return;
    {
        // The lock covers only the set; logging and the message happen outside it.
        const std::lock_guard lock(m_mutex);
        if (!m_told.insert(fault).second)
            return;
    }
    LogError(kSource, fault);
    RunInMainThread([fault] { ShowMessage(fault, MessageKind::Warning); });
}

// The program may just have been started, and the disks of the images a little later. Or the study has waited
// for something else until now.
bool TRuleRunner::MayWait(const Task& task)
{
    const std::lock_guard lock(m_mutex);
    // This try is counted in: it may wait if fewer than kUsualTries would have failed for absent
    // images, or if the task is younger than kPatience.
    return m_waiting[task.id].triesWithoutImages + 1 < kUsualTries
        || task.begin.addDuration(kPatience) > QDateTime::currentDateTime();
}

bool TRuleRunner::IsPostponed(int task)
{
    const std::lock_guard lock(m_mutex);
    const auto waiting = m_waiting.find(task);
    return waiting != m_waiting.end() && std::chrono::steady_clock::now() < waiting->second.next;
}

// Testing and marking happen under one lock. The mark stays until Postpone or Repeat takes it
// away, or Stop clears the list.
bool TRuleRunner::IsDue(int task)
{
    const std::lock_guard lock(m_mutex);
    Waiting& waiting = m_waiting[task];
    if (waiting.isRunning || std::chrono::steady_clock::now() < waiting.next)
        return false;
    waiting.isRunning = true;
    return true;
}

// When the patient or the rule was corrected while the study was copied, it is copied again.
void TRuleRunner::Repeat(int task)
{
    const std::lock_guard lock(m_mutex);
    // Without an entry the task is neither running nor paused, so the next look enqueues it with
    // its corrected values and a fresh count of tries.
    m_waiting.erase(task);
}

// The next try comes later: the folder or the database may be there by then.
void TRuleRunner::Postpone(int task, bool areImagesAbsent)
{
    const std::lock_guard lock(m_mutex);
    Waiting& waiting = m_waiting[task];
    waiting.isRunning = false;
    // Counts only tries in a row that failed for absent images; another fault sets it back to 0.
    // The count of all tries goes on and determines the length of the pause.
    waiting.triesWithoutImages = areImagesAbsent ? waiting.triesWithoutImages + 1 : 0;
    waiting.next = std::chrono::steady_clock::now() + PauseAfter(++waiting.tries) * m_times.pauseUnit;
}
