#pragma once

#include "database/connection/ViewerDM2.h"
#include "interfaces/PatientIdentity.h"

#include <QDateTime>

class TSqlFilter;
class TSqlQuery;

// The sex as images and other programs know it: "M", "F", "O", or an empty text for anything else.
QString SexCode(const QString& text);

// A patient's row of the image database. Without a connection the operations take one to the current
// database.
class TDBPatient
{
public:
    // Raises EAbort when there is no such row.
    void LoadByID(int patientDBID, IConnection connection = {});
    // "*" and "%" are wildcards. The patient of just that name and ID is preferred.
    void LoadByNameAndID(const QString& name, const QString& patientID, IConnection connection = {});

    // An empty text takes any value; "*" and "%" are wildcards.
    static bool Exists(const QString& name, const QString& patientID, IConnection connection = {});

    // Adds the row when the record has none yet, else changes it. Answers the row's id.
    int Save(IConnection connection = {});

    PatientIdentity GetIdentity() const { return {.id = patientID, .name = patientName}; }
    QString GetSexCode() const { return SexCode(sex); }

    int id = -1;
    QDateTime insertDate;
    QString patientName;
    QString patientID;
    QDate birthDate;
    QString birthTime; // read from the row, but never written
    QChar sex = u' ';
    QString address;

private:
    void Read(const TSqlQuery& row);
};

// Answers how many rows went: none while he has a study.
int RemovePatientWithoutStudies(int patientDBID, const IConnection& connection);

// That patient and no other. The case of letters tells IDs apart, but not names: one device writes them in
// capitals, and the next one otherwise.
void AddPatient(TSqlFilter& filter, const PatientIdentity& patient,
    const QString& nameColumn = QStringLiteral("pat.tag00100010"),
    const QString& idColumn = QStringLiteral("pat.tag00100020"));
// Which one of several patients of that name without an ID. An invalid date means him who has none.
void AddDateOfBirth(TSqlFilter& filter, const QDate& date);
