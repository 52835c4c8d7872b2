// Images and patients' data on their way into the letter in the word processor.

#include "data/container/DataContainer.h"
#include "data/container/LoadActions.h"
#include "data/container/OpenFiles.h"
#include "export/ExportTexts.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/actions/PluginManager.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/ViewItem.h"
#include "platform/TempFile.h"
#include "support/TestFiles.h"
#include "support/WaitFor.h"
#include "workstation/MainForm.h"
#include "workstation/StartUp.h"

#include <QDir>
#include <QProcess>
#include <QStandardPaths>

#include <gtest/gtest.h>

#include <csignal>
#include <unistd.h>

namespace {

// A table of three columns in an empty letter
const QByteArray kLetter = R"(<?xml version="1.0" encoding="UTF-8"?>
<office:document xmlns:office="urn:oasis:names:tc:opendocument:xmlns:office:1.0"
 xmlns:text="urn:oasis:names:tc:opendocument:xmlns:text:1.0"
 xmlns:table="urn:oasis:names:tc:opendocument:xmlns:table:1.0"
 office:version="1.3" office:mimetype="application/vnd.oasis.opendocument.text"><office:body><office:text>
<table:table><table:table-column table:number-columns-repeated="3"/><table:table-row><table:table-cell><text:p/>
</table:table-cell><table:table-cell><text:p/></table:table-cell><table:table-cell><text:p/></table:table-cell>
</table:table-row></table:table><text:p/></office:text></office:body></office:document>)";

// What follows reaches the letter in LibreOffice.
const QByteArray kReach = R"(
import subprocess, time, uno
address = "pipe,name=letter_test;urp;"
subprocess.run(["soffice", "--accept=" + address])
local = uno.getComponentContext()
resolver = local.ServiceManager.createInstanceWithContext("com.sun.star.bridge.UnoUrlResolver", local)
for _ in range(500):
    try:
        context = resolver.resolve(f"uno:{address}StarOffice.ComponentContext")
        break
    except Exception:
        time.sleep(0.02)
desktop = context.ServiceManager.createInstanceWithContext("com.sun.star.frame.Desktop", context)
for _ in range(500):
    letter = desktop.getCurrentComponent()
    if letter: break
    time.sleep(0.02)
)";
// Goes after kReach, so `letter` is already defined. With a picture selected there is no place in
// the text where words could go without replacing it.
const QByteArray kSelectPicture = "letter.CurrentController.select(letter.GraphicObjects[0])";
// Saves it, ends LibreOffice, and tells what was there: the cells, their pictures and how wide those stand.
const QByteArray kSave = R"(
letter.store()
table = letter.TextTables[0]
print("|".join(table.getCellByName(name).String.strip() for name in table.CellNames))
print("|".join(sorted(f"{p.Anchor.Cell.CellName} {p.Graphic.SizePixel.Width}x{p.Graphic.SizePixel.Height} {p.Width}"
    for p in letter.GraphicObjects)))
desktop.terminate()
)";

// Drives a real LibreOffice beside the program. OpenLetter() starts it with a file in m_folder,
// Run() triggers the program's commands, and InLetter() looks into the letter from outside through
// Python. A test has to open its images first and make one view active, as Run() hands that view
// to the command.
class Letter : public testing::Test
{
protected:
    Letter()
    {
        // Both variables must be set before Start() and before any child process begins, because
        // soffice and Python inherit them and have to find each other under the same home.
        qputenv("XDG_RUNTIME_DIR", m_folder.path().toUtf8());
        qputenv("HOME", m_folder.path().toUtf8()); // else it goes into the letter that the developer has open
        m_steps.Start();
    }
    ~Letter() override
    {
        // The patient is the same for every number, so this one call covers all images that a test
        // has stored.
        GetDataBase()->DeletePatient({.patient = KeysOf(1).patient}, true);
        GetLoadActions().Clear();
        // The check matters: a process that isn't running has the ID 0, and kill(0) would hit the
        // test's own process group. The minus sign addresses the whole group, whose leader soffice
        // has become through setsid() in OpenLetter().
        if (m_office.state() == QProcess::Running)
            kill(-m_office.processId(), SIGKILL); // with those that it has started
        // The process has to be gone before m_folder, which is destroyed after this body, removes
        // the files it was using.
        m_office.waitForFinished();
        qputenv("HOME", m_home);
    }

