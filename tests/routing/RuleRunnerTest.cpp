/*
 * Checks how images that arrive are noted by study and how the rules are applied to a study once
 * no more images come. Tests store images, hand them to a TRuleRunner and wait, as it works in the
 * background. A row in the table routing is something that still waits, and a row in dicsendjob is
 * a sending that a rule has ordered, so the counts of both tell how far the runner has come. Some
 * tests skip the runner and call SendStudy, CopyStudyToFolder or CopyStudyToDatabase directly.
 * Rules, databases and archives are global settings and are reset after the tests that change
 * them.
 */
#include "routing/rules/RuleRunner.h"
#include "database/correct/Corrections.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/services/Messages.h"
#include "frame/config/exchange/AutoroutingConfig.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "frame/config/folders/OnlineArchiveConfig.h"
#include "platform/DataFolder.h"
#include "routing/QueueFixture.h"
#include "routing/queue/StationProtocol.h"
#include "routing/rules/CopyFile.h"
#include "routing/rules/DicomAddress.h"
#include "routing/rules/RunActions.h"

#include <QDirIterator>

namespace {

using namespace std::chrono_literals;

// Lets a test step in at the moment when a database is opened for a copy, to change the data under
// a rule that is being applied.
class CopyStore : public TImageStore
{
public:
    std::unique_ptr<IDBStore> OpenStoreOn(const TDatabaseItem* database) override
    {
        // The action is copied before it is called, because it may empty onOpen itself. Called in
        // place, it would destroy the function that is running.
        if (const auto action = onOpen)
            action();
        return TImageStore::OpenStoreOn(database);
    }
    std::function<void()> onOpen;
};

// Adds a second database and two rules, of which the first is active and has three actions: send,
// copy to a folder, copy to a database. Tests rely on this order when they reverse the actions or
// pick one by its index.
class RuleRunner : public QueueFixture
{
protected:
    RuleRunner()
    {
        CreateImageDatabase(m_second.databaseFilepath);
        MultiDatabaseConfig().Databases = std::vector{m_second};
        // The first rule needs an MR and the calling title CT1, which Receive passes along. The
        // second is switched off, so its address is not expected to get a job.
        AutoroutingConfig().Rules = std::vector<RoutingRuleTexts>{
            {"CTs", true, "((Tag00080060 = 'MR') AND (CallingAETITLE = CT1))",
                {{"TARDicomSendAction", QString("DICOMAddress=PEER@127.0.0.1:%1").arg(m_peer.GetPort())},
                    {"TARCopyToFolderAction",
                        "Directory=" + m_folder.filePath("Copies") + ",SubFolder=\\%tag00100010\\%0\\%1"},
                    {"TARCopyToDatabaseAction", "Database=Second"}}},
            {"Off", false, "(Tag00080060 = 'CT')", {{"TARDicomSendAction", "DICOMAddress=X@127.0.0.1:1"}}},
        };
    }
    ~RuleRunner() override
    {
        AutoroutingConfig().Rules = std::vector<RoutingRuleTexts>();
        MultiDatabaseConfig().Databases = std::vector<TDatabaseItem>();
    }

    void Receive(TRuleRunner& runner, const TestImage& image)
    {
        runner.ImageArrived(Store(image), {"CT1", "READER"});
    }
    QStringList Copies() const
    {
        // Paths are relative to the folder of the test and sorted, so they can be compared. When
        // nothing has been copied, the folder is missing and the list is empty.
        QStringList files;
        QDirIterator walk(m_folder.filePath("Copies"), QDir::Files, QDirIterator::Subdirectories);
        while (walk.hasNext())
            files << QDir(m_folder.path()).relativeFilePath(walk.next());
        files.sort();
        return files;
    }

    const TDatabaseItem m_second{"Second", m_folder.filePath("Second/DB.gdb"), m_folder.filePath("Second")};
    const std::shared_ptr<CopyStore> m_copyStore = std::make_shared<CopyStore>();
    // Puts m_copyStore in place as the database service. It is built from the store, which
    // therefore has to be declared before it.
    ScopedService<IDataBase> m_dataBase{m_copyStore};
};

}

