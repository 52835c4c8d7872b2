// What is asked of the database every second, for every study or by a click: in a small one, and after a year
// and a half at a clinic.
#include "CtSlices.h"
#include "ManyPatients.h"
#include "database/archive/ArchiveJob.h"
#include "foundation/dicom/Dataset.h"
#include "routing/queue/JobQueue.h"

namespace {

constexpr int kFewStudies = 2000;
constexpr int kWaitingJobs = 100;

// Where the databases of that many studies lie.
std::map<int, QString> folders;

void Fill(const QString& folder, int studies)
{
    const TestApplication application(folder);
    const QString file = application.GetDatabaseFile();
    // The folder of the database must exist before the file can be created in it.
    QDir().mkpath(QFileInfo(file).path());
    FillDatabase(file, studies);
    const IConnection connection = GetConnection(file);
    AddImages(connection);
    AddSendJobs(connection, studies * 3 / 10, "Finished");
    // The order matters: the statistics are made when there are finished jobs only (600 for 2,000
    // studies). The waiting ones come afterwards, so the database plans its queries without
    // knowing of them.
    UpdateStatistics(connection);
    AddSendJobs(connection, kWaitingJobs, "Pending");
    // The first disc: when the statistics were made, no image belonged to one.
    TSqlQuery(
        connection, "UPDATE dicinstance SET archivejobid = 1, archivestatus = 10 WHERE dicstudid = 1000")
        .Exec();
    folders[studies] = folder;
}

void FindDue(const QString& file)
{
    // This check and the ones below make a benchmark fail if its query finds the wrong rows,
    // instead of timing a search that comes back empty.
    if (FindDueJobs(file).size() != 1)
        throw Exception(QStringLiteral("One job is due."));
}

void ShowQueue(const QString& file)
{
    // The end of the range lies far beyond the number of jobs, so the list isn't cut off. The
    // expected 100 are the waiting jobs alone, without the finished ones.
    if (LoadJobs(file, {.last = 1 << 30}).size() != kWaitingJobs)
        throw Exception(QStringLiteral("Jobs are missing."));
}

void FindImagesForDisc(const QString& file)
{
    ArchiveJob job;
    job.id = 1;
    // Fill gave the images of study 1000 to job 1, and they are 24. That study exists in both
    // databases, as the smaller one has 2,000.
    if (FindJobImages(file, job, ImageState::Assigned).size() != 24)
        throw Exception(QStringLiteral("Images are missing."));
}

void SaveComment(const QString&)
{
    // These keys have to name a series that the filled database contains, at either size. From the
    // second iteration on the same comment is written over itself.
    const TImageKeys series{.patient = PatientIdentity{.id = "278", .name = PatientName(278)},
        .studyInstanceUID = "1.2.277",
        .seriesInstanceUID = "1.2.277"};
    TImageStore().SetSeriesComment(series, QStringLiteral("Knee"));
}

void Search(const char* level, const std::vector<std::pair<DicomTag, const char*>>& conditions)
{
    TDataset request;
    request.SetString(tag::QueryRetrieveLevel, level);
    // An empty value matches everything in a DICOM query and asks for the element to be returned.
    // It is set before the conditions, so that one for the same tag would replace it.
    request.SetString(tag::PatientID, {});
    for (const auto& [tag, value] : conditions)
        request.SetString(tag, value);
    TImageStore().CreateFind({})->Execute(vkPatientStudyView, 0, request);
}

void SearchModality(const QString&)
{
    Search("STUDY", {{tag::ModalitiesInStudy, "XA"}});
}

void SearchAccessionNumber(const QString&)
{
    Search("STUDY", {{tag::AccessionNumber, "A777"}});
}

void SearchPatientsByModalityAndDate(const QString&)
{
    // A range with an open end: 1 January 2010 and every day after it.
    Search("PATIENT", {{tag::ModalitiesInStudy, "XA"}, {tag::StudyDate, "20100101-"}});
}

void SearchPatientsByPhysician(const QString&)
{
    // The asterisk is a wildcard, so all names that begin with Roe match.
    Search("PATIENT", {{tag::ReferringPhysicianName, "Roe*"}});
}

// The argument of the benchmark selects the database. SaveComment and the searches ignore the path
// they are handed; for them the application of the same folder is registered as long as the loop
// runs.
void Work(benchmark::State& state, void (*work)(const QString& file))
{
    const auto folder = std::make_shared<TestApplication>(folders.at(int(state.range(0))));
    const ScopedService<IApplication> application(folder);
    for (auto _ : state)
        work(folder->GetDatabaseFile());
}

}

// The name is used twice, as the name of the case and as the function that Work calls. Each case
// runs on the small and on the large database.
#define WORK(name)                                                                                           \
    BENCHMARK_CAPTURE(Work, name, name)                                                                      \
        ->Unit(benchmark::kMillisecond)                                                                      \
        ->UseRealTime()                                                                                      \
        ->Arg(kFewStudies)                                                                                   \
        ->Arg(kStudies)

WORK(FindDue);
WORK(ShowQueue);
WORK(FindImagesForDisc);
WORK(SaveComment);
WORK(SearchModality);
WORK(SearchAccessionNumber);
WORK(SearchPatientsByModalityAndDate);
WORK(SearchPatientsByPhysician);

int main(int argc, char* argv[])
{
    const QTemporaryDir folder;
    qputenv("KORVU_DATA", folder.path().toUtf8());
    const QCoreApplication application(argc, argv);
    // Both databases are filled before the arguments are read, so this takes its time even if a
    // filter selects a single benchmark.
    for (const int studies : {kFewStudies, kStudies})
        Fill(folder.filePath(QString::number(studies)), studies);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    // The pool's idle connections are closed while the folder still exists; it is deleted when
    // main returns.
    GetConnectionPool().DropIdleConnections();
    return 0;
}
