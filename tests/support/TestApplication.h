/*
 * Answers every folder question of IApplication with a fixed name below one folder that the test
 * chooses. It only builds texts, so the folders themselves must be created elsewhere.
 */
#pragma once

#include "interfaces/Application.h"

// The folders of a workstation below one folder. The server, as in "127.0.0.1/3051:", stands before the
// database file.
class TestApplication : public IApplication
{
public:
    // The slash is added here once, as the getters append their names directly: "/tmp/a" gives
    // "/tmp/a/Config/".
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
    // The server "host:" gives "host:/tmp/a/DB/ViewerDB.gdb"; without one it is a plain path.
    QString GetDatabaseFile() const override { return m_server + m_folder + "DB/ViewerDB.gdb"; }
    QString GetPicDir() const override { return m_folder + "PIC/"; }
    QString GetSmallPicDir() const override { return m_folder + "SMALLPIC/"; }

private:
    QString m_folder;
    QString m_server;
};
