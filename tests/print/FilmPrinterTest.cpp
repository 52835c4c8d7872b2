/*
 * Tests the print queue of a TDicomPrinter against a simulated printer, and the job files it works
 * from. The script printer.js is told in JSON how to answer, and keeps what it receives in files:
 * 0.json is its first film, 0-1.raw the image at place 1 of that film. A test connects a printer,
 * submits jobs with Print, and waits for a state, as the sending goes on in the background.
 * Several printers of the same name share one folder and stand for several programs. The
 * PrintJobFile tests need no printer and limit the room on the disk instead.
 */
#include "foundation/texts/Texts.h"
#include "foundation/texts/Translation.h"
#include "frame/config/exchange/DicomserviceConfig.h"
#include "network/Provider.h"
#include "platform/DataFolder.h"
#include "platform/Exception.h"
#include "print/PrintTexts.h"
#include "print/film/DicomPrinters.h"
#include "support/ConfigFiles.h"
#include "support/FullDisk.h"
#include "support/ScopedService.h"
#include "support/TestLog.h"
#include "support/WaitFor.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QRegularExpression>

#include <gtest/gtest.h>

using namespace std::chrono_literals;

namespace {

// Fractions of a second, so that repeated attempts fit into the time that WaitFor allows.
constexpr PrinterPauses kShortPauses{50ms, 100ms, 200ms};

// Holds the printer under test, which Connect replaces and Print uses, so a test must set
// m_printer before it prints.
class FilmPrinter : public testing::Test
{
protected:
    FilmPrinter() { DicomserviceConfig().ServerAeTitle = QStringLiteral("TESTS"); }
    ~FilmPrinter() override
    {
        // The printer has to end first, or it could still write to the folder that is removed
        // next.
        m_printer.reset();
        QDir(DataPath(QStringLiteral("SPOOLER"))).removeRecursively();
    }

    static TPeer MakePeer(const QByteArray& behaviour = "{}", int port = 0)
    {
        // With port 0 a free one is found. Tests that bring a printer back pass the port of the
        // former peer, because the queue knows that address.
        return TPeer(QStringLiteral("printer.js"), {QString::fromUtf8(behaviour)}, port);
    }
    TDicomPrinter& Connect(const TPeer& peer)
    {
        TPrintParam params(QStringLiteral("Lab"));
        params.port = peer.Node().port;
        // The new printer is built while the old one still exists, and started after the old one
        // is gone. Both use the folder of "Lab", so the new one inherits the jobs left there.
        m_printer = std::make_unique<TDicomPrinter>(params);
        m_printer->Start({}, kShortPauses);
        return *m_printer;
    }
    // A film "STANDARD\2,2" with an image at each of the places.
    PrintJobPtr Print(const std::vector<int>& places = {1}, int samples = 1,
        const PatientIdentity& patient = {}, const QStringList& studies = {})
    {
        // The order matters: patient and studies first, then the film, then the images that belong
        // to it. SubmitJob takes the writer over, and only then is the job in the list.
        auto job = m_printer->NewJob();
        job->SetPatient(patient.name, patient.id);
        job->SetStudies(studies);
        TDataset film;
        film.SetString(tag::ImageDisplayFormat, QStringLiteral("STANDARD\\2,2"));
        // The empty second text holds its place, so that the third one stays third.
        job->WriteFilmBox(film, {QStringLiteral("Łódź"), {}, QStringLiteral("third")});
        for (const int place : places) {
            TDataset image;
            image.SetInt(tag::ImageBoxPosition, place);
            image.SetInt(tag::SamplesPerPixel, samples);
            image.SetInt(tag::Rows, 2);
            image.SetInt(tag::Columns, 2);
            image.SetInt(tag::BitsAllocated, 8);
            QByteArray pixels;
            // Four pixels with their samples side by side: place 2 with three samples gives 20,
            // 21, 22, 20 and so on. The tens tell the place, the units the colour.
            for (int i = 0; i < 4 * samples; ++i)
                pixels += static_cast<char>(10 * place + i % samples);
            job->WriteImageBox(image, pixels);
        }
        m_printer->SubmitJob(std::move(job));
        // The newest job comes first in the list.
        return m_printer->GetJobs().front();
    }
    static bool WaitForState(const PrintJobPtr& job, PrintJobState state)
    {
        return WaitFor([&] { return job->GetRecord().state == state; });
    }

