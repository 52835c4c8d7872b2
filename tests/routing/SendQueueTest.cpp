/*
 * Checks the queue that sends stored images to a node, from the row in the table dicsendjob to the
 * files that leave. A test stores images, adds a job and runs it, either with a TSendQueueRunner
 * in the background or by hand with TakeJob and TJobSender. Then it compares status, tries and
 * message of the row with what the peer has received. Many answers of the peer refuse an image or
 * change the database in the middle of a sending. Later tests make a TOutgoingCopy without the
 * queue and compare its pixels with the source.
 */
#include "data/codecs/TransferSyntaxConverter.h"
#include "database/correct/Corrections.h"
#include "database/records/Stations.h"
#include "database/store/SendJobs.h"
#include "foundation/texts/Texts.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "platform/DataFolder.h"
#include "platform/NetworkAdapter.h"
#include "routing/QueueFixture.h"
#include "routing/RoutingTexts.h"
#include "routing/queue/Compression.h"
#include "routing/queue/ImageSender.h"
#include "routing/queue/JobFile.h"
#include "routing/queue/JobSender.h"
#include "routing/queue/SendQueueRunner.h"
#include "routing/queue/StationProtocol.h"
#include "support/ShortMemory.h"
#include "support/TestFiles.h"

#include <fcntl.h>

namespace {

using namespace std::chrono_literals;

constexpr StoreStatus kProcessingFailure{0x0110}; // of one image; the next try may succeed

// Gives the tests a study of four images and two ways to run the oldest job once: Try, as when the
// user restarts it, and TryAgain, as when its pause is over.
class SendQueue : public QueueFixture
{
protected:
    void StoreStudy()
    {
        // The images get their ids in this order, and m_files keeps their paths in the same order,
        // so m_files[1] is the file of 1.2.
        for (const char* instance : {"1.1", "1.2", "1.3", "1.4"})
            m_files << Store({.instance = instance}).storagePath;
    }
    // Takes the first job and tries it once.
    TSendJob Try()
    {
        // A restart makes the job due at once and has images sent again that the node had refused
        // for good. For a job that is new it changes nothing that matters here.
        RestartJob(FirstJob());
        const TSendJob job = FirstJob();
        const auto taken = TakeJob(job);
        EXPECT_TRUE(taken);
        // A job that is taken can't be taken a second time, not even with the same data, so two
        // programs don't send it at once.
        EXPECT_FALSE(TakeJob(job));
        TJobSender(*taken).Run({});
        return FirstJob();
    }
    // As the runner does it when the pause is over.
    TSendJob TryAgain()
    {
        // Takes the job without a look at its pause. The count of tries and the list of refused
        // images stay as the last try left them, in contrast to Try.
        TJobSender(TakeJob(FirstJob()).value()).Run({});
        return FirstJob();
    }

    bool IsAllFinished() const
    {
        // This is also true for an empty list, so a job has to be added before it is waited for.
        return std::ranges::all_of(
            LoadJobs(m_file), [](const TSendJob& job) { return job.status == JobStatus::Finished; });
    }

    QStringList m_files;
    const TImageKeys m_study{.studyInstanceUID = "1.2.3"};
};

// By any program.
bool IsOpen(const QString& database)
{
    QFile file(database);
    EXPECT_TRUE(file.open(QFile::ReadWrite));
    // The kernel wants the process id in this structure to be zero for locks of open file
    // descriptions, and a length of zero means the whole file. The call takes no lock: it sets the
    // type to F_UNLCK when a write lock would be possible. Unlike ordinary POSIX locks, these also
    // conflict between two handles of the same process, so the test sees its own connections.
    struct flock lock = {};
    lock.l_type = F_WRLCK;
    EXPECT_EQ(fcntl(file.handle(), F_OFD_GETLK, &lock), 0);
    return lock.l_type != F_UNLCK;
}

}

TEST_F(SendQueue, SendsInTheBackgroundAndGoesOnAfterAKill)
{
    StoreStudy();
    m_store.AddSendJob(JobFor(m_study));
    m_store.AddSendJob(JobFor({.sopInstanceUID = "1.2"}));
    // Nothing releases this job, so its row stays marked as being sent. The user can neither
    // restart nor delete it until the runner has taken it over and finished it.
    ASSERT_TRUE(TakeJob(FirstJob())); // and the workstation is killed
    EXPECT_FALSE(RestartJob(FirstJob()));
    EXPECT_FALSE(DeleteJob(FirstJob()));

    EXPECT_FALSE(IsDicomServiceRunning());
    TSendQueueRunner runner;
    runner.Start();
    ASSERT_TRUE(WaitFor([&] { return IsAllFinished(); }));
    EXPECT_TRUE(IsDicomServiceRunning());
    runner.Stop();
    // 1.2 is there twice, once for the job of the whole study and once for the job of this image.
    EXPECT_EQ(Received(), (QStringList{"1.1", "1.2", "1.2", "1.3", "1.4"}));
    EXPECT_TRUE(DeleteJob(FirstJob()));
    EXPECT_EQ(LoadJobs(m_file).size(), 1);
}

// The user has sent it when only a part was there. Rules and worklist entries have jobs of their own for the
// rest.
TEST_F(SendQueue, AStudyThatStillArrivesIsSentToItsEnd)
{
    TSendQueueRunner runner;
    runner.ImageArrived(Store({.instance = "1.1"}));
    TSendJobRequest ofRule = JobFor(m_study);
    // The description marks the job as one of a rule. Such a job doesn't grow by images that
    // arrive later.
    ofRule.description = kRulesOrigin;
    m_store.AddSendJob(JobFor(m_study));
    m_store.AddSendJob(ofRule);
    runner.Start();
    // Two jobs send 1.1, hence two images so far.
    ASSERT_TRUE(WaitFor([&] { return Received().size() == 2 && IsAllFinished(); }));
    // 1.2 belongs to the study and is added to the user's job, which makes three. The image of
    // study 9 has no job and stays here.
    runner.ImageArrived(Store({.instance = "1.2"}));
    runner.ImageArrived(Store({.study = "9", .series = "9.1", .instance = "9.2"}));
    EXPECT_TRUE(WaitFor([&] { return Received().size() == 3 && IsAllFinished(); }));
    EXPECT_EQ(Received(), (QStringList{"1.1", "1.1", "1.2"}));
    // The last entry is the oldest job, that of the user, and now has two images.
    EXPECT_EQ(LoadJobs(m_file).back().instances, 2);
    TDBPatient patient;
    patient.LoadByNameAndID("Doe^Jane", "7");
    TDBPatient corrected = patient;
    corrected.patientName = "Roe^Jane";
    TCorrection().ChangePatient(patient, corrected);
    // The correction sends the two images of the user's job once more: 3 + 2 = 5.
    EXPECT_TRUE(WaitFor([&] { return Received().size() == 5 && IsAllFinished(); })) << "under the new name";
    runner.Stop();
}

// All of this comes to a patient whom the user has sent, before the next image of the study that arrives.
TEST_F(SendQueue, OnlyWhatStillArrivesFollowsASentPatient)
{
    TSendQueueRunner runner;
    runner.ImageArrived(Store({.instance = "1.1"}));
    runner.ImageArrived(
        Store({.patientName = "Roe", .patientID = "8", .study = "8", .series = "8.1", .instance = "8.2"}));
    // The job names a patient without a study, so it covers what this patient has at the moment.
    // This is 1.1, as study 8 still belongs to somebody else.
    m_store.AddSendJob(JobFor({.patient = {{"7", "Doe^Jane"}}}));
    runner.Start();
    ASSERT_TRUE(WaitFor([&] { return Received().size() == 1 && IsAllFinished(); }));

    // Stored without a call of ImageArrived, so the runner takes it for something made on this
    // workstation.
    Store({.series = "report", .instance = "1.9"}); // made here
    runner.ImageArrived(Store({.study = "9", .series = "9.1", .instance = "9.2"}));
    TDBStudy ofAnother;
    ofAnother.LoadByStudyInstanceUID("8");
    TDBPatient patient;
    patient.LoadByNameAndID("Doe^Jane", "7");
    // The study becomes the patient's by a correction. Its image had arrived earlier, but it
    // wasn't part of what the user sent, so it must not follow.
    TCorrection().MoveStudy(ofAnother, patient);
    // This image belongs to a study of which a part was sent, and it has arrived. It is the one
    // that follows.
    runner.ImageArrived(Store({.instance = "1.2"}));
    EXPECT_TRUE(WaitFor([&] { return Received().contains("1.2") && IsAllFinished(); }));
    runner.Stop();
    EXPECT_EQ(Received(), (QStringList{"1.1", "1.2"}));
}

TEST_F(SendQueue, NothingFollowsAStudyThatWasComplete)
{
    const struct
    {
        std::chrono::seconds beforeOrder; // the last image
        std::chrono::seconds sinceOrder;
        bool follows;
    } cases[] = {{30s, 0s, true}, {70s, 0s, false}, {10s, 90s, true}, {10s, 150s, false}};
    // Two gaps decide whether a study still counts as incomplete. An image 30 s before the order
    // lets the next one follow and 70 s doesn't, so the limit there lies between them. After the
    // order the next image still follows at 90 s but not at 150 s.
    for (const auto& [beforeOrder, sinceOrder, follows] : cases) {
        SCOPED_TRACE(beforeOrder.count() + sinceOrder.count());
        TStudyFollower follower;
        // The time of arrival is passed in, so the image lies in the past by both gaps together,
        // for example 10 + 90 = 100 s.
        follower.ImageArrived(
            Store({.instance = "1.1"}), TStudyFollower::Clock::now() - beforeOrder - sinceOrder);
        m_store.AddSendJob(JobFor(m_study));
        // The order is moved back as well, to match the arrival above. The last image then lies
        // beforeOrder seconds ahead of it.
        TSqlQuery(GetConnection(),
            "UPDATE dicsendjob SET created = DATEADD(CAST(:age AS INTEGER) SECOND TO created)")
            .Bind("age", -int(sinceOrder.count()))
            .Exec();
        follower.JobBegins(FirstJob());
        ASSERT_EQ(TryAgain().status, JobStatus::Finished);
        follower.SendRest(m_file, 0s);
        follower.ImageArrived(Store({.instance = "1.2"}));
        follower.SendRest(m_file, 0s);
        // A job that has been finished and is pending again has taken up the new image. A finished
        // one was left alone.
        EXPECT_EQ(FirstJob().status, follows ? JobStatus::Pending : JobStatus::Finished);
        m_store.DeleteStudy(m_study, false);
        DeleteJob(FirstJob());
    }
}

TEST_F(SendQueue, WhatArrivesHereFollowsAlsoWhatAnotherWorkstationHasSent)
{
    // JobBegins isn't called here, unlike above, because the job runs in another program. The
    // follower has to find it in the database.
    TStudyFollower follower; // isn't told of the job
    follower.ImageArrived(Store({.instance = "1.1"}));
    m_store.AddSendJob(JobFor(m_study));
    ASSERT_EQ(TryAgain().status, JobStatus::Finished);
    follower.ImageArrived(Store({.instance = "1.2"}));
    // The workstation's own database now has another name, so m_file is treated as one on a
    // server.
    DBPreferences().DBFile = m_file + "x"; // so that others may share the database
    follower.SendRest(m_file, 0s);
    ASSERT_EQ(TryAgain().status, JobStatus::Finished);
    EXPECT_EQ(Received(), (QStringList{"1.1", "1.2"}));
}

// While a mail is encrypted, a correction may hold it back, and the user may have it sent as it is now.
TEST_F(SendQueue, AJobThatWasTakenAgainIsNoLongerItsFormerSenders)
{
    StoreStudy();
    m_store.AddSendJob(JobFor(m_study));
    // Two senders believe that they hold the same row. The row was marked as failed and restarted
    // in between, so the later one has it.
    const TSendJob former = TakeJob(FirstJob()).value();
    TSqlQuery(GetConnection(), "UPDATE dicsendjob SET status = 'Failed'").Exec();
    EXPECT_TRUE(RestartJob(FirstJob()));
    const TSendJob now = TakeJob(FirstJob()).value();
    EXPECT_FALSE(IsStillTaken(former));
    EXPECT_FALSE(FinishJob(former));
    // Release has no result to check. That the job is still taken by the second sender shows that
    // the first one's call left the row alone.
    ReleaseJob(former);
    EXPECT_TRUE(IsStillTaken(now));
    EXPECT_TRUE(FinishJob(now));
}

