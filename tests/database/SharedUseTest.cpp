// Several programs work on one database: others that store at the same time, that are killed, or a server.
#include "database/OtherProgram.h"
#include "database/StoreFixture.h"
#include "database/connection/SilentHolder.h"
#include "database/store/DBStore.h"
#include "database/store/StoreAccess.h"
#include "foundation/dicom/DicomObject.h"

#include <QStorageInfo>
#include <QTcpServer>
#include <QThread>

#include <future>
#include <iostream>

#include <sys/stat.h>

namespace {

// Stores files with several threads at once; answers the errors.
QStringList StoreFiles(const QStringList& files, int threads)
{
    TImageStore store;
    std::vector<std::future<QStringList>> workers;
    // Each thread takes every threads-th file from its own start, so no two share one: with 8
    // threads the one with first = 3 stores files 3, 11, 19 and so on.
    for (int first = 0; first < threads; ++first)
        workers.push_back(std::async(std::launch::async, [&, first] {
            QStringList errors;
            for (int i = first; i < files.size(); i += threads) {
                try {
                    store.OpenStore(FindService<IApplication>()->GetDatabaseFile())->Store(files[i]);
                    // Written only once Store has returned, and flushed at once: the test that
                    // kills this program counts these lines, and a line still in the buffer would
                    // be lost with it.
                    std::cout << "stored" << std::endl;
                } catch (const EDBStoreSOPInstanceAlreadyExists&) {
                } catch (const Exception& error) {
                    // The thread goes on with its next file after an error. An image that is there
                    // already is no error, so the same files can be stored repeatedly or by two
                    // programs.
                    errors << error.Message();
                }
            }
            return errors;
        }));
    QStringList errors;
    // Waits for each thread in turn, as they all use the store and the list of files by reference.
    for (auto& worker : workers)
        errors += worker.get();
    return errors;
}

}

// Arguments: the folder of the workstation, the number of threads, and the files to store.
TEST(OtherProgram, DISABLED_StoresFiles)
{
    const QStringList arguments = ProgramArguments();
    // The server's name comes from the environment that the starting program hands on; without one
    // it is empty and the database is a local file.
    const ScopedService<IApplication> service(
        std::make_shared<TestApplication>(arguments[0], qEnvironmentVariable("DATABASE_TEST_SERVER")));
    SetDatabaseAccount({"SYSDBA", qEnvironmentVariable("KORVU_DB_PASSWORD")});
    // Comparing texts instead of counts puts the errors themselves into the output, which the
    // starting program shows when the exit code isn't 0.
    EXPECT_EQ(StoreFiles(arguments.mid(2), arguments[1].toInt()).join('\n').toStdString(), "");
}

class SharedUse : public StoreFixture
{
protected:
    // Images of three patients, each with two studies of two series.
    QStringList WriteImages(int count) const
    {
        QStringList files;
        for (int i = 0; i < count; ++i) {
            // As 3 divides 6 and 6 divides 12, a series keeps its study and a study its patient.
            // Images 7 and 19 both belong to patient 1, study 2 and series 2.8; the number at the
            // end makes their instances differ.
            const QString study = QString::number(i % 6 + 1);
            const QString series = study + '.' + QString::number(i % 12 + 1);
            files << m_folder.filePath(QString::number(i));
            TestImage{.patientName = "Patient",
                .patientID = QString::number(i % 3),
                .study = study,
                .series = series,
                .instance = series + '.' + QString::number(i)}
                .Write(files.back());
        }
        return files;
    }

    // Its threads, too. The system knows it as long as nobody has asked for its end.
    static void WaitUntilEnded(qint64 process)
    {
        // A killed process that nobody has waited for remains as a zombie, with state Z after its
        // name in parentheses. The file is closed and opened anew each time to get the current
        // state; if it can't be opened, the process is gone and the loop ends too.
        QFile state(QStringLiteral("/proc/%1/stat").arg(process));
        do {
            QThread::msleep(1);
            state.close();
        } while (state.open(QFile::ReadOnly) && !state.readAll().contains(") Z "));
    }

