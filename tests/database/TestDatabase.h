// An image database of its own for a test, which is then the current one.
#pragma once

#include "database/connection/FixedConnectionPool.h"
#include "database/connection/Schema.h"
#include "database/connection/SqlQuery.h"
#include "support/ScopedService.h"
#include "support/TestApplication.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>

// Through the server that the environment names in DATABASE_TEST_SERVER, else with the engine inside the
// program.
class DatabaseTest : public testing::Test
{
protected:
    DatabaseTest();
    ~DatabaseTest() override;

    // The first value that a statement answers.
    static QVariant Value(const QString& statement);
    static int Count(const QString& table) { return Value("SELECT COUNT(*) FROM " + table).toInt(); }

    // Closes all connections and lets the database's own tools check the file.
    static void ExpectSound(const QString& file);

    QTemporaryDir m_folder;
    QString m_path = m_folder.filePath("DB/ViewerDB.gdb");
    std::shared_ptr<IApplication> m_application;
    std::optional<ScopedService<IApplication>> m_service;
    QString m_file; // as the application names it
};