TEST_F(SendQueue, ANodeThatNeverAnswersHoldsUpOnlyItself)
{
    StoreStudy();
    std::atomic<int> held = 0;
    std::promise<void> end;
    // Several connections wait in the handler at the same time, which needs a shared future.
    const std::shared_future<void> ended = end.get_future().share();
    TStorageReceiver hanging([&](const ReceivedImage&) {
        ++held;
        ended.wait();
        return StoreStatus::Success;
    });
    hanging.Start(m_settings);
    TSendJobRequest request = JobFor(m_study);
    request.port = hanging.GetPort();
    // One job more than the runner sends at once, all to the node that hangs. If that node could
    // use up every place, the job for the other node below would not start.
    for (int i = 0; i < TSendQueueRunner::kMostJobs + 1; ++i)
        m_store.AddSendJob(request);
    TSendQueueRunner runner;
    runner.Start();
    EXPECT_TRUE(WaitFor([&] { return held == TSendQueueRunner::kMostJobs; })) << "nobody else waits";

    m_store.AddSendJob(JobFor(m_study));
    EXPECT_TRUE(WaitFor([&] { return Received().size() == 4; }));
    // The handlers wait for this promise, so it is kept before the runner and the node are ended.
    end.set_value();
    runner.Stop();
}

// An hour, after a try.
TEST_F(SendQueue, JobsDoNotWaitForAClockThatWasPutBack)
{
    StoreStudy();
    m_store.AddSendJob(JobFor(m_study));
    const struct
    {
        int minutes; // from the last try until now
        bool isDue;
    } cases[] = {{0, false}, {4, false}, {6, true}, {-60, true}};
    // With a pause of 5 minutes a job is due 6 minutes after its last try but not after 4. At -60
    // the last try lies an hour ahead of the clock. Such a job is due at once, as it would
    // otherwise wait for 65 minutes.
    for (const auto& c : cases) {
        TSqlQuery(GetConnection(),
            "UPDATE dicsendjob SET interval = 5, lastretried = DATEADD(CAST(:minutes AS INTEGER) MINUTE TO "
            "LOCALTIMESTAMP)")
            .Bind("minutes", -c.minutes)
            .Exec();
        EXPECT_EQ(!FindDueJobs(m_file).empty(), c.isDue) << c.minutes;
    }
}

// In autumn an hour comes twice.
TEST_F(SendQueue, FinishedJobsAreToldOnceWhateverTheClockSays)
{
    StoreStudy();
    const auto finish = [](int job) {
        // The end of the job is written an hour too early, as after the clock was put back. Times
        // are therefore of no use to tell which jobs have ended since the last look.
        TSqlQuery(GetConnection(),
            "UPDATE dicsendjob SET status = 'Finished', sended = DATEADD(-1 HOUR TO LOCALTIMESTAMP) WHERE id "
            "= :id")
            .Bind("id", job)
            .Exec();
    };
    const auto add = [this] {
        m_store.AddSendJob(JobFor(m_study));
        return LoadJobs(m_file).front().id;
    };
    const int old = add();
    finish(old);
    // The ids jump from the old job to about 1000. A gap in the ids that are known must not bring
    // back the old job, which was told before.
    TSqlQuery(GetConnection(), "ALTER TABLE dicsendjob ALTER id RESTART WITH 1000").Exec();
    const int waiting = add();
    const auto other = std::make_shared<TViewerDM2>(m_file, DatabaseAccount());
    auto transaction = std::make_optional<TSqlTransaction>(other);
    // The id is drawn now, between those of waiting and sent, but the row is invisible to other
    // connections until the commit below. Whoever remembers the highest id alone would miss it.
    const int late = AddSendJobRow(JobFor(m_study), other); // nobody else sees it yet
    const int sent = add();
    const int deleted = add();
    // What a reader knows at this moment: the three jobs that were open, and the highest id it has
    // seen.
    const KnownJobs known{{waiting, sent, deleted}, deleted};

    transaction->Commit();
    transaction.reset();
    finish(late);
    finish(sent);
    // The first entry is the newest job, which is the one called deleted, as quick doesn't exist
    // yet.
    DeleteJob(LoadJobs(m_file).front());
    const int quick = add();
    finish(quick);
    std::vector<int> told;
    for (const TSendJob& job : LoadJobs(m_file, known))
        told.push_back(job.id);
    // Newest first: quick is above the highest known id, sent and waiting were open, and late is
    // an id in the known range that hadn't been seen. The old job and the deleted one are missing.
    EXPECT_EQ(told, (std::vector{quick, sent, late, waiting}));
}

TEST_F(SendQueue, JobsAreSentAfterTheUserHasTurnedToAnotherDatabase)
{
    const TDatabaseItem second{"Second", m_folder.filePath("Second/DB.gdb"), m_folder.filePath("Second")};
    const TDatabaseItem third{"Third", m_folder.filePath("Third/DB.gdb"), m_folder.filePath("Third")};
    for (const TDatabaseItem& database : {second, third})
        CreateImageDatabase(database.databaseFilepath);
    MultiDatabaseConfig().Databases = std::vector{second, third};
    const QString image = m_folder.filePath("source.dcm");
    Write({.instance = "1.1"}, image);
    // The image and its job lie in the second database, not in the one that the workstation has
    // open.
    m_store.OpenStoreOn(&second)->Store(image);
    AddSendJobRow(JobFor(m_study), GetConnection(second.databaseFilepath));

    TSendQueueRunner runner(0ms);
    runner.Start();
    EXPECT_TRUE(
        WaitFor([&] { return LoadJobs(second.databaseFilepath).front().status == JobStatus::Finished; }));
    // There are no jobs in the third database. The runner looks into it as well but has to close
    // it again, which IsOpen sees from the locks on the file.
    EXPECT_TRUE(WaitFor([&] { return !IsOpen(third.databaseFilepath); })) << "others may need it";
    runner.Stop();
    MultiDatabaseConfig().Databases = std::vector<TDatabaseItem>();
    EXPECT_EQ(Received(), QStringList("1.1"));
}

// A database on a server has the rows of several workstations.
TEST_F(SendQueue, ANotebookThatIsDockedKnowsTheJobsFromBefore)
{
    StoreStudy();
    m_store.AddSendJob(JobFor(m_study));
    DBPreferences().DBFile = m_file + "x";
    // A machine may own a job under more than one text, for instance after a change of its network
    // adapter. Both its first and its last text count as its own, and a foreign one doesn't.
    const std::pair<QString, std::size_t> owners[] = {
        {GetOwnerTexts().first(), 1}, {GetOwnerTexts().last(), 1}, {"00-11-22-33-44-55", 0}};
    for (const auto& [owner, count] : owners) {
        // Written directly into the row, as if the job had been added under that text.
        TSqlQuery(GetConnection(m_file), "UPDATE dicsendjob SET mac = :mac").Bind("mac", owner).Exec();
        EXPECT_EQ(FindDueJobs(m_file).size(), count) << owner.toStdString();
    }
}

// Two users of a machine with a data folder each share a database on a server.
TEST_F(SendQueue, PicturesAreSentByTheProgramThatHasThem)
{
    const QString name = "FN_DICOMSendPicture.tmp";
    const QString path = m_application->GetTempDir() + name;
    Write({.instance = "1.7"}, path);
    TSendJobRequest request = JobFor({.patient = {{"7", "Doe^Jane"}}});
    request.fileName = name;
    m_store.AddSendJob(request);
    DBPreferences().DBFile = m_file + "x";
    // On a shared database the file decides who sends a picture. It lies in this program's folder,
    // so the job is due here.
    EXPECT_EQ(FindDueJobs(m_file).size(), 1u);
    ASSERT_TRUE(QFile::remove(path));
    // Without the file, another program may be the one that has it, so this one leaves the job
    // alone.
    EXPECT_EQ(FindDueJobs(m_file).size(), 0u);
    // After two days the job is due although the file is missing. The try can then fail and say
    // so, instead of the job waiting in silence.
    TSqlQuery(GetConnection(m_file), "UPDATE dicsendjob SET created = DATEADD(-2 DAY TO created)").Exec();
    EXPECT_EQ(FindDueJobs(m_file).size(), 1u) << "the user hears that it is gone";
}

// Their database is on a server: each has to send its own jobs.
TEST_F(SendQueue, MachinesThatShareADataFolderDoNotWaitForEachOther)
{
    QFile lock(DataPath("{20CE77EE-D99F-4971-B2F5-642628A3B87B}.lock"));
    ASSERT_TRUE(lock.open(QFile::WriteOnly));
    // The lock names another host, as if a program there held it. It lies in the data folder that
    // the machines share, and the runner here has to send in spite of it.
    lock.write("4242\nkorvu-workstation\nother-machine\n0123456789abcdef0123456789abcdef\n\n");
    lock.close();
    StoreStudy();
    m_store.AddSendJob(JobFor(m_study));
    TSendQueueRunner runner;
    runner.Start();
    EXPECT_TRUE(WaitFor([&] { return FirstJob().status == JobStatus::Finished; }));
    runner.Stop();
    lock.remove();
}

TEST_F(SendQueue, ADatabaseThatCannotBeWrittenDoesNotHoldUpTheOthers)
{
    const TDatabaseItem full{"Full", m_folder.filePath("Full/DB.gdb"), m_folder.filePath("Full")};
    CreateImageDatabase(full.databaseFilepath);
    MultiDatabaseConfig().Databases = std::vector{full};
    StoreStudy();
    m_store.OpenStoreOn(&full)->Store(m_files[0]);
    const IConnection connection = GetConnection(full.databaseFilepath);
    AddSendJobRow(JobFor(m_study), connection);
    TSqlQuery(connection, "CREATE EXCEPTION disk_full 'The disk is full'").Exec();
    // From here on each update of a job in this database fails. The row can still be read and
    // looks due, but taking it raises an error. The error must end the work on this database
    // alone, so the job in the main one is still finished.
    TSqlQuery(connection,
        "CREATE TRIGGER no_changes FOR dicsendjob BEFORE UPDATE AS BEGIN EXCEPTION disk_full; END")
        .Exec();
    m_store.AddSendJob(JobFor(m_study));

    TSendQueueRunner runner(0ms);
    runner.Start();
    EXPECT_TRUE(WaitFor([&] { return FirstJob().status == JobStatus::Finished; }));
    runner.Stop();
    MultiDatabaseConfig().Databases = std::vector<TDatabaseItem>();
}

TEST_F(SendQueue, NextTryOnlySendsWhatTheNodeLacks)
{
    StoreStudy();
    m_store.AddSendJob(JobFor(m_study));
    // The node refuses 1.2 for good and 1.4 for lack of resources, which may pass. Both are
    // missing after the first try, and the job waits because of 1.4.
    m_answer = [](const ReceivedImage& image) {
        if (image.sopInstanceUID == "1.2")
            return StoreStatus::CannotUnderstand;
        return image.sopInstanceUID == "1.4" ? StoreStatus::OutOfResources : StoreStatus::Success;
    };
    TSendJob job = Try();
    EXPECT_EQ(job.status, JobStatus::Pending);
    EXPECT_EQ(job.retries, 1);
    EXPECT_FALSE(job.message.isEmpty());
    EXPECT_TRUE(FindDueJobs(m_file).empty()) << "it waits a minute";

    m_answer = {};
    job = Try();
    EXPECT_EQ(job.status, JobStatus::Finished) << job.message.toStdString();
    // Received keeps duplicates. Four entries show that 1.1 and 1.3 were not sent a second time.
    EXPECT_EQ(Received(), (QStringList{"1.1", "1.2", "1.3", "1.4"}));
}