    // Every row has the file of its image.
    void ExpectFilesOfRows(int count)
    {
        // Keyed by instance, so two rows for one image fall together and the comparison of sizes
        // below fails unless the count is right by chance.
        std::map<QString, QString> images;
        for (const QString& patient : {QString("0"), QString("1"), QString("2")})
            m_store.ForEachImage({.patient = {{patient, "Patient"}}},
                [&](const QString& file, const QString&, const QString& instance, const QString&) {
                    images[instance] = file;
                });
        EXPECT_EQ(images.size(), std::size_t(count));
        for (const auto& [instance, file] : images) {
            TDicomObject object;
            // A file that is cut off or belongs to another image would still have its row, so each
            // is loaded and its own UID compared with that of the row.
            ASSERT_NO_THROW(object.LoadFromFile(file)) << file.toStdString();
            EXPECT_EQ(object.Data().GetString(tag::SOPInstanceUID), instance);
        }
    }
};

TEST_F(SharedUse, TwoProgramsWithEightThreadsLoseNothingAndMakeNothingTwice)
{
    const QStringList files = WriteImages(96);
    OtherProgram other(
        "StoresFiles", QStringList{m_folder.path(), "8"} + files.mid(40)); // 16 are stored by both
    // This program stores files 0 to 55 and the other 40 to 95. Whoever comes second with one of
    // the shared files gets the exception that StoreFiles passes over.
    EXPECT_EQ(StoreFiles(files.mid(0, 56), 8).join('\n').toStdString(), "");
    ASSERT_TRUE(other.process.waitForFinished(120000));
    EXPECT_EQ(other.process.exitCode(), 0) << other.process.readAll().constData();

    // The threads meet in the same patients, studies and series all the time, with 8 images to a
    // series. A row made twice by two of them would raise these counts.
    EXPECT_EQ(Count("dicpat"), 3);
    EXPECT_EQ(Count("dicstud"), 6);
    EXPECT_EQ(Count("dicseries"), 12);
    EXPECT_EQ(Count("dicinstance"), 96);
    EXPECT_EQ(StoredFiles().size(), 96);
    ExpectFilesOfRows(96);
}

// Each also removes the files that others have just noted.
TEST_F(SharedUse, ThoseWhoDeleteAtTheSameTimeAreNotInEachOthersWay)
{
    constexpr int kStudies = 24;
    constexpr int kThreads = 4;
    for (int i = 0; i < kStudies; ++i)
        Store({.study = QString::number(i),
            .series = QString("%1.1").arg(i),
            .instance = QString("%1.1.1").arg(i)});
    std::vector<std::future<void>> workers;
    for (int first = 0; first < kThreads; ++first)
        workers.push_back(std::async(std::launch::async, [&, first] {
            // Thread 0 deletes studies 0, 4, 8 and so on, so each study is deleted by one thread
            // only and has to yield more than 0. What DeleteStudy throws comes out of get() below.
            for (int i = first; i < kStudies; i += kThreads)
                EXPECT_GT(m_store.DeleteStudy({.studyInstanceUID = QString::number(i)}, true), 0);
        }));
    for (auto& worker : workers)
        EXPECT_NO_THROW(worker.get());
    EXPECT_EQ(StoredFiles(), QStringList());
    // No note of a file to be removed may stay behind once all threads are done.
    EXPECT_EQ(Count("deletion"), 0);
}

