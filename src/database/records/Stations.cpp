/*
 * Reads, checks and saves the rows of dicstations in the standard database. Each full row passes
 * through ReadStation, which also unpacks the sending options from the one number in the column
 * "protocol"; SaveStation packs them again. A save runs in a single transaction: it compares the
 * row with the state the caller started from, writes it and redirects waiting jobs. StationProblem
 * touches no database and judges an entry against the list it is given, so callers ask it before
 * they save.
 */
#include "database/records/Stations.h"

#include "database/DatabaseTexts.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/connection/SqlQuery.h"
#include "foundation/texts/Texts.h"
#include "frame/config/folders/MultiDatabaseConfig.h"

namespace {

IConnection OwnDatabase()
{
    return GetConnection(MultiDatabaseConfig().GetStandardDatabase().databaseFilepath);
}

// The column "protocol" holds all that is chosen for sending.
constexpr int kEmail = 1 << 0;
// The compression takes three bits, 1 to 3, hence the mask of 7 and the next flag at bit 4. These
// places are stored in the database, so moving one would change the meaning of existing rows.
constexpr int kCompressionShift = 1;
constexpr int kCompressionMask = 7;
constexpr int kCompressionChoosable = 1 << 4;
constexpr int kAnonymize = 1 << 5;
constexpr int kAnonymizeChoosable = 1 << 6;

// A mailbox with compression 5, both choices left to the user and no anonymization gives 1 + 10 +
// 16 + 64 = 91. The mask keeps a compression above 7 from spilling into the flags.
int PackProtocol(const TServerEntryDB& station)
{
    return (station.protocol == StationProtocol::DicomEmail ? kEmail : 0)
        | (station.compression & kCompressionMask) << kCompressionShift
        | (station.compressionChoosable ? kCompressionChoosable : 0)
        | (station.anonymization ? kAnonymize : 0) | (station.anonymizeChoosable ? kAnonymizeChoosable : 0);
}

// The reverse of PackProtocol: 91 shifted by one is 45, whose lowest three bits are 5. A 0 means
// plain DICOM with compression 0 and nothing choosable.
void UnpackProtocol(int packed, TServerEntryDB& station)
{
    station.protocol = packed & kEmail ? StationProtocol::DicomEmail : StationProtocol::Dicom;
    station.compression = packed >> kCompressionShift & kCompressionMask;
    station.compressionChoosable = packed & kCompressionChoosable;
    station.anonymization = packed & kAnonymize;
    station.anonymizeChoosable = packed & kAnonymizeChoosable;
}

// A database that can't be changed may lack the later columns.
TServerEntryDB ReadStation(const TSqlQuery& row)
{
    // Names are put in lower case, so the lookup doesn't depend on how the engine spells them.
    std::map<QString, int> columns;
    for (int i = 0; i < row.GetColumnCount(); ++i)
        columns[row.GetColumnName(i).toLower()] = i;
    // A missing column reads as an empty text, and so as 0 where a number is wanted. The defaults
    // of TServerEntryDB don't apply here: the port would be 0, not 104.
    const auto text = [&](const char* name) {
        const auto column = columns.find(QLatin1String(name));
        return column == columns.end() ? QString() : row.GetText(column->second);
    };

    TServerEntryDB station;
    station.id = text("id").toInt();
    station.description = text("description");
    station.aeTitle = text("aetitle");
    station.hostname = text("hostname");
    station.port = text("port").toInt();
    station.groupID = text("groupid");
    station.email = text("email");
    station.pgpKey = text("pgpkey");
    station.encryption = text("encryption");
    UnpackProtocol(text("protocol").toInt(), station);
    return station;
}

QStringList ReadTexts(TSqlQuery& query)
{
    QStringList texts;
    query.Exec();
    while (query.Next())
        texts << query.GetText(0);
    return texts;
}

// Compares every field, so "before" must be the entry as it was loaded and not one tidied up
// since. SaveStation calls this inside its transaction, ahead of its own UPDATE.
void CheckUnchanged(const IConnection& connection, int id, const TServerEntryDB& before)
{
    TSqlQuery query(connection, "SELECT * FROM dicstations WHERE id = :id");
    if (!query.Bind("id", id).ExecFirst())
        throw EStationGone(Text(text::StationDeletedWhileEditing));
    if (ReadStation(query) != before)
        throw EStationChanged(Text(text::StationChangedMeanwhile));
}

bool IsSameText(const QString& one, const QString& other)
{
    return one.trimmed().compare(other.trimmed(), Qt::CaseInsensitive) == 0;
}

// What waits for a station that has moved goes to its new address, and as a whole: what the former one has
// got may be lost. One that is being sent now ends, or fails, at the former address.
void RedirectJobs(const IConnection& connection, const TServerEntryDB& before, const TServerEntryDB& now)
{
    // The tuples only refer to the stations' fields, which outlive them here.
    const auto address = [](const TServerEntryDB& station) {
        return std::tie(station.aeTitle, station.hostname, station.port);
    };
    // Only a DICOM station that stays one and keeps its description, apart from case and outer
    // spaces, counts as the same. The address is compared exactly, so even a change of case in the
    // title redirects the jobs.
    const bool isSame = before.protocol == StationProtocol::Dicom && now.protocol == before.protocol
        && IsSameText(before.description, now.description);
    if (!isSame || address(before) == address(now))
        return;
    // Jobs hold an address and no station id, so they are found by all three parts of the former
    // one. Clearing the record of what was sent makes the job start from the beginning at the new
    // address.
    TSqlQuery(connection,
        "UPDATE dicsendjob SET aetitle = :aetitle, host = :host, port = :port, lastsent = 0, unsent = '', "
        "unsentrest = NULL, refused = '' WHERE status IN ('Pending', 'Failed') AND aetitle = :formertitle "
        "AND host = :formerhost AND port = :formerport")
        .Bind("aetitle", now.aeTitle)
        .Bind("host", now.hostname)
        .Bind("port", now.port)
        .Bind("formertitle", before.aeTitle)
        .Bind("formerhost", before.hostname)
        .Bind("formerport", before.port)
        .Exec();
}

}