// Three tries are allowed. A node may be switched off over a weekend, and refuse images when it is back.
TEST_F(SendQueue, AJobOutlivesANodeThatIsAwayForLong)
{
    StoreStudy();
    const struct
    {
        bool isAway;
        int triesBefore;
        JobStatus status;
        int tries;
    } cases[] = {
        {true, 2, JobStatus::Pending, 3},
        {true, 60, JobStatus::Pending, 61},
        {true, 90, JobStatus::Failed, 91},
        {false, 60, JobStatus::Pending, 1},
        {false, 2, JobStatus::Failed, 3},
    };
    m_answer = [](const ReceivedImage&) { return kProcessingFailure; };
    m_store.AddSendJob(JobFor(m_study));
    for (const auto& c : cases) {
        // Tries and port are set in the row, and the job is then taken without a restart, so that
        // the number under test is the one the sender finds. Nothing is expected to listen on port
        // 1.
        TSqlQuery(GetConnection(), "UPDATE dicsendjob SET status = 'Pending', retries = :tries, port = :port")
            .Bind("tries", c.triesBefore)
            .Bind("port", c.isAway ? 1 : int(m_peer.GetPort()))
            .Exec();
        const auto taken = TakeJob(FirstJob());
        ASSERT_TRUE(taken);
        TJobSender(*taken).Run({});
        EXPECT_EQ(FirstJob().status, c.status) << c.triesBefore;
        EXPECT_EQ(FirstJob().retries, c.tries) << c.triesBefore;
    }
}

// There is only the folder in which it is mounted.
TEST_F(SendQueue, AJobWaitsForTheDiskOfItsImages)
{
    StoreStudy();
    m_store.AddSendJob(JobFor(m_study));
    const QString folder = m_application->GetPicDir().chopped(1);
    // The real folder is put aside and an empty one stands in its place. A file that is missing
    // there says nothing about the image, so the job has to wait, while a file missing from a
    // folder in good order makes it fail.
    ASSERT_TRUE(QFile::rename(folder, folder + ".disk") && QDir().mkpath(folder));
    const TSendJob job = Try();
    EXPECT_EQ(job.status, JobStatus::Pending) << job.message.toStdString();
    EXPECT_EQ(job.retries, 1);
    ASSERT_TRUE(QDir().rmdir(folder) && QFile::rename(folder + ".disk", folder));
    EXPECT_EQ(Try().status, JobStatus::Finished);
    EXPECT_EQ(Received().size(), 4);
}

// Anonymous and compressed images are written before they leave.
TEST_F(SendQueue, AJobWaitsForRoomForItsCopies)
{
    const QString folder = m_application->GetTempDir().chopped(1);
    StoreStudy();
    for (const JobProtocol& protocol : {JobProtocol{.anonymize = true}, JobProtocol{.compression = 2}}) {
        TSendJobRequest request = JobFor(m_study);
        request.protocol = protocol.Pack();
        m_store.AddSendJob(request);
        // A plain file takes the name of the folder for temporary files, so no copy can be
        // written. This concerns the workstation and not the image, which is why the job stays
        // pending.
        ASSERT_TRUE(QFile::rename(folder, folder + ".disk") && QFile(folder).open(QFile::WriteOnly));
        const TSendJob job = Try();
        EXPECT_EQ(job.status, JobStatus::Pending) << job.message.toStdString();
        ASSERT_TRUE(QFile::remove(folder) && QFile::rename(folder + ".disk", folder));
        EXPECT_EQ(Try().status, JobStatus::Finished);
        // LoadJobs puts the newest job first, but Try takes the oldest. The finished job has to go
        // before the next round.
        TSqlQuery(GetConnection(), "DELETE FROM dicsendjob").Exec();
    }
}

// Also while the same job still tries another image.
TEST_F(SendQueue, AJobWaitsForMemoryForItsCopies)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "The sanitizer ends a program that gets no memory.";
#endif
    constexpr int kSide = 7000;
    const QString source = m_folder.filePath("large.dcm");
    Write({.instance = "1.1"}, source);
    {
        TDicomObject image;
        image.LoadFromFile(source);
        image.Data().SetInt(tag::Rows, kSide);
        image.Data().SetInt(tag::Columns, kSide);
        // The frame takes 7000 x 7000 x 2 = 98,000,000 bytes once it is decoded. Its pixels are
        // alike, so the compressed file stays small and can be read without that much memory.
        image.Data().Put(
            TElement::CreateFromData(tag::PixelData, QByteArray(kSide * kSide * 2, '\1'), VR::OW));
        image.SaveToFile(source);
    }
    ConvertTransferSyntax(
        source, source, QLatin1String(syntax::JpegLossless)); // has to be decoded for a copy
    m_store.OpenStore(m_file)->Store(source);
    // A small image of the same study. It goes out in the first try although there is no memory
    // for the large one.
    Store({.instance = "1.2"});
    TSendJobRequest request = JobFor(m_study);
    request.protocol = JobProtocol{.anonymize = true}.Pack();
    m_store.AddSendJob(request);
    {
        // The limit is 49,000,000, half of what the decoded frame needs. It holds within this
        // block, so the next try has its memory again.
        const ShortMemory memory(kSide * kSide);
        TJobSender(TakeJob(FirstJob()).value()).Run({});
    }
    EXPECT_EQ(FirstJob().status, JobStatus::Pending);
    EXPECT_TRUE(FirstJob().message.contains("memory")) << FirstJob().message.toStdString();
    EXPECT_EQ(Received().size(), 1);
    EXPECT_EQ(TryAgain().status, JobStatus::Finished) << FirstJob().message.toStdString();
    EXPECT_EQ(Received().size(), 2);
}

TEST_F(SendQueue, WhatTheNodeRefusesForGoodIsNotTriedAgain)
{
    StoreStudy();
    // The node is entered as a station, because a refusal is remembered together with the
    // station's settings.
    TServerEntryDB station{.description = "Peer", .aeTitle = "PEER", .hostname = "127.0.0.1"};
    SaveStation(station);
    int refusals = 0;
    bool isBusy = true;
    m_answer = [&](const ReceivedImage& image) {
        if (image.sopInstanceUID == "1.2") {
            ++refusals;
            return StoreStatus::CannotUnderstand;
        }
        // 1.3 keeps the job alive, since its failure may pass. With 1.2 alone the job would fail
        // at once and the next tries could not be watched.
        return image.sopInstanceUID == "1.3" && isBusy ? kProcessingFailure : StoreStatus::Success;
    };
    m_store.AddSendJob(JobFor(m_study));
    EXPECT_EQ(TryAgain().status, JobStatus::Pending);
    EXPECT_EQ(TryAgain().status, JobStatus::Pending);
    // The second try has left out 1.2, which was refused for good under the same settings.
    EXPECT_EQ(refusals, 1);

    const TServerEntryDB before = station;
    // Another compression means that the image would arrive in another form. The former refusal no
    // longer applies, and 1.2 is offered a second time.
    station.compression = 1;
    SaveStation(station, before);
    EXPECT_EQ(TryAgain().status, JobStatus::Failed) << "the third of three tries";
    EXPECT_EQ(refusals, 2) << "it may take the image now";

    isBusy = false;
    // Try restarts the job, which forgets the refusals. The image is offered a third time, and the
    // job fails because of it, as 1.3 is accepted now.
    const TSendJob job = Try();
    EXPECT_EQ(refusals, 3) << "the user wants it";
    EXPECT_EQ(job.status, JobStatus::Failed);
    EXPECT_TRUE(job.message.contains(QStringLiteral("#%1").arg(text::StationRefusesImages)))
        << job.message.toStdString();
    EXPECT_EQ(Received(), (QStringList{"1.1", "1.3", "1.4"}));
}

// By a correction, while all that is the patient's is sent. The others' images had come first.
TEST_F(SendQueue, AStudyThatIsMovedMeanwhileGoesWithThePatientWhoseItIs)
{
    const PatientIdentity jane{.id = "7", .name = "Doe^Jane"};
    const PatientIdentity ann{.id = "8", .name = "Roe^Ann"};
    const auto store = [this](const PatientIdentity& patient, const QString& study) {
        for (const char* number : {".1", ".2"})
            Store({.patientName = patient.name,
                .patientID = patient.id,
                .study = study,
                .series = study + ".9",
                .instance = study + number});
    };
    const auto move = [](const PatientIdentity& from, const QString& study, const PatientIdentity& to) {
        TCorrection().MoveStudy(
            FindStudy({.patient = from, .studyInstanceUID = study}), FindPatient({.patient = to}));
    };
    // The order of storing matters. Studies 1 and 2 get lower ids than those of jane, so a job
    // that merely continues after the last id it has sent would miss them when they become hers.
    store(ann, "1");
    store(ann, "2");
    store(jane, "3");
    store(jane, "4");
    store(ann, "5");
    bool isBusy = true;
    // The first image that arrives triggers the move of study 1 to jane. The job has its list of
    // images by then.
    std::function<void()> correct = [&] { move(ann, "1", jane); };
    m_answer = [&](const ReceivedImage& image) {
        if (correct)
            std::exchange(correct, nullptr)();
        return image.sopInstanceUID == "4.2" && isBusy ? kProcessingFailure : StoreStatus::Success;
    };
    m_store.AddSendJob(JobFor({.patient = jane}));
    // The moved study isn't sent completely yet, so the job may not end with this try.
    EXPECT_EQ(TryAgain().status, JobStatus::Pending) << "while it is sent";
    EXPECT_EQ(TryAgain().status, JobStatus::Pending) << "4.2 is missing";
    EXPECT_EQ(Received(), (QStringList{"1.1", "1.2", "3.1", "3.2", "4.1"})) << "each once";
    isBusy = false;
    move(ann, "2", jane);
    // Before this try study 2 comes to jane, and while it runs study 4 leaves her. 4.2, which had
    // been refused so far, is no longer hers and must neither be sent nor keep the job from its
    // end.
    correct = [&] { move(jane, "4", ann); };
    while (FirstJob().status == JobStatus::Pending)
        TryAgain();
    QStringList received = Received();
    // After the second correction images may be sent more than once. What counts is which ones
    // have left, and study 5, which stayed with ann, is not among them.
    received.removeDuplicates();
    EXPECT_EQ(received, (QStringList{"1.1", "1.2", "2.1", "2.2", "3.1", "3.2", "4.1"})) << "4.1 left before";
    EXPECT_EQ(FirstJob().status, JobStatus::Finished);
}

TEST_F(SendQueue, NeverFinishesWithoutAnImage)
{
    StoreStudy();
    m_store.AddSendJob(JobFor(m_study));
    // The row of 1.2 stays, but its file has another name. The folder is in order, so this counts
    // as a missing image and not as a disk that is away.
    ASSERT_TRUE(QFile::rename(m_files[1], m_files[1] + "x"));
    m_answer = [this](const ReceivedImage& image) {
        // Another image of the study is stored while the last one is being received. It has to go
        // out in the same try, before the job comes to its end.
        if (image.sopInstanceUID == "1.4")
            Store({.instance = "1.5"});
        return StoreStatus::Success;
    };
    TSendJob job = Try();
    EXPECT_EQ(job.status, JobStatus::Failed);
    EXPECT_EQ(Received(), (QStringList{"1.1", "1.3", "1.4", "1.5"}));

    // Another patient's image lies in its place.
    Write({.patientName = "Other", .instance = "9.9"}, m_files[1]);
    EXPECT_NE(Try().status, JobStatus::Finished);
    EXPECT_FALSE(Received().contains("9.9"));

    // With the right file back in its place, 1.2 goes out. The other images appear once, so they
    // weren't repeated in the tries between.
    ASSERT_TRUE(QFile::remove(m_files[1]) && QFile::rename(m_files[1] + "x", m_files[1]));
    EXPECT_EQ(Try().status, JobStatus::Finished);
    EXPECT_EQ(Received(), (QStringList{"1.1", "1.2", "1.3", "1.4", "1.5"}));
}

TEST_F(SendQueue, AStudyThatIsDeletedAfterItsLastImageWasSent)
{
    StoreStudy();
    m_store.AddSendJob(JobFor(m_study));
    m_answer = [this](const ReceivedImage& image) {
        if (image.sopInstanceUID == "1.4") {
            // The patient and the images are deleted before the answer to 1.4 reaches the sender.
            // At the end of the job there are no rows left to compare with, and this must not turn
            // a complete sending into a failure.
            EXPECT_GT(m_store.DeletePatient({.patient = {{"7", "Doe^Jane"}}}, true), 0);
        }
        return StoreStatus::Success;
    };
    const TSendJob job = Try();
    EXPECT_EQ(job.status, JobStatus::Finished) << job.message.toStdString();
    EXPECT_EQ(Received().size(), 4);
}