    QString Path(const char* name) const { return m_folder.filePath(QLatin1String(name)); }

    // Each has a series of its own.
    static TImageKeys KeysOf(int number)
    {
        // Patient and study stay the same and only the series differs: number 3 gives 1.2.3. The
        // umlauts are there to show that they survive the way into the letter.
        return {.patient = {{"7", "Müller^Jörg"}},
            .studyInstanceUID = "1.2",
            .seriesInstanceUID = QStringLiteral("1.2.%1").arg(number)};
    }
    QString MakeImage(int number)
    {
        TDicomObject image;
        image.LoadFromFile(PydicomFile("CT_small.dcm"), {.loadPixelData = true});
        TDataset& data = image.Data();
        // The name has umlauts, which the default character set of DICOM lacks; ISO_IR 100 is
        // Latin-1.
        data.SetString(tag::SpecificCharacterSet, "ISO_IR 100");
        const TImageKeys keys = KeysOf(number);
        data.SetString(tag::PatientName, keys.GetPatientName());
        data.SetString(tag::PatientID, keys.GetPatientID());
        data.SetString(tag::PatientBirthDate, "19700201");
        data.SetString(tag::StudyInstanceUID, keys.studyInstanceUID);
        data.SetString(tag::SeriesInstanceUID, keys.seriesInstanceUID);
        data.SetString(tag::SOPInstanceUID, keys.seriesInstanceUID + ".1");
        const QString file = m_folder.filePath(QStringLiteral("%1.dcm").arg(number));
        image.SaveToFile(file);
        return file;
    }

    // Runs a command by its name, as if chosen in the first window for the active view. A command
    // without isPossible counts as possible. One that isn't possible fails the test but is run all
    // the same, whereas an unknown name ends this method at once.
    static void Run(const char* command)
    {
        const Command* found = GetPluginManager()->FindCommand(QLatin1String(command));
        IViewerWindow& window = *GetViewerWindows()->GetWindow(0);
        ASSERT_TRUE(found);
        const CommandContext context{.window = window, .view = GetGUIManager()->GetActiveViewItem()};
        EXPECT_TRUE(!found->isPossible || found->isPossible(context)) << command;
        found->run(context);
    }

    // Returns only when the letter can be reached. The assertions end just this method, so the
    // caller has to wrap it in ASSERT_NO_FATAL_FAILURE.
    void OpenLetter()
    {
        QFile file(Path("letter.fodt"));
        ASSERT_TRUE(file.open(QFile::WriteOnly) && file.write(kLetter) > 0);
        // Writes out what is still buffered, before soffice reads the file.
        file.close();
        // Runs in the child between fork and exec, where only a few simple calls are allowed. It
        // makes soffice the leader of a group whose number is its process ID, which the destructor
        // relies on.
        m_office.setChildProcessModifier([] { setsid(); });
        m_office.start("soffice", {"--headless", file.fileName()});
        ASSERT_TRUE(m_office.waitForStarted());
        // The lock file appears when loading begins, not when it has ended; the next step waits
        // for the letter itself.
        ASSERT_TRUE(WaitFor([&] { return QFile::exists(Path(".~lock.letter.fodt#")); }))
            << "it opens the file";
        InLetter("assert letter"); // that takes a moment
    }

    // Each call is a new Python process that runs kReach, then the script, and returns what it
    // printed. The second soffice in kReach passes its --accept on to the running one. As _exit()
    // skips the usual flushing, the output is flushed by hand first. A failed `assert` in the
    // script shows as an exit code other than 0.
    static std::string InLetter(const QByteArray& script)
    {
        QProcess process;
        // The bridge to LibreOffice sometimes crashes while Python tidies up.
        process.start("/usr/bin/python3",
            {"-c", kReach + script + "\nimport os, sys\nsys.stdout.flush()\nos._exit(0)\n"});
        // Waits 30 seconds by default. The two loops of kReach may sleep 500 × 0.02 = 10 seconds
        // each, so longer ones would need a longer limit here.
        process.waitForFinished();
        EXPECT_EQ(process.exitCode(), 0) << process.readAllStandardError().constData();
        return process.readAllStandardOutput().toStdString();
    }

