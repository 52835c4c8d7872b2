// An image database of its own for a test, which is then the current one.
#pragma once

#include "database/FixedConnectionPool.h"
#include "database/Schema.h"
#include "database/SqlQuery.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>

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
    QString m_file = m_folder.filePath("DB/ViewerDB.gdb");
};