// Studies are moved to larger disks while they are sent.
TEST_F(SendQueue, TriesAgainWhenAnImageWasMovedMeanwhile)
{
    StoreStudy();
    QFile damaged(m_files[1]);
    ASSERT_TRUE(damaged.resize(damaged.size() - 20));
    // A file that isn't there may have been moved, so another try can help and nothing is
    // hopeless. The second file lacks its last 20 bytes, which no further try will mend, so it
    // counts as one hopeless image.
    const std::pair<QString, int> cases[] = {{m_files[0] + "x", 0}, {m_files[1], 1}};
    for (const auto& [path, hopeless] : cases) {
        // The sender is used directly, without a job, because the path in the row would be right.
        // The wrong path stands for one that was read before the move.
        TImageSender sender(
            {"READER", "PEER", "127.0.0.1", quint16(m_peer.GetPort())}, {.anonymize = true}, "key");
        const JobImage image{.id = 1, .path = path};
        sender.Send({&image, 1}, {});
        EXPECT_EQ(sender.CountHopeless(), hopeless) << path.toStdString();
        EXPECT_FALSE(sender.GetError().isEmpty());
    }
}

// As routing rules do it, whenever images have come.
TEST_F(SendQueue, ImagesThatComeLaterJoinTheEarlierOnes)
{
    std::map<QString, int> patients; // and how many images came of each
    m_answer = [&](const ReceivedImage& image) {
        TDicomObject object;
        object.LoadFromFile(image.fileName);
        const std::lock_guard lock(m_mutex);
        // Patient and study together are the key, so a single entry means that the node sees the
        // images as one study of one patient.
        ++patients[object.Data().GetString(tag::PatientID) + ' '
            + object.Data().GetString(tag::StudyInstanceUID)];
        return StoreStatus::Success;
    };
    const auto add = [&](const QString& instance, bool isAnonymous) {
        Store({.instance = instance});
        // Patient and study are both named, as a rule does it. AddRestOfStudy looks for a former
        // job with the same aim and description and adds what that one hasn't sent.
        TSendJobRequest request = JobFor({.patient = {{"7", "Doe^Jane"}}, .studyInstanceUID = "1.2.3"});
        request.description = BuildJobDescription("Peer", kRulesOrigin);
        request.protocol = JobProtocol{.anonymize = isAnonymous}.Pack();
        AddRestOfStudy(request, GetConnection());
    };
    const auto send = [&] {
        const std::vector<TSendJob> due = FindDueJobs(m_file);
        // Two images were added one after the other, yet one job is due: the second image has
        // joined the job that was waiting.
        ASSERT_EQ(due.size(), 1u);
        TJobSender(TakeJob(due[0]).value()).Run({});
        EXPECT_TRUE(FindDueJobs(m_file).empty());
    };
    for (const bool isAnonymous : {false, true}) {
        const QString study = isAnonymous ? "2." : "1.";
        patients.clear();
        m_received.clear();
        add(study + "1", isAnonymous);
        add(study + "2", isAnonymous);
        send();
        add(study + "3", isAnonymous);
        send();
        // The rounds use the same study. The first one sends 1.1, 1.2 and 1.3 as they are. The
        // second has to send these three anonymously as well, together with 2.1, 2.2 and 2.3,
        // which makes 6.
        const int count = isAnonymous ? 6 : 3;
        EXPECT_EQ(Received().size(), count);
        ASSERT_EQ(patients.size(), 1u);
        EXPECT_EQ(patients.begin()->second, count);
    }

    // One image alone, of a patient whom the node doesn't know, would be of no use.
    TSqlQuery(GetConnection(), "UPDATE dicsendjob SET sended = DATEADD(-2 DAY TO sended)").Exec();
    patients.clear();
    add("2.4", true);
    send();
    ASSERT_EQ(patients.size(), 1u);
    EXPECT_EQ(patients.begin()->second, 7);

    TDBPatient before;
    before.LoadByNameAndID("Doe^Jane", "7");
    TDBPatient now = before;
    now.birthDate = QDate(1950, 1, 1);
    TCorrection().ChangePatient(before, now);
    m_received.clear();
    add("3.1", false);
    send();
    // The plain images have left with the old date of birth. After the correction the study is
    // sent from the beginning: 3 + 3 + 1 from before and 3.1 make 8.
    EXPECT_EQ(Received().size(), 8) << "as they are now";
}

// The user closes the study once more after an additional view.
TEST_F(SendQueue, AnAnonymousStudyOfTheWorklistStaysOnePatient)
{
    QSet<QString> patients;
    m_answer = [&](const ReceivedImage& image) {
        TDicomObject object;
        object.LoadFromFile(image.fileName);
        const std::lock_guard lock(m_mutex);
        patients << object.Data().GetString(tag::PatientID);
        return StoreStatus::Success;
    };
    TSendJobRequest request = JobFor({.patient = {{"7", "Doe^Jane"}}, .studyInstanceUID = "1.2.3"});
    request.description = BuildJobDescription("Peer", kWorklistOrigin);
    request.protocol = JobProtocol{.anonymize = true}.Pack();
    for (const char* instance : {"1.1", "1.2"}) {
        Store({.instance = instance});
        // The second call comes after the first job has been sent. The new job has to go on with
        // the identity of the former one, so the node gets two images of one patient.
        AddRestOfStudy(request, GetConnection());
        TJobSender(TakeJob(FindDueJobs(m_file).at(0)).value()).Run({});
    }
    EXPECT_EQ(Received().size(), 2);
    EXPECT_EQ(patients.size(), 1);
}

TEST_F(SendQueue, AJobThatFollowsAnotherKnowsWhatTheStationHasOrIsNotAdded)
{
    TSendJobRequest request = JobFor({.patient = {{"7", "Doe^Jane"}}, .studyInstanceUID = "1.2.3"});
    request.description = BuildJobDescription("Peer", kWorklistOrigin);
    Store({.instance = "1.1"});
    AddRestOfStudy(request, GetConnection());
    TJobSender(TakeJob(FirstJob()).value()).Run({});
    Store({.instance = "1.2"});
    // A division by zero makes each update of a job fail. AddRestOfStudy needs such an update when
    // it follows a former job, so the fault hits it halfway.
    TSqlQuery(GetConnection(),
        "CREATE TRIGGER fault FOR dicsendjob BEFORE UPDATE AS DECLARE n INTEGER; BEGIN n = 1 / 0; END")
        .Exec();
    EXPECT_THROW(AddRestOfStudy(request, GetConnection()), EDataBaseError);
    // The new row must not stay behind when its link to the former job couldn't be written. It
    // wouldn't know what the station has and would send the study from the start.
    EXPECT_EQ(LoadJobs(m_file).size(), 1u);
    TSqlQuery(GetConnection(), "DROP TRIGGER fault").Exec();
    EXPECT_TRUE(AddRestOfStudy(request, GetConnection()));
    // The newest job begins where the former one ended, which shows in an id above zero.
    EXPECT_GT(LoadJobs(m_file).front().lastSent, 0);
}

// It has just looked for images for the last time.
TEST_F(SendQueue, AJobDoesNotEndWithoutTheImageThatARuleLeavesToIt)
{
    TSendJobRequest request = JobFor({.patient = {{"7", "Doe^Jane"}}, .studyInstanceUID = "1.2.3"});
    request.description = BuildJobDescription("Peer", kRulesOrigin);
    for (const auto& [end, instances] :
        {std::pair(&FinishJob, std::pair("1.1", "1.2")), {&FailJob, {"1.3", "1.4"}}}) {
        Store({.instance = instances.first});
        EXPECT_TRUE(AddRestOfStudy(request, GetConnection()));
        TSendJob job = TakeJob(FirstJob()).value();
        // The job is made to look as if the sender had just sent its last image and was about to
        // finish.
        job.lastSent = FindJobImages(job).ids.back();
        Store({.instance = instances.second});
        // The rule adds no job of its own, as the one that is being sent will take the image. This
        // is a promise that the running job has to keep.
        EXPECT_FALSE(AddRestOfStudy(request, GetConnection()));
        // Both functions look once more for images after lastSent and refuse to end the job when
        // there is one. The sender then releases it, and the next try sends just the second image.
        EXPECT_FALSE(end(job));
        ReleaseJob(job);
        EXPECT_EQ(TryAgain().status, JobStatus::Finished);
        EXPECT_EQ(std::exchange(m_received, {}), QStringList(instances.second));
        TSqlQuery(GetConnection(), "DELETE FROM dicsendjob").Exec();
    }
}

TEST_F(SendQueue, TheOriginalOfAnImageFollowsThoughItComesWhileTheJobIsSent)
{
    const QString lossy = m_folder.filePath("lossy.dcm");
    ConvertTransferSyntax(PydicomFile("CT_small.dcm"), lossy, syntax::Jpeg2000, 80);
    TDicomObject image;
    image.LoadFromFile(PydicomFile("CT_small.dcm"));
    const QString uid = image.Data().GetString(tag::SOPInstanceUID);
    const QString study = image.Data().GetString(tag::StudyInstanceUID);
    image.LoadFromFile(lossy);
    // The copy with a loss gets the UID of the original again, so both count as the same image to
    // the database.
    image.Data().SetString(tag::SOPInstanceUID, uid);
    image.SaveToFile(lossy);
    m_store.OpenStore(m_file)->Store(lossy);
    QStringList losses;
    m_answer = [&](const ReceivedImage& received) {
        TDicomObject object;
        object.LoadFromFile(received.fileName);
        losses << object.Data().GetString(tag::LossyImageCompression);
        // As soon as the lossy version has arrived at the node, the original is stored here and
        // takes its place. The job has already counted this image as sent.
        if (losses.size() == 1)
            m_store.OpenStore(m_file)->Store(PydicomFile("CT_small.dcm"));
        return StoreStatus::Success;
    };
    m_store.AddSendJob(JobFor({.studyInstanceUID = study}));
    EXPECT_EQ(TryAgain().status, JobStatus::Pending);
    EXPECT_EQ(TryAgain().status, JobStatus::Finished);
    // The first version that came is marked as compressed with a loss, and the second has no such
    // mark.
    EXPECT_EQ(losses, (QStringList{"01", ""}));
}

TEST_F(SendQueue, RulesDoNotSendARefusedImageWithEachFurtherOne)
{
    int refusals = 0;
    m_answer = [&](const ReceivedImage& image) {
        const bool isRefused = image.sopInstanceUID == "1.1";
        refusals += isRefused;
        return isRefused ? StoreStatus::CannotUnderstand : StoreStatus::Success;
    };
    TSendJobRequest request = JobFor({.patient = {{"7", "Doe^Jane"}}, .studyInstanceUID = "1.2.3"});
    request.description = BuildJobDescription("Peer", kRulesOrigin);
    for (const char* instance : {"1.1", "1.2", "1.3"}) {
        Store({.instance = instance});
        // Each new image gets a job that follows the former one. The list of refused images has to
        // be handed on from job to job, or 1.1 would be offered three times.
        EXPECT_TRUE(AddRestOfStudy(request, GetConnection()));
        EXPECT_EQ(FindDueJobs(m_file).size(), 1u);
        TJobSender(TakeJob(FindDueJobs(m_file).at(0)).value()).Run({});
    }
    EXPECT_EQ(refusals, 1);
    EXPECT_EQ(Received(), (QStringList{"1.2", "1.3"}));
}

TEST_F(SendQueue, KnowsWhatTheNodeHasHoweverManyImagesItLacks)
{
    StoreStudy();
    m_store.AddSendJob(JobFor(m_study));
    TSendJob job = TakeJob(FirstJob()).value();
    job.lastSent = 2'000'000;
    // The ids run from 1,000,000 to 1,999,000 in steps of 1000, which makes 1000 entries of 7
    // digits. ReleaseJob writes them into the row, and TakeJob has to read back the full list.
    for (int id = 1'000'000; id < job.lastSent; id += 1000)
        job.unsent.push_back(id);
    job.refused.ids = {1'000'000};
    // A refusal is valid for the settings under which it was made. With the present ones it isn't
    // dropped when the job is taken again.
    job.refused.station = SettingsNow(job);
    ReleaseJob(job);
    job = TakeJob(FirstJob()).value();
    EXPECT_EQ(job.lastSent, 2'000'000);
    EXPECT_EQ(job.unsent.size(), 1000u);
    EXPECT_EQ(job.refused.ids.size(), 1u);
    ReleaseJob(job);

    // Former versions know only of these columns when they correct images.
    TSqlQuery(GetConnection(), "UPDATE dicsendjob SET corrected = 1, lastsent = 0, unsent = ''").Exec();
    job = TakeJob(FirstJob()).value();
    EXPECT_EQ(FindJobImages(job).images.size(), 4u);
    EXPECT_EQ(job.refused, RefusedImages());
}

