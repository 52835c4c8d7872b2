// How long the send queue's window holds the main thread up while it shows many finished jobs.
#include "../tests/support/ScopedService.h"
#include "../tests/support/TestApplication.h"
#include "browser/queue/ViewerSendQueueForm.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/connection/Schema.h"
#include "database/connection/SqlQuery.h"
#include "frame/config/folders/DatabasePreferences.h"

#include <QApplication>
#include <QElapsedTimer>
#include <QTemporaryDir>
#include <QTreeView>

#include <benchmark/benchmark.h>

namespace {

// Shows a queue of 10,000 finished jobs and reports the longest time that a single event kept the
// main thread. TimedApplication measures events as Qt delivers them, and ShowManyJobs clears its
// record before each of two periods and reads it afterwards. The database is filled and made known
// to the preferences before the window is created. The benchmark's own time says little, since the
// periods have fixed lengths; the two counters are the result.
constexpr int kJobs = 10000;

// Remembers the longest event.
class TimedApplication : public QApplication
{
public:
    using QApplication::QApplication;

    // Events that are sent while another is handled count in the time of the outer one too, which
    // is right for a measure of how long the thread is held up.
    bool notify(QObject* receiver, QEvent* event) override
    {
        QElapsedTimer timer;
        timer.start();
        const bool result = QApplication::notify(receiver, event);
        longest = std::max(longest, timer.nsecsElapsed());
        return result;
    }
    qint64 longest = 0; // ns
};

void FillDatabase(const QString& file)
{
    CreateDatabaseFile(file);
    const auto connection = std::make_shared<TViewerDM2>(file, DatabaseAccount());
    EnsureSchema(connection);
    TSqlTransaction transaction(connection);
    TSqlQuery jobs(connection,
        "INSERT INTO dicsendjob (aetitle, status, priority, created, sended, patientname, patientid, "
        "studyuid, instances, protocol) VALUES ('PACS', 'Finished', 'MED', LOCALTIMESTAMP, LOCALTIMESTAMP, "
        ":name, :number, '1.2.3', 100, 0)");
    // All jobs are alike but for name and number, and one transaction holds them, so that filling
    // doesn't wait for 10,000 commits.
    for (int i = 0; i < kJobs; ++i)
        jobs.Bind("name", QStringLiteral("Doe^Jane%1").arg(i)).Bind("number", i).Exec();
    transaction.Commit();
}

void ShowManyJobs(benchmark::State& state)
{
    const QTemporaryDir folder;
    const ScopedService<IApplication> application(std::make_shared<TestApplication>(folder.path()));
    const QString file = folder.filePath(QStringLiteral("DB/ViewerDB.gdb"));
    QDir(folder.path()).mkpath(QStringLiteral("DB"));
    FillDatabase(file);
    DBPreferences().DBFile = file;

    // The cast holds because main() creates the application as a TimedApplication.
    auto& events = static_cast<TimedApplication&>(*qApp);
    TViewerSendQueueForm form;
    form.show();
    // The events that the showing has already queued are handled here, before the first period
    // begins and clears the record.
    QCoreApplication::processEvents();
    const auto run = [&](int milliseconds) {
        events.longest = 0;
        // The timer is invalid at first, which lets the loop in; it starts in the first pass.
        for (QElapsedTimer timer; !timer.isValid() || timer.elapsed() < milliseconds;) {
            if (!timer.isValid())
                timer.start();
            // The limit of 10 ms lets the loop look at its clock again when events keep coming. It
            // doesn't interrupt an event, so a long one is still measured in full.
            QCoreApplication::processEvents(QEventLoop::AllEvents, 10);
        }
        return double(events.longest) / 1e6;
    };
    for (auto _ : state) {
        // The filling of the list falls into the first period if it starts with the window; the
        // second shows what goes on while the window stays open.
        state.counters["first_ms"] = run(2500);
        state.counters["later_ms"] = run(4000);
    }
    // The window may spread the jobs over several lists, so their rows are added up.
    int rows = 0;
    for (const QTreeView* list : form.findChildren<QTreeView*>())
        rows += list->model()->rowCount();
    if (rows != kJobs)
        state.SkipWithError("jobs are missing");
}
BENCHMARK(ShowManyJobs)->Iterations(1)->Unit(benchmark::kMillisecond)->UseRealTime();

}

int main(int argc, char* argv[])
{
    const TimedApplication application(argc, argv);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
