// Patients and studies are found in a database that has seen many years.
#include "../tests/support/ScopedService.h"
#include "../tests/support/TestApplication.h"
#include "ManyPatients.h"
#include "database/store/ImageStore.h"
#include "foundation/dicom/Dataset.h"

#include <QCoreApplication>
#include <QTemporaryDir>

#include <benchmark/benchmark.h>

namespace {

void Find(
    benchmark::State& state, const char* level, const std::vector<std::pair<DicomTag, QString>>& conditions)
{
    TDataset request;
    request.SetString(tag::QueryRetrieveLevel, level);
    // In a DICOM query an empty value restricts nothing and asks for the field in the answer.
    for (const DicomTag tag :
        {tag::PatientName, tag::PatientID, tag::PatientBirthDate, tag::PatientSex, tag::StudyDate,
            tag::StudyTime, tag::StudyDescription, tag::AccessionNumber, tag::StudyInstanceUID})
        request.SetString(tag, {});
    request.Put(TElement::CreateFromString(tag::StudyFiles, {}, VR::LO));
    request.MakeSequence(tag::IconImageSequence);
    // Conditions come last, so that they replace the empty value of the same tag; set earlier,
    // they would be blanked. A tag outside the list, such as ModalitiesInStudy, is added.
    for (const auto& [tag, value] : conditions)
        request.SetString(tag, value);

    TImageStore store;
    int answers = 0;
    const auto find = store.CreateFind({});
    find->SetOnResponse([&answers](TDataset&, bool&) { ++answers; });
    for (auto _ : state)
        find->Execute(vkPatientStudyView, 0, request);
    // The count runs over all iterations, so it is divided: 150 answers in 3 iterations are
    // reported as 50.
    state.counters["answers"] = double(answers) / state.iterations();
}

}

// Braces do not shield commas from the preprocessor, so the conditions arrive as several arguments
// and __VA_ARGS__ joins them again.
#define FIND(name, ...)                                                                                      \
    BENCHMARK_CAPTURE(Find, name, __VA_ARGS__)->Unit(benchmark::kMillisecond)->UseRealTime()

FIND(StudiesByNamePrefix, "STUDY", {{tag::PatientName, "QXs%"}});
FIND(StudiesByShortPrefix, "STUDY", {{tag::PatientName, "Q%"}});
// The pattern starts with a wildcard, so it has no fixed beginning by which names could be looked
// up.
FIND(StudiesByFirstName, "STUDY", {{tag::PatientName, "%^4711%"}});
FIND(StudiesByPatientID, "STUDY", {{tag::PatientID, "4711"}});
FIND(StudiesOfADay, "STUDY", {{tag::StudyDate, "20200101"}});
FIND(StudiesOfAModality, "STUDY", {{tag::ModalitiesInStudy, "MR"}});
FIND(NewestStudies, "STUDY", {});
FIND(PatientsByNamePrefix, "PATIENT", {{tag::PatientName, "QXs%"}});

int main(int argc, char* argv[])
{
    const QTemporaryDir folder;
    qputenv("KORVU_DATA", folder.path().toUtf8());
    const QCoreApplication application(argc, argv);
    const auto folders = std::make_shared<TestApplication>(folder.path());
    const ScopedService<IApplication> service(folders);
    // The DB folder is made before the database is filled. This happens once for all benchmarks,
    // which only query it.
    QDir(folder.path()).mkpath("DB");
    FillDatabase(folders->GetDatabaseFile());
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    return 0;
}