// A time of the day is told in whole minutes from now.
TEST_F(SendQueue, AStudyThatWaitsForTheEveningWaitsOnce)
{
    StoreStudy();
    TSendJobRequest request = JobFor({.patient = {{"7", "Doe^Jane"}}, .studyInstanceUID = "1.2.3"});
    request.description = BuildJobDescription("Peer", kRulesOrigin);
    // The first order waits 60 minutes and the second 59, which is the same time of the day a
    // minute later, so they share a row. An order without a delay doesn't wait for the evening and
    // gets a row of its own. The last one joins that row, so the count stays at 2.
    for (const auto& [delay, count] : {std::pair(60, 1), {59, 1}, {0, 2}, {0, 2}}) {
        request.delayMinutes = delay;
        AddRestOfStudy(request, GetConnection());
        EXPECT_EQ(Count("dicsendjob"), count) << delay;
    }
    // The rows now seem to come from the future. The order still has to find the job that waits
    // instead of adding a third row.
    TSqlQuery(GetConnection(), "UPDATE dicsendjob SET created = DATEADD(1 HOUR TO created)").Exec();
    AddRestOfStudy(request, GetConnection());
    EXPECT_EQ(Count("dicsendjob"), 2) << "the clock was put back";
}

// While it is sent: after the second image.
TEST_F(SendQueue, ACorrectedStudyIsSentAgainAsItIsNow)
{
    StoreStudy();
    TDBPatient before;
    before.LoadByNameAndID("Doe^Jane", "7");
    std::map<QString, QStringList> names; // of each image, as they arrived
    std::function<void()> correct;
    m_answer = [&](const ReceivedImage& image) {
        TDicomObject object;
        object.LoadFromFile(image.fileName);
        // A list for each image, because an image may come twice, first under the old name and
        // then under the new one.
        names[image.sopInstanceUID] << object.Data().GetString(tag::PatientName);
        // The correction is made when two different images have arrived, and once only, as the
        // function is emptied before the call.
        if (names.size() == 2 && correct)
            std::exchange(correct, nullptr)();
        return StoreStatus::Success;
    };
    const auto send = [&] {
        names.clear();
        m_store.AddSendJob(JobFor({.patient = {{"7", "Doe^Jane"}}, .studyInstanceUID = "1.2.3"}));
        // The correction calls for another try without the pause that follows a failure, so the
        // job is due immediately.
        EXPECT_EQ(Try().status, JobStatus::Pending) << "at once";
        EXPECT_FALSE(FindDueJobs(m_file).empty());
        const TSendJob job = Try();
        EXPECT_EQ(job.status, JobStatus::Finished) << job.message.toStdString();
        EXPECT_EQ(names.size(), 4u);
        TSqlQuery(GetConnection(), "DELETE FROM dicsendjob").Exec();
    };

    // Somebody else was quicker: nothing changes, but images may have left meanwhile.
    TDBPatient now = before;
    now.patientName = "Roe^Jane";
    correct = [&] {
        // A correction is accepted only when the patient is still as the caller saw him. Here the
        // date of birth differs, so it throws and the name stays.
        TDBPatient outdated = before;
        outdated.birthDate = QDate(1950, 1, 1);
        EXPECT_THROW(TCorrection().ChangePatient(outdated, now), Exception);
    };
    send();
    for (const auto& [image, received] : names)
        EXPECT_EQ(received.last(), "Doe^Jane") << image.toStdString();

    // This time the correction succeeds. Images that left under the old name have to be followed
    // by a version with the new one, so the last name of each image counts.
    correct = [&] { TCorrection().ChangePatient(before, now); };
    send();
    for (const auto& [image, received] : names)
        EXPECT_EQ(received.last(), "Roe^Jane") << image.toStdString();
}

TEST_F(SendQueue, AnonymousImagesHaveOnePatientAlsoWhenTheirNameIsCorrected)
{
    StoreStudy();
    TDBPatient before;
    before.LoadByNameAndID("Doe^Jane", "7");
    std::map<QString, std::set<QString>> patients; // of each image that arrived
    m_answer = [&](const ReceivedImage& image) {
        TDicomObject object;
        object.LoadFromFile(image.fileName);
        patients[image.sopInstanceUID].insert(object.Data().GetString(tag::PatientID));
        // The UIDs of the copies are anonymous too, and they change with the identity of the
        // patient. An image that is sent again is thus a new entry here, and the size passes 2
        // once.
        if (patients.size() == 2) {
            TDBPatient now = before;
            now.patientName = "Roe^Jane";
            TCorrection().ChangePatient(before, now);
        }
        return StoreStatus::Success;
    };
    TSendJobRequest request = JobFor({.patient = {{"7", "Doe^Jane"}}, .studyInstanceUID = "1.2.3"});
    request.protocol = JobProtocol{.anonymize = true}.Pack();
    m_store.AddSendJob(request);
    EXPECT_EQ(Try().status, JobStatus::Pending);
    EXPECT_EQ(Try().status, JobStatus::Finished);
    std::map<QString, int> images;
    for (const auto& [image, names] : patients) {
        EXPECT_EQ(names.size(), 1u) << image.toStdString();
        ++images[*names.begin()];
    }
    // One patient has the images that left before the correction. The other one has the whole
    // study of four, so nobody has to put it together from two patients.
    EXPECT_EQ(images.size(), 2u);
    EXPECT_TRUE(std::ranges::any_of(images, [](const auto& patient) { return patient.second == 4; }));
}

// While all that is hers is sent.
TEST_F(SendQueue, AnonymousPatientStaysOneWhenOnlyHerStudiesChange)
{
    const PatientIdentity jane{.id = "7", .name = "Doe^Jane"};
    const PatientIdentity ann{.id = "8", .name = "Roe^Ann"};
    for (const char* instance : {"1.1", "1.2"})
        Store({.patientName = ann.name,
            .patientID = ann.id,
            .study = "1",
            .series = "1.9",
            .instance = instance});
    for (const char* instance : {"2.1", "2.2", "2.3"})
        Store({.study = "2", .series = "2.9", .instance = instance});
    const auto studyOf = [](const PatientIdentity& patient, const char* study) {
        return FindStudy({.patient = patient, .studyInstanceUID = study});
    };
    const struct
    {
        const char* name;
        std::function<void()> change;
    } cases[] = {
        {"a study comes",
            [&] { TCorrection().MoveStudy(studyOf(ann, "1"), FindPatient({.patient = jane})); }},
        {"a study is corrected",
            [&] {
                const TDBStudy before = studyOf(jane, "2");
                TDBStudy now = before;
                now.studyDescription = "Knee";
                TCorrection().ChangeStudy(before, now);
            }},
        {"a study goes",
            [&] {
                // Her only study went to jane in the first case, so ann gets an image of her own
                // here before FindPatient looks for her.
                Store({.patientName = ann.name, .patientID = ann.id, .study = "3", .instance = "3.1"});
                TCorrection().MoveStudy(studyOf(jane, "1"), FindPatient({.patient = ann}));
            }},
    };
    for (const auto& c : cases) {
        std::set<QString> patients;
        bool isChanged = false;
        m_answer = [&](const ReceivedImage& image) {
            TDicomObject object;
            object.LoadFromFile(image.fileName);
            patients.insert(object.Data().GetString(tag::PatientID));
            // The change is made when the first image of the case arrives. Later images find the
            // mark already set.
            if (!std::exchange(isChanged, true))
                c.change();
            return StoreStatus::Success;
        };
        TSendJobRequest request = JobFor({.patient = jane});
        request.protocol = JobProtocol{.anonymize = true}.Pack();
        m_store.AddSendJob(request);
        EXPECT_EQ(TryAgain().status, JobStatus::Pending) << c.name;
        EXPECT_EQ(TryAgain().status, JobStatus::Finished) << c.name;
        EXPECT_EQ(patients.size(), 1u) << c.name;
        TSqlQuery(GetConnection(), "DELETE FROM dicsendjob").Exec();
    }
}

// It has the first image under the old name.
TEST_F(SendQueue, AStationThatRefusesCorrectedImagesIsNotAskedForEver)
{
    StoreStudy();
    TDBPatient before;
    before.LoadByNameAndID("Doe^Jane", "7");
    TDBPatient now = before;
    now.patientName = "Roe^Jane";
    TCorrection().ChangePatient(before, now);
    m_answer = [](const ReceivedImage& image) {
        return image.sopInstanceUID == "1.1" ? StoreStatus::CannotUnderstand : StoreStatus::Success;
    };
    // The job is added after the correction, so the refusal hits an image that is new to this job
    // but not to the station. It is for good, so the job fails after one try instead of waiting
    // for the next.
    m_store.AddSendJob(JobFor(m_study));
    const TSendJob job = Try();
    EXPECT_EQ(job.status, JobStatus::Failed);
    EXPECT_TRUE(job.message.contains("51520")) << job.message.toStdString();
    EXPECT_EQ(Received(), (QStringList{"1.2", "1.3", "1.4"}));
}

// Pictures of views are files of their own, from before the correction.
TEST_F(SendQueue, PicturesThatWaitGetTheirRightPatient)
{
    Store({});
    Store({.patientName = "Roe", .patientID = "9", .study = "8", .series = "8.1", .instance = "8.2"});
    const QString name = "FN_DICOMSend1.tmp";
    // The picture lies beside the database as a file of its own, with the patient whom it was made
    // for. No row of an image leads to it, only the file name in the job.
    Write({.instance = "5.5"}, m_application->GetTempDir() + name);
    TSendJobRequest request = JobFor({.patient = {{"7", "Doe^Jane"}}});
    request.fileName = name;
    m_store.AddSendJob(request);

    TDBStudy study;
    study.LoadByStudyInstanceUID("1.2.3");
    TDBPatient patient;
    patient.LoadByNameAndID("Roe", "9");
    // The study goes to another patient while the job waits. The job, its file or the copy that
    // leaves has to follow, so that the node doesn't get the picture under the former name.
    TCorrection().MoveStudy(study, patient);
    QString sentName;
    m_answer = [&](const ReceivedImage& image) {
        TDicomObject object;
        object.LoadFromFile(image.fileName);
        sentName = object.Data().GetString(tag::PatientName);
        return StoreStatus::Success;
    };
    const TSendJob job = Try();
    EXPECT_EQ(job.status, JobStatus::Finished) << job.message.toStdString();
    EXPECT_EQ(sentName, "Roe");
}

TEST_F(SendQueue, ThePicturesOfOneSendingAreOneJob)
{
    const QString folder = MakeJobFolder();
    // The pictures are numbered from 1 in a folder, and the job names this folder instead of a
    // single file.
    for (int i = 1; i <= 3; ++i)
        Write({.instance = "5." + QString::number(i)}, PictureInFolder(folder, i));
    TSendJobRequest request = JobFor({.patient = {{"7", "Doe^Jane"}}});
    request.fileName = QFileInfo(folder).fileName();
    m_store.AddSendJob(request);
    m_answer = [](const ReceivedImage& image) {
        return image.sopInstanceUID == "5.2" ? kProcessingFailure : StoreStatus::Success;
    };
    EXPECT_EQ(Try().status, JobStatus::Pending);
    EXPECT_EQ(Received(), (QStringList{"5.1", "5.3"}));

    m_answer = {};
    // Picture 2 is still to be sent, but its file has another name now. The job has to notice the
    // gap and fail, as with two pictures gone it could seem complete.
    ASSERT_TRUE(QFile::rename(PictureInFolder(folder, 2), folder + "/x"));
    EXPECT_EQ(Try().status, JobStatus::Failed);
    ASSERT_TRUE(QFile::rename(folder + "/x", PictureInFolder(folder, 2)));
    EXPECT_EQ(Try().status, JobStatus::Finished);
    EXPECT_EQ(Received(), (QStringList{"5.1", "5.2", "5.3"}));
    // The folder is removed with the job's success. Until then it has to stay, because further
    // tries read from it.
    EXPECT_FALSE(QFile::exists(folder));
}

