/*
 * These tests correct patient names, hand files to other programs, store a report written in an
 * office program, and query tables of old patients. They work on real things: shell scripts stand
 * in for the programs, and the database cases run SQL against the fixture's database. Scripts,
 * timers and searches finish in their own time, so the tests poll for a file, a count or a row
 * before they check it. The report test is one long sequence in which each stage needs the files
 * and the count of stored instances left by the stage before.
 */
#include "browser/correct/OutsidePrograms.h"
#include "browser/correct/PersonNameParts.h"
#include "browser/query/OldPatientsPage.h"
#include "browser/reports/Reports.h"
#include "database/StoreFixture.h"
#include "foundation/services/Messages.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "support/WaitFor.h"
#include "viewer/studies/OpenReports.h"

#include <gtest/gtest.h>

#include <csignal>

#include <QDir>
#include <QFile>
#include <QLineEdit>
#include <QTemporaryDir>
#include <QThread>
#include <QTimer>
#include <QTreeWidget>

TEST(PersonNameParts, OnlyWhatWasTypedChanges)
{
    // Shown is what the two fields offer for the stored name, typed is what they hold afterwards.
    // Parts without a field must survive: with Roe typed, DOE^JOHN^A^^DR becomes Roe^JOHN^A^^DR,
    // and the group behind the equals sign stays as it is. An emptied given name leaves no caret
    // at the end, so DOE^JOHN becomes DOE. A name with a comma is read as family and given name
    // and written back with a caret.
    const struct
    {
        const char* name;
        PersonNameParts shown;
        PersonNameParts typed;
        const char* result;
    } cases[] = {
        {"DOE^JOHN^A^^DR", {"DOE", "JOHN"}, {"DOE", "JOHN"}, "DOE^JOHN^A^^DR"},
        {"DOE^JOHN^A^^DR", {"DOE", "JOHN"}, {"Roe", "JOHN"}, "Roe^JOHN^A^^DR"},
        {"^JOHN", {"", "JOHN"}, {"Doe", "JOHN"}, "Doe^JOHN"},
        {"DOE^JOHN", {"DOE", "JOHN"}, {"DOE", ""}, "DOE"},
        {"Yamada^Tarou=山田^太郎", {"Yamada", "Tarou"}, {"Yamada", "Jiro"}, "Yamada^Jiro=山田^太郎"},
        {"Doe, John", {"Doe", "John"}, {"Doe", "Jim"}, "Doe^Jim"},
        {"", {"", ""}, {"Doe", "John"}, "Doe^John"},
    };
    for (const auto& [name, shown, typed, result] : cases) {
        const PersonNameParts parts = PersonNameParts::Of(QString::fromUtf8(name));
        EXPECT_EQ(parts.family, shown.family) << name;
        EXPECT_EQ(parts.given, shown.given) << name;
        EXPECT_EQ(ChangeNameParts(QString::fromUtf8(name), typed), QString::fromUtf8(result)) << name;
    }
}

// A script in place of each program writes down what reaches it.
TEST(OutsidePrograms, GetTheirFilesWhateverTheNamesHold)
{
    const QTemporaryDir folder;
    // The blank in the name makes the quoted command lines below necessary.
    const QString program = folder.filePath("my viewer.sh");
    const QString output = folder.filePath("arguments");
    QFile script(program);
    ASSERT_TRUE(script.open(QFile::WriteOnly));
    // The script writes into its working directory, so the file turns up in the folder only if the
    // program was started there. It is renamed when complete, so the loop below can't read half of
    // it.
    script.write("#!/bin/sh\npwd > arguments.new\nprintf '%s\\n' \"$@\" >> arguments.new\n"
                 "mv arguments.new arguments\n");
    script.close();
    script.setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);

    // Blanks, quotes, a shell command and a placeholder in one name: a shell in between or a
    // second round of replacing would change it.
    const QString image = "/pic tures/a \"b\"; $(touch x) %f.001";
    const struct
    {
        ProgramCall call;
        // The first placeholder becomes the file in one argument, even inside quotes, and the
        // later %f stays as text. The renderer gets its number behind the files. The external
        // program gets its own path first and then one argument with the files joined by commas,
        // from which the quotes in the name are gone.
        QStringList arguments;
    } cases[] = {
        {MakePlanningCall('"' + program + '"', "-open \"%F\" -again %f \"two words\"", image),
            {"-open", image, "-again", "%f", "two words"}},
        {MakePlanningCall(program, "/file=%f", image), {"/file=" + image}},
        {MakeRendererCall(program, {image, "b"}, 4711), {image, "b", "4711"}},
        {MakeExternalCall('"' + program + '"', {image, "/c d"}),
            {program, "seriesfilepaths=/pic tures/a b; $(touch x) %f.001,/c d"}},
    };
    for (const auto& [call, arguments] : cases) {
        // Otherwise the loop would find the file of the case before and not wait. It gives the
        // script up to 500 times 10 ms, which is five seconds.
        QFile::remove(output);
        StartProgram(call, "missing");
        for (int i = 0; i < 500 && !QFile::exists(output); ++i)
            QThread::msleep(10);
        QFile file(output);
        ASSERT_TRUE(file.open(QFile::ReadOnly));
        QStringList lines = QString::fromUtf8(file.readAll()).split('\n');
        EXPECT_EQ(lines.takeFirst(), folder.path());
        // The last line ends with a line feed, so the split leaves one empty text at the end.
        EXPECT_EQ(lines, arguments + QStringList(""));
    }
    EXPECT_THROW(StartProgram({folder.filePath("none"), {}}, "missing"), Exception);
}