TEST_F(SharedUse, KilledWhileStoringItLeavesASoundDatabase)
{
    constexpr int kKills = 5;
    const QStringList files = WriteImages(60);
    // Each round offers the same files, and those already stored print no line. The rounds wait
    // for 8, 9, 10, 11 and 12 lines, 50 in all, so the 60 files suffice for these counts.
    for (int kill = 1; kill <= kKills; ++kill) {
        OtherProgram other("StoresFiles", QStringList{m_folder.path(), "3"} + files);
        for (int stored = 0; stored < 7 + kill;) {
            ASSERT_TRUE(other.process.waitForReadyRead(60000)) << other.process.readAll().constData();
            // Output arrives in pieces, so only complete lines are taken. The test framework's own
            // lines come through the same channel and don't count.
            while (other.process.canReadLine())
                stored += other.process.readLine().startsWith("stored");
        }
        other.process.kill();
        if (kill % 2 == 0) // else whoever started it doesn't ask for its end
            ASSERT_TRUE(other.process.waitForFinished());
        else
            WaitUntilEnded(other.process.processId());
        const int rows = Count("dicinstance"); // nobody has to wait for the killed one
        // A printed line promises a row that survives the kill. Round 2 has seen at least 8 + 9 =
        // 17 lines by now, and 16 rows are asked for.
        EXPECT_GE(rows, 8 * kill);
        ExpectFilesOfRows(rows);
    }
    ExpectSound(m_path);
    // What the killed programs left undone can still be stored: the images already there are
    // passed over, and the rest brings the rows to 60.
    EXPECT_EQ(StoreFiles(files, 1).join('\n').toStdString(), "");
    ExpectFilesOfRows(60);
    // Three threads in five rounds may leave 15 files without a row, which allows 75.
    EXPECT_LE(StoredFiles().size(), 60 + 3 * kKills) << "at most what the killed threads had in hand";
}

// Nobody can tell whether the holder of the lock will ever come back.
TEST_F(SharedUse, WhoWaitsForTheLockGivesUp)
{
    using Clock = std::chrono::steady_clock;
    const IConnection holder = GetConnection();
    const IConnection other = GetConnection();
    holder->LockStore(Clock::now() + std::chrono::seconds(1));
    // LockStore takes a point in time, not a duration, and has to give up there while the other
    // connection still has the lock.
    EXPECT_THROW(other->LockStore(Clock::now() + std::chrono::seconds(1)), EStoreBusy);
    // Releases the lock from another thread while LockStore below is already waiting, well before
    // its 20 seconds are over.
    auto later = std::async(std::launch::async, [&] {
        QThread::msleep(300);
        holder->UnlockStore();
    });
    EXPECT_NO_THROW(other->LockStore(Clock::now() + std::chrono::seconds(20))) << "it is free again";

    // The lock now belongs to the other connection, so this access would have to wait. Forbidding
    // waits must end it with EStoreBusy, whether it has begun to wait by then or not.
    auto closing = std::async(std::launch::async, [&] { EXPECT_THROW(TStoreAccess{m_file}, EStoreBusy); });
    AllowStoreWaits(false);
    EXPECT_EQ(closing.wait_for(std::chrono::seconds(10)), std::future_status::ready);
    // The setting belongs to no object of this test, so it has to be put back by hand for whatever
    // runs later.
    AllowStoreWaits(true);
    other->UnlockStore();
}

// The server doesn't find out for hours.
TEST_F(SharedUse, TheLockOfAWorkstationWithoutNetworkIsTakenOver)
{
    if (qEnvironmentVariableIsEmpty("DATABASE_TEST_SERVER"))
        GTEST_SKIP() << "for database servers";
    using Clock = std::chrono::steady_clock;
    using namespace std::chrono_literals;
    const auto now = Clock::now();
    const IConnection holder = GetConnection();
    const IConnection other = GetConnection();
    // Hands in a made-up time, so that minutes of silence can be tested without waiting for them.
    const auto endHolder = [&](std::chrono::seconds later) {
        return EndSilentHolder(other->GetSQLConnection(), now + later);
    };
    EXPECT_FALSE(endHolder(0s)) << "nobody has it";
    // Without a holder this call must not start the count: measured from here, the silence at 799
    // s would already be 399 s.
    EXPECT_FALSE(endHolder(400s));
    holder->LockStore(now + 1s);
    // The first call that sees the holder. At 799 s it has been silent for 299 s, which is not
    // enough; at 801 s it would be 301 s, but the query in between shows that it is at work. At
    // 1200 s another 399 s have passed without any, and it is ended.
    EXPECT_FALSE(endHolder(500s));
    EXPECT_FALSE(endHolder(799s));
    TSqlQuery(holder, "SELECT COUNT(*) FROM dicpat").ExecFirst();
    EXPECT_FALSE(endHolder(801s)) << "it is still at work";
    EXPECT_THROW(other->LockStore(Clock::now() + 1s), EStoreBusy);
    EXPECT_TRUE(endHolder(1200s));
    EXPECT_NO_THROW(other->LockStore(Clock::now() + 10s));
    other->UnlockStore();
    // The former holder has lost its connection along with the lock, so it can't go on writing
    // beside the new one.
    EXPECT_THROW(TSqlQuery(holder, "SELECT COUNT(*) FROM dicpat").ExecFirst(), EDataBaseError);
}

