#pragma once

#include "platform/DataFolder.h"

#include <QCoreApplication>
#include <QProcess>

#include <map>

// Runs one of the disabled tests in a program of its own, which has the data folder of this one.
class OtherProgram
{
public:
    OtherProgram(const QString& test, const QStringList& arguments)
    {
        Start("--gtest_filter=OtherProgram.DISABLED_" + test,
            {{"TEST_ARGUMENTS", arguments.join('\n')}, {"TEST_DATA", GetExeDir()}});
    }
    OtherProgram(const QString& filter, const std::map<QString, QString>& environment)
    {
        Start(filter, environment);
    }

    QProcess process;

private:
    void Start(const QString& filter, const std::map<QString, QString>& environment)
    {
        QProcessEnvironment variables = QProcessEnvironment::systemEnvironment();
        for (const auto& [name, value] : environment)
            variables.insert(name, value);
        process.setProcessEnvironment(variables);
        process.setProcessChannelMode(QProcess::MergedChannels);
        process.start(QCoreApplication::applicationFilePath(), {"--gtest_also_run_disabled_tests", filter});
    }
};

// Of such a test.
inline QStringList ProgramArguments()
{
    qputenv("KORVU_DATA", qgetenv("TEST_DATA")); // before anything asks for it
    return qEnvironmentVariable("TEST_ARGUMENTS").split('\n');
}
