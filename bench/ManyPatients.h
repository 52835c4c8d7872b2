// An image database that has seen many years.
#pragma once

#include "database/connection/FixedConnectionPool.h"
#include "database/connection/Schema.h"
#include "database/connection/SqlQuery.h"
#include "platform/NetworkAdapter.h"

#include <optional>

// Fills a database with patients, studies and series in amounts that make a slow search show, and
// on request with images and send jobs. FillDatabase comes first, since AddImages derives its rows
// from the series and AddSendJobs from the studies and patients. Rows get ids that count from 1,
// and a study shares its id and UID with its one series, so the later statements can choose rows
// by arithmetic on the id.
inline constexpr int kPatients = 50000;
inline constexpr int kStudies = 200000;

// Names begin with one of 676 pairs of letters.
inline QString PatientName(int patient)
{
    // The first letter changes fastest: patient 27 has 27 % 26 = 1 and 27 / 26 = 1, which gives
    // BBson^27. Patient 26 is ABson^26.
    return QString(QChar('A' + patient % 26)) + QChar('A' + patient / 26 % 26)
        + QStringLiteral("son^%1").arg(patient);
}

inline void FillDatabase(const QString& file, int studyCount = kStudies)
{
    // The proportion of four studies to a patient is kept for smaller databases: 2,000 studies get
    // 500 patients. At least four studies are needed, as the count of patients is a divisor below.
    const int patientCount = studyCount / (kStudies / kPatients);
    // Fast, without waiting for the disk.
    CreateDatabaseFile(file);
    const auto connection = std::make_shared<TViewerDM2>(file, DatabaseAccount());
    EnsureSchema(connection);
    // All rows go into one transaction, which spares a commit for each. It is optional so that it
    // can end before the tables are altered.
    auto transaction = std::make_optional<TSqlTransaction>(connection);
    TSqlQuery patients(
        connection, "INSERT INTO dicpat (id, tag00100010, tag00100020) VALUES (:id, :name, :number)");
    for (int i = 1; i <= patientCount; ++i)
        patients.Bind("id", i).Bind("name", PatientName(i)).Bind("number", i).Exec();
    TSqlQuery studies(connection,
        "INSERT INTO dicstud (id, dicpatid, tag0020000D, tag00080020) VALUES (:id, :patient, :uid, :date)");
    TSqlQuery series(connection,
        "INSERT INTO dicseries (id, dicpatid, dicstudid, tag0020000E, tag00080060, seriesfilename) "
        "VALUES (:id, :patient, :id, :uid, :modality, :stem)");
    for (int i = 1; i <= studyCount; ++i) {
        // Studies go round the patients: study 1 belongs to patient 2, study 50,000 to patient 1.
        // The result stays within the ids inserted above.
        const int patient = i % patientCount + 1;
        const QString uid = QStringLiteral("1.2.%1").arg(i);
        studies.Bind("id", i).Bind("patient", patient).Bind("uid", uid);
        // Forty studies share a day, so 200,000 of them cover 5,000 days, from the start of 2010
        // to September 2023. The highest ids have the latest dates.
        studies.Bind("date", QDate(2010, 1, 1).addDays(i / 40)).Exec();
        series.Bind("id", i).Bind("patient", patient).Bind("uid", uid);
        // One series in a hundred is MR. The stem is the id as seven hexadecimal digits: 255
        // becomes I00000ff.
        series.Bind("modality", i % 100 == 0 ? "MR" : "CT")
            .Bind("stem", QStringLiteral("I%1").arg(i, 7, 16, QChar('0')))
            .Exec();
    }
    transaction->Commit();
    transaction.reset();
    // The ids above were given explicitly, which doesn't move the counter of the column. A start
    // of 1,000,000 keeps generated ids clear of the 200,000 in use. Names of tables can't be bound
    // as parameters, so they are put into the text.
    for (const char* table : {"dicpat", "dicstud", "dicseries"}) // for rows that are added later
        TSqlQuery(connection, QStringLiteral("ALTER TABLE %1 ALTER id RESTART WITH 1000000").arg(table))
            .Exec();
    UpdateStatistics(connection);
}

// Every second study has 24 images, the others have one.
inline void AddImages(const IConnection& connection)
{
    const char* const indexes[] = {
        "unq_dicinstance_uid", "unq_dicinstance_file", "idx_dicinstance_study", "idx_dicinstance_job"};
    const auto switchIndexes = [&](const char* state) {
        for (const char* index : indexes)
            TSqlQuery(connection, QStringLiteral("ALTER INDEX %1 %2").arg(index, state)).Exec();
    };
    switchIndexes("INACTIVE"); // it is quicker to make them anew in the end
    TSqlQuery(connection,
        "INSERT INTO dicinstance (dicpatid, dicstudid, dicserid, fileext, filesize, tag00080018, tag00080016, "
        "tag00020010, tag00200013) "
        "WITH RECURSIVE numbers AS (SELECT 1 AS place FROM rdb$database UNION ALL "
        "SELECT place + 1 FROM numbers WHERE place < 24) "
        "SELECT ser.dicpatid, ser.dicstudid, ser.id, place, 526000, ser.tag0020000E || '.' || place, "
        "'1.2.840.10008.5.1.4.1.1.2', '1.2.840.10008.1.2.1', place "
        "FROM dicseries ser CROSS JOIN numbers WHERE place = 1 OR MOD(ser.id, 2) = 0")
        .Exec();
    // Activating an index builds it from the rows now in the table. The unique ones are checked at
    // this point too, so duplicate values would fail here and not at the insert.
    switchIndexes("ACTIVE");
}

// One for each of the first studies.
inline void AddSendJobs(const IConnection& connection, int count, const char* status)
{
    // A single statement copies what it needs from studies with ids up to count; if there are
    // fewer studies, there are fewer jobs. The left join keeps a study without a patient.
    // Parameters in a select list have no column to take their type from, hence the casts.
    TSqlQuery(connection,
        "INSERT INTO dicsendjob (description, aetitle, host, port, status, priority, created, sended, "
        "lastretried, interval, retries, instances, patientname, patientid, studyuid, protocol, lastsent, mac) "
        "SELECT 'Autorouting', 'PACS', '10.0.0.1', 104, CAST(:status AS VARCHAR(16)), 'MED', LOCALTIMESTAMP, "
        "LOCALTIMESTAMP, LOCALTIMESTAMP, 0, 0, 12, pat.tag00100010, pat.tag00100020, stud.tag0020000D, 0, 1, "
        "CAST(:mac AS VARCHAR(32)) "
        "FROM dicstud stud LEFT JOIN dicpat pat ON pat.id = stud.dicpatid WHERE stud.id <= :count")
        .Bind("status", status)
        .Bind("mac", GetMACAddressText())
        .Bind("count", count)
        .Exec();
}