TEST_F(RuleRunner, CompleteStudyIsPassedOnOnceAlsoAcrossARestart)
{
    {
        // With a quiet time of an hour the study isn't complete while this runner lives. Both
        // images join in one row of routing, and that row has to outlast the runner.
        TRuleRunner runner({.quiet = 1h, .copyDelay = 0ms, .look = 10ms});
        runner.Start();
        Receive(runner, {.patientName = "..", .series = "1.1", .instance = "1.1.1"});
        // The modality MR is given to the second image alone. One image that fits the rule is
        // enough: both are copied in the end.
        Receive(runner,
            {.patientName = "..", .series = "1.2", .instance = "1.2.1", .others = {{tag::Modality, "MR"}}});
        EXPECT_EQ(Count("routing"), 1);
    }
    EXPECT_EQ(Count("dicsendjob"), 0) << "not while images may come";

    // The first start applies the rule and the second finds nothing left to do. One job and two
    // copies afterwards show that the work wasn't done twice.
    for (int start = 0; start < 2; ++start) {
        TRuleRunner runner({.quiet = 0ms, .copyDelay = 0ms, .look = 10ms});
        runner.Start();
        ASSERT_TRUE(WaitFor([] { return Count("routing") == 0; }));
    }
    EXPECT_EQ(Count("dicsendjob"), 1);
    EXPECT_EQ(Copies().size(), 2);
    // The patient's name is two dots, which as a folder would lead one level up. It becomes an
    // underscore, so the copies stay below the folder of the rule.
    for (const QString& copy : Copies())
        EXPECT_TRUE(copy.startsWith("Copies/_/0/")) << copy.toStdString();
    TSqlQuery second(GetConnection(m_second.databaseFilepath), "SELECT COUNT(*) FROM dicinstance");
    ASSERT_TRUE(second.ExecFirst());
    EXPECT_EQ(second.GetInt(0), 2);
}

// The first copy is still being made.
TEST_F(RuleRunner, AStudyWhoseNameIsCorrectedIsCopiedAllTheSame)
{
    // Runs when the second database is opened for its copy. It empties itself first, so the
    // correction is made once, and then renames the patient whose study is being copied.
    m_copyStore->onOpen = [this] {
        m_copyStore->onOpen = {};
        TDBPatient before;
        before.LoadByNameAndID("Doe^Jane", "7");
        TDBPatient now = before;
        now.patientName = "Roe^Jane";
        TCorrection().ChangePatient(before, now);
    };
    std::vector<RoutingRuleTexts> rules = AutoroutingConfig().Rules;
    // Now the copy to the database comes first and the copy to the folder after it. The later
    // action has to find the study although its patient has another name by then.
    std::ranges::reverse(rules[0].actions);
    AutoroutingConfig().Rules = rules;
    TRuleRunner runner({.quiet = 0ms, .copyDelay = 0ms, .look = 10ms});
    Receive(runner, {.instance = "1.1", .others = {{tag::Modality, "MR"}}});
    runner.Start();
    ASSERT_TRUE(WaitFor([] { return Count("routing") == 0; }));
    EXPECT_EQ(Copies().size(), 1);
}

TEST_F(RuleRunner, ImagesAreNotedAlsoWhenAnotherProgramHasTakenTheirStudy)
{
    // Several TArrivedStudies on one database play the programs that share it. This one notes the
    // images, while others look for complete studies and take them.
    TArrivedStudies arrived(0ms);
    const auto add = [&](const char* instance) {
        arrived.Add(Store({.instance = instance}), {"CT1", "READER"});
    };
    add("1.1");
    add("1.2");
    EXPECT_EQ(Count("routing"), 1);
    const auto complete = TArrivedStudies(0ms).FindComplete(m_file);
    ASSERT_EQ(complete.size(), 1u);
    // Both images came from the same station to the same title, so they share one note.
    EXPECT_EQ(complete[0].notes.size(), 1u);

    EXPECT_FALSE(TArrivedStudies(1h).Take(complete[0], GetConnection())) << "an image has come since";
    // The row still has the old name. A study whose keys no longer fit the row isn't taken, and
    // the row stays for the call with the right keys.
    TArrivedStudies::Study corrected = complete[0];
    corrected.keys.patient->name = "Roe^Jane";
    EXPECT_FALSE(TArrivedStudies(0ms).Take(corrected, GetConnection()));
    EXPECT_TRUE(TArrivedStudies(0ms).Take(complete[0], GetConnection()));
    EXPECT_EQ(Count("routing"), 0);
    // The row that this object filled was taken by another one. It must not rely on having noted
    // the study before, but has to make a new row.
    add("1.3");
    EXPECT_EQ(Count("routing"), 1);
}