    std::unique_ptr<TDicomPrinter> m_printer;
};

QString Reason(const PrintJobPtr& job)
{
    return job->GetRecord().executionStatusInfo;
}

}

TEST_F(FilmPrinter, ImagesComeToTheirPlaces)
{
    REQUIRE_PROVIDER();
    // The film is answered with a warning, and the job must end as done all the same.
    const TPeer peer = MakePeer(R"({"events": [1, 2, 3], "status": {"film": "B605"}})");
    TDicomPrinter& printer = Connect(peer);
    const PrintJobPtr job = Print({1, 4});
    EXPECT_TRUE(WaitForState(job, PrintJobState::Done));
    EXPECT_EQ(job->GetRecord().printJobID, "7");
    // Place 1 has pixels of 10 and place 4 of 40, so swapped images would show. The empty places
    // in between are not sent.
    EXPECT_EQ(peer.Read("0-1.raw"), QByteArray(4, 10));
    EXPECT_EQ(peer.Read("0-4.raw"), QByteArray(4, 40));
    EXPECT_FALSE(peer.Received().contains("0-2.raw"));
    const QJsonObject film = QJsonDocument::fromJson(peer.Read("0.json")).object();
    EXPECT_EQ(film["ImageDisplayFormat"], "STANDARD\\2,2");
    EXPECT_EQ(film["annotations"].toArray()[2], "third");
    EXPECT_EQ(printer.GetStatus(), (PrinterStatus{"NORMAL", "SUPPLY LOW"}));
    EXPECT_EQ(peer.Read("tables.json"), "0");
    // Done jobs leave the list and the disk, also those of printers that always warn of their densities.
    EXPECT_TRUE(WaitFor([&] { return printer.GetJobs().empty(); }));
    EXPECT_FALSE(QFile::exists(job->GetFileName()));
}

TEST_F(FilmPrinter, TheListTellsTheTruth)
{
    REQUIRE_PROVIDER();
    struct Case
    {
        const char* behaviour;
        PrintJobState state;
        const char* reason;
    };
    // A refused film, image or print action fails the job, whereas a refused session, table or
    // annotation lets the film come out. A job also fails when the connection drops, or when the
    // printer reports an error after it took the film, as with the jam. In the last case the
    // events come early, and must not be lost.
    const Case cases[] = {
        {R"({"status": {"action": "C601"}})", PrintJobState::Failed, "N-ACTION refused: C601"},
        {R"({"status": {"image": "C603"}})", PrintJobState::Failed, "N-SET refused: C603"},
        {R"({"status": {"film": "0106"}})", PrintJobState::Failed, "N-CREATE refused: 0106. #54507"},
        {R"({"status": {"image": "B604", "table": "0122", "annotation": "0110"}})", PrintJobState::Done,
            "#54502"},
        {R"({"status": {"session": "0116"}})", PrintJobState::Done, ""},
        {R"({"drop": true})", PrintJobState::Failed, "N-SET unanswered"},
        {R"({"events": [1, [4, "FILM JAM"]]})", PrintJobState::Failed, "FILM JAM"},
        {R"({"events": [1, 3], "early": true, "delay": 300})", PrintJobState::Done, ""},
    };
    for (const Case& c : cases) {
        const TPeer peer = MakePeer(c.behaviour);
        Connect(peer);
        const PrintJobPtr job = Print();
        EXPECT_TRUE(WaitForState(job, c.state)) << c.behaviour;
        EXPECT_EQ(Reason(job), c.reason) << c.behaviour;
        // Failed jobs stay in the queue, and the next case would find this one there.
        m_printer->RemoveQueue();
    }
}

