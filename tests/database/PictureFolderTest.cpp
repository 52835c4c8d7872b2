/*
 * Runs one note of a picture folder through three states of the database folder and checks whether
 * that folder then counts as missing. Each pass first sets up the database file and the list
 * beside it, then writes the note to the configuration folder, and TakeOverFormerNotes must run
 * before IsPictureFolderMissing is asked.
 */
#include "database/store/PictureFolder.h"
#include "interfaces/DataBase.h"
#include "platform/DataFolder.h"

#include <QDir>
#include <QTemporaryDir>

#include <gtest/gtest.h>

// Settings of a former version say which folders were there. Another workstation's settings say nothing here.
TEST(PictureFolder, IsMissedByTheWorkstationThatKnewIt)
{
    const QTemporaryDir disk;
    const QString folder = disk.filePath("PIC/");
    const QString database = DataPath(kDatabaseFolder) + "/Own.gdb";
    const struct
    {
        const char* name;
        bool hasDatabase;
        bool hasStarted; // with this version
        bool isMissing;
    } kCases[] = {
        {"the first start after the update", true, false, true},
        {"settings copied before the first start", false, false, false},
        {"settings copied after it", true, true, false},
    };
    ASSERT_TRUE(QDir().mkpath(DataPath(kConfigFolder)) && QDir().mkpath(DataPath(kDatabaseFolder)));
    // The order of the cases matters: only hasStarted = false removes the list from the database
    // folder, so the third case works with whatever the second pass left there.
    for (const auto& c : kCases) {
        QFile::remove(database);
        if (c.hasDatabase)
            ASSERT_TRUE(QFile(database).open(QFile::WriteOnly));
        if (!c.hasStarted)
            QFile::remove(DataPath(kDatabaseFolder) + "/PictureFolders.txt");
        QFile notes(DataPath(kConfigFolder) + "/PictureFolders.txt");
        ASSERT_TRUE(notes.open(QFile::WriteOnly) && notes.write(folder.toUtf8() + '\n') > 0);
        notes.close();
        TakeOverFormerNotes();
        EXPECT_EQ(IsPictureFolderMissing(folder), c.isMissing) << c.name;
    }
    QFile::remove(database);
}
