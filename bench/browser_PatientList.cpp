// From Enter to the rows on the screen.
#include "../tests/support/ScopedService.h"
#include "../tests/support/TestApplication.h"
#include "ManyPatients.h"
#include "browser/list/DataSelector.h"
#include "browser/query/FindSearchOptions.h"
#include "browser/sources/DatabaseSource.h"
#include "database/store/ImageStore.h"

#include <QApplication>
#include <QDir>
#include <QTemporaryDir>
#include <QTreeView>

#include <benchmark/benchmark.h>

namespace {

// Measures a search in a database of 200,000 studies, from the query to the painted list. main()
// fills the database once and registers the services that the source works with; the benchmarks
// then just read. List builds a browser outside of the measured time, and in each pass sends the
// query, handles events until the search is over and paints the tree at once. The number of rows
// is reported beside the time, as a time means little without it.
void List(benchmark::State& state, const TFindSearchOptions& options)
{
    BrowserLayout layout;
    layout.headers = DatabaseColumns();
    TDataSelector browser(QStringLiteral("Studies"), BrowserID::None, layout);
    browser.SetSource(std::make_shared<TDicomDBSource>());
    browser.resize(1160, 500);
    browser.show();
    for (auto _ : state) {
        browser.Query(MakeConditions(options, SearchTarget::Database));
        while (browser.GetRows().IsSearching())
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
        browser.findChild<QTreeView*>()->viewport()->repaint();
    }
    state.counters["rows"] = browser.GetRows().GetTopRowCount();
}

// The preprocessor splits the braces at their commas, so the options arrive as several arguments,
// and __VA_ARGS__ joins them again.
#define LIST(name, ...)                                                                                      \
    BENCHMARK_CAPTURE(List, name, TFindSearchOptions __VA_ARGS__)                                            \
        ->Unit(benchmark::kMillisecond)                                                                      \
        ->UseRealTime()

// ManyPatients.h gives names with AB to patients 26, 702 and so on, one in 676: that is 74 of the
// 50,000.
LIST(ByName, {.lastName = "Ab"});
// The first name in this database is "son^" followed by the patient's number, of which the part
// after the ^ counts.
LIST(ByNames, {.firstName = "47", .lastName = "A"});
LIST(Newest, {});

}

int main(int argc, char* argv[])
{
    const QTemporaryDir folder;
    qputenv("KORVU_DATA", folder.path().toUtf8());
    const QApplication application(argc, argv);
    const auto folders = std::make_shared<TestApplication>(folder.path());
    const ScopedService<IApplication> service(folders);
    const ScopedService<IDataBase> store(std::make_shared<TImageStore>());
    // The folder for the database has to be there before the file is made.
    QDir(folder.path()).mkpath("DB");
    FillDatabase(folders->GetDatabaseFile());
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    return 0;
}