// A workstation that was killed leaves pictures of patients behind.
TEST_F(SendQueue, RemovesOldFilesThatNoJobNeeds)
{
    const QString folder = m_application->GetTempDir();
    const struct
    {
        const char* name;
        const char* status; // of its job
        int days;
        bool stays;
    } cases[] = {
        {"FN_DICOMSendLost.tmp", nullptr, 3, false},
        {"FN_DICOMSendNew.tmp", nullptr, 0, true},
        {"FN_DICOMSendFailed.tmp", "Failed", 3, true},
        {"FN_DICOMSendSent.tmp", "Finished", 3, false},
        {"Notes.tmp", nullptr, 3, true},
    };
    for (const auto& c : cases) {
        Write({}, folder + c.name);
        if (c.status) {
            TSendJobRequest request = JobFor({.patient = {{"", "Doe"}}});
            request.fileName = c.name;
            m_store.AddSendJob(request);
            TSqlQuery(GetConnection(), "UPDATE dicsendjob SET status = :status WHERE instanceuid = :name")
                .Bind("status", c.status)
                .Bind("name", c.name)
                .Exec();
        }
        QFile file(folder + c.name);
        ASSERT_TRUE(file.open(QFile::ReadWrite));
        // The age is set after writing, as each write would make the file new again.
        file.setFileTime(QDateTime::currentDateTime().addDays(-c.days), QFile::FileModificationTime);
    }
    RemoveLostJobFiles();
    for (const auto& c : cases)
        EXPECT_EQ(QFile::exists(folder + c.name), c.stays) << c.name;
}

TEST_F(SendQueue, TellsWhyAnImageWasNotSentAlsoWhenTheNodeWantsOthersInAnotherSyntax)
{
    StoreStudy();
    Write({.patientName = "Other", .instance = "9.9"}, m_files[1]);
    // The row claims the syntax that the node wants, so the mismatch between row and file isn't
    // found through the syntax.
    TSqlQuery(
        GetConnection(), "UPDATE dicinstance SET tag00020010 = '1.2.840.10008.1.2' WHERE tag00080018 = '1.2'")
        .Exec();
    m_settings.transferSyntaxes = {"1.2.840.10008.1.2"};
    // The node starts again with a single syntax. It may get another port by this, so the job is
    // made afterwards, when JobFor reads the port.
    m_peer.Start(m_settings);
    m_store.AddSendJob(JobFor(m_study));
    const TSendJob job = Try();
    EXPECT_EQ(job.status, JobStatus::Pending);
    // The other three images are converted and sent again in the wanted syntax. The reason why 1.2
    // stayed here has to survive this second round.
    EXPECT_FALSE(job.message.isEmpty());
    EXPECT_EQ(Received(), (QStringList{"1.1", "1.3", "1.4"}));
}

// Each picture of a view is a job of its own.
TEST_F(SendQueue, AnonymousImagesOfOneSendingStayTogether)
{
    std::set<QString> patients;
    std::set<QString> studies;
    m_answer = [&](const ReceivedImage& image) {
        TDicomObject object;
        object.LoadFromFile(image.fileName);
        const std::lock_guard lock(m_mutex);
        patients.insert(object.Data().GetString(tag::PatientID));
        studies.insert(object.Data().GetString(tag::StudyInstanceUID));
        return StoreStatus::Success;
    };
    for (const char* instance : {"1.1", "1.2"}) {
        Store({.instance = instance});
        TSendJobRequest request = JobFor({.sopInstanceUID = instance});
        request.protocol = JobProtocol{.anonymize = true}.Pack();
        // Both jobs carry the same key, from which the anonymous identity follows. The first job
        // is deleted before the second is made, so the key is all that connects them.
        AddSendJobRow(request, GetConnection(), "0123456789abcdef");
        EXPECT_EQ(Try().status, JobStatus::Finished);
        TSqlQuery(GetConnection(), "DELETE FROM dicsendjob").Exec();
    }
    EXPECT_EQ(Received().size(), 2);
    EXPECT_EQ(patients.size(), 1u);
    EXPECT_EQ(studies.size(), 1u);
}

// Every CT has its report of the dose.
TEST_F(SendQueue, AnAnonymousStudyIsFinishedWithoutItsReports)
{
    const QString source = m_folder.filePath("report.dcm");
    const auto storeReport = [&](const char* instance) {
        Write({.instance = instance}, source);
        TDicomObject report;
        report.LoadFromFile(source);
        // The text within the content sequence may name the patient, here with a part of the name.
        // Such a document isn't sent anonymously but left out.
        report.Data().MakeSequence(tag::ContentSequence).Add().SetString(tag::TextValue, "Doe");
        report.SaveToFile(source);
        m_store.OpenStore(m_file)->Store(source);
    };
    storeReport("1.1");
    TSendJobRequest request = JobFor({.studyInstanceUID = "1.2.3"});
    request.protocol = JobProtocol{.anonymize = true}.Pack();
    AddSendJobRow(request, GetConnection());
    // A study that has nothing but reports leaves nothing to send. This has to be a failure, also
    // after a restart, and not a success with no images.
    for (int tries = 0; tries < 2; ++tries) {
        EXPECT_EQ(Try().status, JobStatus::Failed) << "there is nothing else";
        EXPECT_TRUE(RestartJob(FirstJob()));
    }

    Store({.instance = "1.2"});
    storeReport("1.3");
    // Now there is one image between two reports. The job is finished once the image has left,
    // whether the node takes it at once or is busy at the first try.
    for (const bool isBusyAtFirst : {false, true}) {
        TSqlQuery(GetConnection(), "DELETE FROM dicsendjob").Exec();
        AddSendJobRow(request, GetConnection());
        m_received.clear();
        if (isBusyAtFirst) {
            m_answer = [](const ReceivedImage&) { return StoreStatus::OutOfResources; };
            const TSendJob job = Try();
            EXPECT_EQ(job.status, JobStatus::Pending);
            // The node has refused the image so far, so the message may not speak of images that
            // were sent.
            EXPECT_FALSE(job.message.contains(QStringLiteral("#%1").arg(text::ImagesSent)))
                << "none has left: " << job.message.toStdString();
            m_answer = {};
        }
        const TSendJob job = Try();
        EXPECT_EQ(job.status, JobStatus::Finished);
        EXPECT_EQ(job.message, QStringLiteral("#%1").arg(text::LeftOutAsDocuments))
            << "which names what stayed here";
        EXPECT_EQ(Received().size(), 1);
    }
}

// The study is closed again and again, also long after the key of its anonymous images was forgotten.
TEST_F(SendQueue, AReportThatComesLastDoesNotSendTheAnonymousImagesAgain)
{
    Store({.instance = "1.1"});
    TSendJobRequest request = JobFor({.patient = {{"7", "Doe^Jane"}}, .studyInstanceUID = "1.2.3"});
    request.description = BuildJobDescription("Peer", kRulesOrigin);
    request.protocol = JobProtocol{.anonymize = true}.Pack();
    EXPECT_TRUE(AddRestOfStudy(request, GetConnection()));
    EXPECT_EQ(Try().status, JobStatus::Finished);
    // The key of the anonymous images is given up after this time. Whatever is sent next needs a
    // new one, and the complete study would go with it.
    TSqlQuery(GetConnection(), "UPDATE dicsendjob SET sended = DATEADD(-2 DAY TO sended)").Exec();
    // Both SOP classes are those of documents, which are left out of an anonymous sending. On
    // their own they are no reason for a new job.
    for (const char* kind : {"88.67", "104.1"}) {
        Store({.instance = kind,
            .others = {{tag::SOPClassUID, QStringLiteral("1.2.840.10008.5.1.4.1.1.") + kind}}});
        EXPECT_FALSE(AddRestOfStudy(request, GetConnection())) << kind;
    }
    Store({.instance = "1.9"});
    TSqlQuery(GetConnection(),
        "UPDATE dicinstance SET tag00020010 = '1.2.840.10008.1.2.4.102' WHERE tag00080018 = '1.9'")
        .Exec();
    EXPECT_FALSE(AddRestOfStudy(request, GetConnection())) << "a video";
    Store({.instance = "1.2"});
    // An ordinary image is a reason, and the job is added again.
    EXPECT_TRUE(AddRestOfStudy(request, GetConnection()));
}

// The user has looked at the first one, and was asked about no other.
TEST_F(SendQueue, APictureThatComesLaterIsNotSentWithLettersThatNobodyHasSeen)
{
    const auto store = [this](const char* instance) {
        Store({.instance = instance, .others = {{tag::SOPClassUID, "1.2.840.10008.5.1.4.1.1.6.1"}}});
    };
    store("1.1");
    TSendJobRequest request = JobFor(m_study);
    request.protocol = JobProtocol{.anonymize = true, .areLettersChecked = true}.Pack();
    // The last argument is the highest id that the user could see when asked about the letters. In
    // a fresh database with one image the count equals its id.
    AddSendJobRow(request, GetConnection(), "key", Count("dicinstance"));
    store("1.2");
    const TSendJob job = Try();
    EXPECT_EQ(job.status, JobStatus::Failed);
    EXPECT_TRUE(job.message.contains(QStringLiteral("#%1").arg(text::LettersInPictures)))
        << job.message.toStdString();
    // The first picture was looked at and leaves. The second has a higher id and is held back, so
    // the job fails with a message about letters.
    EXPECT_EQ(Received().size(), 1);
}

// Those had come earlier, but to another patient.
TEST_F(SendQueue, PicturesThatACorrectionBringsAreNotSentWithLettersThatNobodyHasSeen)
{
    const std::vector<std::pair<DicomTag, QString>> ultrasound{
        {tag::SOPClassUID, "1.2.840.10008.5.1.4.1.1.6.1"}};
    const PatientIdentity jane{.id = "7", .name = "Doe^Jane"};
    const PatientIdentity ann{.id = "8", .name = "Roe^Ann"};
    const auto move = [&](const QString& study) {
        TCorrection().MoveStudy(
            FindStudy({.patient = ann, .studyInstanceUID = study}), FindPatient({.patient = jane}));
    };
    // The patient gets the name and the id of jane, so that both become one. The study then
    // reaches her without being moved.
    const auto rename = [&](const QString& study) {
        const TDBPatient before = FindPatient({.patient = ann, .studyInstanceUID = study});
        TDBPatient now = before;
        now.patientName = jane.name;
        now.patientID = jane.id;
        TCorrection().ChangePatient(before, now);
    };
    const struct
    {
        const char* description;
        const char* study; // of the images that come
        TImageKeys job;
        std::function<void(const QString&)> correct;
        bool isSent;
    } cases[] = {
        {"into the same study", "1.2.3", {.patient = jane, .studyInstanceUID = "1.2.3"}, move, false},
        {"as a study more", "1.2.8", {.patient = jane}, move, false},
        {"by another name", "1.2.8", {.patient = jane}, rename, false},
        {"together with the job", "1.2.3", {.patient = ann, .studyInstanceUID = "1.2.3"}, move, false},
        {"the job's own study", "1.2.8", {.patient = ann, .studyInstanceUID = "1.2.8"}, move, true},
        {"a study that isn't sent", "1.2.8", {.patient = jane, .studyInstanceUID = "1.2.3"}, move, true},
    };
    int number = 0;
    for (const auto& [description, study, keys, correct, isSent] : cases) {
        // Tables that refer to others are emptied before those, from the jobs and images up to the
        // patients.
        for (const char* table : {"dicsendjob", "dicinstance", "dicseries", "dicstud", "dicpat"})
            TSqlQuery(GetConnection(), QStringLiteral("DELETE FROM ") + QLatin1String(table)).Exec();
        const QString instance = QStringLiteral("1.%1.").arg(++number);
        // The image of ann is stored first and gets the lower id.
        Store({.patientName = ann.name,
            .patientID = ann.id,
            .study = study,
            .series = QLatin1String(study) + ".8",
            .instance = instance + "1",
            .others = ultrasound});
        Store({.instance = instance + "2", .others = ultrasound});
        TSendJobRequest request = JobFor(keys);
        request.protocol = JobProtocol{.anonymize = true, .areLettersChecked = true}.Pack();
        TSqlQuery last(GetConnection(), "SELECT MAX(id) FROM dicinstance");
        last.ExecFirst();
        // The highest id covers both images. A comparison of ids alone would therefore take the
        // one that the correction brings for one that the user has seen.
        AddSendJobRow(request, GetConnection(), "key", last.GetInt(0));
        m_received.clear();
        // The job is taken before the correction, so the sender works with what was true at its
        // start.
        const TSendJob taken = TakeJob(FirstJob()).value(); // it has just begun
        correct(study);
        TJobSender(taken).Run({});
        // A correction during the sending leaves the job pending for another look, and the result
        // shows after that one.
        if (FirstJob().status == JobStatus::Pending)
            TryAgain();
        EXPECT_EQ(FirstJob().status, isSent ? JobStatus::Finished : JobStatus::Failed) << description;
        EXPECT_EQ(Received().size(), isSent ? 1 : 0) << description;
    }
}

