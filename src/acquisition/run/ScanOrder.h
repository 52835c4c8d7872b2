// For whom images are acquired, and with what.
#pragma once

#include "database/records/DBPatient.h"
#include "database/records/DBStudy.h"
#include "database/store/FoundImages.h"

// A scanner as it is set up when the user presses Scan: a run isn't disturbed by later changes.
struct ScannerSetup
{
    int type = 0;
    QString program; // empty: the images are left in the folder by somebody else
    QStringList options = {};
    QString imageFolder;
    QString jobFolder = {}; // where the program finds its jobs, if it takes any
    QString manufacturer;
    QString model;
    QString version; // of the maker's program
};

ScannerSetup GetScannerSetup();

// What lies in the folder of the scanner already. Before its program starts all of it may be somebody else's.
enum class FoundImages
{
    NewestWanted, // but much earlier ones may be somebody else's
    Doubtful
};

// For whom a scan is made, as it was when the user pressed Scan: what he opens afterwards doesn't change it.
struct ScanOrder
{
    TDBPatient patient;
    TDBStudy study;
    ImageDatabase database; // the database of patient and study
    ScannerSetup scanner;
    int windowTag = 0; // of the window in which the images shall appear
    FoundImages found = FoundImages::NewestWanted;
};

// Today's images rarely belong to such a study: a former one, or an appointment that was entered in advance.
bool IsOfAnotherDay(const TDBStudy& study);
bool IsOfSamePatient(const ScanOrder& a, const ScanOrder& b);

// With patient and study as they are stored now: the user may have corrected them since. Raises EAbort when
// the study was deleted. Any thread.
ScanOrder ReadAgain(const ScanOrder& order);
// The same for images that were just made. When their study was deleted meanwhile the order stays as it is,
// so that they still tell whose they are.
ScanOrder AsStoredNow(const ScanOrder& order);

// Where new images of a patient may go, as it is stored.
struct StudiesOfPatient
{
    TDBPatient patient;
    std::vector<TDBStudy> studies; // the newest first
    ImageDatabase database;
};

// Looks the patient up in the database on display, and raises EAbort when he isn't stored there. When he was
// corrected since, or others of his name have no ID either, the studies that are open tell who he is. May be
// called from any thread.
StudiesOfPatient FindStudies(const PatientIdentity& patient, const QStringList& openStudies = {});
