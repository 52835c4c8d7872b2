// A patient's name is corrected in the files of a CT study, twice the size of which should take 10 seconds.
#include "CtSlices.h"
#include "database/correct/Corrections.h"

static void CorrectSlices(benchmark::State& state)
{
    EmptyStore database;
    {
        const QTemporaryDir sources;
        const auto target = database.store->OpenStore(database.application->GetDatabaseFile());
        for (const QString& file : WriteSlices(sources.path()))
            target->Store(file);
    }
    ::sync();
    TDBPatient before;
    before.LoadByNameAndID("Doe^Jane", "7");
    TDBPatient now = before;
    now.patientName = QString::fromUtf8("Müller^Jörg");
    for (auto _ : state)
        TCorrection().ChangePatient(before, now);
    state.SetItemsProcessed(state.iterations() * kSlices);
}

// Waits for the disk count.
BENCHMARK(CorrectSlices)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1);

int main(int argc, char* argv[])
{
    return MeasureStores(argc, argv);
}
