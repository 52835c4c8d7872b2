/*
 * Checks against a live Firebird database how pooled connections are shared, limited and closed,
 * how little they disturb the rest of the process, and how queries and transactions treat values,
 * errors and simultaneous updates. The pool tests build small pools of their own and tell
 * connections apart by the attachment number that the engine gives them: an equal number means
 * that the same connection came back. The SQL tests use the connections of the fixture and read
 * the outcome back from the tables.
 */
#include "database/TestDatabase.h"

#include "platform/DataFolder.h"
#include "support/FullDisk.h"

#include <QDir>
#include <QProcess>

#include <future>

#include <signal.h>
#include <sys/file.h>

using namespace std::chrono_literals;

class Connections : public DatabaseTest
{
protected:
    QString OtherDatabase(const QString& name) const
    {
        const QString file = m_folder.filePath(name);
        CreateDatabaseFile(file);
        return file;
    }

    // CURRENT_CONNECTION is the engine's number of the attachment that asks, so it also proves
    // that the connection works. Without a row the result is 0, which is why the callers test for
    // more than 0. A connection passed in as a temporary goes back to its pool at the end of the
    // caller's full expression.
    static int AttachmentNumber(const IConnection& connection)
    {
        TSqlQuery query(connection, "SELECT CURRENT_CONNECTION FROM rdb$database");
        return query.ExecFirst() ? query.GetInt(0) : 0;
    }
};

TEST_F(Connections, AreUsedAgainByOtherThreadsAndClosedWhenIdleForLong)
{
    TFixedConnectionPool pool(2, 10s, 5min);
    const int first = AttachmentNumber(pool.GetConnection());
    EXPECT_EQ(
        std::async(std::launch::async, [&] { return AttachmentNumber(pool.GetConnection()); }).get(), first);
    // The pool must see that a path with the host in front means the same file, or a second
    // attachment with another number would be opened.
    EXPECT_EQ(AttachmentNumber(pool.GetConnection("localhost:" + m_file)), first) << "the same database";

    // Taken after the connection went back, so it has been idle for at least 5:59 at the first
    // clean-up, which must still keep it. CleanUp() gets the time as an argument, so nothing has
    // to wait. The second call, 6 minutes after the last use, must close it.
    const auto released = TFixedConnectionPool::Clock::now();
    pool.CleanUp(released + 5min + 59s);
    EXPECT_EQ(AttachmentNumber(pool.GetConnection()), first);
    pool.CleanUp(TFixedConnectionPool::Clock::now() + 6min);
    EXPECT_NE(AttachmentNumber(pool.GetConnection()), first);
}

TEST_F(Connections, WhoComesWhenAllAreInUseWaitsAndThenFails)
{
    TFixedConnectionPool pool(2, 50ms, 5min);
    // Both are held in variables, so neither returns to the pool and the third request gives up
    // after 50 ms.
    const IConnection first = pool.GetConnection();
    IConnection second = pool.GetConnection();
    EXPECT_THROW(pool.GetConnection(), EConnPoolException);

    TFixedConnectionPool patient(1, 60s, 5min);
    IConnection held = patient.GetConnection();
    auto waiting = std::async(std::launch::async, [&] { return AttachmentNumber(patient.GetConnection()); });
    // After 20 ms the thread must still be without a connection. The number is read before
    // reset(), since the variable is empty afterwards, and the thread must then get that same
    // attachment.
    EXPECT_EQ(waiting.wait_for(20ms), std::future_status::timeout);
    const int number = AttachmentNumber(held);
    held.reset();
    EXPECT_EQ(waiting.get(), number);
}

TEST_F(Connections, PlacesSurviveFailuresAndOtherDatabases)
{
    TFixedConnectionPool pool(1, 50ms, 5min);
    for (int i = 0; i < 2; ++i)
        EXPECT_THROW(pool.GetConnection(m_folder.filePath("none.gdb")), EViewerDB);
    const QString other = OtherDatabase("other.gdb");
    // The pool has a single place. Had one of the two failures kept it, no connection could be had
    // here.
    EXPECT_GT(AttachmentNumber(pool.GetConnection()), 0);
    EXPECT_GT(AttachmentNumber(pool.GetConnection(other)), 0)
        << "an idle one of another database makes place";
    pool.DropIdleConnections(other);
    EXPECT_TRUE(QFile::remove(other));
}

