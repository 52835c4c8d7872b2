/*
 * Collects what a scan has to know before it starts: the scanner from the settings and the studies
 * of a patient from the database, and reads an order again later. The search goes by the patient's
 * identity first and turns to the open studies when that finds nothing or can't tell namesakes
 * apart. Database ids mean something only together with the database file, so an order and a
 * search result carry both.
 */
#include "acquisition/run/ScanOrder.h"

#include "acquisition/drivers/ScannerDriver.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/connection/SqlFilter.h"
#include "database/correct/Corrections.h"
#include "frame/config/exchange/ScanConfig.h"

namespace {

// Several patients of one name have no ID: he is meant whose study is open, the current one first, or nobody.
void LeaveNamesakesOut(std::vector<TDBStudy>& studies, const QStringList& openStudies)
{
    const auto isOfOther = [](int patient) {
        return [=](const TDBStudy& study) { return study.patientDBID != patient; };
    };
    if (studies.empty() || std::ranges::none_of(studies, isOfOther(studies.front().patientDBID)))
        return;
    // Stays -1 when no open study is among them; then all are erased, and FindStudies goes on as
    // if nobody had been found. With studies of patients 4 and 7 and an open one of 7, only those
    // of 7 are left.
    int meant = -1;
    for (const QString& open : openStudies)
        if (const auto study = std::ranges::find(studies, open, &TDBStudy::studyInstanceUID);
            study != studies.end() && meant < 0)
            meant = study->patientDBID;
    std::erase_if(studies, isOfOther(meant));
}

StudiesOfPatient FindStudies(
    const PatientIdentity& patient, const QStringList& openStudies, const IConnection& connection)
{
    StudiesOfPatient found;
    TSqlFilter filter;
    AddPatient(filter, patient);
    TSqlQuery query(connection,
        QStringLiteral("SELECT stud.id FROM dicstud stud JOIN dicpat pat ON pat.id = stud.dicpatid")
            + filter.Where());
    filter.BindTo(query).Exec();
    while (query.Next())
        found.studies.emplace_back().LoadByID(query.GetInt(0), connection);
    if (patient.id.trimmed().isEmpty())
        LeaveNamesakesOut(found.studies, openStudies);
    for (const QString& uid : found.studies.empty() ? openStudies : QStringList())
        if (const auto study = FindOpenedStudy({.patient = patient, .studyInstanceUID = uid}, connection)) {
            TDBPatient corrected;
            corrected.LoadByID(study->patientDBID, connection);
            // Searches once more under the identity that is stored now. This study is the only
            // open one then, so that it also decides among namesakes.
            return FindStudies(corrected.GetIdentity(), {uid}, connection);
        }
    if (found.studies.empty())
        throw EAbort(QStringLiteral("No study found!"));
    found.patient.LoadByID(found.studies.back().patientDBID, connection);
    // Studies of the same date and time come with the higher id first: 9 before 7.
    std::ranges::stable_sort(found.studies, std::greater(),
        [](const TDBStudy& study) { return std::tuple(study.studyDate, study.studyTime, study.id); });
    return found;
}

}

ScannerSetup GetScannerSetup()
{
    const int type = ScanConfig().ScannerType;
    const ScannerSettings& settings = ScanConfig().SettingsOf(type);
    ScannerSetup scanner{.type = type,
        .program = settings.ScanExePath,
        .imageFolder = settings.ImagePath,
        .manufacturer = settings.ManufacturerName,
        .model = settings.ManufacturerModelName,
        .version = settings.VersionInfo};
    if (const ScannerDriver* const driver = FindScannerDriver(type); driver && driver->setUp)
        driver->setUp(scanner);
    return scanner;
}

StudiesOfPatient FindStudies(const PatientIdentity& patient, const QStringList& openStudies)
{
    const ImageDatabase database = GetCurrentDatabase();
    StudiesOfPatient found = FindStudies(patient, openStudies, GetConnection(database.file));
    found.database = database;
    return found;
}

bool IsOfAnotherDay(const TDBStudy& study)
{
    // A study without a valid date gives false.
    return study.studyDate.isValid() && study.studyDate != QDate::currentDate();
}

bool IsOfSamePatient(const ScanOrder& a, const ScanOrder& b)
{
    // The same id in two databases may mean two people.
    return a.patient.id == b.patient.id && a.database.file == b.database.file;
}

ScanOrder ReadAgain(const ScanOrder& order)
{
    const IConnection connection = GetConnection(order.database.file);
    ScanOrder now = order;
    now.study.LoadByID(order.study.id, connection);
    // By way of the study just loaded, not of the old patient id: the study may belong to another
    // patient by now.
    now.patient.LoadByID(now.study.patientDBID, connection);
    return now;
}

ScanOrder AsStoredNow(const ScanOrder& order)
{
    try {
        // A negative id is of no stored study, so there is nothing to read.
        return order.study.id < 0 ? order : ReadAgain(order);
    } catch (const EAbort&) {
        return order;
    }
}