TEST_F(RuleRunner, StationsThatGetAnonymousImagesGetThemFromRulesToo)
{
    const TUIDSet image = Store({.instance = "1.1"});
    const RoutedStudy study{FoldersOf(MultiDatabaseConfig().GetStandardDatabase()),
        {.patient = image.patient, .studyInstanceUID = image.studyInstanceUID}, "CTs", {}};
    for (const bool isAnonymous : {true, false}) {
        TServerEntryDB station{.description = isAnonymous ? "Teaching" : "Archive",
            .aeTitle = isAnonymous ? "TEACHING" : "ARCHIVE",
            .hostname = "127.0.0.1",
            .groupID = "Servers",
            .anonymization = isAnonymous};
        SaveStation(station);
        const QString title = station.aeTitle;
        // The same station is named by its reference, by its address with leading zeros, and by
        // its title in small letters with a host name that differs from the entry. Its setting to
        // anonymize has to be found each time.
        for (const QString& address : {MakeStationReference(station.description),
                 title + "@127.000.000.001:104", title.toLower() + "@reading-room:104"}) {
            RoutingAction action{"TARDicomSendAction", {}};
            action.Set("DICOMAddress", address);
            SendStudy(action, study, GetConnection(m_file), {});
            const TSendJob job = LoadJobs(m_file).front();
            EXPECT_EQ(job.aeTitle.toUpper(), title);
            EXPECT_EQ(job.protocol.anonymize, isAnonymous) << address.toStdString();
        }
    }
    // Both stations have the same host. A known title decides when the address fits, but another
    // port or another numeric address makes it a different node. Without a title, or with one that
    // no station has, host and port decide, and the anonymous station prevails. The name localhost
    // counts as 127.0.0.1.
    for (const auto& [address, isAnonymous] : {std::pair("127.0.0.1:104", true),
             {"TEACHING@127.0.0.1:105", false}, {"TEACHING@127.0.0.2:104", false},
             {"FORMER-TITLE@127.0.0.1:104", true}, {"FORMER-TITLE@localhost:104", true}}) {
        const DicomAddress node = ParseDicomAddress(address);
        EXPECT_EQ(ProtocolAt(node.aeTitle, node.host, node.port).anonymize, isAnonymous) << address;
    }
}

// Each edit finds a study that waits, as the station was renamed.
TEST_F(RuleRunner, StudiesThatWaitFollowTheEditedRule)
{
    TServerEntryDB station{.description = "Archive", .aeTitle = "ARCHIVE", .hostname = "127.0.0.1"};
    SaveStation(station);
    using Rules = std::vector<RoutingRuleTexts>;
    const auto rule = [](const char* name, const char* station,
                          const char* constraint = "(Tag00080060 = 'CT')") {
        return RoutingRuleTexts{name, true, constraint,
            {{"TARDicomSendAction", QStringLiteral("DICOMAddress=//%1").arg(station)}}};
    };
    // A study that waits belongs to its rule by name, or by content when the rule was renamed. It
    // goes out once the station exists, keeps waiting under the new name while it doesn't, and is
    // dropped when its rule is deleted or replaced. In the last case CTs has moved to the second
    // place, so the position alone must not decide.
    const struct
    {
        const char* name;
        Rules rules;
        int jobs;
        int waiting;
    } cases[] = {
        {"corrected", {rule("CTs", "Archive")}, 1, 0},
        {"corrected under another name", {rule("All CTs", "Archive")}, 1, 0},
        {"only renamed", {rule("All CTs", "Gone")}, 0, 1},
        {"deleted", {}, 0, 0},
        {"replaced",
            {{"MRs", true, "(Tag00080060 = 'MR')", {{"TARDicomSendAction", "DICOMAddress=//Archive"}}}}, 0,
            0},
        {"another in its place", {rule("MRs", "Archive", "(Tag00080060 = 'MR')"), rule("CTs", "Gone")}, 0, 1},
    };
    int study = 0;
    for (const auto& c : cases) {
        TSqlQuery(GetConnection(), "DELETE FROM dicsendjob").Exec();
        TSqlQuery(GetConnection(), "DELETE FROM routing").Exec();
        // No station is called Gone, so the study can't be sent and waits.
        AutoroutingConfig().Rules = Rules{rule("CTs", "Gone")};
        const TMessageAnswers user;
        TRuleRunner runner({.quiet = 0ms, .copyDelay = 0ms, .look = 10ms});
        runner.Start();
        const QString uid = QString::number(++study);
        Receive(runner, {.study = uid, .series = uid + ".1", .instance = uid + ".1.1"});
        // The message to the user shows that the first try has failed. Without this wait the rules
        // might be edited before the study was tried under the old one.
        ASSERT_TRUE(WaitFor([&] { return !user.Texts().isEmpty(); })) << c.name;
        EXPECT_EQ(Count("routing"), 1) << c.name;
        AutoroutingConfig().Rules = c.rules;
        // The last rule of a case is the one under whose name a waiting study has to be found.
        const QString name = c.rules.empty() ? QString() : c.rules.back().name;
        EXPECT_TRUE(WaitFor([&] {
            return Count("dicsendjob") == c.jobs && Count("routing") == c.waiting
                && Count("routing WHERE rulename = '" + name + '\'') == c.waiting;
        })) << c.name;
    }
}

