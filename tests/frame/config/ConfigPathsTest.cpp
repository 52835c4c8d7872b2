/*
 * Checks that paths inside the data folder are stored relative to it and others as they are, and
 * that reading the setting gives the same path back.
 */
#include "frame/config/ConfigPaths.h"
#include "platform/DataFolder.h"

#include <gtest/gtest.h>

TEST(ConfigPaths, StandRelativeToTheDataFolder)
{
    const QString folder = GetExeDir();
    // "drive:/x" stays absolute, since alone it would look like a path of its own. The folder's
    // name with a 2 behind it only begins like the data folder and isn't inside it.
    const struct
    {
        QString path;
        QString setting;
    } cases[] = {
        {folder + "DB/ViewerDB.gdb", "DB/ViewerDB.gdb"},
        {folder, "./"},
        {folder + "drive:/x", folder + "drive:/x"},
        {folder.chopped(1) + "2/x", folder.chopped(1) + "2/x"},
        {"/pictures/", "/pictures/"},
        {"server:DB/x.gdb", "server:DB/x.gdb"},
        {"server/3051:/srv/x.gdb", "server/3051:/srv/x.gdb"},
        {folder + "3051/a:b", "3051/a:b"},
        {"C:\\Import", "C:\\Import"},
        {"", ""},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(PathToSetting(c.path).toStdString(), c.setting.toStdString());
        EXPECT_EQ(PathFromSetting(c.setting).toStdString(), c.path.toStdString());
    }
}
