#include "database/TestDatabase.h"

#include <QProcess>

DatabaseTest::DatabaseTest()
{
    CreateImageDatabase(m_file);
}

DatabaseTest::~DatabaseTest()
{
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
        process.start(tool, arguments);
        ASSERT_TRUE(process.waitForFinished(60000)) << tool.toStdString();
        EXPECT_EQ(process.exitCode(), 0) << tool.toStdString();
        EXPECT_STREQ(process.readAllStandardError().constData(), "") << tool.toStdString();
        const QByteArray output = process.readAllStandardOutput();
        EXPECT_EQ(output.isEmpty(), tool == "gfix") << output.constData();
    }
}
