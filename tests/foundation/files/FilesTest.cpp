/*
 * Exercises the file helpers on real files in a temporary folder: copying and deleting folders,
 * rolling backups, writing text and INI files, showing documents, and formatting names, sizes and
 * versions. The fixture creates files and reads them back, so the tests can compare what is on
 * disk. FullDisk makes large writes fail while it exists, which shows that a target is created or
 * replaced only when everything was written.
 */
#include "foundation/files/AppWatchAndDeleteFileAfter.h"
#include "foundation/files/CommitFile.h"
#include "foundation/files/DirectoryHelper.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/files/RollingFileBackup.h"
#include "foundation/files/TextFileWriter.h"
#include "foundation/ini/IniFile.h"
#include "platform/Exception.h"
#include "support/FullDisk.h"
#include "support/WaitFor.h"

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QRegularExpression>
#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

// A folder of small text files.
struct Files : testing::Test
{
    QString Path(const QString& name) const { return folder.filePath(name); }
    QString Add(const QString& name, const QByteArray& content = "content") const
    {
        QDir().mkpath(QFileInfo(Path(name)).path());
        QFile file(Path(name));
        EXPECT_TRUE(file.open(QFile::WriteOnly)) << name.toStdString();
        file.write(content);
        return file.fileName();
    }
    QByteArray Content(const QString& name) const
    {
        QFile file(Path(name));
        return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray("no file");
    }
    QString Names(const QString& subfolder) const
    {
        // Hidden entries are listed too, so leftovers with a leading dot would be noticed.
        return QDir(Path(subfolder))
            .entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot)
            .join(' ');
    }

    QTemporaryDir folder;
};

}

TEST_F(Files, FoldersAreCountedCopiedAndDeletedWithoutFollowingLinks)
{
    Add("kept/file");
    Add("tree/a.txt", "12345");
    Add("tree/sub/b.dcm", "123");
    ASSERT_TRUE(QFile::link(Path("kept"), Path("tree/link")));

    // The link counts neither as a file nor as a folder; following it would make three files.
    const DirectoryCounts all = TDirectoryHelper::CountDirectory(Path("tree"), true);
    EXPECT_EQ(all.files, 2);
    EXPECT_EQ(all.folders, 1);
    EXPECT_EQ(TDirectoryHelper::GetSize(Path("tree"), false), 5);
    EXPECT_TRUE(TDirectoryHelper::ContainsFiles(Path("tree"), "*.*", true));
    EXPECT_FALSE(TDirectoryHelper::ContainsFiles(Path("tree"), "*.dcm", false));

    // The exception tells that the link was left out, but everything else is copied and the old
    // file replaced.
    Add("copy/a.txt", "old");
    EXPECT_THROW(TDirectoryHelper::CopyDirectory(Path("tree"), Path("copy"), true), EInOutError)
        << "the link isn't copied";
    EXPECT_EQ(Content("copy/a.txt"), "12345");
    EXPECT_EQ(Content("copy/sub/b.dcm"), "123");

    // Copying a folder into itself would feed on its own output, also when the target is reached
    // through a link; the unchanged count shows that no file was added.
    ASSERT_TRUE(QFile::link(Path("tree/sub"), Path("way")));
    for (const char* target : {"tree", "tree/sub", "way"})
        EXPECT_THROW(TDirectoryHelper::CopyDirectory(Path("tree"), Path(target), true), EInOutError)
            << target;
    EXPECT_EQ(TDirectoryHelper::CountDirectory(Path("tree"), true).files, all.files);

    EXPECT_THROW(TDirectoryHelper::DeleteDirectory(Path("tree"), false), EInOutError);
    TDirectoryHelper::DeleteDirectory(Path("tree"), true);
    EXPECT_FALSE(QFileInfo::exists(Path("tree")));
    EXPECT_EQ(Content("kept/file"), "content");

    // None of these names may be deleted: blank ones, the root, also when written as a path
    // through /tmp, a link with a slash at its end, which the system resolves to the folder behind
    // it, and a folder that isn't there.
    ASSERT_TRUE(QFile::link(Path("kept"), Path("link")));
    for (const QString& name : {QString(), QStringLiteral(" "), QStringLiteral("/"),
             QStringLiteral("/tmp/.."), Path("link/"), Path("missing")})
        EXPECT_THROW(TDirectoryHelper::DeleteDirectory(name, false), EInOutError) << name.toStdString();
    EXPECT_EQ(Content("kept/file"), "content");
}

