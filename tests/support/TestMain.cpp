// Every test program runs with an application and a data folder of its own.

#include "foundation/services/Messages.h"
#include "support/Sanitizers.h"

#include <QApplication>
#include <QDir>
#include <QFile>
#include <QTemporaryDir>
#include <QTimer>

#include <gtest/gtest.h>

namespace {

// Each test finds the program as it starts, whatever ran before it.
class FreshStart : public testing::EmptyTestEventListener
{
public:
    explicit FreshStart(const QString& dataFolder)
        : m_dataFolder(dataFolder)
    {
    }

private:
    void OnTestStart(const testing::TestInfo&) override
    {
        // Who closed the last window asked the application to end: no dialog would wait for its user any
        // more.
        QTimer::singleShot(0, [] { QCoreApplication::exit(); });
        QCoreApplication::exec();
        RemoveSettings();
        // Tests run side by side, and beside a workstation: none receives images at its port.
        QFile receiver(m_dataFolder.filePath(QStringLiteral("DicomService.ini")));
        if (!receiver.open(QFile::WriteOnly) || receiver.write("[DICOM]\nServerPort=0\n") < 0)
            qFatal("can't write to the data folder");
    }
    void RemoveSettings()
    {
        for (const QString& file : m_dataFolder.entryList(QDir::Files | QDir::Hidden))
            m_dataFolder.remove(file);
        for (const char* folder : {"Config", "Hanging Protocols"})
            QDir(m_dataFolder.filePath(QLatin1String(folder))).removeRecursively();
    }

    QDir m_dataFolder;
};

}

int main(int argc, char* argv[])
{
    PrepareForSanitizers();
    testing::InitGoogleTest(&argc, argv);
    const QTemporaryDir dataFolder;
    qputenv("KORVU_DATA", dataFolder.path().toUtf8());
    if (qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    const QApplication application(argc, argv);
    const TMessageAnswers nobody; // a message must not wait for a user
    testing::UnitTest::GetInstance()->listeners().Append(new FreshStart(dataFolder.path()));
    return RUN_ALL_TESTS();
}
