/*
 * Gives each test a fresh image database in a temporary folder, with an application to serve it,
 * so that Value and the connection pool reach that database. ExpectSound checks a file from
 * outside with two command line tools.
 */
#include "database/TestDatabase.h"

#include <QProcess>
#include <QThread>

DatabaseTest::DatabaseTest()
{
    CreateImageDatabase(m_path);
    const QString server = qEnvironmentVariable("DATABASE_TEST_SERVER");
    m_application = std::make_shared<TestApplication>(m_folder.path(), server);
    m_service.emplace(m_application);
    m_file = m_application->GetDatabaseFile();
    SetDatabaseAccount({"SYSDBA", qEnvironmentVariable("KORVU_DB_PASSWORD")});
}

DatabaseTest::~DatabaseTest()
{
    // Runs before the members go, so the connections close while the folder and the application
    // still exist.
    GetConnectionPool().DropIdleConnections();
}

QVariant DatabaseTest::Value(const QString& statement)
{
    TSqlQuery query(GetConnection(), statement);
    return query.ExecFirst() ? query.GetValue(0) : QVariant();
}

void DatabaseTest::ExpectSound(const QString& file)
{
    GetConnectionPool().DropIdleConnections();
    const std::pair<QString, QStringList> tools[] = {{"gfix", {"-v", "-full", "-user", "SYSDBA", file}},
        {"isql-fb", {"-q", "-x", "-user", "SYSDBA", file}}};
    for (const auto& [tool, arguments] : tools) {
        QProcess process;
        // A process not yet started has exit code 0, hence the test for the first round.
        for (int tries = 0; tries == 0 || (process.exitCode() != 0 && tries < 50); ++tries) {
            if (tries > 0) // a server closes the file a moment after a killed client has gone
                QThread::msleep(100);
            process.start(tool, arguments);
            ASSERT_TRUE(process.waitForFinished(60000)) << tool.toStdString();
        }
        EXPECT_EQ(process.exitCode(), 0) << tool.toStdString();
        EXPECT_STREQ(process.readAllStandardError().constData(), "") << tool.toStdString();
        const QByteArray output = process.readAllStandardOutput();
        // gfix is silent about a sound file, while isql-fb must print the extracted schema.
        EXPECT_EQ(output.isEmpty(), tool == "gfix") << output.constData();
    }
}
