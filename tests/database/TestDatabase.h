// An image database of its own for a test, which is then the current one.
#pragma once

#include "database/FixedConnectionPool.h"
#include "database/Schema.h"
#include "database/SqlQuery.h"
#include "interfaces/Application.h"
#include "support/ScopedService.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>

// The folders of a workstation below one folder. The server, as in "127.0.0.1/3051:", stands before the
// database file.
class TestApplication : public IApplication
{
public:
    explicit TestApplication(const QString& folder, const QString& server = {})
        : m_folder(folder + u'/')
        , m_server(server)
    {
    }

    QString GetServiceName() const override { return "IApplication"; }
    QString GetMainDir() const override { return m_folder; }
    QString GetConfigDir() const override { return m_folder + "Config/"; }
    QString GetCriticalImagesDir() const override { return m_folder + "CriticalImages/"; }
    QString GetTempDir() const override { return m_folder + "Temp/"; }
    QString GetOfflineCacheDir() const override { return m_folder + "OfflineCache/"; }
    QString GetDatabaseFile() const override { return m_server + m_folder + "DB/ViewerDB.gdb"; }
    QString GetPicDir() const override { return m_folder + "PIC/"; }
    QString GetSmallPicDir() const override { return m_folder + "SMALLPIC/"; }

private:
    QString m_folder;
    QString m_server;
};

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
