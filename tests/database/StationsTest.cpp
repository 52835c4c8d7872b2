/*
 * Checks how stations are saved, found, changed and deleted, how waiting send jobs follow a
 * station to a new address, and which broken rule is reported for a faulty entry. The station
 * functions are called without naming a database, so the fixture first makes the test's file the
 * workstation's own. Save writes a station and returns the same object, which the tests later
 * compare with what they load. The checks of StationProblem and NormalizeIPv4 work on plain values
 * and need no database.
 */
#include "database/records/Stations.h"
#include "database/TestDatabase.h"
#include "frame/config/folders/DatabasePreferences.h"
#include "frame/config/folders/MultiDatabaseConfig.h"

class Stations : public DatabaseTest
{
protected:
    Stations() { DBPreferences().DBFile = m_file; }
    ~Stations() override
    {
        // The destructor runs after a failed test too, so neither setting reaches the next one.
        MultiDatabaseConfig().ImageDatabase = std::nullopt;
        DBPreferences().DBFile = QString();
    }

    static TServerEntryDB Save(const QString& description, const QString& aeTitle, const QString& group)
    {
        TServerEntryDB station;
        station.description = description;
        station.aeTitle = aeTitle;
        station.hostname = "192.168.1.10";
        station.groupID = group;
        SaveStation(station);
        return station;
    }
};

TEST_F(Stations, AreSavedFoundChangedAndDeleted)
{
    TServerEntryDB archive = Save("Archive", "PACS", "Servers");
    const TServerEntryDB printer = Save("Film printer", "FILM", "Printers");

    // Taken before the changes, so that it still equals the row when SaveStation compares the two.
    const TServerEntryDB before = archive;
    archive.protocol = StationProtocol::DicomEmail;
    archive.email = "pacs@example.org";
    archive.pgpKey = "key";
    archive.encryption = "PGP";
    // Moved up by one bit, 6 becomes 12, so the protocol column adds up to 1 + 12 + 32 + 64 = 109.
    archive.compression = 6;
    archive.anonymization = true;
    archive.anonymizeChoosable = true;
    SaveStation(archive, before);
    // 1 for e-mail, the compression from the second bit on, anonymised, which may be changed
    EXPECT_EQ(Value("SELECT protocol FROM dicstations WHERE aetitle = 'PACS'").toInt(), 1 + 6 * 2 + 32 + 64);

    TServerEntryDB late = before; // of a workstation that began earlier and saves later
    late.port = 11112;
    // The row has changed since before was taken, so this save must be refused instead of undoing
    // the first one.
    EXPECT_THROW(SaveStation(late, before), EStationChanged);
    EXPECT_EQ(LoadStations(), (std::vector{archive, printer}));
    // Letter case doesn't matter, but the percent sign is an ordinary character here and no
    // wildcard as in LIKE.
    EXPECT_EQ(FindStation("ARCHIVE"), archive);
    EXPECT_FALSE(FindStation("Arch%"));
    EXPECT_EQ(GetStationList("all"), (QStringList{"Archive", "Film printer"}));
    EXPECT_EQ(GetStationList("Printers"), QStringList("Film printer"));
    EXPECT_EQ(GetGroupList().size(), 2);

    DeleteStation(archive);
    EXPECT_FALSE(FindStation("Archive"));
    // The station had a row once. Saving it again must not bring back what somebody has deleted.
    EXPECT_THROW(SaveStation(archive), EStationGone);
    EXPECT_THROW(DeleteStation(archive), EStationGone);
    EXPECT_EQ(LoadStations(), std::vector{printer});
}

