/*
 * Builds the task for an online archive run and starts such a run by itself once in each span of
 * scheduled hours. A timer calls Check every minute, which queues a stop token for the worker
 * thread, where Run does the archiving and leaves a line about the result in the configuration.
 * Check and Run share m_stop: outside the hours, or when archiving is switched off, Check uses it
 * to end a run.
 */
#include "browser/archive/ArchiveRuns.h"

#include "database/archive/ArchiveErrors.h"
#include "foundation/services/Log.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/config/folders/MultiDatabaseConfig.h"

OnlineArchiveTask MakeOnlineArchiveTask(const ImageDatabase& database)
{
    const auto archive = OnlineArchiveConfig().GetActiveArchive();
    if (!archive)
        throw EArchiveException(QStringLiteral("No Archive specified for online archiving."));
    return {.database = database, .archive = *archive, .minAgeInDays = OnlineArchiveConfig().MinAgeInDays};
}

// With 22:00 to 06:00 and now 02:00 on the 5th, today's span starts too late, but yesterday's runs
// from 22:00 on the 4th to 06:00 on the 5th, so the 4th at 22:00 is returned. Equal times give a
// span of 24 hours.
std::optional<QDateTime> FindNightBegin(const QDateTime& now, QTime start, QTime end)
{
    for (const int daysAgo : {0, 1}) {
        const QDate day = now.date().addDays(-daysAgo);
        const QDateTime begin(day, start);
        const QDateTime until(start < end ? day : day.addDays(1), end);
        if (now >= begin && now < until)
            return begin;
    }
    return {};
}

void TNightlyArchive::Start()
{
    constexpr std::chrono::minutes kInterval(1);
    m_worker = std::make_unique<TWorker<std::stop_token>>(
        QStringLiteral("NightlyArchive"), [this](const std::stop_token& stop, std::stop_token) { Run(stop); },
        WorkerPriority::Low);
    m_timer = std::make_unique<QTimer>();
    m_timer->callOnTimeout([this] { Check(); });
    m_timer->start(kInterval);
}

void TNightlyArchive::Stop()
{
    // The timer goes first, so that no Check can reach the worker after it is gone.
    m_timer.reset();
    m_stop.request_stop();
    m_worker.reset();
}

void TNightlyArchive::Check()
{
    const TOnlineArchiveConfig& config = OnlineArchiveConfig();
    const auto begin =
        FindNightBegin(QDateTime::currentDateTime(), config.ScheduledStart, config.ScheduledEnd);
    if (!begin || !config.Active) {
        m_stop.request_stop();
        return;
    }
    // While the worker is busy m_lastBegin stays as it is, so the next minute tries again. Once
    // queued, a run isn't repeated in the same hours, even if it fails.
    if (m_lastBegin == *begin || !m_worker->IsIdle())
        return;
    m_lastBegin = *begin;
    m_stop = {};
    m_worker->Enqueue(m_stop.get_token());
}

void TNightlyArchive::Run(const std::stop_token& stop) const
{
    QString result;
    try {
        const TDatabaseItem own = MultiDatabaseConfig().GetStandardDatabase();
        OnlineArchiveTask task =
            MakeOnlineArchiveTask({own.databaseFilepath, PicturesOf(own), SmallPicsOf(own)});
        task.isScheduled = true;
        const OnlineArchiveResult run = RunOnlineArchive(task, stop);
        result = QStringLiteral("%1 images moved, %2 failed").arg(run.moved).arg(run.failed);
        if (run.isFull)
            result += QStringLiteral(", the archive is full");
        if (run.isShared)
            result += QStringLiteral(". ") + Text(text::ArchiveIsForOneDatabase);
    } catch (const Exception& error) {
        LogMessage({}, QStringLiteral("OnlineArchive"), error.Message(), LogLevel::Error);
        // Only the first line of the message fits the one-line info; the log above has all of it.
        result = error.Message().section(u'\n', 0, 0);
    }
    const QDateTime now = QDateTime::currentDateTime();
    const QString info =
        QStringLiteral("%1 %2: %3").arg(DateToDisplayText(now.date()), TimeToDisplayText(now.time()), result);
    RunInMainThread([info] {
        OnlineArchiveConfig().WriteStringValue(
            QStringLiteral("ONLINEARCHIVE_GENERAL"), QStringLiteral("LastScheduledInfo"), info);
    });
}
