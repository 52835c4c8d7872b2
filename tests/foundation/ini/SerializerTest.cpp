/*
 * Stores typed values in the sections of an ini file and reads them back, within passes that open
 * and close the access. The tests work on real files and often compare raw bytes, because
 * encoding, line ends and foreign lines must survive a change. A WritePass stores only when it is
 * committed, and of nested passes only the outermost one stores. The last test starts this
 * executable again several times to have real processes compete for one file.
 */
#include "foundation/ini/Serializer.h"
#include "platform/Exception.h"
#include "support/TestFiles.h"

#include <QCoreApplication>
#include <QFile>
#include <QFileInfo>
#include <QProcess>
#include <QProcessEnvironment>

#include <gtest/gtest.h>

namespace {

// An ini file in a folder of its own.
struct Serializer : testing::Test
{
    // The bytes go to the file as they are, without translation of line ends, so a test decides on
    // encoding and breaks. The file is closed on return, before a serializer opens it.
    void Fill(const QByteArray& content) const
    {
        QFile file(path);
        ASSERT_TRUE(file.open(QFile::WriteOnly));
        file.write(content);
    }
    QByteArray Content() const
    {
        QFile file(path);
        // A file that can't be opened gives a text of its own, so that a failed comparison tells
        // it from an empty file.
        return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray("no file");
    }
    // Every call uses a new serializer and commits one pass, so it starts from what is on the disk
    // and not from anything kept in memory.
    void Write(const std::function<void(IDataWriter&)>& values, const QString& section = "Section") const
    {
        TDataSerializer serializer(path, section);
        WritePass pass(serializer.GetWriter());
        values(serializer.GetWriter());
        pass.Commit();
    }

    QTemporaryDir folder;
    // This is initialised from the folder and must stay declared after it. The file doesn't exist
    // until a test writes it.
    QString path = folder.filePath("Settings.ini");
};

}

TEST_F(Serializer, ReadsBackWhatItWrote)
{
    const QUuid id = QUuid::createUuid();
    const QDateTime moment(QDate(2031, 2, 3), QTime(4, 5, 6));
    QFont font("Courier New", 11);
    font.setItalic(true);
    font.setStrikeOut(true);

    Write([&](IDataWriter& writer) {
        // The outer blanks must come back too, although a plain value in a file is read without
        // them. The equals sign, bracket and semicolon must not be taken for syntax.
        writer.WriteString("Text", QStringLiteral(" M\u00FCller = \u20AC [x]; "));
        writer.WriteStrings("Path", {"a", "", "c"});
        writer.WriteGUID("Id", id);
        writer.WriteBool("Yes", true);
        writer.WriteInteger("Number", -7);
        // This is the next double above 3, so a number written with fewer than 17 significant
        // digits would come back as 3.
        writer.WriteFloat("Pi", 3.0000000000000004);
        writer.WriteDateTime("Moment", moment);
        writer.WriteDate("Date", moment.date());
        writer.WriteTime("Time", moment.time());
        writer.WriteFont("Font", font, QColor(1, 2, 3));
    });

    // Section and key are asked for in another case than they were written in, since neither
    // depends on it.
    TDataSerializer serializer(path, "SECTION");
    const IDataReader& reader = serializer.GetReader();
    const ReadPass pass(serializer.GetReader());
    EXPECT_EQ(reader.ReadString("text", {}), QStringLiteral(" M\u00FCller = \u20AC [x]; "));
    EXPECT_EQ(reader.ReadStrings("Path"), QStringList({"a", "", "c"}));
    // With true as the second argument the empty items are left out.
    EXPECT_EQ(reader.ReadStrings("Path", true), QStringList({"a", "c"}));
    EXPECT_EQ(reader.ReadGUID("Id", {}), id);
    EXPECT_TRUE(reader.ReadBool("Yes", false));
    EXPECT_EQ(reader.ReadInteger("Number", 0), -7);
    EXPECT_EQ(reader.ReadFloat("Pi", 0), 3.0000000000000004);
    EXPECT_EQ(reader.ReadDateTime("Moment", {}), moment);
    EXPECT_EQ(reader.ReadDate("Date", {}), moment.date());
    EXPECT_EQ(reader.ReadTime("Time", {}), moment.time());
    QColor color;
    // The defaults differ from what was written, so a value that isn't found can't pass for one
    // that was read.
    const QFont read = reader.ReadFont("Font", QFont("Arial", 8), &color);
    EXPECT_EQ(read.family(), font.family());
    EXPECT_EQ(read.pointSize(), 11);
    EXPECT_TRUE(read.italic() && read.strikeOut() && !read.bold() && !read.underline());
    EXPECT_EQ(color, QColor(1, 2, 3));
}

