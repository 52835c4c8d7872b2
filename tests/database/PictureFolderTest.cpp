#include "database/store/PictureFolder.h"
#include "interfaces/DataBase.h"
#include "platform/DataFolder.h"

#include <QDir>
#include <QTemporaryDir>

#include <gtest/gtest.h>

// Another workstation's settings name folders that it never had.
TEST(PictureFolder, IsMissedByTheWorkstationThatKnewIt)
{
    const QTemporaryDir disk;
    const QString folder = disk.filePath("PIC/");
    const QString database = DataPath(kDatabaseFolder) + "/Own.gdb";
    for (const bool hasDatabase : {false, true}) {
        ASSERT_TRUE(QDir().mkpath(DataPath(kConfigFolder)) && QDir().mkpath(DataPath(kDatabaseFolder)));
        QFile notes(DataPath(kConfigFolder) + "/PictureFolders.txt");
        ASSERT_TRUE(notes.open(QFile::WriteOnly) && notes.write(folder.toUtf8() + '\n') > 0);
        notes.close();
        if (hasDatabase)
            ASSERT_TRUE(QFile(database).open(QFile::WriteOnly));
        TakeOverFormerNotes();
        EXPECT_EQ(IsPictureFolderMissing(folder), hasDatabase);
    }
    EXPECT_THROW(RequirePictureFolder(folder), EDBStoreUnavailable);
    QFile::remove(database);
}