TEST_F(SendQueue, SendsOnlyFilesThatWereMadeForIt)
{
    const QString folder = m_application->GetTempDir();
    const struct
    {
        const char* name;
        bool isSent;
    } cases[] = {{"FN_DICOMSendab12.tmp", true}, {"secret.dcm", false}, {"../FN_DICOMSend1.tmp", false}};
    for (const auto& c : cases) {
        m_received.clear();
        // The file is written in each case, also one level up, so a job can't fail just because
        // there is none.
        Write({}, folder + c.name);
        TSendJobRequest request = JobFor({.patient = {{"", "Doe"}}});
        request.fileName = c.name;
        m_store.AddSendJob(request);
        const TSendJob job = Try();
        EXPECT_EQ(job.status, c.isSent ? JobStatus::Finished : JobStatus::Failed) << c.name;
        EXPECT_EQ(Received().size(), c.isSent) << c.name;
        // A picture that was sent is deleted from the folder. A file that isn't the queue's own
        // has to be left as it is.
        EXPECT_EQ(QFile::exists(folder + c.name), !c.isSent) << c.name;
        TSqlQuery(GetConnection(), "DELETE FROM dicsendjob").Exec();
    }
}

TEST_F(SendQueue, ImagesGoInTheFormThatWasChosen)
{
    const auto store = m_store.OpenStore(m_file);
    store->Store(PydicomFile("CT_small.dcm"));
    const QString original = store->GetResult().sopInstanceUID;
    QStringList syntaxes;
    QStringList patients;
    m_answer = [&](const ReceivedImage& image) {
        TDicomObject object;
        object.LoadFromFile(image.fileName);
        const std::lock_guard lock(m_mutex);
        syntaxes << image.transferSyntaxUID;
        patients << object.Data().GetString(tag::PatientID);
        return StoreStatus::Success;
    };
    const auto send = [&](const JobProtocol& protocol, const QStringList& accepted) {
        m_settings.transferSyntaxes = accepted;
        // The port may change with the new start, so the request is built after it.
        m_peer.Start(m_settings);
        TSendJobRequest request = JobFor({.sopInstanceUID = original});
        request.protocol = protocol.Pack();
        m_store.AddSendJob(request);
        const TSendJob job = Try();
        EXPECT_EQ(job.status, JobStatus::Finished) << job.message.toStdString();
        TSqlQuery(GetConnection(), "DELETE FROM dicsendjob").Exec();
    };
    const QString lossless = "1.2.840.10008.1.2.4.90";
    const QString implicit = "1.2.840.10008.1.2";
    const QString explicitVR = "1.2.840.10008.1.2.1";
    // The node takes the chosen syntax here. In the next two calls it accepts only an uncompressed
    // one, and the copy has to be made again in that.
    send({.compression = 2}, {lossless});
    send({.compression = 2}, {implicit}); // refuses the chosen one
    send({.compression = 2}, {explicitVR});
    send({}, {implicit}); // and the stored one
    send({.anonymize = true}, {});
    // The last copy keeps the syntax of the stored file, which is explicit, as the node makes no
    // demands.
    EXPECT_EQ(syntaxes, (QStringList{lossless, implicit, explicitVR, implicit, explicitVR}));
    EXPECT_EQ(patients.count("1CT1"), 4);
    EXPECT_TRUE(patients[4].startsWith("ANON-"));
    // The anonymous copy has a UID of its own, so the original one appears four times in five
    // sendings.
    EXPECT_EQ(Received().count(original), 4);
    // The copies for compression and anonymity are made in this folder, and none may stay behind.
    EXPECT_EQ(QDir(m_application->GetTempDir()).entryList(QDir::Files), QStringList());
}

// The row still has the syntax from before the archive.
TEST_F(SendQueue, ImagesOnACompressedArchiveDiscGoAsWell)
{
    const QString file = Store({.instance = "1.1"}).storagePath;
    // The file is compressed in place with a private method that other programs don't know. The
    // row isn't told, so the sender has to go by the file.
    ConvertPrivateCompression(file, file, syntax::PrivateBzip);
    TSqlQuery(GetConnection(), "INSERT INTO archivejob (id, medialabel) VALUES (1, 'DISC1')").Exec();
    TSqlQuery(GetConnection(), "UPDATE dicinstance SET archivejobid = 1").Exec();
    m_store.AddSendJob(JobFor({.sopInstanceUID = "1.1"}));
    const TSendJob job = Try();
    EXPECT_EQ(job.status, JobStatus::Finished) << job.message.toStdString();
    EXPECT_EQ(Received(), QStringList("1.1"));
}

// Older devices keep texts above the grey values, and lossless compression keeps whole words.
TEST_F(SendQueue, AnonymousImagesHideNothingInTheirSpareBitsHoweverTheyAreCompressed)
{
    const QString source = m_folder.filePath("source.dcm");
    const QString stored = m_folder.filePath("stored.dcm");
    const QString plain = m_folder.filePath("plain.dcm");
    Write({}, source);
    TDicomObject image;
    image.LoadFromFile(source);
    // The values take 12 of the 16 bits, which leaves bits 12 to 15 for other things.
    image.Data().SetInt(tag::BitsStored, 12);
    image.Data().SetInt(tag::HighBit, 11);
    QByteArray grey;
    QByteArray withText;
    for (int i = 0; i < 64; ++i) {
        // Low byte first. For i = 18 the value is 0x0212, and with the text its high byte becomes
        // 0x22, which sets bit 13 above the stored ones. For i = 17 both arrays have 0x0111.
        grey += char(i) + QByteArray(1, char(i % 16));
        withText += char(i) + QByteArray(1, char(i % 16 | (i % 3 == 0 ? 0x20 : 0)));
    }
    image.Data().Put(TElement::CreateFromData(tag::PixelData, withText, VR::OW));
    image.SaveToFileAs(source, syntax::ExplicitLittleEndian);
    for (const char* syntax : {syntax::ExplicitLittleEndian, syntax::ExplicitBigEndian, syntax::JpegLossless,
             syntax::JpegLosslessFirst, syntax::Jpeg2000Lossless, syntax::PrivateBzip}) {
        ConvertTransferSyntax(source, stored, syntax);
        for (const int compression : {0, 1, 2}) {
            const TOutgoingCopy copy(stored, FormOf({.compression = compression, .anonymize = true}, "key"));
            TDicomObject sent;
            sent.LoadFromFile(copy.GetPath());
            const QString chosen = QLatin1String(CompressionOf(compression).transferSyntax);
            // Number 0 chooses no syntax. The copy then stays in the one that was stored, although
            // its pixels had to be changed on the way.
            EXPECT_EQ(sent.GetTransferSyntax(), chosen.isEmpty() ? QLatin1String(syntax) : chosen);
            ConvertTransferSyntax(copy.GetPath(), plain, syntax::ExplicitLittleEndian);
            sent.LoadFromFile(plain);
            // The grey values are the same to the bit, and what stood above them is gone.
            EXPECT_TRUE(sent.ReadFrameBytes(0) == grey) << syntax << ' ' << compression;
        }
    }

    // Run lengths stay as they are: the program has no decoder for them.
    RunPython("import sys, pydicom; data = pydicom.dcmread(sys.argv[1]); "
              "data.compress(pydicom.uid.RLELossless); data.save_as(sys.argv[2])",
        {source, stored});
    for (const int compression : {0, 1}) {
        const TOutgoingCopy copy(stored, FormOf({.compression = compression, .anonymize = true}, "key"));
        // The copy is decoded with pydicom as well, as little-endian words of 16 bits, to compare
        // it with the same grey values.
        EXPECT_EQ(RunPython("import sys, pydicom; data = pydicom.dcmread(sys.argv[1]); "
                            "print(data.pixel_array.astype('<u2').tobytes().hex(), end='')",
                      {copy.GetPath()}),
            grey.toHex())
            << compression;
    }
}

// A lossy picture may exceed the range of its values a little. Many programs announce 16 bits for 12 in JPEG
// 2000.
TEST_F(SendQueue, AnonymousCopiesOfLossyImagesLookAlike)
{
    const QString source = m_folder.filePath("source.dcm");
    const QString stored = m_folder.filePath("stored.dcm");
    const QString plain = m_folder.filePath("plain.dcm");
    const auto wordsOf = [&](const QString& file) {
        ConvertTransferSyntax(file, plain, syntax::ExplicitLittleEndian);
        TDicomObject image;
        image.LoadFromFile(plain);
        return image.ReadFrameBytes(0);
    };
    for (const bool isSigned : {false, true}) {
        constexpr int kSize = 128;
        QByteArray pixels;
        for (int i = 0; i < kSize * kSize; ++i) { // bone at the highest value, air at the lowest one
            // Coordinates are counted from the middle. Within a radius of 20 the value is 4095,
            // within 50 it varies from 2000 to 2060, and outside it is 0. Signed images are
            // shifted down by 2048, to the range from -2048 to 2047.
            const int x = i % kSize - 64;
            const int y = i / kSize - 64;
            const int value = (x * x + y * y < 400           ? 4095
                                      : x * x + y * y < 2500 ? 2000 + i % 61
                                                             : 0)
                - (isSigned ? 2048 : 0);
            pixels += QByteArray(1, char(value)) + char(value >> 8);
        }
        Write({}, source);
        TDicomObject image;
        image.LoadFromFile(source);
        image.Data().SetInt(tag::Rows, kSize);
        image.Data().SetInt(tag::Columns, kSize);
        image.Data().SetInt(tag::PixelRepresentation, isSigned);
        image.Data().Put(TElement::CreateFromData(tag::PixelData, pixels, VR::OW));
        image.SaveToFileAs(source, syntax::ExplicitLittleEndian);
        // The image is compressed while its header tells 16 bits, and the header is set to 12
        // afterwards. Decoded values may then lie slightly outside the 12 bits near the sharp
        // edges.
        ConvertTransferSyntax(source, stored, syntax::Jpeg2000, 50);
        image.LoadFromFile(stored);
        image.Data().SetInt(tag::BitsStored, 12);
        image.Data().SetInt(tag::HighBit, 11);
        image.SaveToFile(stored);

        const QByteArray before = wordsOf(stored);
        const QString decoded = m_folder.filePath("decoded.dcm");
        // wordsOf leaves its result in plain.dcm and overwrites it with each call. The decoded
        // image is put aside under another name to be used as a source of its own.
        ASSERT_TRUE(QFile::rename(plain, decoded));
        for (const QString& sent : {stored, decoded}) {
            const TOutgoingCopy copy(sent, FormOf({.anonymize = true}, "key"));
            // Cutting the words to 12 bits would do harm here: 4097 would become 1, a black dot in
            // the bone. The bits above are kept, as they belong to the values.
            EXPECT_TRUE(wordsOf(copy.GetPath()) == before) << sent.toStdString() << " signed: " << isSigned;
        }
        // Some stations want it compressed once more, also when its header tells too few bits.
        for (const int bits : {12, 11}) {
            image.LoadFromFile(decoded);
            image.Data().SetInt(tag::BitsStored, bits);
            image.Data().SetInt(tag::HighBit, bits - 1);
            image.SaveToFile(source);
            const TOutgoingCopy copy(source, FormOf({.compression = 3}, {}));
            const QByteArray after = wordsOf(copy.GetPath());
            ASSERT_EQ(after.size(), before.size());
            int specks = 0;
            for (int i = 0; i < before.size(); i += 2) {
                const auto word = [i](const QByteArray& bytes) {
                    return std::int16_t(std::uint8_t(bytes[i]) | bytes[i + 1] << 8);
                };
                // A second lossy compression changes values a little. A difference above 200 comes
                // from a value that has run over the end of its range and jumped to the other one.
                specks += std::abs(word(before) - word(after)) > 200;
            }
            EXPECT_EQ(specks, 0) << "signed: " << isSigned << ", bits: " << bits;
        }
        // QFile::rename doesn't replace a file, so the name has to be free for the next round.
        QFile::remove(decoded);
    }
}