// Arguments: a database file.
TEST(OtherProgram, DISABLED_IsRefused)
{
    // Read directly, as ProgramArguments would also take over the data folder of the program that
    // started this one.
    const QString file = qEnvironmentVariable("TEST_ARGUMENTS"); // with a data folder of its own
    EXPECT_THROW(TViewerDM2(file, {}), EViewerDB);
}

TEST_F(SharedUse, ProgramsWithAnotherLockFolderAreKeptOut)
{
    if (!qEnvironmentVariableIsEmpty("DATABASE_TEST_SERVER"))
        GTEST_SKIP() << "for files that the program opens itself";
    // Kept until the end of the test, so that the database is in use here while the other program
    // tries to open it.
    const IConnection connection = GetConnection();
    OtherProgram other("IsRefused", QStringList(m_path));
    ASSERT_TRUE(other.process.waitForFinished(60000));
    EXPECT_EQ(other.process.exitCode(), 0) << other.process.readAll().constData();
}

// Else the first program that writes there after the disk became full would end.
TEST_F(SharedUse, SharedMemoryHasItsRoomOnTheDisk)
{
    if (!qEnvironmentVariableIsEmpty("DATABASE_TEST_SERVER"))
        GTEST_SKIP() << "for files that the program opens itself";
    // The lock files are looked for only after a connection is open, as the database library makes
    // them when it is used.
    const IConnection connection = GetConnection();
    const QDir folder(qEnvironmentVariable("FIREBIRD_LOCK"));
    const QFileInfoList files = folder.entryInfoList({"fb_lock_*"}, QDir::Files);
    ASSERT_FALSE(files.isEmpty());
    for (const QFileInfo& file : files) {
        struct stat status = {};
        ASSERT_EQ(stat(QFile::encodeName(file.filePath()).constData(), &status), 0);
        // st_blocks counts units of 512 bytes. A file with holes has fewer of them than its size
        // needs: 1 MiB takes 2048.
        EXPECT_GE(status.st_blocks * 512, status.st_size);
    }
}

// The disk was full at an earlier start.
TEST_F(SharedUse, ALibraryThatWasCutOffIsCopiedAgain)
{
    if (!qEnvironmentVariableIsEmpty("DATABASE_TEST_SERVER"))
        GTEST_SKIP() << "for files that the program opens itself";
    const QStringList files = WriteImages(1);
    const QTemporaryDir data;
    const QString library = "firebird/intl/libfbintl.so";
    ASSERT_TRUE(QDir(data.path()).mkpath("firebird/intl"));
    ASSERT_TRUE(QFile::copy(DataPath(library), data.filePath(library)));
    QFile copy(data.filePath(library));
    ASSERT_TRUE(copy.open(QFile::ReadWrite) && copy.resize(copy.size() / 2));
    // Gives the half file the time of the whole one, so that the time can't tell them apart. This
    // has to follow the resize, which changes the time, and needs the file to be open.
    ASSERT_TRUE(copy.setFileTime(QFileInfo(DataPath(library)).lastModified(), QFile::FileModificationTime));
    copy.close();

    // The other program has a data folder of its own and would be kept out as long as an idle
    // connection here held the database open.
    GetConnectionPool().DropIdleConnections();
    // The constructor with an environment is needed here, as the one with arguments would set
    // TEST_DATA to this program's folder.
    OtherProgram other("--gtest_filter=OtherProgram.DISABLED_StoresFiles",
        {{"TEST_ARGUMENTS", m_folder.path() + "\n1\n" + files[0]}, {"TEST_DATA", data.path()}});
    ASSERT_TRUE(other.process.waitForFinished(60000));
    // A damaged library could bring the program down as soon as it is used, so first of all it
    // must not have crashed; the row then shows that it did its work.
    EXPECT_EQ(other.process.exitStatus(), QProcess::NormalExit);
    EXPECT_EQ(Count("dicinstance"), 1) << other.process.readAll().constData();
}