TEST_F(RuleRunner, FollowsTheRulesThatAnotherProgramSaves)
{
    const QString file = AutoroutingConfig().GetDefaultDataFile();
    ASSERT_TRUE(QDir().mkpath(QFileInfo(file).path()) && QFile(file).open(QFile::WriteOnly));
    const auto tidy = qScopeGuard([&] { QFile::remove(file); });
    ASSERT_EQ(AutoroutingConfig().Save(), QString());
    TAutoroutingConfig other;
    ASSERT_EQ(other.Load(), QString());

    TRuleRunner runner({.quiet = 0ms, .copyDelay = 0ms, .look = 10ms});
    runner.Start();
    std::vector<RoutingRuleTexts> rules = other.Rules;
    rules[0].constraint = "(Tag00080060 = 'CT')";
    other.Rules = rules;
    // While the rules are being edited here, the runner must not load what the other program
    // saves. It catches up after CancelEdit.
    AutoroutingConfig().BeginEdit();
    ASSERT_EQ(other.Save(), QString());
    const auto isFollowed = [&] { return AutoroutingConfig().Rules.Get() == rules; };
    // At one look in 10 ms this leaves room for several looks, in which the new rules would have
    // been loaded.
    const QDeadlineTimer someLooks(100);
    WaitFor([&] { return someLooks.hasExpired(); });
    EXPECT_FALSE(isFollowed()) << "the user would lose what he is editing";
    AutoroutingConfig().CancelEdit();
    EXPECT_TRUE(WaitFor(isFollowed));
    other.Rules = std::vector<RoutingRuleTexts>();
    ASSERT_EQ(other.Save(), QString());
    EXPECT_TRUE(WaitFor([] { return AutoroutingConfig().Rules.Get().empty(); }));
}

// The user corrects it and closes the program.
TEST_F(RuleRunner, StudiesThatWaitFollowARuleThatIsEditedJustBeforeTheEnd)
{
    TServerEntryDB station{.description = "Archive", .aeTitle = "ARCHIVE", .hostname = "127.0.0.1"};
    SaveStation(station);
    const auto rule = [](const char* name) {
        return std::vector{RoutingRuleTexts{"CTs", true, "(Tag00080060 = 'CT')",
            {{"TARDicomSendAction", QStringLiteral("DICOMAddress=//%1").arg(name)}}}};
    };
    AutoroutingConfig().Rules = rule("Gone");
    const TMessageAnswers user;
    {
        // With an hour between two looks, the edit below isn't noticed by a regular one. The study
        // has to follow the corrected rule all the same, at the latest when the next runner
        // starts.
        TRuleRunner runner({.quiet = 0ms, .copyDelay = 0ms, .look = 1h});
        Receive(runner, {.instance = "1.1"});
        runner.Start();
        ASSERT_TRUE(WaitFor([&] { return !user.Texts().isEmpty(); }));
        AutoroutingConfig().Rules = rule("Archive");
    }
    TRuleRunner next({.quiet = 0ms, .copyDelay = 0ms, .look = 10ms});
    next.Start();
    EXPECT_TRUE(WaitFor([] { return Count("dicsendjob") == 1; }));
}