// They stay in the list, and some printers change the images of every film.
TEST_F(FilmPrinter, ChangedFilmsDontFillTheDisk)
{
    // Not started yet, so the jobs stay as they are made until the whole list is ready.
    m_printer = std::make_unique<TDicomPrinter>(TPrintParam("Lab"));
    for (int i = 0; i < 103; ++i) {
        const PrintJobPtr job = Print({1, 2});
        // Changes the record only if the job is still queued. The text makes it a film that came
        // out changed, which stays in the list, unlike one printed without remarks.
        job->Change({PrintJobState::Queued}, [](PrintJobRecord& record) {
            record.state = PrintJobState::Done;
            record.executionStatusInfo = "smaller";
        });
    }
    m_printer->Start({}, kShortPauses);
    const auto countImages = [&] {
        return std::ranges::count_if(
            m_printer->GetJobs(), [](const PrintJobPtr& job) { return job->HasImages(); });
    };
    // Of the 103 jobs the 100 newest stay, and of these the 10 newest keep their images.
    ASSERT_TRUE(WaitFor([&] { return m_printer->GetJobs().size() == 100 && countImages() == 10; }));
    const PrintJobPtr newest = m_printer->GetJobs().front();
    const PrintJobPtr oldest = m_printer->GetJobs().back();
    // Reads the oldest job anew from its file, to see that the disk agrees with the list.
    const TPrintJob stored(oldest->GetFileName());
    EXPECT_FALSE(stored.HasImages());
    EXPECT_EQ(stored.GetRecord(), oldest->GetRecord());
    EXPECT_EQ(stored.GetPageCount(), 1);

    // Without its images a film would come out empty.
    m_printer->Resend(*oldest);
    EXPECT_EQ(oldest->GetRecord().state, PrintJobState::Done);
    m_printer->Resend(*newest);
    EXPECT_EQ(newest->GetRecord().state, PrintJobState::Queued);
}

TEST_F(FilmPrinter, ARefusalNamesTheSettingsWithTheirValues)
{
    REQUIRE_PROVIDER();
    // Loads the real texts, because the reason is put together from the names of the settings.
    const auto translation = std::make_shared<TTranslation>();
    translation->LoadLanguage(kTemplateFolder + kLanguageFile);
    const ScopedService<ITranslation> texts{translation};
    const TPeer peer = MakePeer(R"({"status": {"film": "0106"}})");
    TDicomPrinter& printer = Connect(peer);
    auto writer = printer.NewJob();
    TDataset film;
    film.SetString(tag::ImageDisplayFormat, QStringLiteral("STANDARD\\1,1"));
    film.SetString(tag::FilmSizeID, QStringLiteral("A4"));
    film.SetInt(tag::MinDensity, 20);
    // The film needs no image here, as it is refused before one would be sent.
    writer->WriteFilmBox(film, {});
    printer.SubmitJob(std::move(writer));
    const PrintJobPtr job = printer.GetJobs().front();
    ASSERT_TRUE(WaitForState(job, PrintJobState::Failed));
    for (const QString& setting : {Text(text::FilmSizes) + " A4", Text(text::SmallestDensity) + " 20"})
        EXPECT_TRUE(Reason(job).contains(setting)) << Reason(job).toStdString();
}

TEST_F(FilmPrinter, AJobHasOneKindOfImages)
{
    REQUIRE_PROVIDER();
    // The pixels 20, 21, 22 go out plane by plane: four bytes of each.
    const QByteArray planes = QByteArray(4, 20) + QByteArray(4, 21) + QByteArray(4, 22);
    // The classes are what the printer offers, first grey only, then colour only. The grey one
    // gets four grey bytes for a colour image, the colour one gets a grey image three times over,
    // 12 bytes. A printer that offers both gets each image as it is.
    const std::tuple<const char*, int, QByteArray> cases[] = {
        {R"({"classes": ["1.2.840.10008.5.1.1.9"]})", 3, QByteArray(4, 20)},
        {R"({"classes": ["1.2.840.10008.5.1.1.18"]})", 1, QByteArray(12, 20)},
        {"{}", 3, planes},
        {"{}", 1, QByteArray(4, 20)},
    };
    for (const auto& [behaviour, samples, pixels] : cases) {
        const TPeer peer = MakePeer(behaviour);
        Connect(peer);
        EXPECT_TRUE(WaitForState(Print({2}, samples), PrintJobState::Done)) << behaviour;
        EXPECT_EQ(peer.Read("0-2.raw"), pixels) << behaviour << samples;
        m_printer->RemoveQueue();
    }
}

// The window of the print is closed by then.
TEST_F(FilmPrinter, TheUserHearsOfFilmsThatThePrinterGaveUp)
{
    REQUIRE_PROVIDER();
    const auto log = std::make_shared<TestLog>();
    const ScopedService<ILogMessage> service{log};
    // The printer reports the film as pending and nothing more, so its fate is open when the
    // connection is lost.
    auto peer = std::make_unique<TPeer>("printer.js", QStringList(R"({"events": [1]})"));
    Connect(*peer);
    const PrintJobPtr job = Print();
    ASSERT_TRUE(WaitForState(job, PrintJobState::Pending));
    peer.reset();
    EXPECT_TRUE(WaitForState(job, PrintJobState::Failed));
    // Stopped before the log is read, so that no later message can change the count.
    m_printer->Stop();
    EXPECT_EQ(log->errors.size(), 1);
}

