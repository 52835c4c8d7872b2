// Scanners as their users work with them: a small script stands for the maker's program.
#pragma once

#include "acquisition/run/Scanner.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/services/Messages.h"
#include "frame/config/exchange/ScanConfig.h"
#include "platform/MainThread.h"
#include "support/ConfigFiles.h"
#include "support/ScopedService.h"
#include "support/TestApplication.h"
#include "support/TestFiles.h"
#include "support/WaitFor.h"

#include <QDir>

#include <gtest/gtest.h>

constexpr int kGeneric = 14;

class Scanner : public testing::Test
{
private:
    QTemporaryDir m_folder; // outlives what works in it
    ScopedService<IApplication> m_application{std::make_shared<TestApplication>(m_folder.path())};

protected:
    // The paths in the global ScanConfig are set anew for each test, because each has a temporary
    // folder of its own.
    Scanner()
    {
        ConfigFiles(GetExeDir()).Write("Config/XRay.ini", {});
        QDir().mkpath(Path("images"));
        ScanConfig().ImageBackupPath = Path("backup");
        ScanConfig().ScannerType = kGeneric;
        ScanConfig().SettingsOf(kGeneric).ImagePath = Path("images");
        order.patient.patientName = "Müller^Jörg";
        order.patient.patientID = "7";
        order.study.studyInstanceUID = "1.2.3";
        order.study.studyDate = QDate(2027, 1, 10);
        order.study.accessionNumber = "A1";
    }

    QString Path(const QString& name) const { return m_folder.filePath(name); }
    void WriteNow(const QString& name, const QByteArray& content) const
    {
        QFile file(Path(name));
        ASSERT_TRUE(file.open(QFile::WriteOnly) && file.write(content) == content.size());
    }
    // A while ago, so that nobody waits for more.
    void Write(const QString& name, const QByteArray& content) const
    {
        WriteNow(name, content);
        SetFileDateTime(Path(name), QDateTime::currentDateTime().addSecs(-5));
    }
    QString LastMessage() const { return answers.Texts().isEmpty() ? QString() : answers.Texts().last(); }
    // Forgets the files of an earlier scan first, so that they can't count for this one, and reads
    // the setup afresh, so that a change to ScanConfig between two scans takes effect. If the wait
    // fails, ASSERT_TRUE leaves only this method and the test itself goes on.
    void Scan()
    {
        files.clear();
        order.scanner = GetScannerSetup();
        scanner.Scan(order);
        ASSERT_TRUE(WaitFor([this] { return !scanner.IsBusy(); }));
    }

    ScanOrder order;
    QStringList files; // that came to the user
    QString patientOfFiles;
    // Members are destroyed in reverse order, so the scanner goes before files and patientOfFiles,
    // which its callback fills.
    TScanner scanner{[this](const QStringList& images, const ScanOrder& shown) {
        // The images and the name are copied, because this may run when the callback has already
        // returned and its references are gone. Setting the members in the main thread lets the
        // tests read them without a lock.
        RunInMainThread([this, images, name = shown.patient.patientName] {
            files = images;
            patientOfFiles = name;
        });
        return true;
    }};
    TMessageAnswers answers;
};