TEST_F(RuleRunner, WaitsForTheDriveOfItsFolder)
{
    const TUIDSet image = Store({.instance = "1.1"});
    const RoutedStudy study{FoldersOf(MultiDatabaseConfig().GetStandardDatabase()),
        {.patient = image.patient, .studyInstanceUID = image.studyInstanceUID}, "CTs", {}};
    RoutingAction action{"TARCopyToFolderAction", {}};
    action.Set("Directory", m_folder.filePath("Copies"));
    // It lay on a share when the first study was copied.
    QFile notes(DataPath(kDatabaseFolder) + "/PictureFolders.txt");
    ASSERT_TRUE(notes.open(QFile::Append));
    // A line of this file holds a folder and, after a tab, the root on which it lay. The root
    // noted here isn't the present one, as if the share were not mounted, so the copy is refused
    // and nothing is written into the bare folder.
    notes.write((m_folder.filePath("Copies") + '\t' + m_folder.path() + "/\n").toUtf8());
    notes.close();
    EXPECT_THROW(CopyStudyToFolder(action, study, nullptr, {}), EDBStoreUnavailable);
    EXPECT_TRUE(Copies().isEmpty());

    // What the text advises when it is the right folder.
    const QString mark = m_folder.filePath("Copies/PictureFolder.txt");
    ASSERT_TRUE(QDir().mkpath(m_folder.filePath("Copies")) && QFile(mark).open(QFile::WriteOnly));
    EXPECT_NO_THROW(CopyStudyToFolder(action, study, nullptr, {}));
    ASSERT_TRUE(QDir(m_folder.filePath("Copies")).removeRecursively());

    // Without the note the folder counts as new and is simply made. One file in it means that no
    // mark was left beside the image.
    ASSERT_TRUE(notes.remove());
    CopyStudyToFolder(action, study, nullptr, {});
    EXPECT_EQ(Copies().size(), 1) << "and nothing else, that another program would stumble over";
}

// There is only the folder in which it is mounted.
TEST_F(RuleRunner, WaitsForTheDiskOfTheImages)
{
    const TUIDSet image = Store({.instance = "1.1", .others = {{tag::Modality, "MR"}}});
    const RoutedStudy study{FoldersOf(MultiDatabaseConfig().GetStandardDatabase()),
        {.patient = image.patient, .studyInstanceUID = image.studyInstanceUID}, "CTs", {}};
    RoutingAction toFolder{"TARCopyToFolderAction", {}};
    toFolder.Set("Directory", m_folder.filePath("Copies"));
    RoutingAction toDatabase{"TARCopyToDatabaseAction", {}};
    toDatabase.Set("Database", "Second");
    // The trailing slash is cut off so that the folder itself can be renamed. An empty folder
    // takes its place, as a mount point looks without its disk.
    const QString folder = m_application->GetPicDir().chopped(1);
    ASSERT_TRUE(QFile::rename(folder, folder + ".disk") && QDir().mkpath(folder));
    EXPECT_THROW(CopyStudyToFolder(toFolder, study, nullptr, {}), EAbort);
    EXPECT_THROW(CopyStudyToDatabase(toDatabase, study, nullptr, {}), EAbort);

    TRuleRunner runner({.quiet = 0ms, .copyDelay = 0ms, .look = 10ms});
    runner.ImageArrived(image, {"CT1", "READER"});
    runner.Start();
    std::this_thread::sleep_for(200ms);
    EXPECT_EQ(Count("routing"), 1) << "no rule can be applied yet";
    // rmdir removes empty folders only, so this also shows that nothing was written into the mount
    // point meanwhile.
    ASSERT_TRUE(QDir().rmdir(folder) && QFile::rename(folder + ".disk", folder));
    EXPECT_TRUE(WaitFor([] { return Count("routing") == 0; }));
    EXPECT_EQ(Copies().size(), 1);
}

// The others of the study are copied when its tries are used up and three days have passed.
TEST_F(RuleRunner, GivesUpImagesWhoseDiskStaysAway)
{
    const TOnlineArchive archive{"Old", m_folder.filePath("old/")};
    OnlineArchiveConfig().Archives = std::vector{archive};
    const auto tidy = qScopeGuard([] { OnlineArchiveConfig().Archives = std::vector<TOnlineArchive>(); });
    const TMessageAnswers user;
    TRuleRunner runner({.quiet = 0ms, .copyDelay = 0ms, .look = 10ms, .pauseUnit = 0ms});
    Receive(runner, {.instance = "1.1", .others = {{tag::Modality, "MR"}}});
    const TUIDSet lost = Store({.instance = "1.2", .others = {{tag::Modality, "MR"}}});
    runner.ImageArrived(lost, {"CT1", "READER"});
    // The row of this image stays in the database, but its file is gone, while the file of 1.1 is
    // still there.
    ASSERT_TRUE(QFile::remove(lost.storagePath));
    runner.Start();
    // The send action has added its job by now. The two copying actions wait in a row each,
    // because they can't read the whole study.
    ASSERT_TRUE(WaitFor([] { return Count("routing WHERE actiontype <> ''") == 2; }));
    std::this_thread::sleep_for(200ms);
    EXPECT_EQ(Count("routing"), 2) << "the disk may come back";
    EXPECT_TRUE(user.Texts().isEmpty() && Copies().isEmpty());

    // Four days exceed the three that a study waits for a missing file. Then the rest is copied
    // and the user is told.
    TSqlQuery(GetConnection(), "UPDATE routing SET insertdate = DATEADD(-4 DAY TO insertdate)").Exec();
    EXPECT_TRUE(WaitFor([&] { return Count("routing") == 0 && !user.Texts().isEmpty(); }));
    EXPECT_EQ(Copies().size(), 1);
}