TEST_F(FilmPrinter, ThePrinterIsSwitchedOffAndComesBack)
{
    REQUIRE_PROVIDER();
    auto peer = std::make_unique<TPeer>("printer.js", QStringList("{}"));
    // Kept for the second peer, which must appear at the same address.
    const int port = peer->Node().port;
    TDicomPrinter& printer = Connect(*peer);
    ASSERT_TRUE(WaitFor([&] { return printer.GetStatus().status == "NORMAL"; }));
    peer.reset();
    EXPECT_TRUE(WaitFor([&] { return printer.GetStatus().status == "???"; }));
    const PrintJobPtr job = Print();
    const PrintJobPtr cancelled = Print();
    printer.Cancel(*cancelled);
    // A printer that can't be reached is no failure: the job waits, and no reason is given.
    EXPECT_EQ(job->GetRecord().state, PrintJobState::Queued);
    EXPECT_EQ(Reason(job), "");

    peer = std::make_unique<TPeer>("printer.js", QStringList("{}"), port);
    EXPECT_TRUE(WaitForState(job, PrintJobState::Done));
    EXPECT_EQ(cancelled->GetRecord().state, PrintJobState::Failed);
    // The cancelled film would have been the second one, 1.json. It comes after Resend, which
    // shows that cancelling keeps the images.
    EXPECT_FALSE(peer->Received().contains("1.json"));
    printer.Resend(*cancelled);
    EXPECT_TRUE(WaitForState(cancelled, PrintJobState::Done));
    EXPECT_TRUE(peer->Received().contains("1.json"));
}

TEST_F(FilmPrinter, SeveralWorkstationsShareOneWithASingleConnection)
{
    REQUIRE_PROVIDER();
    // This peer serves one connection at a time, so a printer that kept its own open between jobs
    // would shut the others out.
    const TPeer peer = MakePeer(R"({"single": true})");
    TDicomPrinter& printer = Connect(peer);
    ASSERT_TRUE(WaitFor([&] { return printer.GetStatus().status == "NORMAL"; }));
    TPrintParam params = printer.GetParams();
    // Another name means another queue and folder, at the same address.
    params.name = QStringLiteral("Lab of others");
    TDicomPrinter other(params);
    other.Start({}, kShortPauses);
    EXPECT_TRUE(WaitFor([&] { return other.GetStatus().status == "NORMAL"; }));
    EXPECT_TRUE(WaitForState(Print(), PrintJobState::Done));
}

// What a program leaves that ends, or is killed, while it sends.
TEST_F(FilmPrinter, AfterARestartNothingIsPrintedTwice)
{
    REQUIRE_PROVIDER();
    const auto log = std::make_shared<TestLog>();
    const ScopedService<ILogMessage> service{log};
    // Answers after a minute, far longer than the test runs, so the first job is still under way
    // when the program stops.
    const TPeer slow = MakePeer(R"({"delay": 60000})");
    Connect(slow);
    const PrintJobPtr sent = Print();
    ASSERT_TRUE(WaitFor([&] { return slow.Received().contains("asked"); }));
    const PrintJobPtr waiting = Print();
    const QString folder = QFileInfo(sent->GetFileName()).path();
    // Leftovers of a crash: a job that was never finished, and one whose content can't be read.
    QFile unfinished(folder + "/0000000009.part");
    ASSERT_TRUE(unfinished.open(QFile::WriteOnly));
    unfinished.close();
    QFile damaged(folder + "/0000000008.pj");
    ASSERT_TRUE(damaged.open(QFile::WriteOnly));
    damaged.write(QByteArray(900, '\xFF'));
    damaged.close();
    m_printer->Stop();

    const TPeer peer = MakePeer();
    TDicomPrinter& printer = Connect(peer);
    // The sent job and the waiting one. The damaged file makes no job, and the unfinished one is
    // deleted.
    ASSERT_TRUE(WaitFor([&] { return printer.GetJobs().size() == 2; }));
    const PrintJobPtr again = printer.GetJobs().front();
    EXPECT_EQ(again->GetFileName(), waiting->GetFileName());
    EXPECT_TRUE(WaitForState(again, PrintJobState::Done));
    // Nobody knows whether the film that was being sent came out. It fails as interrupted, and the
    // user decides whether to send it again; just the waiting one goes to the new printer.
    EXPECT_EQ(printer.GetJobs().back()->GetRecord().state, PrintJobState::Failed);
    EXPECT_EQ(Reason(printer.GetJobs().back()), "Interrupted");
    EXPECT_EQ(log->errors.size(), 1);
    EXPECT_FALSE(unfinished.exists());
    EXPECT_EQ(peer.Received().filter(QRegularExpression("^[0-9]+.json$")).size(), 1);
}

