/*
 * Checks that temporary files get unique names, exist at once and are closed to other users. Names
 * are asked for in a folder of the test, except in the last test, which points TMPDIR elsewhere to
 * see which folder is picked. TMPDIR belongs to the whole process and is therefore removed at the
 * end.
 */
#include "platform/TempFile.h"
#include "platform/Exception.h"

#include <QFileInfo>
#include <QRegularExpression>
#include <QTemporaryDir>

#include <gtest/gtest.h>

TEST(TempFile, GetsAUniquePartAndIsForItsUserOnly)
{
    const QTemporaryDir folder;
    // The star gives way to a point and eight hex digits. Without a star they come before the
    // ending, and a missing ending becomes .tmp.
    const std::pair<QString, QString> cases[] = {
        {"Import*.dcm", "^Import\\.[0-9A-F]{8}\\.dcm$"},
        {"YT\\P-Data.tmp", "^YT/P-Data\\.[0-9A-F]{8}\\.tmp$"},
        {"Sub/Plain", "^Sub/Plain\\.[0-9A-F]{8}\\.tmp$"},
    };
    for (const auto& [pattern, expected] : cases) {
        const QString first = GetTempFileNameIn(folder.path(), pattern);
        const QString second = GetTempFileNameIn(folder.path(), pattern);
        EXPECT_NE(first, second);
        const QString name = QDir(folder.path()).relativeFilePath(first);
        EXPECT_TRUE(QRegularExpression(expected).match(name).hasMatch()) << name.toStdString();
        EXPECT_EQ(QFileInfo(first).size(), 0);
        EXPECT_EQ(
            QFileInfo(first).permissions() & (QFile::ReadGroup | QFile::ReadOther), QFile::Permissions());
    }
}

TEST(TempFile, RefusesAFolderThatIsntThere)
{
    EXPECT_THROW(GetTempFileNameIn({}, "a.tmp"), EAbort);
    EXPECT_THROW(GetTempFileNameIn("/proc", "a.tmp"), Exception);
}

TEST(TempFile, FolderOfAnotherUserIsNotTaken)
{
    const QTemporaryDir system;
    qputenv("TMPDIR", system.path().toUtf8());
    const QString first = GetTempPath();
    EXPECT_EQ(GetTempPath(), first);
    EXPECT_TRUE(first.startsWith(system.path()));
    // Once others can read the folder, it must not be used again.
    QFile::setPermissions(first, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner | QFile::ReadOther);
    EXPECT_NE(GetTempPath(), first) << "others can look into it";
    qunsetenv("TMPDIR");
}
