// The passwords of encrypted discs for patients. They stay with the workstation's own database, so that a
// lost sheet can be printed again.
#pragma once

#include <QDate>
#include <QString>

struct StoredDiscPassword
{
    int id = 0;
    QString mediumName; // "00042 26.12.2026"
};

// Of letters and digits that nobody takes for others.
QString MakeRandomPassword(int length = 10);

// Lists the password of a disc that is to be written.
StoredDiscPassword StorePassword(const QString& patientNames, QDate birthDate, const QString& password);
// The disc was never finished.
void DeletePassword(int id);

// A password as the database has it. Raises Exception when it was enciphered on another workstation.
QString RevealPassword(const QString& stored);