// Two programs share the printer. The second one saw the job wait, and takes over when the first one ends.
TEST_F(FilmPrinter, ASecondProgramDoesNotPrintItAgain)
{
    REQUIRE_PROVIDER();
    auto peer = std::make_unique<TPeer>("printer.js", QStringList("{}"));
    const int port = peer->Node().port;
    TDicomPrinter& first = Connect(*peer);
    ASSERT_TRUE(WaitFor([&] { return first.GetStatus().status == "NORMAL"; }));
    // With the printer off the job has to wait, which gives the second program time to see it in
    // the shared folder.
    peer.reset();
    TDicomPrinter second(first.GetParams());
    second.Start({}, kShortPauses);
    // The first printer holds the queue, so the second one reads the jobs but doesn't send them.
    ASSERT_TRUE(WaitFor([&] { return second.IsQueueElsewhere(); }));
    const PrintJobPtr job = Print();
    ASSERT_TRUE(WaitFor([&] { return second.GetJobs().size() == 1; }));
    peer = std::make_unique<TPeer>("printer.js", QStringList("{}"), port);
    ASSERT_TRUE(WaitForState(job, PrintJobState::Done));
    first.Stop();
    ASSERT_TRUE(WaitFor([&] { return !second.IsQueueElsewhere(); }));
    // The second must look at the file again when it takes over. Going by what it saw before, it
    // would print the film a second time.
    ASSERT_TRUE(WaitFor([&] { return second.GetJobs().empty(); }));
    EXPECT_EQ(peer->Received().filter(QRegularExpression("^[0-9]+.json$")).size(), 1);
}

// Patients are corrected in the program that prints, or in another one.
TEST_F(FilmPrinter, NoFilmComesOutUnderAFormerName)
{
    REQUIRE_PROVIDER();
    const auto log = std::make_shared<TestLog>();
    const ScopedService<ILogMessage> service{log};
    // First the printer that holds the queue is told of the correction, then another one that
    // shares just its folder.
    for (const bool isElsewhere : {false, true}) {
        SCOPED_TRACE(isElsewhere);
        auto peer = std::make_unique<TPeer>("printer.js", QStringList("{}"));
        const int port = peer->Node().port;
        Connect(*peer);
        ASSERT_TRUE(WaitFor([&] { return m_printer->GetStatus().status == "NORMAL"; }));
        peer.reset();
        const PrintJobPtr cancelled = Print({1}, 1, {"7", "Doe^Jane"}, {"1.2"});
        m_printer->Cancel(*cancelled);
        const PrintJobPtr oldAndCancelled = Print({3}, 1, {"7", "Doe^Jane"});
        m_printer->Cancel(*oldAndCancelled);
        // These three must be given up: the first has the study 1.2 and the same patient but for
        // capitals, the second has no patient but that study, and the third has no studies but the
        // same patient.
        const PrintJobPtr former[] = {
            Print({1}, 1, {"7", "DOE^JANE"}, {"1.1", "1.2"}),
            Print({1}, 1, {}, {"1.2"}),       // some of its images write the name in capitals
            Print({1}, 1, {"7", "Doe^Jane"}), // made by a former version
        };
        // These stay: the ID 8 is another patient even with the study 1.2, and 1.1 is not among
        // the corrected studies.
        const PrintJobPtr others[] = {
            Print({2}, 1, {"8", "Doe^Jane"}, {"1.2"}),
            Print({2}, 1, {"7", "Doe^Jane"}, {"1.1"}), // a namesake, or a study that stays with her
            Print({2}, 1, {"8", "Doe^Jane"}),
        };
        TDicomPrinter second(m_printer->GetParams());
        (isElsewhere ? second : *m_printer).GiveUpFilmsOf({"7", "Doe^Jane"}, {"1.2", "1.3"});
        // A cancelled film of the study 1.2 must not come out through Resend either; it fails with
        // the same reason.
        m_printer->Resend(*cancelled);
        EXPECT_TRUE(oldAndCancelled->HasImages());

        peer = std::make_unique<TPeer>("printer.js", QStringList("{}"), port);
        for (const PrintJobPtr& other : others)
            EXPECT_TRUE(WaitForState(other, PrintJobState::Done));
        for (const PrintJobPtr& film : former) {
            EXPECT_TRUE(WaitForState(film, PrintJobState::Failed));
            EXPECT_EQ(Reason(film), Text(text::PatientOfFilmCorrected));
        }
        EXPECT_TRUE(WaitForState(cancelled, PrintJobState::Failed));
        EXPECT_EQ(Reason(cancelled), Text(text::PatientOfFilmCorrected));
        // The films given up have their image at place 1 and the others at place 2, so one file
        // ending in -1.raw would betray a film sent under the old name.
        EXPECT_EQ(peer->Received().filter(QRegularExpression("^[0-9]+-1.raw$")), QStringList());
        EXPECT_FALSE(log->errors.isEmpty());
        log->errors.clear();
        m_printer->RemoveQueue();
    }
}