TEST_F(Serializer, ReadsWhatOthersWrote)
{
    Fill("; comment\n"
         "[Section]\n"
         "Empty=\nHex=0x1F\nDollar=$1f\nNoNumber=1F\nMixed=12abc\nComma=2,5\nOld=21.1.2016 10:59:02\n"
         "Spaced = word \n"
         "LineRED=300\nLine.Green=2\nLineBLUE=3\nBadRED=-1\nBadGREEN=2\n"
         "Path1=a\nPath2=b\nIdentifier03=c\nGap1=a\nGap3=c\n"
         "Damaged={12}\n");
    TDataSerializer serializer(path, "section");
    const IDataReader& reader = serializer.GetReader();
    const ReadPass pass(serializer.GetReader());

    // The default is for a missing key only. A key with nothing behind the equals sign has an
    // empty text.
    EXPECT_EQ(reader.ReadString("Empty", "missing"), "");
    // Hexadecimal digits need 0x or $ before them. A value that is a number only in part, such as
    // 12abc, gives the default and not 12.
    const std::pair<const char*, int> integers[] = {
        {"Empty", 9}, {"Hex", 31}, {"Dollar", 31}, {"NoNumber", 9}, {"Mixed", 9}, {"Nothing", 9}};
    for (const auto& [key, value] : integers)
        EXPECT_EQ(reader.ReadInteger(key, 9), value) << key;
    EXPECT_EQ(reader.ReadFloat("Comma", 0), 2.5);
    EXPECT_EQ(reader.ReadDateTime("Old", {}), QDateTime(QDate(2016, 1, 21), QTime(10, 59, 2)));
    EXPECT_EQ(reader.ReadString("Spaced", {}), "word");
    // A colour is put together from three keys, whose endings may have any case and a dot before
    // them. Only the low byte of a part counts, so 300 becomes 300 - 256 = 44.
    EXPECT_EQ(reader.ReadColor("Line", Qt::white), QColor(44, 2, 3));
    // A negative red and a missing blue give the whole default, not a mixture with the green that
    // is there.
    EXPECT_EQ(reader.ReadColor("Bad", Qt::white), QColor(Qt::white));
    // Items are numbered from 1, and Identifier03 continues the list that Path1 and Path2 began.
    // The list ends at the first missing number, so Gap3 is not reached.
    EXPECT_EQ(reader.ReadStrings("Path"), QStringList({"a", "b", "c"}));
    EXPECT_EQ(reader.ReadStrings("Gap"), QStringList({"a"}));
    // A damaged GUID is reported and not replaced by the default.
    EXPECT_THROW(reader.ReadGUID("Damaged", {}), EConvertError);
}

TEST_F(Serializer, LeavesEverythingElseAsItStood)
{
    // The bytes \xFC and \x81 lie outside ASCII, and the second stands for no character in
    // Windows-1252. They show whether lines are copied or decoded and written again.
    Fill("; first line\r\n[Other]\r\nb=2\r\n; about "
         "a\r\na=M\xFCller\r\n\r\n[Section]\r\nOld=1\r\nPath1=x\r\nPath2=y\r\n"
         "Identifier02=z\r\nPathology=stays\r\nno entry\r\n\r\n[Last]\r\nkey=\x81\r\n");
    Write([](IDataWriter& writer) {
        writer.WriteString("OLD", "2");
        // A shorter list also removes the old items behind its end, including Identifier02.
        // Pathology begins like the list but has no number after it, so it stays.
        writer.WriteStrings("Path", {"only"});
        // A line break inside a value could start a section or an entry of its own. Each \r and \n
        // becomes a blank, which makes two blanks before [Other] and one before b=3.
        writer.WriteString("New", "a\r\n[Other]\nb=3");
        writer.SetSection(" Added ");
        // Keys lose their outer blanks, so both calls mean the same entry and the second value
        // wins.
        writer.WriteInteger("c ", 0);
        writer.WriteInteger("c", 1);
        writer.EraseSection("last");
    });
    // Old keeps its spelling although it was written as OLD, and New is placed before the blank
    // line that ends its section.
    EXPECT_EQ(Content(),
        "; first line\r\n[Other]\r\nb=2\r\n; about "
        "a\r\na=M\xFCller\r\n\r\n[Section]\r\nOld=2\r\nPath1=only\r\n"
        "Pathology=stays\r\nno entry\r\nNew=a  [Other] b=3\r\n\r\n[Added]\r\nc=1\r\n");
}