class Reports : public StoreFixture
{
};

// The first report of the day would else wait until the evening.
TEST_F(Reports, AreStoredWhenTheirDocumentIsClosedThoughTheOfficeProgramStays)
{
    // The fixture owns the store, so the shared pointer gets a deleter that does nothing.
    const ScopedService<IDataBase> store(std::shared_ptr<IDataBase>(&m_store, [](IDataBase*) {}));
    // This is the one instance from which the counts below start: 1 while the report is open, then
    // 2 and 3.
    Store({});
    const auto write = [&](const QString& name, const QByteArray& content) {
        QDir().mkpath(QFileInfo(m_folder.filePath(name)).path());
        QFile file(m_folder.filePath(name));
        ASSERT_TRUE(file.open(QFile::WriteOnly));
        file.write(content);
        file.setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    };
    const QString program = m_folder.filePath("testoffice");
    const QString output = m_folder.filePath("document");
    // The lock file is made before the path is handed over, so the document counts as open once
    // the test knows of it. The script then runs until its own file is removed.
    write("testoffice",
        "#!/bin/sh\ntouch \"${1%/*}/.~lock.${1##*/}#\"\nprintf %s \"$1\" > document.new\n"
        "mv document.new \"${0%/*}/document\"\necho $$ > \"$0.pid\"\nwhile [ -e \"$0\" ]; do sleep 0.1; done\n");
    // The ending .gb stands for this MIME type, so the template below is opened with the script,
    // which is found through XDG_DATA_HOME.
    write("data/applications/a.desktop",
        "[Desktop Entry]\nMimeType=application/x-gameboy-rom;\nExec=" + program.toUtf8() + " %f\n");
    write("Report.gb", "template");
    GUIConfig().WordTemplatePath = m_folder.filePath("Report.gb");
    const QByteArray before = qgetenv("XDG_DATA_HOME");
    qputenv("XDG_DATA_HOME", m_folder.filePath("data").toUtf8());
    WriteReport({.patient = {{"7", "Doe^Jane"}}, .studyInstanceUID = "1.2.3"});
    before.isEmpty() ? qunsetenv("XDG_DATA_HOME") : qputenv("XDG_DATA_HOME", before);

    ASSERT_TRUE(WaitFor([&] { return QFile::exists(output); }));
    QFile name(output);
    ASSERT_TRUE(name.open(QFile::ReadOnly));
    const QFileInfo document(QString::fromUtf8(name.readAll()));
    QFile text(document.filePath());
    ASSERT_TRUE(text.open(QFile::Append) && text.write("finding") == 7);
    text.close();
    bool isSeen = false; // longer than it takes to look twice
    QTimer::singleShot(1200, [&] { isSeen = true; });
    // The report is already being watched here, so a second call must not add another watcher for
    // it.
    ResumeReports(); // another workstation starts with the same data folder
    EXPECT_EQ(TOpenReport::GetCount(), 1);
    ASSERT_TRUE(WaitFor([&] { return isSeen; }));
    EXPECT_EQ(Count("dicinstance"), 1) << "it is still being written";
    // Storing removes both files, so copies are kept for the two restarts played below.
    const QStringList left{document.filePath(), document.filePath() + ".study"};
    for (const QString& file : left)
        ASSERT_TRUE(QFile::copy(file, file + ".kept"));
    // This closes the document as far as the lock tells, while the script goes on running.
    ASSERT_TRUE(QFile::remove(document.path() + "/.~lock." + document.fileName() + '#'));
    EXPECT_TRUE(WaitFor([&] { return TOpenReport::GetCount() == 0; }));
    EXPECT_EQ(Count("dicinstance"), 2);
    EXPECT_FALSE(QFile::exists(left[0]));

    // The workstation was killed before.
    for (const QString& file : left)
        ASSERT_TRUE(QFile::copy(file + ".kept", file));
    // There is no lock file now, so the report is taken up and stored without anybody closing it.
    ResumeReports();
    EXPECT_EQ(TOpenReport::GetCount(), 1);
    EXPECT_TRUE(WaitFor([&] { return TOpenReport::GetCount() == 0; }));
    EXPECT_EQ(Count("dicinstance"), 3);
    EXPECT_FALSE(QFile::exists(left[0]) || QFile::exists(left[1]));

    // Its study was deleted meanwhile. The user is told once.
    for (const QString& file : left)
        ASSERT_TRUE(QFile::rename(file + ".kept", file));
    m_store.DeleteStudy({.studyInstanceUID = "1.2.3"}, true);
    const TMessageAnswers answers;
    ResumeReports();
    EXPECT_TRUE(WaitFor([&] { return !answers.Texts().isEmpty(); }));
    // The user's text stays, but without the file beside it the report isn't taken up again.
    EXPECT_TRUE(QFile::exists(left[0]) && !QFile::exists(left[1]));

    QFile process(program + ".pid");
    ASSERT_TRUE(process.open(QFile::ReadOnly) && QFile::remove(program));
    const int id = process.readAll().toInt();
    // Signal 0 sends nothing and just asks whether the process exists. One that has ended still
    // counts until its parent has waited for it.
    EXPECT_TRUE(WaitFor([id] { return kill(id, 0) != 0; })) << "the program ends with its own file";
    QCoreApplication::processEvents(); // who has started it hears of its end
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
}