// A share to which the rule copies was away for longer, and the disk of the images is away for a moment.
TEST_F(RuleRunner, GivesUpNoImagesWhoseDiskWasJustThere)
{
    std::vector<RoutingRuleTexts> rules = AutoroutingConfig().Rules;
    rules[0].actions = {rules[0].actions[1]};
    AutoroutingConfig().Rules = rules;
    const TMessageAnswers user;
    TRuleRunner runner({.quiet = 0ms, .copyDelay = 0ms, .look = 10ms, .pauseUnit = 5ms});
    // A plain file with the name of the target folder makes the copy fail, as a share does that is
    // away.
    QFile obstacle(m_folder.filePath("Copies"));
    ASSERT_TRUE(obstacle.open(QFile::WriteOnly));
    Receive(runner, {.instance = "1.1", .others = {{tag::Modality, "MR"}}});
    runner.Start();
    ASSERT_TRUE(WaitFor([] { return Count("routing WHERE actiontype <> ''") == 1; }));
    TSqlQuery(GetConnection(), "UPDATE routing SET insertdate = DATEADD(-4 DAY TO insertdate)").Exec();
    // With a pause unit of 5 ms the usual tries are over in this time. The row is also four days
    // old, so both conditions for giving up are met before the images vanish.
    std::this_thread::sleep_for(1200ms); // its usual tries are used up
    const QString folder = m_application->GetPicDir().chopped(1);
    ASSERT_TRUE(QFile::rename(folder, folder + ".disk"));
    // Now the images are missing for the first time. This must not count as a disk that has been
    // away for days, or the study would be dropped half a second before its disk returns.
    std::this_thread::sleep_for(500ms);
    ASSERT_TRUE(QFile::rename(folder + ".disk", folder) && obstacle.remove());
    EXPECT_TRUE(WaitFor([] { return Count("routing") == 0; }));
    EXPECT_EQ(Copies().size(), 1);
    EXPECT_EQ(user.Texts(), QStringList());
}

TEST_F(RuleRunner, CopiesNothingWhenTheDatabaseHasAnotherName)
{
    const TUIDSet image = Store({.instance = "1.1"});
    const RoutedStudy study{FoldersOf(MultiDatabaseConfig().GetStandardDatabase()),
        {.patient = image.patient, .studyInstanceUID = image.studyInstanceUID}, "CTs", {}};
    RoutingAction action{"TARCopyToDatabaseAction", {}};
    // No database has this name. The copy must end in an error that quotes it, because a silent
    // return would count as done.
    action.Set("Database", "Secnd");
    try {
        CopyStudyToDatabase(action, study, nullptr, {});
        FAIL() << "as if it were copied";
    } catch (const EAbort& error) {
        EXPECT_TRUE(error.Message().contains("\"Secnd\"")) << error.Message().toStdString();
    }
}

TEST_F(RuleRunner, CopiesKeepOtherImagesOfTheirName)
{
    const QString folder = m_folder.filePath("Share/");
    const QString source = m_folder.filePath("I0000001.001");
    const auto copy = [&](const char* instance) {
        Write({.instance = instance}, source);
        CopyImageFile(source, folder);
    };
    copy("1.1");
    copy("1.2");
    copy("1.1");
    // 1.2 has the file name of 1.1 and gets a number added. The second copy of 1.1 finds its image
    // there already and adds no third file.
    EXPECT_EQ(QDir(folder).entryList(QDir::Files), (QStringList{"I0000001-2.001", "I0000001.001"}));

    // What an interrupted copy left is no image.
    QFile part(folder + "I0000001.001");
    // Cut short by 20 bytes, the file no longer counts as the image 1.1. The next copy replaces it
    // under the same name, and the size is that of the source again.
    ASSERT_TRUE(part.resize(part.size() - 20));
    copy("1.1");
    EXPECT_EQ(QDir(folder).entryList(QDir::Files).size(), 2);
    EXPECT_EQ(QFileInfo(source).size(), part.size());
}