bool TServerEntryDB::HasUnusedKey() const
{
    return protocol == StationProtocol::DicomEmail && !pgpKey.trimmed().isEmpty()
        && encryption == QLatin1String("none");
}

// The argument goes through DbUpper because the column is compared in capitals. Answers nothing
// when no station has the description.
std::optional<TServerEntryDB> FindStation(const QString& description)
{
    TSqlQuery query(OwnDatabase(), "SELECT * FROM dicstations WHERE UPPER(description) = :description");
    if (!query.Bind("description", DbUpper(description)).ExecFirst())
        return {};
    return ReadStation(query);
}

// "ALL" is recognized in any case, but a group's name must match as the database compares it. The
// order is left to the engine.
QStringList GetStationList(const QString& groupID)
{
    if (groupID.compare(QLatin1String("ALL"), Qt::CaseInsensitive) == 0) {
        TSqlQuery query(OwnDatabase(), "SELECT description FROM dicstations");
        return ReadTexts(query);
    }
    TSqlQuery query(OwnDatabase(), "SELECT description FROM dicstations WHERE groupid = :groupid");
    return ReadTexts(query.Bind("groupid", groupID));
}

QStringList GetGroupList()
{
    TSqlQuery query(OwnDatabase(), "SELECT DISTINCT groupid FROM dicstations");
    return ReadTexts(query);
}

std::vector<TServerEntryDB> LoadStations()
{
    std::vector<TServerEntryDB> stations;
    TSqlQuery query(OwnDatabase(), "SELECT * FROM dicstations ORDER BY id");
    query.Exec();
    while (query.Next())
        stations.push_back(ReadStation(query));
    return stations;
}

