/*
 * Prints through a test print server and checks the outcome from outside: in the printed PDF, in
 * the server's job list and in the files on the disk. A fixture holds the server and a usual setup
 * for its printer, which the tests alter before they hand it to a document or a dialog. Several
 * tests stop, freeze or restart the server halfway to see that callers get an exception or
 * recover. States that change in the background are polled with WaitFor, because they aren't there
 * yet when the call returns.
 */
#include "frame/link/SystemPrinters.h"
#include "platform/DataFolder.h"
#include "platform/Exception.h"
#include "platform/TempFile.h"
#include "print/TestPrintServer.h"
#include "print/paper/PaperDocument.h"
#include "print/paper/Printer.h"
#include "print/paper/WindowsPrinterQueue.h"
#include "support/FullDisk.h"

#include <QApplication>
#include <QComboBox>
#include <QDialog>
#include <QTimer>

#include <csignal>

namespace {

class Paper : public testing::Test
{
protected:
    // Members are initialised in the order of their declaration, so the server has to stay above
    // the setup, which already asks it about "Paper".
    TestPrintServer m_server;
    TPaperSetup m_setup = TPrintServer().GetUsualSetup("Paper");
};

// Neighbouring pixels differ, above all in blue, which wraps at 256. Scaling or lossy compression
// on the way to the paper would therefore show in an exact comparison.
QImage MakePicture()
{
    QImage picture(600, 300, QImage::Format_RGB32);
    for (int y = 0; y < picture.height(); ++y)
        for (int x = 0; x < picture.width(); ++x)
            picture.setPixel(x, y, qRgb(x * 255 / 600, y * 255 / 300, (x * y) % 256));
    return picture;
}

// What isn't white.
QRect FindInk(const QImage& page)
{
    // A null rectangle united with another gives the other, so the first dark pixel sets the
    // bounds and a blank page yields a width of 0.
    QRect ink;
    for (int y = 0; y < page.height(); ++y)
        for (int x = 0; x < page.width(); ++x)
            if (qGray(page.pixel(x, y)) < 250)
                ink |= QRect(x, y, 1, 1);
    return ink;
}

}

TEST_F(Paper, PagesKeepTheirPaperAndTheirPixels)
{
    if (!TestPrintServer::HasFilters())
        GTEST_SKIP() << "The print server's filters can't run here.";
    EXPECT_EQ(TPrintServer().GetPrinters().names, QStringList("Paper"));
    const QTemporaryDir folder;
    const QImage picture = MakePicture();
    for (const bool isLandscape : {false, true}) {
        m_setup.layout.setOrientation(isLandscape ? QPageLayout::Landscape : QPageLayout::Portrait);
        TPaperDocument document(m_setup, "Łódź");
        const QSize page = document.GetPageSize();
        EXPECT_EQ(page, PrintablePixels(m_setup.layout));
        document.GetPainter().drawImage(0, 0, picture);
        document.NewPage();
        // The second page puts the picture into the lower right corner, so that its last row and
        // column are also the last ones of the page.
        document.GetPainter().drawImage(page.width() - 600, page.height() - 300, picture);
        EXPECT_GT(document.Print(), 0);

        const QString printed = m_server.WaitForOutput();
        EXPECT_TRUE(TestPrintServer::Run("pdfinfo", {printed}).contains("(A4)"));
        // The picture has 600 by 300 pixels, so 300 twice in a row can't be its size: it is the
        // resolution in both directions.
        EXPECT_TRUE(TestPrintServer::Run("pdfimages", {"-list", printed}).contains(" 300   300 "));
        TestPrintServer::Run("pdfimages", {"-png", printed, folder.filePath("image")});
        // QImage compares the formats too, so the PNG has to be converted before it can equal the
        // picture.
        EXPECT_EQ(QImage(folder.filePath("image-000.png")).convertToFormat(picture.format()), picture);
        // Landscape pages lie on their side on the paper.
        TestPrintServer::Run("pdftoppm", {"-r", "75", "-png", printed, folder.filePath("page")});
        // At 300 dots per inch the picture is 2 by 1 inches, which is 150 by 75 pixels at 75 per
        // inch. Upright it is wider than 100 pixels, on its side it is narrower.
        for (const char* name : {"page-1.png", "page-2.png"})
            EXPECT_EQ(FindInk(QImage(folder.filePath(name))).width() < 100, isLandscape) << name;
    }
}

