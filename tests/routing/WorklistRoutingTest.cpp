/*
 * Runs RouteStudy against a database of its own, with two worklist entries for one study, and
 * reads the outcome from dicsendjob. The steps build on each other: later calls meet the jobs that
 * earlier ones left.
 */
#include "routing/worklist/WorklistRouting.h"
#include "database/StoreFixture.h"

class WorklistRouting : public StoreFixture
{
};

TEST_F(WorklistRouting, StudyGoesOnceToEachNodeOfItsEntries)
{
    Store({});
    for (const char* title : {"ONE", "TWO"})
        TSqlQuery(GetConnection(),
            "INSERT INTO worklistscu (patientname, patientid, studyinstanceuid, forwardtoae, host, port) "
            "VALUES ('doe^jane', '7', '1.2.3', :title, 'host', 104)")
            .Bind("title", title)
            .Exec();
    // Both calls return 2 though only two jobs exist afterwards, so the result counts matching
    // nodes, not new jobs.
    for (int time = 0; time < 2; ++time)
        EXPECT_EQ(RouteStudy(" Doe^JANE", "7 ", "1.2.3"), 2);
    // The beginning of a UID is no match.
    EXPECT_EQ(RouteStudy("Doe^Jane", "7", "1.2"), 0);
    EXPECT_EQ(Count("dicsendjob WHERE priority = 'HIGH'"), 2);
    EXPECT_EQ(
        Value("SELECT MIN(description) FROM dicsendjob").toString(), "Worklist SCU Routing -> AETitle: ONE");

    // The highest image id marks what has been sent; only an image stored later gets a higher one.
    const int sent = Value("SELECT MAX(id) FROM dicinstance").toInt();
    TSqlQuery(GetConnection(), "UPDATE dicsendjob SET status = 'Finished', lastsent = :sent")
        .Bind("sent", sent)
        .Exec();
    RouteStudy("Doe^Jane", "7", "1.2.3");
    EXPECT_EQ(Count("dicsendjob"), 2) << "nothing has come since";
    Store({.instance = "1.2.3.4.6"});
    RouteStudy("Doe^Jane", "7", "1.2.3");
    EXPECT_EQ(Count(QStringLiteral("dicsendjob WHERE status = 'Pending' AND lastsent = %1").arg(sent)), 2)
        << "an additional view goes to both, alone";
}
