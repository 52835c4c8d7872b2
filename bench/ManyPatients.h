// An image database that has seen many years.
#pragma once

#include "database/connection/FixedConnectionPool.h"
#include "database/connection/Schema.h"
#include "database/connection/SqlQuery.h"

#include <optional>

inline constexpr int kPatients = 50000;
inline constexpr int kStudies = 200000;

// Names begin with one of 676 pairs of letters.
inline QString PatientName(int patient)
{
    return QString(QChar('A' + patient % 26)) + QChar('A' + patient / 26 % 26)
        + QStringLiteral("son^%1").arg(patient);
}

inline void FillDatabase(const QString& file)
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
    for (const char* table : {"dicpat", "dicstud", "dicseries"}) // for rows that are added later
        TSqlQuery(connection, QStringLiteral("ALTER TABLE %1 ALTER id RESTART WITH 1000000").arg(table))
            .Exec();
    UpdateStatistics(connection);
}
