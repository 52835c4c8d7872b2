// A patient's name is corrected in the files of a CT study, twice the size of which should take 10 seconds.
// And what a correction costs beside the files, in an empty database and after years.
#include "CtSlices.h"
#include "ManyPatients.h"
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

// Edits a study and moves another one. The argument tells how many were sent.
static void CorrectRows(benchmark::State& state)
{
    EmptyStore database;
    const QString file = database.application->GetDatabaseFile();
    if (state.range(0) > 0) {
        GetConnectionPool().DropIdleConnections();
        QFile::remove(file);
        FillDatabase(file);
    }
    const IConnection connection = GetConnection(file);
    AddSendJobs(connection, int(state.range(0)), "Finished");
    int number = 0;
    for (auto _ : state) {
        state.PauseTiming();
        const QString id = QStringLiteral("new%1").arg(++number);
        TDBPatient patient;
        TDBPatient target;
        TDBStudy study;
        patient.patientName = target.patientName = QStringLiteral("Doe");
        patient.patientID = id;
        target.patientID = id + u'b';
        study.studyInstanceUID = QStringLiteral("1.3.%1").arg(number);
        target.Save(connection);
        TCorrection().AddStudy(patient, study);
        state.ResumeTiming();

        TDBStudy changed = study;
        changed.studyDescription = QStringLiteral("Knee");
        TCorrection().ChangeStudy(study, changed);
        TCorrection().MoveStudy(changed, target);
    }
}

// Waits for the disk count.
BENCHMARK(CorrectSlices)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1);
BENCHMARK(CorrectRows)->Unit(benchmark::kMillisecond)->UseRealTime()->Arg(0)->Arg(60000)->Iterations(5);

int main(int argc, char* argv[])
{
    return MeasureStores(argc, argv);
}
