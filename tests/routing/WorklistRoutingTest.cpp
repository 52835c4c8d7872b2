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
    for (int time = 0; time < 2; ++time)
        EXPECT_EQ(RouteStudy(" Doe^JANE", "7 ", "1.2.3"), 2);
    EXPECT_EQ(RouteStudy("Doe^Jane", "7", "1.2"), 0);
    EXPECT_EQ(Count("dicsendjob WHERE priority = 'HIGH'"), 2);
    EXPECT_EQ(
        Value("SELECT MIN(description) FROM dicsendjob").toString(), "Worklist SCU Routing -> AETitle: ONE");
}