TEST_F(Files, BackupsRollOverTheOldest)
{
    // Every call makes a new object, so the next number has to come from the files in the folder.
    const auto backup = [&](int maximum, const QStringList& files) {
        TRollingFileBackup copies("Image", Path("backup"), maximum);
        copies.BackupFiles(files);
        return copies.AllBackedUp();
    };
    const auto setAge = [&](const QString& name, int hours) {
        SetFileDateTime(Path("backup/" + name), QDateTime::currentDateTime().addSecs(-3600 * hours));
    };
    const QString a = Add("A.TIF", "a");
    EXPECT_TRUE(backup(3, {a}));
    EXPECT_TRUE(backup(3, {Add("B.bmp", "b")}));
    EXPECT_TRUE(backup(3, {a}));
    EXPECT_EQ(Names("backup"), "Image1.tif Image2.bmp Image3.tif");

    // Makes Image2.bmp the oldest, since copies made moments apart hardly differ in age. With all
    // 3 numbers in use, the new copy takes number 2.
    setAge("Image1.tif", 1);
    setAge("Image2.bmp", 2);
    EXPECT_TRUE(backup(3, {Add("C.tif", "c")}));
    EXPECT_EQ(Names("backup"), "Image1.tif Image2.tif Image3.tif")
        << "the older copy goes with its extension";
    EXPECT_EQ(Content("backup/Image2.tif"), "c");

    // Five files in one call exceed the maximum of 3, yet none of them may overwrite another of
    // the same call.
    EXPECT_TRUE(backup(3, {a, a, a, a, a}));
    EXPECT_EQ(Names("backup"), "Image1.tif Image2.tif Image3.tif Image4.tif Image5.tif");
    EXPECT_FALSE(backup(3, {a, Path("missing")}));
    EXPECT_TRUE(backup(0, {a}));

    Add("file");
    TRollingFileBackup impossible("Image", Path("file"), 3);
    EXPECT_THROW(impossible.BackupFiles({a}), Exception);
    EXPECT_FALSE(impossible.AllBackedUp());
}

TEST_F(Files, TextLinesAreAppendedAndReplaced)
{
    const TTextFileWriter writer(Path("log.txt"));
    // The letter is stored as one byte, E4, not as the two bytes of UTF-8, and lines end with CR
    // and LF.
    writer.WriteLine(QStringLiteral("\u00E4"));
    writer.WriteLine("b");
    EXPECT_EQ(Content("log.txt"), "\xE4\r\nb\r\n");
    writer.RewriteLine("c");
    EXPECT_EQ(Content("log.txt"), "c\r\n");

    TTextFileWriter::AppendTimedLine(Path("timed.txt"), "text");
    EXPECT_TRUE(
        QRegularExpression("^[0-9.]{10} [0-9:]{8}: text\r\n$").match(Content("timed.txt")).hasMatch());

    // Appending gives up silently when the folder is absent, and doesn't create it; rewriting
    // throws.
    TTextFileWriter::AppendPlainLine(Path("missing/log.txt"), "lost");
    EXPECT_FALSE(QFileInfo::exists(Path("missing")));
    EXPECT_THROW(TTextFileWriter::RewriteFile(Path("missing/log.txt"), "x"), EInOutError);
}

// Like a disk that gets full in the middle of the last bytes.
TEST_F(Files, FormerFileStaysWhenNotAllCanBeWritten)
{
    const QString file = Add("settings");
    {
        // 5000 characters pass the limit of 4096, and the limit ends with the block, before the
        // file is read.
        const FullDisk disk(4096);
        EXPECT_THROW(WriteTextFile(file, {QString(5000, 'a')}), EInOutError);
    }
    EXPECT_EQ(Content("settings"), "content");
}