TEST_F(SharedUse, DatabasesOpenWhateverTheLocaleSaysOfFileNames)
{
    if (!qEnvironmentVariableIsEmpty("DATABASE_TEST_SERVER"))
        GTEST_SKIP() << "for files that the program opens itself";
    const QString folder = m_folder.filePath(QString::fromUtf8("Müller Łódź"));
    ASSERT_TRUE(QDir().mkdir(folder));
    // The other program makes its temporary folders below TMPDIR, so an ordinary storing test
    // works on a path with letters that the C locale doesn't know.
    OtherProgram other("--gtest_filter=Storing.ImagesGetTheirPlacesAndKeepTheirNumbers",
        {{"LC_ALL", "C"}, {"TMPDIR", folder}});
    ASSERT_TRUE(other.process.waitForFinished(60000));
    EXPECT_EQ(other.process.exitCode(), 0) << other.process.readAll().constData();
}

// A database server on a free port of this machine, with a password of its own.
class Server
{
public:
    Server()
    {
        QTcpServer free;
        // Without a port number the system picks one that is free.
        free.listen(QHostAddress::LocalHost);
        m_port = free.serverPort();
        const QString security = m_folder.filePath("security.fdb");
        QFile settings(m_folder.filePath("firebird.conf"));
        if (settings.open(QFile::WriteOnly))
            settings.write(
                QString("RemoteBindAddress = 127.0.0.1\nRemoteServicePort = %1\nSecurityDatabase = %2\n")
                    .arg(m_port)
                    .arg(security)
                    .toUtf8());
        settings.close();
        QDir(m_folder.path()).mkdir("lock");

        QProcessEnvironment variables = QProcessEnvironment::systemEnvironment();
        // Points the server and the tool at this folder for settings and lock files, so they keep
        // apart from an installed server and from the library in this program.
        variables.insert("FIREBIRD", m_folder.path());
        variables.insert("FIREBIRD_LOCK", m_folder.filePath("lock"));
        QProcess setUp;
        setUp.setProcessEnvironment(variables);
        // Without a host in the path the tool opens the file itself and needs no password. That is
        // how the first user gets in, and it must be done before the server starts.
        setUp.start("isql-fb", {"-q", "-user", "SYSDBA"});
        setUp.write(QString("CREATE DATABASE '%1';\nCREATE USER SYSDBA PASSWORD 'secret';\nCOMMIT;\n")
                        .arg(security)
                        .toUtf8());
        // The end of the input ends the tool; otherwise waitForFinished would wait until its time
        // is up.
        setUp.closeWriteChannel();
        setUp.waitForFinished();

        m_process.setProcessEnvironment(variables);
        Start();
    }
    ~Server() { Stop(); }

    void Start() { m_process.start(Program(), {"-p", QString::number(m_port)}); }
    // Asked to end, it hangs now and then.
    void Stop()
    {
        m_process.kill();
        // The old process has to be gone before Start can use the same QProcess and port again.
        m_process.waitForFinished();
    }

    static QString Program() { return "/usr/sbin/firebird"; }
    QString Name() const { return QString("127.0.0.1/%1:").arg(m_port); }
    // The port opens a moment before the server takes its first client: only a client's work is proof.
    bool Answers()
    {
        for (int tries = 0; tries < 100 && m_process.state() != QProcess::NotRunning; ++tries) {
            QProcess client;
            client.start("isql-fb", {"-q", "-user", "SYSDBA", "-password", "secret"});
            client.write(QString("CREATE DATABASE '%1%2';\nDROP DATABASE;\n")
                             .arg(Name(), m_folder.filePath("probe.fdb"))
                             .toUtf8());
            client.closeWriteChannel();
            // The tool reports refused connections and failed statements on its error channel, so
            // an empty one means the database was created and dropped. Nothing of it is left, and
            // the same name serves each try.
            if (client.waitForFinished() && client.readAllStandardError().isEmpty())
                return true;
            // Serves as a pause of 100 ms between tries that ends early if the server itself ends,
            // which then ends the loop as well.
            m_process.waitForFinished(100);
        }
        return false;
    }

private:
    QTemporaryDir m_folder;
    QProcess m_process;
    quint16 m_port = 0;
};