TEST_F(Stations, AreFollowedToANewAddressByWhatWaitsForThem)
{
    TServerEntryDB archive = Save("Archive", "PACS", "Servers");
    // Of the jobs for PACS, the pending and the failed one have to move, and the finished one
    // keeps its address.
    const std::pair<const char*, const char*> jobs[] = {
        {"Pending", "PACS"}, {"Failed", "PACS"}, {"Finished", "PACS"}, {"Pending", "OTHER"}};
    for (const auto& [status, aeTitle] : jobs)
        TSqlQuery(GetConnection(),
            "INSERT INTO dicsendjob (status, aetitle, host, port) VALUES (:status, :title, :host, 104)")
            .Bind("status", status)
            .Bind("title", aeTitle)
            .Bind("host", archive.hostname)
            .Exec();
    // LIST joins the statuses with commas, so one string tells which jobs have both the new host
    // and the new port.
    const auto moved = [&] {
        return Value("SELECT LIST(status) FROM dicsendjob WHERE aetitle = 'PACS' AND host = '10.0.0.9' AND "
                     "port = 11112")
            .toString();
    };
    TServerEntryDB before = archive;
    archive.hostname = "10.0.0.9";
    archive.port = 11112;
    SaveStation(archive, before);
    EXPECT_EQ(moved(), "Pending,Failed");

    before = archive;
    // Now the description changes together with the host, and the jobs must stay at 10.0.0.9.
    archive.description = "Another archive";
    archive.hostname = "10.0.0.10";
    SaveStation(archive, before);
    EXPECT_EQ(moved(), "Pending,Failed") << "nobody has sent them there";
}

TEST_F(Stations, BelongToTheWorkstationWhateverDatabaseItShows)
{
    Save("Archive", "PACS", "Servers");
    const QString other = m_folder.filePath("Other.gdb");
    CreateImageDatabase(other);
    // The database shown now is new and has no stations, so Archive can only come from the
    // workstation's own file.
    MultiDatabaseConfig().ImageDatabase = TDatabaseItem{"Other", other, m_folder.path()};
    EXPECT_TRUE(FindStation("Archive"));
}

TEST(StationProblem, NamesTheFirstRuleThatFails)
{
    const TServerEntryDB other{.id = 1, .description = "Archive", .aeTitle = "PACS", .hostname = "10.0.0.1"};
    const TServerEntryDB sound{.id = 2, .description = "CT", .aeTitle = "CT1", .hostname = "10.0.0.2"};
    // The list still has sound itself. As the unchanged copy gives no problem, a station is no
    // duplicate of its own entry.
    const auto problem = [&](auto change) {
        TServerEntryDB station = sound;
        change(station);
        return StationProblem(station, {other, sound});
    };
    using Station = TServerEntryDB;
    EXPECT_EQ(problem([](Station&) {}), "");
    EXPECT_EQ(problem([](Station& s) { s.description = " "; }), "#2754");
    EXPECT_EQ(problem([](Station& s) { s.aeTitle = ""; }), "#2755");
    EXPECT_EQ(problem([](Station& s) { s.hostname = "archive.local"; }), "#2757");
    EXPECT_EQ(problem([](Station& s) { s.aeTitle = " pacs "; }), "#2758");
    EXPECT_EQ(problem([](Station& s) { s.description = "ARCHIVE"; }), "#2759");
    // Mail needs an address of its own instead of the host's
    EXPECT_EQ(problem([](Station& s) { s.protocol = StationProtocol::DicomEmail; }), "#2756");
    EXPECT_EQ(problem([](Station& s) {
        s.protocol = StationProtocol::DicomEmail;
        s.email = "ct@example.org";
        s.hostname = "";
    }),
        "");
    EXPECT_EQ(problem([](Station& s) {
        s.protocol = StationProtocol::DicomEmail;
        s.email = "ct@example.org";
        s.pgpKey = "ct@example.org";
    }),
        "#53315");
}

TEST(NormalizeIPv4, TakesFourNumbersOfAByte)
{
    // Leading zeros are dropped and the digits stay decimal: 010 is 10, not 8.
    EXPECT_EQ(NormalizeIPv4("192.168.001.010"), "192.168.1.10");
    EXPECT_EQ(NormalizeIPv4(" 10. 0 .0.255"), "10.0.0.255");
    for (const char* wrong : {"256.1.1.1", "1.2.3", "1.2.3.4.5", "1.2..3", "pacs.local", "-1.2.3.4", ""})
        EXPECT_FALSE(NormalizeIPv4(wrong)) << wrong;
}
