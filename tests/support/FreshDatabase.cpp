// Each test finds no image database in its data folder, whatever others have stored. Linked to the tests of
// all rooms that know databases.

#include "database/connection/FixedConnectionPool.h"
#include "platform/DataFolder.h"

#include <QDir>

#include <gtest/gtest.h>

namespace {

class FreshDatabase : public testing::EmptyTestEventListener
{
    // Some tests start a second program, which goes on in the data folder of the first and must leave it
    // alone.
    void OnTestProgramStart(const testing::UnitTest&) override
    {
        m_folder.setPath(qEnvironmentVariable("KORVU_DATA"));
    }
    // Not at the start of a test: the engine would begin before such a program has chosen its folder.
    void OnTestEnd(const testing::TestInfo&) override
    {
        m_folder.remove(kDatabaseFolder + QStringLiteral("/PictureFolders.txt"));
        if (!m_folder.exists(kDatabaseFile))
            return;
        GetConnectionPool().DropIdleConnections();
        m_folder.remove(kDatabaseFile); // the engine keeps its locks beside it until the program ends
        for (const QLatin1String images : {QLatin1String("PIC"), QLatin1String("SmallPic"), kImportFolder})
            QDir(m_folder.filePath(images)).removeRecursively();
    }

    QDir m_folder;
};

const bool kIsAdded = [] {
    testing::UnitTest::GetInstance()->listeners().Append(new FreshDatabase);
    return true;
}();

}
