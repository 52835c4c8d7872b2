#include "platform/DataFolder.h"
#include "platform/FileMask.h"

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
    {
        QFile file(language);
        ASSERT_TRUE(file.open(QFile::WriteOnly | QFile::Truncate));
        file.write("own");
    }
    FillDataFolder();
    EXPECT_EQ(QFileInfo(language).size(), 3);
    EXPECT_TRUE(QFileInfo::exists(DataPath("Burning/Archive/Mediawriter")));
}

TEST(FileMask, Matches)
{
    const struct
    {
        const char* name;
        const char* mask;
        const char* file;
        bool matches;
    } cases[] = {
        {"star point star takes names without a point", "*.*", "DICOMDIR", true},
        {"so does any final point star", "Backup2.*", "Backup2", true},
        {"but not a longer name", "Backup2.*", "Backup21.tif", false},
        {"case is ignored", "*.DCM", "\u00fc.dcm", true},
        {"a point is a point", "*.dcm", "adcm", false},
        {"a question mark is one character", "IM??.dcm", "im01.dcm", true},
        {"not none", "IM??.dcm", "im1.dcm", false},
        {"a star tries again", "*ab*c", "xaabxabzc", true},
        {"nothing matches only itself", "", "a", false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(MatchesMask(QString::fromUtf8(c.mask), QString::fromUtf8(c.file)), c.matches) << c.name;
}
