/*
 * Writes starter files into a temporary folder, points XDG variables there and checks which
 * command line DefaultProgramFor builds for a file name. The variables belong to the whole
 * process, so their former values are put back at the end.
 */
#include "foundation/files/DefaultProgram.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

// For a kind of file that no program of the system opens: nothing stands in a MIME cache.
TEST(DefaultProgram, IsFoundByWhatItsStarterSays)
{
    const QTemporaryDir folder;
    const std::pair<const char*, QString> variables[] = {{"XDG_DATA_HOME", folder.filePath("data")},
        {"XDG_CONFIG_HOME", folder.path()}, {"XDG_CONFIG_DIRS", folder.path()}};
    std::map<const char*, QByteArray> before;
    for (const auto& [name, value] : variables) {
        before[name] = qgetenv(name);
        qputenv(name, value.toUtf8());
    }
    QDir(folder.path()).mkpath("data/applications");
    const auto write = [&](const char* name, const QByteArray& lines) {
        QFile starter(folder.filePath(QString("data/applications/") + name));
        ASSERT_TRUE(starter.open(QFile::WriteOnly));
        starter.write("[Desktop Entry]\n" + lines);
    };
    // The hidden starter comes first by name and has to be passed over; %U of the second becomes
    // the path.
    write("a.desktop", "Exec=gone %U\nMimeType=application/x-gameboy-rom;\nHidden=true\n");
    write("b.desktop", "Exec=reader --new %U\nMimeType=image/png;application/x-gameboy-rom;\n");
    EXPECT_EQ(DefaultProgramFor("/reports/x.gb"), (QStringList{"reader", "--new", "/reports/x.gb"}));
    for (const auto& [name, value] : before)
        value.isEmpty() ? qunsetenv(name) : qputenv(name, value);
}