// The second program deletes the printer and adds it again, while the first one prints.
TEST_F(FilmPrinter, ADeletedPrinterKeepsTheLockOfOthers)
{
    REQUIRE_PROVIDER();
    const TPeer peer = MakePeer();
    TDicomPrinter& first = Connect(peer);
    ASSERT_TRUE(WaitFor([&] { return first.GetStatus().status == "NORMAL"; }));
    // The second round is the real check: had the first RemoveQueue taken the lock away, the queue
    // would now seem free.
    for (int i = 0; i < 2; ++i) {
        TDicomPrinter second(first.GetParams());
        second.Start({}, kShortPauses);
        EXPECT_TRUE(WaitFor([&] { return second.IsQueueElsewhere(); })) << i;
        second.RemoveQueue();
    }
}

// The first program still knows the failed job of the printer that the second one has deleted.
TEST_F(FilmPrinter, ANewFilmIsNotTakenForADeletedOne)
{
    REQUIRE_PROVIDER();
    const TPeer peer = MakePeer(R"({"status": {"action": "C601"}})");
    TDicomPrinter& first = Connect(peer);
    ASSERT_TRUE(WaitForState(Print(), PrintJobState::Failed));
    // A printer that is never started empties the folder, while the first one still has the failed
    // job in its list.
    TDicomPrinter(first.GetParams()).RemoveQueue();
    Print({2});
    // The second film, with its image at place 2. It has to be sent even if its file is named like
    // the deleted one.
    EXPECT_TRUE(WaitFor([&] { return peer.Received().contains("1-2.raw"); }));
}

TEST_F(FilmPrinter, WhatCouldNotBePrintedYetIsSentAfterARestart)
{
    REQUIRE_PROVIDER();
    // Here the sending halts before the printer can have taken the film. So the job is sent again
    // after the restart, and isn't marked as interrupted like one that was already being printed.
    const TPeer slow = MakePeer(R"({"stall": true})");
    Connect(slow);
    Print();
    ASSERT_TRUE(WaitFor([&] { return slow.Received().contains("stalled"); }));
    m_printer->Stop();
    const TPeer peer = MakePeer();
    Connect(peer);
    EXPECT_TRUE(WaitFor([&] { return peer.Received().contains("0.json"); }));
}

TEST_F(FilmPrinter, TakesTheAddressThatAnotherProgramHasStored)
{
    REQUIRE_PROVIDER();
    const TPeer old = MakePeer();
    const TPeer peer = MakePeer();
    TDicomPrinter& printer = Connect(old);
    ASSERT_TRUE(WaitFor([&] { return printer.GetStatus().status == "NORMAL"; }));
    const ConfigFiles files(GetExeDir());
    // Stores a new port behind the back of the running printer, which has to notice it before it
    // sends the next film.
    files.Write(kPrintDefIni, "[Lab]\r\nPort=" + QByteArray::number(peer.Node().port) + "\r\n");
    Print();
    EXPECT_TRUE(WaitFor([&] { return peer.Received().contains("0.json"); }));
    EXPECT_FALSE(old.Received().contains("0.json"));
    // The file would otherwise give the next tests a printer with a dead port.
    QFile::remove(DataPath(kPrintDefIni));
}