// Older devices keep a frame, a shutter or a box with the name in a bit above the values, which the header
// names.
TEST_F(SendQueue, OverlaysAboveTheValuesLeaveLossyImagesAsTheyAre)
{
    const QString source = m_folder.filePath("source.dcm");
    const QString plain = m_folder.filePath("plain.dcm");
    constexpr int kSize = 128;
    const struct
    {
        const char* name;
        bool (*isDrawn)(int x, int y);
    } overlays[] = {
        {"shutter", [](int x, int y) { return (x - 64) * (x - 64) + (y - 64) * (y - 64) > 3600; }},
        {"frame", [](int x, int y) { return x < 2 || y < 2 || x > 125 || y > 125; }},
        {"box", [](int x, int y) { return x < 90 && y < 14; }},
        {"letters", [](int x, int y) { return y > 20 && y < 30 && x % 7 < 2; }},
    };
    for (const auto& [name, isDrawn] : overlays)
        for (const int bit : {12, 15}) {
            std::vector<int> values;
            QByteArray pixels;
            for (int i = 0; i < kSize * kSize; ++i) { // a head in dark air
                const int x = i % kSize;
                const int y = i / kSize;
                const int distance = (x - 64) * (x - 64) + (y - 64) * (y - 64);
                values.push_back(distance < 2500 ? 600 + i % 41 : 5 + i % 13);
                // The shift is done before the bits are joined. The values stay below 641, so a
                // drawn point adds 4096 or 32768 without touching them.
                const int word = values.back() | isDrawn(x, y) << bit;
                pixels += QByteArray(1, char(word)) + char(word >> 8);
            }
            Write({}, source);
            TDicomObject image;
            image.LoadFromFile(source);
            for (const auto& [tag, value] : {std::pair(tag::Rows, kSize), {tag::Columns, kSize},
                     {tag::BitsStored, 12}, {tag::HighBit, 11}, {tag::OverlayBitsAllocated, 16},
                     {tag::OverlayBitPosition, bit}, {tag::OverlayRows, kSize}, {tag::OverlayColumns, kSize}})
                image.Data().SetInt(tag, value);
            image.Data().Put(TElement::CreateFromData(tag::PixelData, pixels, VR::OW));
            image.SaveToFileAs(source, syntax::ExplicitLittleEndian);

            // A lossy compression of whole words would spend its accuracy on the jumps of the
            // overlay and smear them into the values beside it. The overlay has to be separated
            // first.
            const TOutgoingCopy copy(source, FormOf({.compression = 3}, {}));
            ConvertTransferSyntax(copy.GetPath(), plain, syntax::ExplicitLittleEndian);
            image.LoadFromFile(plain);
            const QByteArray after = image.ReadFrameBytes(0);
            int changed = 0;
            for (int i = 0; i < kSize * kSize; ++i) {
                const int word = std::uint8_t(after[2 * i]) | std::uint8_t(after[2 * i + 1]) << 8;
                // Just the 12 bits of the value are compared, so it doesn't matter here what
                // became of the overlay.
                changed += std::abs((word & 0xFFF) - values[i]) > 200;
            }
            EXPECT_EQ(changed, 0) << name << " in bit " << bit;
            // The program can decode this image and thus clear the bit, so an anonymous copy is
            // possible with an overlay.
            EXPECT_NO_THROW(TOutgoingCopy(source, FormOf({.anonymize = true}, "key")))
                << name << " in bit " << bit;
        }
}

// A part of the spine that fills the round picture of a CT; the bits above negative values are empty.
TEST_F(SendQueue, PaddingOfSignedImagesStaysDarkInLossyCopies)
{
    const QString source = m_folder.filePath("source.dcm");
    const QString plain = m_folder.filePath("plain.dcm");
    constexpr int kSize = 128;
    constexpr int kPadding = -2048;
    QByteArray pixels;
    for (int i = 0; i < kSize * kSize; ++i) {
        const int x = i % kSize - 64;
        const int y = i / kSize - 64;
        const int distance = x * x + y * y;
        const bool isFat = (x - 30) * (x - 30) + y * y < 100;
        // Outside a radius of about 62 lies the padding of -2048, in the middle bone of 700, and
        // between them tissue of 50 to 56 with a spot of fat from -90 to -84.
        const int value = distance > 3900 ? kPadding : distance < 400 ? 700 : (isFat ? -90 : 50) + i % 7;
        // The upper four bits are cleared, so -2048 is stored as 0x0800 and not as 0xF800. Read as
        // a plain word of 16 bits this would be +2048, brighter than the bone.
        pixels += QByteArray(1, char(value)) + char(value >> 8 & 0xF);
    }
    Write({}, source);
    TDicomObject image;
    image.LoadFromFile(source);
    for (const auto& [tag, value] : {std::pair(tag::Rows, kSize), {tag::Columns, kSize},
             {tag::BitsStored, 12}, {tag::HighBit, 11}, {tag::PixelRepresentation, 1}})
        image.Data().SetInt(tag, value);
    image.Data().Put(TElement::CreateFromInteger(tag::PixelPaddingValue, kPadding, VR::SS));
    image.Data().Put(TElement::CreateFromData(tag::PixelData, pixels, VR::OW));
    image.SaveToFileAs(source, syntax::ExplicitLittleEndian);

    const TOutgoingCopy copy(source, FormOf({.compression = 3}, {}));
    ConvertTransferSyntax(copy.GetPath(), plain, syntax::ExplicitLittleEndian);
    image.LoadFromFile(plain);
    const QByteArray after = image.ReadFrameBytes(0);
    // The corner belongs to the padding. Its value is taken from the lower 12 bits, and from 0x800
    // on it is negative: 0x800 - 0x1000 = -2048.
    const int corner = std::uint8_t(after[0]) | (std::uint8_t(after[1]) & 0xF) << 8;
    EXPECT_NEAR(corner >= 0x800 ? corner - 0x1000 : corner, kPadding, 100);
}

// Letters in the bits above the values, in a JPEG of 12 bits with a loss.
TEST_F(SendQueue, LettersAboveLossyValuesDontLeave)
{
    const QString source = m_folder.filePath("source.dcm");
    const QString stored = m_folder.filePath("stored.dcm");
    constexpr int kSize = 64;
    QByteArray pixels;
    for (int i = 0; i < kSize * kSize; ++i) {
        const bool isLetter = i % kSize > 20 && i % kSize < 40 && i / kSize > 20 && i / kSize < 40;
        // The values run from 300 to 363 and need 9 bits. The letters set bit 11, which the
        // compression treats as part of a value of 12 bits.
        const int value = (300 + i % kSize) | (isLetter ? 0x800 : 0);
        pixels += QByteArray(1, char(value)) + char(value >> 8);
    }
    Write({}, source);
    TDicomObject image;
    image.LoadFromFile(source);
    for (const auto& [tag, value] :
        {std::pair(tag::Rows, kSize), {tag::Columns, kSize}, {tag::BitsStored, 12}, {tag::HighBit, 11}})
        image.Data().SetInt(tag, value);
    image.Data().Put(TElement::CreateFromData(tag::PixelData, pixels, VR::OW));
    image.SaveToFileAs(source, syntax::ExplicitLittleEndian);
    ConvertTransferSyntax(source, stored, syntax::JpegExtended, 95);
    image.LoadFromFile(stored);
    // Afterwards the header tells 10 bits, so bit 11 lies above the stored values and the letters
    // are something that an anonymous copy may not carry.
    image.Data().SetInt(tag::BitsStored, 10);
    image.Data().SetInt(tag::HighBit, 9);
    image.SaveToFile(stored);
    const QByteArray before = image.ReadFrameBytes(0);

    const TOutgoingCopy copy(stored, FormOf({.anonymize = true}, "key"));
    image.LoadFromFile(copy.GetPath());
    // The frames are compared in their compressed form. Equal bytes would mean that the picture
    // was passed on as it was.
    EXPECT_FALSE(image.ReadFrameBytes(0) == before) << "left with its letters";
}

// The program has no decoder for JPEG-LS, and hospitals have whole archives of it.
TEST_F(SendQueue, ImagesOfUnknownCompressionLeaveAnonymouslyUnlessTheyHaveAnOverlayWithin)
{
    const QString stored = m_folder.filePath("stored.dcm");
    TDicomObject image;
    image.LoadFromFile(PydicomFile("MR_small_jpeg_ls_lossless.dcm"));
    // The frame is compared as it is stored, since it can't be decoded here.
    const QByteArray frame = image.ReadFrameBytes(0);
    image.Data().SetInt(tag::BitsStored, 12); // of 16 that are compressed
    image.Data().SetInt(tag::HighBit, 11);
    image.SaveToFile(stored);
    {
        const TOutgoingCopy copy(stored, FormOf({.anonymize = true}, "key"));
        TDicomObject sent;
        sent.LoadFromFile(copy.GetPath());
        // Fewer stored than allocated bits are no proof of hidden content, so the frame leaves
        // unchanged while the header is made anonymous.
        EXPECT_TRUE(sent.ReadFrameBytes(0) == frame);
    }
    // Now the header itself names an overlay in bit 12, just above the values. It can't be removed
    // without a decoder, so making the copy has to throw.
    image.Data().SetInt(tag::OverlayBitPosition, 12);
    image.SaveToFile(stored);
    EXPECT_THROW(TOutgoingCopy(stored, FormOf({.anonymize = true}, "key")), EAbort);
}

TEST_F(SendQueue, EveryCompressionIsMadeAsItIsChosen)
{
    const QString image = PydicomFile("CT_small.dcm");
    const QString back = m_folder.filePath("back.dcm");
    for (const CompressionChoice& choice : kCompressionChoices) {
        SCOPED_TRACE("compression " + std::to_string(choice.number));
        // The choice is packed into the number that a job stores and unpacked again, so a
        // compression that doesn't fit into its bits is noticed as well.
        const JobProtocol protocol = JobProtocol::Unpack(JobProtocol{.compression = choice.number}.Pack());
        const TOutgoingCopy copy(image, FormOf(protocol, {}));
        TDicomObject sent;
        sent.LoadFromFile(copy.GetPath());
        const std::string chosen = choice.transferSyntax;
        // The choice without a syntax keeps that of the file, which is explicit little endian.
        EXPECT_EQ(
            sent.GetTransferSyntax().toStdString(), chosen.empty() ? syntax::ExplicitLittleEndian : chosen)
            << "has it a codec?";
        EXPECT_NO_THROW(ConvertTransferSyntax(copy.GetPath(), back, syntax::ExplicitLittleEndian));
        // The copy is smaller than the source exactly when a compression was chosen.
        EXPECT_EQ(QFileInfo(copy.GetPath()).size() < QFileInfo(image).size(), choice.number > 0);
    }
}

TEST_F(SendQueue, ImagesThatCannotBeCompressedGoAllTheSame)
{
    const auto store = m_store.OpenStore(m_file);
    store->Store(PydicomFile("rtdose.dcm")); // 32 bits a pixel
    QStringList syntaxes;
    m_answer = [&](const ReceivedImage& image) {
        const std::lock_guard lock(m_mutex);
        syntaxes << image.transferSyntaxUID;
        return StoreStatus::Success;
    };
    const QString implicit = "1.2.840.10008.1.2";
    // One choice without a loss and one with a loss. Neither can take these pixels, so the image
    // goes in its uncompressed syntax, and the job is finished without a complaint.
    for (const int compression : {1, 3}) {
        TSendJobRequest request = JobFor({.sopInstanceUID = store->GetResult().sopInstanceUID});
        request.protocol = JobProtocol{.compression = compression}.Pack();
        m_store.AddSendJob(request);
        const TSendJob job = Try();
        EXPECT_EQ(job.status, JobStatus::Finished) << job.message.toStdString();
        TSqlQuery(GetConnection(), "DELETE FROM dicsendjob").Exec();
    }
    EXPECT_EQ(syntaxes, (QStringList{implicit, implicit}));
}

TEST(SendJob, ProtocolTellsHowItIsSent)
{
    // 0x20 stands for anonymous, which leaves 6 for compression 3, its number shifted by one bit.
    // In the same way 0x04 is compression 2, and it gets the mark C alone.
    EXPECT_EQ((JobProtocol{.compression = 3, .anonymize = true}.Pack()), 0x26);
    const std::pair<int, const char*> marks[] = {
        {0x13, "[C, A] "}, {0x20, "[A] "}, {0x04, "[C] "}, {0x01, ""}};
    for (const auto& [number, text] : marks)
        EXPECT_EQ(JobProtocol::Unpack(number).Marks(), text) << number;
}