TEST_F(Paper, AnAbortedDocumentLeavesNothing)
{
    // Other tests print at the same time: this one has temporary files of its own.
    const QTemporaryDir folder;
    qputenv("TMPDIR", folder.path().toUtf8());
    {
        // The document goes out of scope without Print, so its destructor has to clear up. The
        // folder is looked at before TMPDIR is reset, as the path would lead elsewhere afterwards.
        TPaperDocument document(m_setup, "Given up");
        document.GetPainter().drawImage(0, 0, MakePicture());
    }
    EXPECT_EQ(QDir(GetTempPath()).entryList(QDir::Files), QStringList());
    qunsetenv("TMPDIR");
    EXPECT_TRUE(TPrintServer().GetJobs("Paper").empty());

    // Nor does one that the server doesn't take.
    m_setup.printer = "Gone";
    TPaperDocument document(m_setup, "Nowhere");
    EXPECT_THROW(document.Print(), Exception);

    // Nor one that doesn't fit on the disk.
    m_setup.printer = "Paper";
    {
        TPaperDocument large(m_setup, "Large");
        // Made after the document, so that the failure comes while drawing or printing and not in
        // the constructor. The raw picture takes 720,000 bytes, far more than the 10,000 given
        // here.
        const FullDisk disk(10'000);
        large.GetPainter().drawImage(0, 0, MakePicture());
        EXPECT_THROW(large.Print(), EInOutError);
    }

    // Nor one that is cancelled on its way to a slow server.
    QTemporaryFile file;
    ASSERT_TRUE(file.open());
    file.write(QByteArray(10'000'000, ' '));
    // The file is printed by its name, so its content must have left the buffer of this object.
    file.flush();
    std::stop_source cancelled;
    // Connected before the server is frozen, since the constructor throws when it gets no answer.
    TPrintServer slow(cancelled.get_token());
    kill(m_server.GetProcess(), SIGSTOP);
    // Print blocks this thread, so the cancelling has to come from another one. It waits 100 ms to
    // let the transfer begin.
    const std::jthread user([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        cancelled.request_stop();
    });
    EXPECT_THROW(slow.Print(file.fileName(), "Cancelled", 1, m_setup), Exception);
    kill(m_server.GetProcess(), SIGCONT);
    // The server must run again to answer this. The list includes finished jobs, so a job that had
    // slipped through and ended would be seen as well.
    EXPECT_EQ(TestPrintServer::Run("lpstat", {"-W", "all", "-o"}), "");
}

TEST_F(Paper, JobsAreWatchedAndChanged)
{
    // A disabled printer still accepts jobs but doesn't print them, which keeps both in the queue
    // for the checks below.
    TestPrintServer::Run("cupsdisable", {"Paper"});
    int changes = 0;
    TWindowsPrinterQueue queue(
        "Paper", [&] { ++changes; }, std::chrono::milliseconds(20));
    ASSERT_TRUE(WaitFor([&] { return changes == 1; }));
    for (const char* title : {"One", "Two"}) {
        TPaperDocument document(m_setup, title);
        document.NewPage();
        document.Print();
    }
    ASSERT_TRUE(WaitFor([&] { return queue.GetJobs().size() == 2; }));
    // A copy, because the queue's list changes below while the id is still needed.
    const TJOBINFO one = queue.GetJobs().front();
    EXPECT_EQ(one.document, "One");
    EXPECT_EQ(one.totalPages, 2);
    EXPECT_EQ(one.status, "PENDING");
    EXPECT_EQ(one.priority, "MED");
    EXPECT_LT(std::abs(one.submitted.secsTo(QDateTime::currentDateTime())), 600);

    // "Two" is last until its priority rises. Then it moves to the front, so the job to cancel is
    // named by its id and not by its place.
    queue.SetJobPriority(queue.GetJobs().back().id, "HIGH");
    EXPECT_TRUE(WaitFor([&] { return queue.GetJobs().front().priority == "HIGH"; }));
    queue.CancelJob(one.id);
    EXPECT_TRUE(WaitFor([&] { return queue.GetJobs().size() == 1; }));
    EXPECT_EQ(queue.GetJobs().front().document, "Two");

    // The list is emptied while the server is away, and "Two" returns with it, since the server
    // keeps its jobs over a restart.
    m_server.Stop();
    EXPECT_TRUE(WaitFor([&] { return queue.GetJobs().empty(); }));
    m_server.Start();
    EXPECT_TRUE(WaitFor([&] { return queue.GetJobs().size() == 1; }));
    // Only a lower limit, as one look at the queue may catch several changes together.
    EXPECT_GE(changes, 4);
}

TEST_F(Paper, NobodyWaitsForAServerThatDoesNotAnswer)
{
    kill(m_server.GetProcess(), SIGSTOP);
    {
        // The queue is also destroyed while the server is frozen, so neither CancelJob nor the
        // destructor may wait for an answer.
        TWindowsPrinterQueue queue("Paper", {});
        queue.CancelJob(1);
        EXPECT_THROW(TPrintServer(), EPrintServerHangs); // without limits this would wait for ever
    }
    kill(m_server.GetProcess(), SIGCONT);
}

// Qt would ask in the main thread.
TEST_F(Paper, AHangingServerHoldsNoWindow)
{
    kill(m_server.GetProcess(), SIGSTOP);
    using Clock = std::chrono::steady_clock;
    auto last = Clock::now();
    // The longest pause between two ticks shows how long the event loop stood still. The timer
    // fires every 20 ms if nothing blocks the main thread.
    Clock::duration longest{};
    QTimer pulse;
    pulse.callOnTimeout(
        [&] { longest = std::max(longest, Clock::now() - std::exchange(last, Clock::now())); });
    pulse.start(20);
    TPBPrinterSetupDialog printer("Setup.cfg");
    EXPECT_THROW(printer.Execute(nullptr), EPrintServerHangs);
    kill(m_server.GetProcess(), SIGCONT);
    EXPECT_LT(longest, std::chrono::seconds(2));
}

TEST_F(Paper, TheSetUpIsThereAgain)
{
    TPBPrinterSetupDialog first("Setup.cfg");
    EXPECT_EQ(first.GetSetupType(), SetupType::Default);
    // Four different margins, so that any two that were swapped in the file would be noticed.
    m_setup.layout = QPageLayout(QPageSize(QPageSize::ExecutiveStandard), QPageLayout::Landscape,
        QMarginsF(5, 6, 7, 8), QPageLayout::Millimeter);
    m_setup.copies = 3;
    m_setup.options["sides"] = "two-sided-long-edge";
    first.SetSetup(m_setup);
    first.SaveSetup();

    TPBPrinterSetupDialog again("Setup.cfg");
    again.LoadSetup();
    EXPECT_EQ(again.GetSetupType(), SetupType::Saved);
    EXPECT_EQ(again.GetPaperSize(), 7);
    EXPECT_EQ(again.GetSetup().ToText(), m_setup.ToText());

    // Settings of another program's driver only name the printer.
    QFile file(DataPath("Setup.cfg"));
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    // The length is given because the bytes contain zeros, at which a plain string would end.
    file.write(QByteArray("Pap").leftJustified(784, '\0') + QByteArray("\x04\0\0\0\x01\x02\x03\x04", 8));
    file.close();
    again.LoadSetup();
    // "Pap" is enough to find "Paper", while the layout falls back to A4 instead of keeping the
    // Executive paper loaded before.
    EXPECT_EQ(again.GetSetup().printer, "Paper");
    EXPECT_EQ(again.GetSetup().layout.pageSize().id(), QPageSize::A4);
    file.remove();

    const QStringList printers = {"Lab 2", "lab", "Lab"};
    // An exact name wins over earlier ones that only begin alike: "Lab" is found at 2. "LA" takes
    // the first that begins with it in any case, at 0. An empty name matches nothing.
    const std::pair<const char*, int> names[] = {{"Lab", 2}, {"LA", 0}, {"", -1}, {"Film", -1}};
    for (const auto& [name, place] : names)
        EXPECT_EQ(FindPrinterByName(printers, name), place) << name;
}

TEST_F(Paper, TheDialogBeginsWithTheChosenPaper)
{
    m_setup.layout.setPageSize(QPageSize(QPageSize::ExecutiveStandard), m_setup.layout.margins());
    TPBPrinterSetupDialog printer("Setup.cfg");
    printer.SetSetup(m_setup);
    // Execute doesn't return while the dialog is open, so a timer looks for it every 20 ms and
    // accepts it unchanged.
    QTimer confirm;
    confirm.callOnTimeout([] {
        if (auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget()))
            dialog->accept();
    });
    confirm.start(20);
    EXPECT_TRUE(printer.Execute(nullptr));
    EXPECT_EQ(printer.GetPaperSize(), 7);
    // TheSetUpIsThereAgain expects the default setup at its start, so no Setup.cfg may stay
    // behind.
    QFile::remove(DataPath("Setup.cfg"));
}

