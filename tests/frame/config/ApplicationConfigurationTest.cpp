/*
 * Checks that loading the configurations reports a missing file and still reads the others, and
 * that a second call leaves values changed in memory alone.
 */
#include "frame/config/ApplicationConfiguration.h"
#include "foundation/ini/IniFile.h"
#include "foundation/services/Messages.h"
#include "frame/config/viewer/PicIndexConfig.h"
#include "platform/DataFolder.h"

#include <QFile>

#include <gtest/gtest.h>

TEST(ApplicationConfiguration, LoadsOnceAndGoesOnWithoutAFile)
{
    FillDataFolder();
    const QString display = DataPath(kDisplayIni);
    ASSERT_TRUE(QFile::remove(display));
    UpdateIniFile(
        DataPath(kGlobalDataIni), [](TIniFile& file) { file.SetList("PicIndex", "Infoline#", {"one"}); });
    // Collects the messages of the load. Comparing the whole list also proves that there was just
    // one.
    const TMessageAnswers messages;
    TApplicationConfiguration configuration;
    configuration.EnsureLoaded();
    EXPECT_EQ(messages.Texts(), QStringList("Configurationsfile '" + display + "' not found."));
    EXPECT_EQ(PicIndexConfig().Infos.Get(), QStringList("one"));

    // Loading has already taken place, so the value set next has to survive another
    // EnsureLoaded().
    FillDataFolder();
    PicIndexConfig().Infos = {"changed"};
    configuration.EnsureLoaded();
    EXPECT_EQ(PicIndexConfig().Infos.Get(), QStringList("changed"));
}
