// The DICOM stations that the workstation sends to, queries and prints on. They lie in the workstation's own
// database, whichever one the user is looking at, and belong to all workstations on it.
#pragma once

#include "platform/Exception.h"
#include "platform/HostName.h"

#include <QStringList>

#include <optional>
#include <vector>

enum class StationProtocol
{
    Dicom,
    DicomEmail
};

struct TServerEntryDB
{
    int id = -1;              // of its row; a new station has none yet
    QString description = {}; // names the station, without regard to case; so does the title
    QString aeTitle = {};
    QString hostname = {}; // an address of four numbers
    int port = 104;
    QString groupID = {}; // "Servers", "Workstations", "Printers" or any other text
    StationProtocol protocol = StationProtocol::Dicom;
    QString email = {};
    QString pgpKey = {};
    QString encryption = QStringLiteral("none"); // or "PGP"

    // How images are sent there, and whether the user may decide otherwise
    int compression = 0; // a place in the list of choices, 0 to 7
    bool compressionChoosable = false;
    bool anonymization = false;
    bool anonymizeChoosable = false;

    // Of a mailbox. Former versions saved a typed key so: nobody knows whether its images may leave readable.
    bool HasUnusedKey() const;

    bool operator==(const TServerEntryDB&) const = default;
};

inline constexpr std::size_t kMostStations = 50;

// Another workstation has deleted the station meanwhile.
class EStationGone : public Exception
{
    using Exception::Exception;
};

// Another workstation has changed the station meanwhile.
class EStationChanged : public Exception
{
    using Exception::Exception;
};

std::optional<TServerEntryDB> FindStation(const QString& description);
// The descriptions of a group's stations; "ALL" stands for every group.
QStringList GetStationList(const QString& groupID);
QStringList GetGroupList();

std::vector<TServerEntryDB> LoadStations();
// Both are in force for all workstations at once, and raise EStationGone. What is there of the station must
// still be as it was before the change: otherwise nothing is saved, and EStationChanged raised. Unfinished
// jobs for a station that keeps its name follow it to a new address.
void SaveStation(TServerEntryDB& station, const TServerEntryDB& before = {});
void DeleteStation(const TServerEntryDB& station);

// What keeps the station from being saved beside the others, as a text number; empty when nothing does. The
// entry with its own id is no other one.
QString StationProblem(const TServerEntryDB& station, const std::vector<TServerEntryDB>& stations);