TEST_F(Paper, ThePrinterIsKnownSoon)
{
    QDir().mkpath(DataPath(kConfigFolder));
    TestPrintServer::Run("lpadmin", {"-d", "Paper"});
    int changes = 0;
    TPrinter printer([&] { ++changes; });
    // Set before the printer is ready, so this call must not need an answer from the server.
    printer.SetOrientation(QPageLayout::Landscape);
    EXPECT_TRUE(WaitFor([&] { return printer.IsReady(); }));
    EXPECT_EQ(printer.GetPrinters(), QStringList("Paper"));
    EXPECT_EQ(printer.GetSetup().printer, "Paper");
    // Another choice takes the readiness back at once, and it returns only after a wait.
    printer.SetPrinter("Other");
    EXPECT_FALSE(printer.IsReady());
    EXPECT_TRUE(WaitFor([&] { return printer.IsReady(); }));
    EXPECT_GT(printer.GetPageSize().width(), 2000);

    // Found again by the next window. The server may be there later than that.
    TestPrintServer::AddPrinter("Second", "/dev/null");
    printer.SetPrinter("Second");
    EXPECT_TRUE(WaitFor([&] { return printer.IsReady(); }));
    m_server.Stop();
    TPrinter again([] {});
    EXPECT_TRUE(WaitFor([&] { return again.GetProblem() == Text(text::NoPrintServer); }));
    m_server.Start();
    // Nothing is called on this object after the restart: it has to notice by itself that the
    // server is back, and then clear its problem.
    EXPECT_TRUE(WaitFor([&] { return again.IsReady(); }));
    EXPECT_EQ(again.GetSetup().printer, "Second");
    EXPECT_EQ(again.GetProblem(), "");
    QFile::remove(DataPath("Config/PaperPrinter.cfg"));
}