    // Initialized before the constructor's body changes HOME, so it keeps the developer's value.
    // The steps come last because they take the form, and they are destroyed before it.
    const QByteArray m_home = qgetenv("HOME");
    QTemporaryDir m_folder;
    QProcess m_office;
    TMainForm m_mainForm;
    StepList m_steps = WorkstationSteps(m_mainForm);
};

}

TEST_F(Letter, TakesTextsAndPictures)
{
    // execute() also gives a value other than 0 when Python can't be started, so that case is
    // skipped too.
    if (QProcess::execute("/usr/bin/python3", {"-c", "import uno"}) != 0
        || QStandardPaths::findExecutable("soffice").isEmpty())
        GTEST_SKIP() << "needs the packages libreoffice-writer and python3-uno";
    const TMessageAnswers answers{Answer::Ok};
    for (int number = 1; number <= 3; ++number) {
        const QString file = MakeImage(number);
        // The database needs the images as well as the window, since the series comment is set
        // there.
        GetDataBase()->OpenStore(GetApplication()->GetDatabaseFile())->Store(file);
        OpenFiles({file});
    }
    // The line break of two characters has to arrive in the cell as a single one.
    GetDataBase()->SetSeriesComment(KeysOf(1), "Größe: 3 mm\r\nKontrolle");
    const ISeriesGrid& grid = GetViewerWindows()->GetWindow(0)->GetSeriesGrid();
    const auto shown = [&](int area) { return grid.GetSeriesArea(area)->GetViewPort(0)->GetViewItem(); };
    // Images load in the background, and until then the areas have no view item.
    ASSERT_TRUE(WaitFor([&] { return shown(0) && shown(1) && shown(2); }));
    GetGUIManager()->SetActiveViewPort(grid.GetSeriesArea(0)->GetViewPort(0));

    Run("actWordInsertPatientname");
    ASSERT_TRUE(WaitFor([&] { return answers.Texts().size() == 1; }));
    EXPECT_EQ(answers.Texts().front(), Text(text::NoLetterOpen));

    ASSERT_NO_FATAL_FAILURE(OpenLetter());
    // Each text fills a cell and moves on to the next, so these three take up the first row.
    for (const char* command :
        {"actWordInsertPatientname", "actWordInsertDateOfBirth", "actWordInsertSeriesComment"})
        Run(command);
    for (int area = 0; area < 3; ++area)
        shown(area)->SetSelected(true);
    GUIConfig().MaxWordExportImageSize = 90;
    const auto folders = [] { return QDir(GetTempPath()).entryList({"Letter_*"}); };
    const QStringList before = folders(); // of other programs, which may go meanwhile
    // Names are compared rather than counted, since a folder of another program that goes away
    // would hide one of ours that stays.
    const auto isNew = [&](const QString& folder) { return !before.contains(folder); };
    Run("actAcceptImageData");
    ASSERT_TRUE(WaitFor([&] { return std::ranges::none_of(folders(), isNew); }))
        << "the pictures are deleted";
    // Still the one message from before the letter was open: neither the texts nor the pictures
    // led to another.
    EXPECT_EQ(answers.Texts().size(), 1) << answers.Texts().last().toStdString();

    InLetter(kSelectPicture);
    Run("actWordInsertPatientname");
    ASSERT_TRUE(WaitFor([&] { return answers.Texts().size() == 2; })) << "a text would be lost there";
    EXPECT_EQ(answers.Texts().back(), Text(text::LetterIsLocked));

    // The last picture opens a new row, as a tabulator does.
    const QString expected =
        "Müller, Jörg|%1|Größe: 3 mm\nKontrolle||||||\nA2 90x90 2381|B2 90x90 2381|C2 90x90 2381\n";
    // Eight bars separate nine cells, so the table has grown from one row to three: texts,
    // pictures and an empty row. A picture of 90 pixels at 96 per inch is 90 / 96 × 2540 = 2381
    // hundredths of a millimetre wide.
    EXPECT_EQ(InLetter(kSave), expected.arg(DateToDisplayText({1970, 2, 1})).toStdString());
    QFile letter(Path("letter.fodt"));
    ASSERT_TRUE(letter.open(QFile::ReadOnly));
    // Embedded pictures don't depend on the temporary folder, which is deleted by now; links to it
    // would be dead.
    EXPECT_EQ(letter.readAll().count("<office:binary-data>"), 3) << "the file holds the pictures";
}