TEST_F(Serializer, BecomesUtf8WhereATextNeedsIt)
{
    const QString city = QStringLiteral("\u0141\u00F3d\u017A");
    Fill("[Section]\nName=M\xFCller\n");
    Write([](IDataWriter& writer) { writer.WriteString("Second", QStringLiteral("\u20AC")); });
    // The euro sign is \x80 in Windows-1252, so the file keeps its encoding. The new line also
    // takes over the bare \n of the others.
    EXPECT_EQ(Content(), "[Section]\nName=M\xFCller\nSecond=\x80\n") << "what fits changes nothing";

    // Windows-1252 lacks two letters of this name, so the whole file changes to UTF-8 with a byte
    // order mark, and the \xFC in the untouched line is converted with it.
    Write([&](IDataWriter& writer) { writer.WriteString("Second", city); });
    EXPECT_EQ(Content(), QStringLiteral("\uFEFF[Section]\nName=M\u00FCller\nSecond=%1\n").arg(city).toUtf8());
    Write([](IDataWriter& writer) { writer.WriteString("Second", "plain"); });

    TDataSerializer serializer(path, "Section");
    const IDataReader& reader = serializer.GetReader();
    const ReadPass pass(serializer.GetReader());
    // The file must still be read correctly after a further pass that writes nothing but ASCII.
    EXPECT_EQ(reader.ReadString("Name", {}), QStringLiteral("M\u00FCller"));
    EXPECT_EQ(reader.ReadString("Second", {}), "plain");
}

TEST_F(Serializer, StoresAPassWholeOrNotAtAll)
{
    Write([](IDataWriter& writer) { writer.WriteString("Key", "old"); });

    TDataSerializer serializer(path, "Section");
    IDataWriter& writer = serializer.GetWriter();
    // The write without a section throws before the commit, so the valid change made earlier in
    // the pass is lost as well.
    EXPECT_THROW(
        {
            WritePass pass(writer);
            writer.WriteString("Key", "new");
            writer.SetSection({});
            writer.WriteString("Key", "nowhere");
            pass.Commit();
        },
        Exception);
    EXPECT_EQ(Content(), "[Section]\r\nKey=old\r\n");
    // Dropping a pass doesn't bring back the section, which is still the empty one set inside it.
    writer.SetSection("Section");

    WritePass outer(writer);
    {
        WritePass inner(writer);
        writer.WriteString("Key", "new");
        inner.Commit();
    }
    EXPECT_EQ(Content(), "[Section]\r\nKey=old\r\n") << "the outermost pass stores";
    const ReadPass reading(serializer.GetReader());
    EXPECT_EQ(serializer.GetReader().ReadString("Key", {}), "new") << "but its own reader sees it";
    // The file can't be exchanged while passes are open on it.
    EXPECT_THROW(serializer.SetDatafile("other.ini"), Exception);
    outer.Commit();
    EXPECT_EQ(Content(), "[Section]\r\nKey=new\r\n");

    {
        // This pass ends without a commit. The ReadPass from above is still open, so the reader
        // has to leave the dropped value and return to the stored one.
        const WritePass given(writer);
        writer.WriteString("Key", "dropped");
    }
    EXPECT_EQ(serializer.GetReader().ReadString("Key", {}), "new")
        << "the reader goes on with what is stored";
}

TEST_F(Serializer, TellsWhatWentWrong)
{
    // Returns the message of the exception, or "nothing" if the action succeeds. Exceptions of
    // other types pass through and fail the test.
    const auto messageOf = [](const auto& action) {
        try {
            action();
        } catch (const Exception& error) {
            return error.Message();
        }
        return QStringLiteral("nothing");
    };
    TDataSerializer serializer;
    EXPECT_EQ(messageOf([&] { serializer.GetReader().BeginRead(); }), "Serializer.Datafile is empty.");
    EXPECT_EQ(messageOf([&] { serializer.GetWriter().BeginWrite(); }), "Invalid File path. ()");
    serializer.SetDatafile(path);
    // Reading needs an existing file, while the write pass below opens without one.
    EXPECT_EQ(messageOf([&] { serializer.GetReader().BeginRead(); }), "IniFile not found. (" + path + ")");
    EXPECT_EQ(messageOf([&] { serializer.GetReader().EndRead(); }), "EndRead without BeginRead");
    EXPECT_EQ(messageOf([&] { serializer.GetWriter().EndWrite(); }), "EndWrite underrun");
    const WritePass pass(serializer.GetWriter());
    EXPECT_EQ(messageOf([&] { serializer.GetWriter().WriteBool("a", true); }),
        "Serializer.Section is not assigned.");

    // This pair is nested in the pass above, which is never committed. Ending it stores nothing,
    // and the file isn't even created.
    serializer.GetWriter().BeginWrite();
    serializer.SetSection("Section");
    serializer.GetWriter().WriteBool("a", true);
    serializer.GetWriter().EndWrite();
    EXPECT_FALSE(QFileInfo::exists(path));
}