class OldPatients : public DatabaseTest
{
};

TEST_F(OldPatients, AreFilteredAndOrderedAsChosen)
{
    // The fixture's tables give way to ones with the old columns. Just patient 2 has studies, and
    // the later one is inserted first.
    for (const char* statement : {"DROP TABLE dicpat", "DROP TABLE dicstud",
             "CREATE TABLE dicpat (patnr INTEGER, name VARCHAR(64), id VARCHAR(64), status INTEGER, "
             "status1 INTEGER, isdn INTEGER, datum DATE)",
             "CREATE TABLE dicstud (patnr INTEGER, datum DATE, zeit TIME, id VARCHAR(64))",
             "INSERT INTO dicpat VALUES (1, 'Roe', '3', 1, 0, 0, '2001-01-01')",
             "INSERT INTO dicpat VALUES (2, 'Doe', '4', 0, 1, 1, '2002-01-01')",
             "INSERT INTO dicpat VALUES (3, 'Dorn', '1', 0, 0, 0, '2000-01-01')",
             "INSERT INTO dicstud VALUES (2, '2002-01-02', '10:00', 'b')",
             "INSERT INTO dicstud VALUES (2, '2002-01-01', '10:00', 'a')"})
        TSqlQuery(GetConnection(), statement).Exec();
    // Gives one column of the found rows in their order: the name, or the study's id if studies
    // are listed. The parameter is bound only if a name is asked for.
    const auto find = [](const OldListRequest& request) {
        TSqlQuery query(GetConnection(), MakeOldListStatement(request));
        if (!request.name.isEmpty())
            query.Bind("Name", request.name + '%');
        query.Exec();
        QStringList found;
        while (query.Next())
            found << query.GetText(request.hasStudies ? 10 : 1);
        return found.join(' ');
    };
    EXPECT_EQ(find({}), "Doe Dorn Roe");
    // Ids and dates both put Dorn before Roe before Doe, which differs from the alphabet.
    EXPECT_EQ(find({.ordering = 1}), "Dorn Roe Doe");
    EXPECT_EQ(find({.ordering = 2}), "Dorn Roe Doe");
    EXPECT_EQ(find({.name = "DO"}), "Doe Dorn");
    EXPECT_EQ(find({.filter = 6, .name = "DOR"}), "Dorn");
    EXPECT_EQ(find({.hasStudies = true}), "a b");
    // All 21 combinations must at least give a statement that the database accepts.
    for (int filter = 0; filter < 7; ++filter)
        for (int ordering = 0; ordering < 3; ++ordering)
            EXPECT_NO_THROW(find({.hasStudies = true, .filter = filter, .ordering = ordering, .name = "D"}));
}

TEST_F(OldPatients, KeepTheirNamesInAnyCharacterSet)
{
    // The family name goes in as raw bytes, because its column has no character set by which the
    // database could convert it. The given name's column has one.
    for (const char* statement : {"DROP TABLE dicpat",
             "CREATE TABLE dicpat (name VARCHAR(64) CHARACTER SET NONE, vorname VARCHAR(64) CHARACTER SET "
             "WIN1252)",
             "INSERT INTO dicpat VALUES (x'4DDC4C4C4552', 'JÖRG')",
             "INSERT INTO dicpat VALUES ('MULLER', '')"})
        TSqlQuery(GetConnection(), QString::fromUtf8(statement)).Exec();
    TOldPatientsPage page(m_file);
    // Small letters must find the capitals, and ü must not find the U of MULLER.
    page.findChild<QLineEdit*>()->setText(QString::fromUtf8("mü"));
    page.Search();
    const auto* list = page.findChild<QTreeWidget*>();
    ASSERT_TRUE(WaitFor([&] { return list->topLevelItemCount() > 0; }));
    ASSERT_EQ(list->topLevelItemCount(), 1);
    EXPECT_EQ(list->topLevelItem(0)->text(0), QString::fromUtf8("MÜLLER"));
    EXPECT_EQ(list->topLevelItem(0)->text(1), QString::fromUtf8("JÖRG"));
}
