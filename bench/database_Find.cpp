// Patients and studies are found in a database that has seen many years.
#include "../tests/support/ScopedService.h"
#include "../tests/support/TestApplication.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/connection/Schema.h"
#include "database/connection/SqlQuery.h"
#include "database/store/ImageStore.h"
#include "foundation/dicom/Dataset.h"

#include <QCoreApplication>
#include <QTemporaryDir>

#include <benchmark/benchmark.h>

namespace {

constexpr int kPatients = 50000;
constexpr int kStudies = 200000;
constexpr DicomTag kModalities = 0x00080061;
constexpr DicomTag kStudyFiles = 0x79270001;

// Names begin with one of 676 pairs of letters.
QString PatientName(int patient)
{
    return QString(QChar('A' + patient % 26)) + QChar('A' + patient / 26 % 26)
        + QStringLiteral("son^%1").arg(patient);
}

void FillDatabase(const QString& file)
{
    // Fast, without waiting for the disk.
    CreateDatabaseFile(file);
    const auto connection = std::make_shared<TViewerDM2>(file, DatabaseAccount());
    EnsureSchema(connection);
    auto transaction = std::make_optional<TSqlTransaction>(connection);
    TSqlQuery patients(
        connection, "INSERT INTO dicpat (id, tag00100010, tag00100020) VALUES (:id, :name, :number)");
    for (int i = 1; i <= kPatients; ++i)
        patients.Bind("id", i).Bind("name", PatientName(i)).Bind("number", i).Exec();
    TSqlQuery studies(connection,
        "INSERT INTO dicstud (id, dicpatid, tag0020000D, tag00080020) VALUES (:id, :patient, :uid, :date)");
    TSqlQuery series(connection,
        "INSERT INTO dicseries (id, dicpatid, dicstudid, tag0020000E, tag00080060, seriesfilename) "
        "VALUES (:id, :patient, :id, :uid, :modality, :stem)");
    for (int i = 1; i <= kStudies; ++i) {
        const int patient = i % kPatients + 1;
        const QString uid = QStringLiteral("1.2.%1").arg(i);
        studies.Bind("id", i).Bind("patient", patient).Bind("uid", uid);
        studies.Bind("date", QDate(2010, 1, 1).addDays(i / 40)).Exec();
        series.Bind("id", i).Bind("patient", patient).Bind("uid", uid);
        series.Bind("modality", i % 100 == 0 ? "MR" : "CT")
            .Bind("stem", QStringLiteral("I%1").arg(i, 7, 16, QChar('0')))
            .Exec();
    }
    transaction->Commit();
    transaction.reset();
    UpdateStatistics(connection);
}

void Find(
    benchmark::State& state, const char* level, const std::vector<std::pair<DicomTag, QString>>& conditions)
{
    TDataset request;
    request.SetString(0x00080052, level);
    for (const DicomTag tag :
        {tag::PatientName, tag::PatientID, tag::PatientBirthDate, tag::PatientSex, tag::StudyDate,
            tag::StudyTime, tag::StudyDescription, tag::AccessionNumber, tag::StudyInstanceUID})
        request.SetString(tag, {});
    request.Put(TElement::CreateFromString(kStudyFiles, {}, VR::LO));
    request.MakeSequence(0x00880200);
    for (const auto& [tag, value] : conditions)
        request.SetString(tag, value);

    TImageStore store;
    int answers = 0;
    const auto find = store.CreateFind({});
    find->SetOnResponse([&answers](TDataset&, bool&) { ++answers; });
    for (auto _ : state)
        find->Execute(vkPatientStudyView, 0, request);
    state.counters["answers"] = double(answers) / state.iterations();
}

}

#define FIND(name, ...)                                                                                      \
    BENCHMARK_CAPTURE(Find, name, __VA_ARGS__)->Unit(benchmark::kMillisecond)->UseRealTime()

FIND(StudiesByNamePrefix, "STUDY", {{tag::PatientName, "QXs%"}});
FIND(StudiesByShortPrefix, "STUDY", {{tag::PatientName, "Q%"}});
FIND(StudiesByFirstName, "STUDY", {{tag::PatientName, "%^4711%"}});
FIND(StudiesByPatientID, "STUDY", {{tag::PatientID, "4711"}});
FIND(StudiesOfADay, "STUDY", {{tag::StudyDate, "20200101"}});
FIND(StudiesOfAModality, "STUDY", {{kModalities, "MR"}});
FIND(NewestStudies, "STUDY", {});
FIND(PatientsByNamePrefix, "PATIENT", {{tag::PatientName, "QXs%"}});

int main(int argc, char* argv[])
{
    const QTemporaryDir folder;
    qputenv("KORVU_DATA", folder.path().toUtf8());
    const QCoreApplication application(argc, argv);
    const auto folders = std::make_shared<TestApplication>(folder.path());
    const ScopedService<IApplication> service(folders);
    QDir(folder.path()).mkpath("DB");
    FillDatabase(folders->GetDatabaseFile());
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    return 0;
}