// Adds the station when its id is negative, else changes its row. An exception on the way leaves
// the caller's entry as it was.
void SaveStation(TServerEntryDB& station, const TServerEntryDB& before)
{
    const bool isNew = station.id < 0;
    const IConnection connection = OwnDatabase();
    TSqlTransaction transaction(connection);
    if (!isNew)
        CheckUnchanged(connection, station.id, before);
    // Both statements use the same parameters, bound once below; only the UPDATE has :id as well,
    // so that one is bound apart.
    TSqlQuery query(connection,
        isNew ? "INSERT INTO dicstations (description, aetitle, hostname, port, groupid, protocol, email, "
                "pgpkey, encryption) VALUES (:description, :aetitle, :hostname, :port, :groupid, :protocol, "
                ":email, :pgpkey, :encryption) RETURNING id"
              : "UPDATE dicstations SET description = :description, aetitle = :aetitle, hostname = "
                ":hostname, port = :port, groupid = :groupid, protocol = :protocol, email = :email, pgpkey = "
                ":pgpkey, encryption = :encryption WHERE id = :id");
    query.Bind("description", station.description)
        .Bind("aetitle", station.aeTitle)
        .Bind("hostname", station.hostname)
        .Bind("port", station.port)
        .Bind("groupid", station.groupID)
        .Bind("protocol", PackProtocol(station))
        .Bind("email", station.email)
        .Bind("pgpkey", station.pgpKey)
        .Bind("encryption", station.encryption);
    if (!isNew)
        query.Bind("id", station.id).Exec();
    else if (!query.ExecFirst())
        throw EDataBaseError(QStringLiteral("The new station got no id."));
    // The id of a new row is the first column that RETURNING gives, read while the query still
    // stands on it.
    const int id = isNew ? query.GetInt(0) : station.id;
    // Before the commit, so that the station and its waiting jobs get the new address together. A
    // new station has no former address to move jobs from.
    if (!isNew)
        RedirectJobs(connection, before, station);
    transaction.Commit();
    // Set only after the commit: had it failed, a new station would still have its negative id,
    // and the next try would insert it again.
    station.id = id;
}

void DeleteStation(const TServerEntryDB& station)
{
    TSqlQuery query(OwnDatabase(), "DELETE FROM dicstations WHERE id = :id");
    // No row deleted means that it was gone already. Changes made meanwhile by others are not
    // looked at here.
    if (query.Bind("id", station.id).Exec() == 0)
        throw EStationGone(Text(text::StationDeleted));
}

// Answers the first problem in the order of the checks, so missing entries are named before
// duplicates.
QString StationProblem(const TServerEntryDB& station, const std::vector<TServerEntryDB>& stations)
{
    // The pointer to a member lets one search serve both title and description. An entry with the
    // same id is passed over, so station 3 can be saved under the title it already has.
    const auto isTaken = [&](QString TServerEntryDB::*name) {
        return std::ranges::any_of(stations, [&](const TServerEntryDB& other) {
            return other.id != station.id && IsSameText(other.*name, station.*name);
        });
    };
    if (station.description.trimmed().isEmpty())
        return Text(text::DescriptionMissing);
    if (station.aeTitle.trimmed().isEmpty())
        return Text(text::AETitleMissing);
    if (station.protocol == StationProtocol::DicomEmail && station.email.trimmed().isEmpty())
        return Text(text::EMailAddressMissing);
    // A mailbox needs no host, but its title must still be there and be unique.
    if (station.protocol == StationProtocol::Dicom && !NormalizeIPv4(station.hostname))
        return Text(text::HostInvalid);
    if (isTaken(&TServerEntryDB::aeTitle))
        return Text(text::AETitleTaken);
    if (isTaken(&TServerEntryDB::description))
        return Text(text::DescriptionTaken);
    if (station.HasUnusedKey())
        return Text(text::KeyWithoutEncryption);
    return {};
}