TEST_F(FilmPrinter, FilmsAtTheFormerAddressAreFollowedToTheirEnd)
{
    REQUIRE_PROVIDER();
    // The film takes another 1.5 seconds from printing to done, enough to change the address in
    // between.
    const TPeer old = MakePeer(R"({"events": [2, 3], "pause": 1500})");
    const TPeer peer = MakePeer();
    Connect(old);
    const PrintJobPtr job = Print();
    ASSERT_TRUE(WaitForState(job, PrintJobState::Printing));
    const ConfigFiles files(GetExeDir());
    files.Write(kPrintDefIni, "[Lab]\r\nPort=" + QByteArray::number(peer.Node().port) + "\r\n");
    Print();
    EXPECT_TRUE(WaitFor([&] { return peer.Received().contains("0.json"); }));
    // Checked without waiting: when the second film reaches the new address, the first one must
    // already have been followed to its end at the old one.
    EXPECT_EQ(job->GetRecord().state, PrintJobState::Done) << Reason(job).toStdString();
    QFile::remove(DataPath(kPrintDefIni));
}

// Another program deletes the printer while one film waits for it and the next one is prepared.
TEST_F(FilmPrinter, FilmsOfADeletedPrinterAreNotLostInSilence)
{
    const auto log = std::make_shared<TestLog>();
    const ScopedService<ILogMessage> service{log};
    const ConfigFiles files(GetExeDir());
    // Nothing answers at this port, so the film waits.
    files.Write(kPrintDefIni, "[Lab]\r\nPort=1\r\n");
    TDICOMPrinterList other;
    other.LoadPrinters();
    m_printer = std::make_unique<TDicomPrinter>(other.FindPrinter("Lab")->GetParams());
    m_printer->Start({}, kShortPauses);
    Print();
    // Begun while the printer still exists, submitted after it is gone. Both this and a new job
    // must be refused.
    auto prepared = m_printer->NewJob();
    TDataset film;
    prepared->WriteFilmBox(film, {});
    other.DeletePrinter("Lab");

    // Gives the text of the error, or an empty one if nothing was thrown, which then fails the
    // comparison.
    const auto refusal = [](const std::function<void()>& print) {
        try {
            print();
        } catch (const Exception& error) {
            return error.Message();
        }
        return QString();
    };
    EXPECT_EQ(refusal([&] { m_printer->SubmitJob(std::move(prepared)); }), Text(text::PrinterDeleted));
    EXPECT_EQ(refusal([&] { m_printer->NewJob(); }), Text(text::PrinterDeleted));
    EXPECT_TRUE(WaitFor([&] { return m_printer->GetJobs().empty(); }));
    m_printer->Stop();
    EXPECT_EQ(log->errors.size(), 1); // of the film that waited
    EXPECT_TRUE(QDir(DataPath("SPOOLER/Lab")).entryList({"*.pj", "*.part"}).isEmpty());
    QFile::remove(DataPath(kPrintDefIni));
}

// They lie there when the program was killed that deleted the printer.
TEST_F(FilmPrinter, FilmsThatADeletedPrinterHasLeftAreNeverPrinted)
{
    const auto log = std::make_shared<TestLog>();
    const ScopedService<ILogMessage> service{log};
    const ConfigFiles files(GetExeDir());
    // Two ways to come upon the old folder: a new printer gets the same name, or the program
    // starts with a list that lacks it.
    const std::function<void(TDICOMPrinterList&)> roads[] = {
        [](TDICOMPrinterList& list) { list.AddPrinter(TPrintParam("Lab")); },
        [](TDICOMPrinterList& list) { list.StartPrinters(); },
    };
    for (const auto& use : roads) {
        log->errors.clear();
        QFile::remove(DataPath(kPrintDefIni));
        // Never started, so the film stays in the folder as if its program had been killed.
        m_printer = std::make_unique<TDicomPrinter>(TPrintParam("Lab"));
        const PrintJobPtr left = Print();
        // An empty list says that there is no such printer any more, although its folder still has
        // the film.
        files.Write(kPrintDefIni, {});
        TDICOMPrinterList list;
        use(list);
        EXPECT_FALSE(QFile::exists(left->GetFileName()));
        EXPECT_EQ(log->errors.size(), 1);
    }
    QFile::remove(DataPath(kPrintDefIni));
}