// It tells its reason only to who tries to write the rest.
TEST_F(Files, AFullDiskIsNamed)
{
    const QString source = Add("large", QByteArray(100'000, 'a'));
    // Each writer needs at least 100,000 bytes, twice what FullDisk is given, so it fails midway.
    const std::function<void()> writers[] = {[&] { CopyWholeFile(source, Path("copy")); },
        [&] {
            UpdateIniFile(Path("copy"), [](TIniFile& ini) { ini.SetValue("A", "B", QString(100'000, 'a')); });
        },
        [&] { // in small pieces, which are written together
            QSaveFile file(Path("copy"));
            ASSERT_TRUE(file.open(QFile::WriteOnly));
            for (int i = 0; i < 1000; ++i)
                if (!WriteWhole(file, QByteArray(100, 'a')))
                    throw EInOutError(file.errorString());
        }};
    for (const auto& write : writers) {
        QString reason;
        try {
            // Destroyed before the handler runs. A writer that doesn't throw leaves the reason
            // empty and fails the check below.
            const FullDisk disk(50'000);
            write();
        } catch (const EInOutError& error) {
            reason = error.Message();
        }
        EXPECT_TRUE(reason.endsWith("File too large")) << reason.toStdString();
        EXPECT_FALSE(QFile::exists(Path("copy")));
    }
}

TEST_F(Files, DocumentsAreShownOnceAndDeleted)
{
    // The program that shows the document is cp, so the copy proves that it ran and read the file
    // before it was deleted.
    Add("share/applications/shower.desktop",
        "[Desktop Entry]\nExec=cp %U \"" + Path("shown copy").toUtf8() + "\"\n");
    Add("config/mimeapps.list", "[Default Applications]\ntext/plain=missing.desktop;shower.desktop\n");
    qputenv("XDG_DATA_HOME", Path("share").toUtf8());
    qputenv("XDG_CONFIG_HOME", Path("config").toUtf8());

    // A shell would split this name and run a part of it; it has to reach the program as one
    // argument.
    const QString report = Add("report; $(x).txt", "report");
    EXPECT_TRUE(TAppWatchAndDeleteFileAfter::Open(report, std::chrono::milliseconds(0)));
    EXPECT_TRUE(WaitFor([&] { return !QFileInfo::exists(report); }));
    EXPECT_EQ(Content("shown copy"), "report");

    // Has the extension of the report but the content of a script, so the name alone can't decide.
    const QString script = Add("script.txt", "#!/bin/sh\necho\n");
    const QString starter = Add("starter.desktop", "[Desktop Entry]\nExec=echo\n");
    const QString unknown = Add("unknown.qqq", QByteArray("\0\1\2", 3));
    for (const QString& refused : {script, starter, unknown, Path("missing.txt")})
        EXPECT_FALSE(TAppWatchAndDeleteFileAfter::Open(refused)) << refused.toStdString();
    EXPECT_TRUE(QFileInfo::exists(unknown));
    qunsetenv("XDG_DATA_HOME");
    qunsetenv("XDG_CONFIG_HOME");
}

TEST(FileUtilities, NamesFromOutsideStayInTheirFolder)
{
    const std::pair<const char*, const char*> names[] = {{"..", "_"}, {"a/b\\c", "a_b_c"}, {"a\nb", "a_b"}};
    for (const auto& [text, name] : names)
        EXPECT_EQ(SafeFileName(text), name) << text;
}

TEST(FileUtilities, SizesAndVersions)
{
    // 1,048,575 is one byte short of a megabyte and is rounded down to 1023 KB, not up to 1024.
    const std::pair<std::int64_t, const char*> sizes[] = {
        {-2048, "-2 KB"}, {1'048'575, "1023 KB"}, {1'048'576, "1.0 MB"}, {1'610'612'736, "1.50 GB"}};
    for (const auto& [bytes, text] : sizes)
        EXPECT_EQ(FormatFileSize(bytes), text);

    struct Case
    {
        const char* version;
        const char* least;
        bool isEnough;
    };
    // Parts are compared as numbers, so 10 is more than 9; an absent part is less than 1, a comma
    // separates like a dot and text is at least 0.
    const Case versions[] = {{"5.0.10", "5.0.9", true}, {"5.0", "5.0.1", false}, {"5.0.1", "5.0", true},
        {"2.5", "2,5", true}, {"abc", "0", true}, {"3", "2.5", true}};
    for (const auto& [version, least, isEnough] : versions)
        EXPECT_EQ(IsVersionAtLeast(version, least), isEnough) << version << " " << least;
}