TEST_F(Serializer, IsReadByPython)
{
    // The colon is a delimiter for configparser as well, but the equals sign before it comes
    // first. The percent sign is why interpolation is switched off there.
    Write([](IDataWriter& writer) { writer.WriteString("Name", QStringLiteral("M\u00FCller: 50%")); });
    const QByteArray name = RunPython("import configparser, sys\n"
                                      "ini = configparser.ConfigParser(interpolation=None)\n"
                                      "ini.read(sys.argv[1], encoding='cp1252')\n"
                                      "sys.stdout.buffer.write(ini['Section']['name'].encode())",
        {path});
    EXPECT_EQ(QString::fromUtf8(name), QStringLiteral("M\u00FCller: 50%"));
}

// A program that is killed while it takes the lock leaves a file that doesn't say whose it is.
TEST_F(Serializer, PassesOverTheLockOfAKilledProgram)
{
    QFile lock(path + ".lock");
    ASSERT_TRUE(lock.open(QFile::WriteOnly));
    // The lock is made five seconds old, so that it counts as abandoned without the test having to
    // wait.
    ASSERT_TRUE(lock.setFileTime(QDateTime::currentDateTime().addSecs(-5), QFile::FileModificationTime));
    lock.close();

    Write([](IDataWriter& writer) { writer.WriteString("Key", "new"); });
    EXPECT_EQ(Content(), "[Section]\r\nKey=new\r\n");
}

// Several processes write sections of their own at once, while others are killed in the middle of their work.
TEST_F(Serializer, LosesNothingBetweenProcesses)
{
    constexpr int kRounds = 40;
    const char* const kSection = "KORVU_TEST_SECTION";
    const char* const kFile = "KORVU_TEST_FILE";

    // Each writer is this program again, with this test only.
    if (qEnvironmentVariableIsSet(kSection)) {
        // The fixture has made a new folder in this process too, so the path must be replaced by
        // the one all writers share.
        path = qEnvironmentVariable(kFile);
        for (int i = 1; i <= kRounds; ++i)
            Write(
                [&](IDataWriter& writer) {
                    // Both numbers are equal in every committed pass, so a difference later would
                    // reveal a pass that was stored in part.
                    writer.WriteInteger("First", i);
                    writer.WriteInteger("Second", i);
                },
                qEnvironmentVariable(kSection));
        // Without this return each writer would start further writers.
        return;
    }

    const auto start = [&](QProcess& process, const QString& section) {
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        environment.insert(kSection, section);
        environment.insert(kFile, path);
        process.setProcessEnvironment(environment);
        process.start(QCoreApplication::applicationFilePath(),
            {"--gtest_filter=Serializer.LosesNothingBetweenProcesses"});
        ASSERT_TRUE(process.waitForStarted());
    };
    QProcess writers[3];
    for (int i = 0; i < 3; ++i)
        start(writers[i], QString::number(i));
    for (int i = 0; i < 4; ++i) {
        QProcess victim;
        start(victim, "Victim");
        // The victims get 40, 50, 60 and 70 ms, so that the kill hits them at different points of
        // their work.
        victim.waitForFinished(40 + 10 * i);
        victim.kill();
        // Waits until the process is really gone, because its QProcess is destroyed at the end of
        // this round.
        victim.waitForFinished();
    }
    for (QProcess& writer : writers) {
        // waitForFinished returns false for a process that has already ended, so the state is
        // asked first.
        EXPECT_TRUE(writer.state() == QProcess::NotRunning || writer.waitForFinished());
        EXPECT_EQ(writer.exitCode(), 0) << writer.readAllStandardOutput().constData();
    }

    TDataSerializer serializer(path);
    IDataReader& reader = serializer.GetReader();
    const ReadPass pass(reader);
    for (int i = 0; i < 3; ++i) {
        reader.SetSection(QString::number(i));
        // A process that stored an outdated copy of the file would undo the last rounds of another
        // one, and the number would stay below 40.
        EXPECT_EQ(reader.ReadInteger("First", 0), kRounds) << i;
    }
    reader.SetSection("Victim");
    // How far a victim got is unknown, and it may have stored nothing, which reads as 0 twice.
    // Only the equality is certain.
    EXPECT_EQ(reader.ReadInteger("First", 0), reader.ReadInteger("Second", 0));
}