TEST(PrintJobFile, LeavesNothingOnAFullDisk)
{
    const QTemporaryDir folder;
    for (const int size : {5000, 100'000}) {
        // Room for half the image, 2500 or 50000 bytes, so the writing breaks off in the middle.
        const FullDisk disk(size / 2);
        QString reason;
        try {
            TFilmSessionWriter writer(folder.path());
            TDataset film;
            writer.WriteFilmBox(film, {});
            writer.WriteImageBox(film, QByteArray(size, 'x'));
            writer.Finish();
        } catch (const EInOutError& error) {
            reason = error.Message();
        }
        EXPECT_TRUE(reason.endsWith("File too large")) << size << qPrintable(reason);
        // The writer is gone by now, as the exception left its block, and it must have taken the
        // unfinished file along.
        EXPECT_TRUE(QDir(folder.path()).isEmpty()) << size;
    }
}

// It may have room again when the next image is written, which would then come after half an image.
TEST(PrintJobFile, TellsOfAFullDiskAtOnce)
{
    const QTemporaryDir folder;
    TDataset film;
    // Even 4000 bytes are too few, since more than the 4000 pixels has to be written. The error
    // must come from WriteImageBox, not later from Finish.
    for (const int size : {1000, 2000, 4000}) {
        TFilmSessionWriter writer(folder.path());
        writer.WriteFilmBox(film, {});
        const FullDisk disk(size);
        EXPECT_THROW(writer.WriteImageBox(film, QByteArray(4000, 'x')), EInOutError) << size;
    }
}

TEST(PrintJobFile, LosesItsImagesOnAFullDisk)
{
    const QTemporaryDir folder;
    // The job holds 8000 bytes of pixels. With room for 5000 the two films can be written again
    // without them; with 800 even that fails, and just the record is kept.
    for (const auto& [room, films] : {std::pair(800, 0u), std::pair(5000, 2u)}) {
        TFilmSessionWriter writer(folder.path());
        TDataset film;
        for (int i = 0; i < 2; ++i) {
            writer.WriteFilmBox(film, {"text"});
            writer.WriteImageBox(film, QByteArray(4000, 'x'));
        }
        const QString file = writer.Finish();
        // Read while there is still room, to compare with what is left afterwards.
        const PrintJobRecord record = ReadPrintJob(file).record;
        const FullDisk disk(room);
        RemoveJobImages(file);
        const PrintJobContent job = ReadPrintJob(file);
        EXPECT_FALSE(job.HasImages()) << room;
        EXPECT_EQ(job.films.size(), films) << room;
        EXPECT_EQ(job.record, record) << room;
    }
}

TEST(PrintJobFile, HoldsLongTextsAndNoFalseNumber)
{
    const QTemporaryDir folder;
    TFilmSessionWriter writer(folder.path());
    // Open at the same time in the same folder, so the two must not get the same number.
    TFilmSessionWriter second(folder.path());
    writer.SetPatient(QString(200, 'P'), "Łódź");
    TDataset film;
    // 255 is the largest length that fits one byte, and 300 is beyond it. The name of the patient
    // is cut to 127 characters, but these texts come back whole.
    writer.WriteFilmBox(film, {QString(300, 'a'), QString(255, 'b'), "Łódź"});
    const QString file = writer.Finish();
    const PrintJobContent job = ReadPrintJob(file);
    EXPECT_EQ(job.record.patientName, QString(127, 'P'));
    EXPECT_EQ(job.record.patientID, "Łódź");
    EXPECT_LT(std::abs(job.record.created.secsTo(QDateTime::currentDateTime())), 60);
    EXPECT_EQ(job.films.front().annotations[0], QString(300, 'a'));
    EXPECT_EQ(job.films.front().annotations[1], QString(255, 'b'));
    EXPECT_EQ(job.films.front().annotations[2], "Łódź");
    EXPECT_TRUE(job.films.front().images.empty());
    const QString label = job.session->GetString(tag::FilmSessionLabel);
    EXPECT_EQ(label, QFileInfo(file).baseName());
    EXPECT_NE(second.Session().GetString(tag::FilmSessionLabel), label);
    // The second writer was not finished, so it has no .pj file that a queue could take for a job.
    EXPECT_EQ(QDir(folder.path()).entryList({"*.pj"}).size(), 1);
}
