/*
 * Checks how paths are matched to the spelling on the disk, and how the data folder is filled.
 * Filling it a second time must bring back what was deleted and keep what the user changed.
 */
#include "platform/DataFolder.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QTemporaryDir>

#include <gtest/gtest.h>

TEST(DataFolder, FindsEntriesWhateverTheirCaseAndSlashes)
{
    const QTemporaryDir folder;
    ASSERT_TRUE(QDir(folder.path()).mkpath("Config/Sub"));
    QFile file(folder.filePath("Config/GlobalData.ini"));
    ASSERT_TRUE(file.open(QFile::WriteOnly));

    // Parts that exist take the spelling on the disk; from the first missing one on, the name
    // stays as asked. So only "config" changes in the path with the new folder. A trailing slash
    // and ".." are kept.
    const struct
    {
        const char* asked;
        const char* found;
    } cases[] = {
        {"Config\\Globaldata.ini", "Config/GlobalData.ini"},
        {"CONFIG/GLOBALDATA.INI", "Config/GlobalData.ini"},
        {"config\\New Folder\\New.ini", "Config/New Folder/New.ini"},
        {"config\\sub\\", "Config/Sub/"},
        {"config\\..\\config\\sub", "Config/../Config/Sub"},
    };
    for (const auto& [asked, found] : cases)
        EXPECT_EQ(ResolvePath(folder.filePath(asked)), folder.filePath(found));
}

TEST(DataFolder, GetsWhatItLacksAndLeavesTheUsersFilesAlone)
{
    FillDataFolder();
    ASSERT_TRUE(QFile::remove(DataPath("Burning/Archive/Mediawriter")));
    const QString language = DataPath("Language.dat");
    ASSERT_TRUE(QFileInfo(language).isWritable()) << language.toStdString();
    const auto write = [](const QString& name, const char* text) {
        QFile file(name);
        ASSERT_TRUE(file.open(QFile::WriteOnly | QFile::Truncate));
        file.write(text);
    };
    write(language, "own");
    write(DataPath(kXRayIni), "; Scanners and their images.\r\n"); // as a former installation has it
    write(DataPath(kArchiveIni), "[A]\n");
    FillDataFolder();
    // The sizes tell whose file it is: "own" has 3 bytes and "[A]" with its line end 4. The
    // scanner file held only a comment, so it is replaced.
    EXPECT_EQ(QFileInfo(language).size(), 3);
    EXPECT_EQ(QFileInfo(DataPath(kArchiveIni)).size(), 4);
    EXPECT_GT(QFileInfo(DataPath(kXRayIni)).size(), 100) << "no scanner would be set up";
    EXPECT_TRUE(QFileInfo::exists(DataPath("Burning/Archive/Mediawriter")));
}
