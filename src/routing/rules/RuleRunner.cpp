#include "routing/rules/RuleRunner.h"

#include "database/connection/FixedConnectionPool.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/services/Log.h"
#include "frame/config/exchange/AutoroutingConfig.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "platform/DataFolder.h"
#include "platform/NetworkAdapter.h"
#include "platform/ProgramLock.h"
#include "routing/Databases.h"
#include "routing/OwnRows.h"
#include "routing/Pause.h"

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
            series.insert(image.record.seriesDBID);
        } catch (const Exception& error) {
            LogWarning(kSource, error.Message());
        }
    }
    return headers;
}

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
        .Bind("mac", GetMACAddressText())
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

// False when its patient was corrected since it was read.
bool RemoveTask(const IConnection& connection, int id, const TImageKeys& study)
{
    TSqlQuery remove(
        connection, "DELETE FROM routing WHERE id = :id AND patientname = :name AND patientid = :patient");
    remove.Bind("id", id).Bind("name", study.GetPatientName()).Bind("patient", study.GetPatientID());
    return remove.Exec() == 1;
}

void NoteRulesCheck()
{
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
    const auto begin = std::chrono::steady_clock::now() + m_times.copyDelay;
    m_copier = std::make_unique<TWorker<Task>>(
        QStringLiteral("RoutingCopy"),
        [this, begin](const Task& task, const std::stop_token& stop) {
            Pause(stop,
                std::chrono::duration_cast<std::chrono::milliseconds>(
                    begin - std::chrono::steady_clock::now()));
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
    m_thread.request_stop();
    m_thread.join();
    m_copier.reset();
    m_waiting.clear();
}

void TRuleRunner::Run(std::stop_token stop)
{
    PrepareWorkerThread(QStringLiteral("Routing"), WorkerPriority::Low);
    QLockFile lock(DataPath(QStringLiteral("RoutingRules.lock"))); // one program is enough
    QString fault;
    for (; !stop.stop_requested(); Pause(stop, m_times.look)) {
        if (!lock.isLocked() && !TryProgramLock(lock))
            continue;
        try {
            const ImageDatabase database = FoldersOf(MultiDatabaseConfig().GetStandardDatabase());
            ApplyRules(database);
            StartTasks(database, stop);
            fault.clear();
        } catch (const Exception& error) {
            // When another workstation changes the same rows, the next look finds them as they are then.
            const auto* database = dynamic_cast<const EDataBaseError*>(&error);
            const bool isPassing = database && database->IsConflict();
            if (std::exchange(fault, error.Message()) != error.Message())
                LogMessage({}, kSource, error.Message(), isPassing ? LogLevel::Information : LogLevel::Error);
        }
    }
}

void TRuleRunner::ApplyRules(const ImageDatabase& database)
{
    const std::vector<TArrivedStudies::Study> studies = m_arrived.FindComplete(database.file);
    if (studies.empty())
        return;
    if (!QFileInfo(database.pictures).isDir()) // on a server that is away: the notes stay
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
    std::vector<Task> tasks;
    while (rows.Next())
        tasks.push_back({rows.GetInt(0), ReadAction(rows.GetText(5), rows.GetText(6)),
            {database,
                {.patient = PatientIdentity{.id = rows.GetText(2), .name = rows.GetText(1)},
                    .studyInstanceUID = rows.GetText(3)},
                rows.GetText(4), rows.GetDateTime(7).date()}});

    for (const Task& task : tasks) {
        const ActionKind* kind = FindActionKind(task.action.type);
        if (kind && kind->isCopy) {
            if (IsDue(task.id))
                m_copier->Enqueue(task);
            continue;
        }
        // Both or neither: a study that was queued isn't queued again.
        TSqlTransaction transaction(connection);
        if (!RemoveTask(connection, task.id, task.study.keys))
            continue;
        try {
            LogStart(task.action);
            if (kind)
                kind->run(task.action, task.study, connection, stop);
        } catch (const EDataBaseError&) {
            throw;
        } catch (const EViewerDB&) {
            throw;
        } catch (const EConnPoolException&) {
            throw;
        } catch (const Exception& error) { // the study is gone, or the rule is wrong
            LogError(kSource, error.Message());
        }
        transaction.Commit();
    }
}

void TRuleRunner::Copy(const Task& task, const std::stop_token& stop)
{
    try {
        LogStart(task.action);
        FindActionKind(task.action.type)->run(task.action, task.study, nullptr, stop);
        if (!RemoveTask(GetConnection(task.study.database.file), task.id, task.study.keys))
            Repeat(task.id);
    } catch (const Exception& error) {
        if (!stop.stop_requested())
            LogError(kSource, error.Message());
        Postpone(task.id);
    }
}

bool TRuleRunner::IsDue(int task)
{
    const std::lock_guard lock(m_mutex);
    Waiting& waiting = m_waiting[task];
    if (waiting.isRunning || std::chrono::steady_clock::now() < waiting.next)
        return false;
    waiting.isRunning = true;
    return true;
}

// The patient was corrected while his study was copied: it is copied again under the new name.
void TRuleRunner::Repeat(int task)
{
    const std::lock_guard lock(m_mutex);
    m_waiting.erase(task);
}

// The folder or the database may come back.
void TRuleRunner::Postpone(int task)
{
    const std::lock_guard lock(m_mutex);
    Waiting& waiting = m_waiting[task];
    waiting.isRunning = false;
    waiting.next =
        std::chrono::steady_clock::now() + std::min(1min * (1 << std::min(waiting.tries++, 6)), 60min);
}