TEST_F(Connections, OutliveThePool)
{
    auto pool = std::make_unique<TFixedConnectionPool>(2, 10s, 5min);
    const IConnection connection = pool->GetConnection();
    // The connection is used after the pool has gone and is released at the end of the test, so
    // neither may depend on the pool.
    pool.reset();
    EXPECT_GT(AttachmentNumber(connection), 0);
}

TEST_F(Connections, GoOnAfterTheFileCouldNotBeWritten)
{
    const auto write = [](const IConnection& connection, const char* uid) {
        TSqlTransaction transaction(connection);
        TSqlQuery(connection, "INSERT INTO dicinstance (tag00080018) VALUES (:uid)").Bind("uid", uid).Exec();
        transaction.Commit();
    };
    {
        const IConnection one = GetConnection();
        const IConnection another = GetConnection(); // two that stay open
        write(one, "1.1");
        write(another, "1.2");
    }
    {
        // The disk is full until this block ends. Afterwards the same database must accept writes
        // again: 1.1, 1.2 and 1.4 make the three rows, and 1.3 has left none.
        const FullDisk disk(1);
        EXPECT_THROW(write(GetConnection(), "1.3"), EDataBaseError);
    }
    write(GetConnection(), "1.4");
    EXPECT_EQ(Count("dicinstance"), 3);
}

// The lock table of the engine is empty then, and still in use.
TEST_F(Connections, WaitForAnotherProgramThatWasKilledAtItsStart)
{
    if (!qEnvironmentVariableIsEmpty("DATABASE_TEST_SERVER"))
        GTEST_SKIP() << "for files that the program opens itself";
    const QString database = OtherDatabase("other.gdb");
    const QDir folder(DataPath(kDatabaseFolder) + "/Lock", "fb_lock_*");
    // The names that exist beforehand are noted, so that the one table which the new database adds
    // can be told from those of other databases.
    const QStringList others = folder.entryList();
    TFixedConnectionPool pool(1, 10s, 5min);
    pool.GetConnection(database);
    // A new QDir reads the folder again, while the first one may answer from the list that it has
    // cached.
    QStringList tables = QDir(folder.path(), "fb_lock_*").entryList();
    tables.removeIf([&](const QString& name) { return others.contains(name); });
    ASSERT_EQ(tables.size(), 1);
    pool.DropIdleConnections(database);

    QFile table(folder.filePath(tables[0]));
    ASSERT_TRUE(table.open(QFile::ReadWrite) && table.resize(1 << 20));
    // The lock belongs to this open file and ends when it is closed, 300 ms later. Until then
    // whoever opens the database has to wait, well within the 10 seconds of the pool.
    ASSERT_EQ(flock(table.handle(), LOCK_SH), 0);
    // The future must have a name: that of std::async waits in its destructor, so an unnamed one
    // would close the table before the connection is asked for. Declared after the table, it also
    // ends before the table does.
    const auto end = std::async(std::launch::async, [&] {
        std::this_thread::sleep_for(300ms);
        table.close();
    });
    EXPECT_GT(AttachmentNumber(pool.GetConnection(database)), 0);
}

TEST_F(Connections, LeaveTheSignalsOfTheProgramAlone)
{
    // The engine has to be at work first, or there would be nothing that could have changed the
    // signals.
    EXPECT_GT(AttachmentNumber(GetConnection()), 0);
    for (const int signal : {SIGTERM, SIGINT}) {
        struct sigaction action = {};
        ASSERT_EQ(sigaction(signal, nullptr, &action), 0);
        EXPECT_EQ(action.sa_handler, SIG_DFL) << "signal " << signal << " wouldn't end the program";
    }
}

// A scanner's program may go on after this one was killed.
TEST_F(Connections, LendNoFileToOtherPrograms)
{
    EXPECT_GT(AttachmentNumber(GetConnection()), 0);
    QProcess other;
    // The child lists its own descriptors, which include whatever it inherited. A database file
    // opened without close-on-exec would show up with its path.
    other.start("ls", {"-l", "/proc/self/fd"});
    ASSERT_TRUE(other.waitForFinished());
    const QByteArray files = other.readAll();
    EXPECT_FALSE(files.contains(DataPath(kDatabaseFolder).toUtf8())) << files.constData();
}

class Sql : public DatabaseTest
{
};

