/*
 * Loads a Database.ini with good and faulty entries and checks the databases that remain and the
 * messages logged about the others. A log service that collects its lines takes the place of the
 * real one while the file is read.
 */
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "interfaces/LogMessage.h"
#include "support/ConfigFiles.h"
#include "support/ScopedService.h"

#include <gtest/gtest.h>

namespace {

class LogLines : public ILogMessage
{
public:
    QString GetServiceName() const override { return "ILogMessage"; }
    void LogMessage(const QString&, const QString& category, const QString& text, LogLevel) override
    {
        // The category names the entry concerned, so it is kept with the text; the level is
        // dropped.
        lines << category + '/' + text;
    }
    int GetErrorCount() const override { return 0; }
    int GetWarningCount() const override { return 0; }
    void ResetCounters() override { }
    void SetOnMessage(std::function<void()>) override { }

    QStringList lines;
};

}

TEST(MultiDatabaseConfig, ListsWhatCanBeUsedAndTellsWhatCannot)
{
    const ConfigFiles files;
    files.Write("a.gdb", "");
    const QString pictures = files.Path("pictures/a");
    // Database#1 and Database#01 are the same number, and the values of the second win. Number 3
    // lacks a file and is left out, number 10 lacks only a name and is called by its key. Number
    // 11 is ignored without a message.
    QString content(
        "[StandardDatabase]\nName=Here\n[Databases]\n"
        "Database#1.Name=one\nDatabase#1.DatabaseFilepath=old\nDatabase#1.ImageDirectory=old\n"
        "Database#01.Name=first\nDatabase#01.DatabaseFilepath=LocalHost:%1\nDatabase#01.ImageDirectory=%2\n"
        "Database#3.Name=no file\nDatabase#3.ImageDirectory=%2\n"
        "Database#10.Name=\nDatabase#10.DatabaseFilepath=server:/x.gdb\nDatabase#10.ImageDirectory=%2\n"
        "Database#11.Name=one too many\nDatabase#11.DatabaseFilepath=%1\nDatabase#11.ImageDirectory=%2\n");
    files.Write("Database.ini", content.arg(files.Path("a.gdb"), pictures).toUtf8());

    const auto log = std::make_shared<LogLines>();
    // Must be registered before the file is loaded, as the messages arrive during LoadFromFile.
    const ScopedService<ILogMessage> service(log);
    TMultiDatabaseConfig config;
    config.LoadFromFile(files.Path("Database.ini"));
    // The picture folder is reported once, for the first entry, which creates it. The file on
    // another server isn't looked for, so nothing is said about it.
    const QStringList lines = {"Database/Database#1: Imagedirectory not found - creating empty directy.",
        "Database/Database#3: No Filepath defined.", "Database/Database#3: Databasefile not found.",
        "Database/Database#3: contains invalid values.", "Database/Database#10: No Name defined."};
    EXPECT_EQ(log->lines, lines) << log->lines.join('\n').toStdString();

    EXPECT_EQ(config.GetStandardDatabase().name, "Here");
    const std::vector<TDatabaseItem> expected = {
        {"first", "LocalHost:" + files.Path("a.gdb"), pictures}, {"Database#10", "server:/x.gdb", pictures}};
    EXPECT_EQ(config.Databases.Get(), expected);
    EXPECT_TRUE(QDir(pictures).exists());
}
