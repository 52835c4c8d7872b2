// A print server of the tests' own with one printer, "Paper", that writes its last job into a file.
#pragma once

#include "support/ConfigFiles.h"
#include "support/WaitFor.h"

#include <QProcess>

#include <cups/cups.h>
#include <gtest/gtest.h>

#include <thread>

class TestPrintServer
{
public:
    TestPrintServer()
    {
        const QString folder = m_files.Path({});
        for (const char* name : {"spool", "root", "state", "cache", "ssl", "tmp"})
            QDir(folder).mkpath(name);
        // Filters run as another user.
        for (const QString& path : {folder, m_files.Path("tmp")})
            QFile::setPermissions(path, QFile::Permissions(0x7777));
        m_files.Write("cupsd.conf",
            "Listen " + m_files.Path("sock").toUtf8()
                + "\nLogLevel warn\nBrowsing No\nWebInterface No\nDefaultAuthType None\nDefaultPaperSize A4\n"
                  "<Location />\nOrder allow,deny\nAllow all\n</Location>\n"
                  "<Policy default>\n<Limit All>\nOrder deny,allow\nAllow all\n</Limit>\n</Policy>\n");
        QByteArray places = "FileDevice Yes\nErrorLog " + m_files.Path("errors").toUtf8() + "\nAccessLog "
            + m_files.Path("accesses").toUtf8() + "\nPageLog " + m_files.Path("pages").toUtf8() + '\n';
        const std::pair<const char*, const char*> folders[] = {{"ServerRoot", "root"},
            {"ServerKeychain", "ssl"}, {"RequestRoot", "spool"}, {"TempDir", "tmp"}, {"StateDir", "state"},
            {"CacheDir", "cache"}};
        for (const auto& [key, name] : folders)
            places += QByteArray(key) + ' ' + m_files.Path(name).toUtf8() + '\n';
        m_files.Write("cups-files.conf", places);

        qputenv("CUPS_SERVER", m_files.Path("sock").toUtf8());
        cupsSetServer(nullptr); // this thread may know that of another test
        Start();
        AddPrinter("Paper", m_files.Path("out.pdf"));
    }
    ~TestPrintServer()
    {
        Stop();
        qunsetenv("CUPS_SERVER");
    }

    void Start()
    {
        m_process = std::jthread([this](const std::stop_token& stop) {
            QProcess server;
            server.start("/usr/sbin/cupsd",
                {"-f", "-c", m_files.Path("cupsd.conf"), "-s", m_files.Path("cups-files.conf")});
            m_id = server.waitForStarted() ? server.processId() : 0;
            while (!stop.stop_requested())
                server.waitForFinished(20);
            server.terminate();
            server.waitForFinished();
        });
        // Its socket is there before anybody listens.
        ASSERT_TRUE(WaitFor([] { return Run("lpstat", {"-r"}) == "scheduler is running\n"; }));
    }
    void Stop() { m_process = {}; }
    qint64 GetProcess() const { return m_id; }

    static void AddPrinter(const QString& name, const QString& output)
    {
        Run("lpadmin",
            {"-p", name, "-E", "-v", "file://" + output, "-P",
                "/usr/share/ppd/cupsfilters/Generic-PDF_Printer-PDF.ppd", "-o", "PageSize=A4"});
    }

    // Its filters run as another user, who has to enter the root folder. Without them nothing comes out.
    static bool HasFilters() { return QFileInfo("/").permissions().testFlag(QFile::ExeOther); }

    // What the program printed.
    static QString Run(const QString& program, const QStringList& arguments)
    {
        QProcess process;
        process.setProcessChannelMode(QProcess::MergedChannels);
        process.start(program, arguments);
        EXPECT_TRUE(process.waitForFinished()) << program.toStdString();
        return QString::fromUtf8(process.readAll());
    }
    // The last job as it came to the printer, once it is complete.
    QString WaitForOutput() const
    {
        EXPECT_TRUE(WaitFor([] { return Run("lpstat", {"-W", "not-completed", "-o"}).isEmpty(); }));
        return m_files.Path("out.pdf");
    }

private:
    ConfigFiles m_files;
    std::atomic<qint64> m_id = 0;
    std::jthread m_process;
};