class DatabaseServer : public StoreFixture
{
protected:
    void SetUp() override
    {
        if (!QFile::exists(Server::Program()))
            GTEST_SKIP() << "the database server is not installed (firebird3.0-server)";
    }
};

// In memory, where there is enough: the server writes through, and a busy disk makes minutes of seconds.
QString QuickFolder()
{
    const QString memory = "/dev/shm";
    const QStorageInfo drive(memory);
    // Only if the folder is a mount of its own is its root path the folder itself; otherwise it
    // lies on some other drive. More than 1 << 30 bytes, 1 GiB, must be free.
    return drive.rootPath() == memory && drive.bytesAvailable() > 1 << 30 ? memory : QDir::tempPath();
}

class DatabaseServerToo : public DatabaseServer, public testing::WithParamInterface<const char*>
{
};

TEST_P(DatabaseServerToo, PassesTheTestsOf)
{
    Server server;
    ASSERT_TRUE(server.Answers());
    const QTemporaryDir folder(QuickFolder() + "/test_server-XXXXXX"); // killed programs leave theirs
    // The filter takes the full name of a suite up to the dot, so "ImageStore.*" doesn't match
    // "ImageStore/DatabaseServerToo" and the other program doesn't start these tests again.
    OtherProgram tests(QStringLiteral("--gtest_filter=%1.*").arg(GetParam()),
        {{"DATABASE_TEST_SERVER", server.Name()}, {"KORVU_DB_PASSWORD", "secret"},
            {"TMPDIR", folder.path()}});
    ASSERT_TRUE(tests.process.waitForFinished(280000));
    EXPECT_EQ(tests.process.exitCode(), 0) << tests.process.readAll().constData();
}

INSTANTIATE_TEST_SUITE_P(ImageStore, DatabaseServerToo,
    testing::Values("Storing", "Finding", "ImageStore", "Records", "Sql", "SharedUse", "Correcting",
        "CorrectingWithOthers"),
    [](const auto& info) { return std::string(info.param); });

// A server that has just come up refuses a client now and then.
template <class Work> auto Soon(Work work)
{
    // Makes up to 51 attempts with 50 pauses of 100 ms, about 5 seconds, and then lets the last
    // exception through. The work may run several times, so it must bear being repeated after a
    // failure.
    for (int tries = 0;; ++tries) {
        try {
            return work();
        } catch (const Exception&) {
            if (tries == 50)
                throw;
            QThread::msleep(100);
        }
    }
}

TEST_F(DatabaseServer, StoresOnAfterItWasStartedAgain)
{
    Server server;
    ASSERT_TRUE(server.Answers());
    SetDatabaseAccount({"SYSDBA", "secret"});
    TDBStore store(server.Name() + m_path, m_application->GetPicDir());
    const QString source = m_folder.filePath("source.dcm");
    const auto storeImage = [&](const QString& instance) {
        TestImage{.instance = instance}.Write(source);
        store.Store(source);
    };
    Soon([&] { storeImage("1"); });
    // This connection is held through the restart, while the next one is given back at once, so
    // the server goes away under one in use and one that isn't.
    const IConnection second = Soon([&] { return GetConnection(server.Name() + m_path); });
    Soon([&] { GetConnection(server.Name() + m_path).reset(); }); // two connections that will be lost
    server.Stop();
    // With the server gone, storing has to fail with an exception instead of passing for done.
    EXPECT_THROW(storeImage("2"), Exception);
    server.Start();
    ASSERT_TRUE(server.Answers());
    Soon([&] { storeImage("2"); });
    // The failed attempt at the second image leaves no file behind and no gap in the numbers: the
    // repeated one gets .002.
    EXPECT_EQ(StoredFiles().join(' ').toStdString(), "I0000001.001 I0000001.002");
}