TEST_F(Sql, UncommittedWorkIsRolledBackAndErrorsCarryTheServersText)
{
    const IConnection connection = GetConnection();
    const auto insert = [&connection](const char* uid) {
        TSqlQuery(connection, "INSERT INTO dicinstance (tag00080018) VALUES (:uid)").Bind("uid", uid).Exec();
    };
    {
        // Leaves its block without Commit(), so the destructor has to undo the insert.
        TSqlTransaction transaction(connection);
        insert("1.1");
    }
    EXPECT_EQ(Count("dicinstance"), 0);
    {
        TSqlTransaction transaction(connection);
        insert("1.2");
        transaction.Commit();
    }
    EXPECT_EQ(Count("dicinstance"), 1);
    try {
        insert("1.2");
        FAIL();
    } catch (const EDataBaseError& error) {
        EXPECT_TRUE(error.IsDuplicate());
        EXPECT_TRUE(error.Message().contains("unq_dicinstance_uid", Qt::CaseInsensitive)) << error.what();
    }
}

TEST_F(Sql, ChangesOfOneRowAtTheSameTimeAllCount)
{
    constexpr int kThreads = 4;
    constexpr int kChanges = 25;
    TSqlQuery(GetConnection(), "INSERT INTO dicpat (tag00100020) VALUES ('0')").Exec();
    std::vector<std::future<void>> workers;
    // Four threads add 1 to the same row 25 times each, so a lost update shows as less than 100. A
    // conflict that reaches a worker as an exception comes out at get().
    for (int i = 0; i < kThreads; ++i)
        workers.push_back(std::async(std::launch::async, [] {
            for (int change = 0; change < kChanges; ++change)
                TSqlQuery(GetConnection(), "UPDATE dicpat SET tag00100020 = CAST(tag00100020 AS INTEGER) + 1")
                    .Exec();
        }));
    for (auto& worker : workers)
        EXPECT_NO_THROW(worker.get());
    EXPECT_EQ(Value("SELECT tag00100020 FROM dicpat").toInt(), kThreads * kChanges);
}

TEST_F(Sql, ValuesComeBackAsTheyWereBound)
{
    const IConnection connection = GetConnection();
    const QString text = QString::fromUtf8("Mü'ller; DROP \"山田\" \xF0\x9F\xA9\xBB");
    const QDateTime time(QDate(2024, 2, 29), QTime(23, 59, 58));
    // One Bind() has to fill both places of :text. The size, 5,000,000,000, doesn't fit into 32
    // bits, and the last character of the text takes two QChars.
    TSqlQuery insert(connection,
        "INSERT INTO dicinstance (diagnosis, tag00080008, tag00080023, filesize, archivejobid, tag00080033) "
        "VALUES (:text, :text, :time, :size, :none, :nodate) RETURNING id");
    insert.Bind("text", text)
        .Bind("time", time)
        .Bind("size", qint64(5'000'000'000))
        .BindValue("none", QVariant());
    // An invalid QVariant is stored as NULL, but a null QString as an empty text. Both are read
    // back below.
    ASSERT_TRUE(insert.Bind("nodate", QString()).ExecFirst());

    TSqlQuery query(connection,
        "SELECT diagnosis, tag00080008, tag00080023, filesize, archivejobid, tag00080033 FROM dicinstance");
    ASSERT_TRUE(query.ExecFirst());
    EXPECT_EQ(query.GetText(0), text);
    EXPECT_EQ(query.GetText(1), text);
    EXPECT_EQ(query.GetDateTime(2), time);
    EXPECT_EQ(query.GetInt64(3), 5'000'000'000);
    EXPECT_TRUE(query.IsNull(4));
    EXPECT_FALSE(query.IsNull(5)) << "an empty text is no missing value";
}

TEST_F(Sql, UpperCaseIsThatOfTheServer)
{
    QString letters;
    // These are 0x600 - 0x20 = 1504 characters, which fit into the VARCHAR(2000). The comparison
    // goes by position, so it also fails if the server makes two characters of one.
    for (int code = 0x20; code < 0x600; ++code)
        letters += QChar(code);
    TSqlQuery query(GetConnection(), "SELECT UPPER(CAST(:text AS VARCHAR(2000))) FROM rdb$database");
    ASSERT_TRUE(query.Bind("text", letters).ExecFirst());
    const QString server = query.GetText(0);
    for (int i = 0; i < letters.size(); ++i)
        EXPECT_EQ(DbUpper(letters.at(i)), server.mid(i, 1)) << int(letters.at(i).unicode());
}
