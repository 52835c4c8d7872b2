// Each test finds no image database in its data folder, whatever others have stored. Linked to the tests of
// all rooms that know databases.

#include "database/connection/FixedConnectionPool.h"
#include "platform/DataFolder.h"

#include <QDir>

#include <gtest/gtest.h>

namespace {

class FreshDatabase : public testing::EmptyTestEventListener
{
    void OnTestStart(const testing::TestInfo&) override
    {
        GetConnectionPool().DropIdleConnections();
        QFile::remove(DataPath(kDatabaseFile)); // the engine keeps its locks beside it until the program ends
        for (const char* folder : {"PIC", "SmallPic"})
            QDir(DataPath(QLatin1String(folder))).removeRecursively();
    }
};

const bool kIsAdded = [] {
    testing::UnitTest::GetInstance()->listeners().Append(new FreshDatabase);
    return true;
}();

}
