/*
 * Runs the workstation inside the test process and works it as users, other programs and the
 * network would. Typically a test makes a main form, starts the steps that WorkstationSteps()
 * gives for it, hands in files through requests, load actions or DICOM, and then looks at the
 * viewer windows, the image database and the folders. Loading and storing go on in the background,
 * so results are awaited with WaitFor() and not read at once. Load actions, settings and the data
 * folder are shared by the tests of the process, which is why they are cleared or put back at the
 * end of tests that change them.
 */
#include "data/container/LoadActions.h"
#include "data/container/OpenFiles.h"
#include "data/container/StudyLoader.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/services/Messages.h"
#include "frame/config/exchange/DicomserviceConfig.h"
#include "frame/config/folders/OnlineArchiveConfig.h"
#include "frame/config/folders/SearchPath.h"
#include "frame/services/ServiceAccessors.h"
#include "frame/users/LoginDialog.h"
#include "frame/users/UserAccounts.h"
#include "interfaces/UnfinishedWork.h"
#include "interfaces/ViewItem.h"
#include "network/services/StoreImages.h"
#include "platform/DataFolder.h"
#include "support/TestFiles.h"
#include "support/WaitFor.h"
#include "workstation/Folders.h"
#include "workstation/ImportFolder.h"
#include "workstation/MainForm.h"
#include "workstation/StartUp.h"

#include <QAction>
#include <QApplication>
#include <QDialogButtonBox>
#include <QFile>
#include <QLineEdit>
#include <QLockFile>
#include <QPushButton>
#include <QTcpServer>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <QToolButton>

#include <gtest/gtest.h>

#include <filesystem>

namespace {

// Slices of one patient; each has an instance UID of its own.
QStringList MakeSeries(const QTemporaryDir& folder, int series, int count)
{
    // One object is relabelled and saved again and again, so patient and study remain those of
    // MR_small.dcm and all series made here belong to one study. MakeSeries(folder, 3, 2) gives
    // 3_0.dcm and 3_1.dcm with the instances 1.2.3.3.0 and 1.2.3.3.1, numbered 1 and 2.
    TDicomObject slice;
    slice.LoadFromFile(PydicomFile("MR_small.dcm"));
    QStringList files;
    for (int i = 0; i < count; ++i) {
        slice.Data().SetString(tag::SeriesInstanceUID, QStringLiteral("1.2.3.%1").arg(series));
        slice.Data().SetString(tag::SOPInstanceUID, QStringLiteral("1.2.3.%1.%2").arg(series).arg(i));
        slice.Data().SetString(tag::InstanceNumber, QString::number(i + 1));
        files << folder.filePath(QStringLiteral("%1_%2.dcm").arg(series).arg(i));
        slice.SaveToFile(files.back());
    }
    return files;
}

// The grid of the first window, so it may be called only once the steps have started: there is no
// window before the login.
ISeriesGrid& Grid()
{
    return GetViewerWindows()->GetWindow(0)->GetSeriesGrid();
}

// The image in the file, as the image database would name it.
TStudyTree StudyOf(const QString& file)
{
    TDicomObject image;
    image.LoadFromFile(file);
    TImageRecord record;
    record.patientName = image.Data().GetString(tag::PatientName);
    record.patientID = image.Data().GetString(tag::PatientID);
    record.studyInstanceUID = image.Data().GetString(tag::StudyInstanceUID);
    record.seriesInstanceUID = image.Data().GetString(tag::SeriesInstanceUID);
    record.sopInstanceUID = image.Data().GetString(tag::SOPInstanceUID);
    TStudyTree tree;
    tree.Add(record, std::make_shared<TFullPath>(file));
    return tree;
}

}

TEST(Workstation, ShowsFilesStoresOthersAndEndsCleanly)
{
    const QTemporaryDir runtime;
    // Programs keep their sockets for the user in this directory. An empty one, set before
    // anything starts, keeps the test apart from a workstation that runs on the same machine.
    qputenv("XDG_RUNTIME_DIR", runtime.path().toUtf8());
    const QTemporaryDir folder;
    const QStringList first = MakeSeries(folder, 1, 5);
    const QStringList second = MakeSeries(folder, 2, 3);

    for (int start = 0; start < 2; ++start) { // everything that one run leaves behind disturbs the next
        TMainForm mainForm;
        StepList steps = WorkstationSteps(mainForm);
        steps.Start();
        EXPECT_FALSE(QFile::permissions(DataPath("Config/FTPCLient.ini")) & QFile::ReadOther)
            << "it holds a password";

        // The series fill the areas in the order of the files: five views in area 0, three in area
        // 1. The file that doesn't exist must neither hold up the others nor leave the request
        // waiting.
        OpenFiles(first + second + QStringList{folder.filePath("missing.dcm")});
        const auto viewCount = [](int area) {
            return static_cast<int>(Grid().GetSeriesArea(area)->GetViews().size());
        };
        EXPECT_TRUE(WaitFor([&] { return viewCount(0) == 5 && viewCount(1) == 3; }));
        const auto shown = [] { return Grid().GetSeriesArea(0)->GetViewPort(0)->GetViewItem(); };
        // A view is there before its image is ready, so having the right number of views isn't
        // enough.
        EXPECT_TRUE(WaitFor([&] { return shown() && shown()->IsUpToDate(); }));
        EXPECT_TRUE(WaitFor([&] { return GetLoadActions().GetAll().empty(); })) << "the request is done";

        // An image that is sent for import ends in the store, one that can't be stored is put aside.
        const QString image = folder.filePath("import.dcm");
        const QString damaged = folder.filePath("damaged.dcm");
        // Each run sends another object under the same name, as the store still has the one from
        // the first run. The second is a radiotherapy plan, which has no pixels.
        QFile::copy(PydicomFile(start == 0 ? "CT_small.dcm" : "rtplan.dcm"), image);
        const QString alsoDamaged = folder.filePath("also damaged.dcm");
        for (const QString& name : {damaged, alsoDamaged}) {
            QFile file(name);
            ASSERT_TRUE(file.open(QFile::WriteOnly));
            file.write("no image");
            file.flush();
            // A day old, so that they can't be taken for files that somebody is still writing,
            // which the import has to wait for.
            file.setFileTime(QDateTime::currentDateTime().addDays(-1), QFile::FileModificationTime);
        }
        // Made before the request, so that it is there when the message comes.
        const TMessageAnswers user;
        mainForm.TakeRequest(InstanceRequest::Import, {image, damaged, alsoDamaged});
        EXPECT_TRUE(
            WaitFor([&] { return QFile::exists(GetApplication()->GetCriticalImagesDir() + "damaged.dcm"); }));
        EXPECT_TRUE(WaitFor([&] { return !user.Texts().isEmpty(); }));
        // The name "also damaged.dcm" contains "damaged.dcm", so a text that names both files has
        // it twice. With a message for each file, the first text would have it only once.
        EXPECT_EQ(user.Texts().value(0).count("damaged.dcm"), 2) << "one message for both";
        EXPECT_FALSE(QFile::exists(image) || QFile::exists(damaged));

        // A received image is shown when somebody waits for its study, and only then.
        const QStringList received = MakeSeries(folder, 3, 2);
        // The load action and the notices must agree in patient ID, name and study UID. The UID
        // 1.2.9 isn't the one in the files; the notice says which study an image belongs to.
        const auto study = TDicomIdfrs::CreateForStudy("4MR1", "CompressedSamples^MR1", "1.2.9");
        const auto notice = [&](const QString& file) {
            return QStringList{"4MR1", "CompressedSamples^MR1", "1.2.9", "1.2.3.3", file, '"' + file + '"'};
        };
        // Nobody waits yet, so this image must not be shown later either: area 2 ends with one
        // view, not two. The notice of a file that doesn't exist is refused.
        mainForm.TakeRequest(InstanceRequest::Received, notice(received[0]));
        EXPECT_FALSE(mainForm.TakeRequest(InstanceRequest::Received, notice(folder.filePath("none.dcm"))));
        GetLoadActions().Add(TLoadAction::CreateForStudy(study.GetStudyKey()));
        mainForm.TakeRequest(InstanceRequest::Received, notice(received[1]));
        EXPECT_TRUE(WaitFor([&] { return viewCount(2) == 1; }));

        // Stopping again must be harmless, as the end can be asked for more than once.
        steps.Stop();
        steps.Stop();
        EXPECT_EQ(FindService<IViewerWindows>(), nullptr);
        // Were they left here, the next run would find damaged.dcm at once and no longer wait for
        // its own import.
        for (const char* name : {"damaged.dcm", "also damaged.dcm"})
            QFile::remove(GetExeDir() + "CriticalImages/" + name);
        GetLoadActions().Clear();
    }
}

// Another one has been running for five days, with images that it hasn't stored yet.
TEST(TemporaryFolder, IsTidiedUpBehindWorkstationsThatHaveEnded)
{
    const QTemporaryDir folder;
    // Makes the file if it isn't there and sets its time back. ReadWrite leaves the content of an
    // existing one alone, which matters for the lock file.
    const auto age = [&](const QString& name, int days) {
        QFile file(folder.filePath(name));
        ASSERT_TRUE(file.open(QFile::ReadWrite));
        ASSERT_TRUE(
            file.setFileTime(QDateTime::currentDateTime().addDays(-days), QFile::FileModificationTime));
    };
    // The star at the end of the pattern also finds Corrected.~dcm.new, so the comparison shows
    // that it is tidied up like the others.
    const auto files = [&] { return QDir(folder.path()).entryList({"*.~dcm*"}, QDir::Files).join(' '); };
    auto other = EnterTemporaryFolder(folder.path());
    // The lock file's time tells since when the other one has been running.
    age(QFileInfo(other->fileName()).fileName(), 5);
    for (int days : {1, 3, 6})
        age(QStringLiteral("%1.~dcm").arg(days), days);
    age("Corrected.~dcm.new", 6);
    auto own = EnterTemporaryFolder(folder.path());
    // What is six days old was there before the other workstation started and can't be its own.
    // The file of three days may be, so it stays as long as that one runs.
    EXPECT_EQ(files(), "1.~dcm 3.~dcm");
    other.reset();
    own.reset();
    own = EnterTemporaryFolder(folder.path());
    // With nobody else running, three days are too old, but one day isn't.
    EXPECT_EQ(files(), "1.~dcm");
}

TEST(Workstation, EndsAlsoWhenAWindowWouldRatherStay)
{
    // Refuses until it is asked for the fifth time. Asking once is what the test expects; if the
    // steps asked until they got a yes, they would still come to an end and the count would tell.
    struct Work : IUnfinishedWork
    {
        QString GetServiceName() const override { return QStringLiteral("Work"); }
        bool MayEnd() override { return ++asked == 5; }
        int asked = 0;
    };
    const QTemporaryDir runtime;
    qputenv("XDG_RUNTIME_DIR", runtime.path().toUtf8());
    const auto work = std::make_shared<Work>();
    TMainForm mainForm;
    StepList steps = WorkstationSteps(mainForm);
    steps.Start();
    TPluginServices::Instance().Register<IUnfinishedWork>(work);
    steps.Stop();
    EXPECT_EQ(work->asked, 1);
}

// Other programs write the next image over the last as soon as that one is taken, on any drive, and also
// while the workstation starts.
TEST(Workstation, StoresEveryImageThatIsSentUnderAReusedName)
{
    const QTemporaryDir runtime;
    qputenv("XDG_RUNTIME_DIR", runtime.path().toUtf8());
    const QTemporaryDir folder;
    // On Linux this is a file system in memory, normally another one than that of the temporary
    // folder. A file can't be renamed from one to the other; it has to be copied and then removed.
    const QTemporaryDir otherDrive("/dev/shm/test_workstation-XXXXXX");
    const QStringList images = MakeSeries(folder, 7, 60);

    TMainForm mainForm;
    // Listens before the steps start, so that requests get through to the main form from the first
    // moment.
    TInstanceChannel channel;
    ASSERT_TRUE(channel.Listen());
    channel.SetReceiver([&](InstanceRequest request, const QStringList& values) {
        return mainForm.TakeRequest(request, values);
    });
    // The sender has a thread of its own, because this one must go on in WaitFor() to take the
    // requests. The same name is written again as soon as Send() returns, so an image that wasn't
    // taken by then would be lost. The flag is declared before the thread and so outlives it, as
    // the thread is joined at the end.
    const auto send = [&](const QStringList& files, const QString& reused) {
        std::atomic<bool> hasEnded = false;
        std::jthread sender([&] {
            for (const QString& file : files) {
                QFile source(file);
                QFile target(reused);
                EXPECT_TRUE(source.open(QFile::ReadOnly) && target.open(QFile::WriteOnly));
                target.write(source.readAll());
                target.close();
                EXPECT_TRUE(TInstanceChannel::Send(InstanceRequest::Import, {reused}));
            }
            hasEnded = true;
        });
        EXPECT_TRUE(WaitFor([&] { return hasEnded.load(); }));
    };
    StepList steps = WorkstationSteps(mainForm);
    // Sixty images in three parts: 20 before the start, 20 after it, and the last 20 from the
    // other drive.
    send(images.mid(0, 20), folder.filePath("image.dcm"));
    steps.Start();
    send(images.mid(20, 20), folder.filePath("image.dcm"));
    send(images.mid(40), otherDrive.filePath("image.dcm"));

    // A row counts only if its file is there too, so an image that is merely registered doesn't
    // pass as stored.
    const auto countStored = [] {
        int count = 0;
        GetDataBase()->ForEachImage({.seriesInstanceUID = "1.2.3.7"},
            [&](const QString& file, const QString&, const QString&, const QString&) {
                count += QFile::exists(file);
            });
        return count;
    };
    EXPECT_TRUE(WaitFor([&] { return countStored() == images.size(); })) << countStored();
    steps.Stop();
    // Each file that was sent has been moved away. The first folder isn't looked at, since the
    // slices from MakeSeries() are still in it.
    EXPECT_TRUE(QDir(DataPath(kImportFolder)).isEmpty() && QDir(otherDrive.path()).isEmpty());
}

// Links lead to files that the sender keeps. Some senders name a file while they are still writing it.
TEST(Workstation, LosesNoFileThatIsSentForImport)
{
    const QTemporaryDir runtime;
    qputenv("XDG_RUNTIME_DIR", runtime.path().toUtf8());
    const QTemporaryDir folder;
    const QStringList images = MakeSeries(folder, 8, 5);
    const QString hidden = folder.filePath(".hidden");
    const QString link = folder.filePath("link");
    const QString relativeLink = folder.filePath("relative link");
    const QString growing = folder.filePath("growing");
    ASSERT_TRUE(QFile::rename(images[0], hidden) && QFile::link(images[1], link));
    // The target is a bare file name, which counts from the folder of the link. Moving such a link
    // elsewhere would make it lead nowhere, so it has to be followed where it lies.
    std::filesystem::create_symlink(
        QFileInfo(images[2]).fileName().toStdString(), relativeLink.toStdString());
    QFile whole(images[3]);
    QFile target(growing);
    // Unbuffered, so that the first half is really in the file when the import looks at it.
    ASSERT_TRUE(whole.open(QFile::ReadOnly) && target.open(QFile::WriteOnly | QFile::Unbuffered));
    target.write(whole.read(whole.size() / 2));
    // A folder within the import folder that isn't the workstation's to empty. Its copy of the
    // last image must still be there at the end, although the same image is sent for import as
    // well.
    const QDir ofScanner(DataPath(kImportFolder + QStringLiteral("/ScanBackup01")));
    ASSERT_TRUE(ofScanner.mkpath(".") && QFile::copy(images[4], ofScanner.filePath("a.dcm")));

    TMainForm mainForm;
    // Sent before the steps even exist; it must be kept until they run.
    mainForm.TakeRequest(InstanceRequest::Import, {hidden});
    StepList steps = WorkstationSteps(mainForm);
    steps.Start();
    const auto areStored = [](int count) {
        return WaitFor([&] {
            int stored = 0;
            GetDataBase()->ForEachImage({.seriesInstanceUID = "1.2.3.8"},
                [&](const QString& file, const QString&, const QString&, const QString&) {
                    stored += QFile::exists(file);
                });
            return stored == count;
        });
    };
    mainForm.TakeRequest(InstanceRequest::Import, {growing, link, relativeLink, images[4]});
    // These are the hidden file, the targets of both links and the last image. The links
    // themselves are gone afterwards, their targets aren't.
    EXPECT_TRUE(areStored(4)) << "all but the one that grows";
    EXPECT_TRUE(QFile::exists(images[1]) && QFile::exists(images[2]));
    EXPECT_FALSE(QFile::exists(link) || QFile::exists(relativeLink));
    target.write(whole.readAll());
    target.close();
    EXPECT_TRUE(areStored(5));
    // Slice 3 is the one that was growing. Its size shows that the whole file was stored and not
    // the half that was there at first.
    GetDataBase()->ForEachImage({.sopInstanceUID = "1.2.3.8.3"},
        [&](const QString& file, const QString&, const QString&, const QString&) {
            EXPECT_EQ(QFileInfo(file).size(), whole.size());
        });

    // An image that an archive keeps.
    OnlineArchiveConfig().Archives = std::vector{TOnlineArchive{"Archive", folder.filePath("Archive/")}};
    const QString kept = folder.filePath("Archive/0/1/I0000001.001");
    ASSERT_TRUE(QDir().mkpath(QFileInfo(kept).path()) && QFile::copy(images[1], kept));
    mainForm.TakeRequest(InstanceRequest::Import, {kept});
    // An empty list means that the request is dealt with, so only now does it say something that
    // the file is still in the archive. The scanner's folder is there all the time and isn't
    // listed.
    EXPECT_TRUE(WaitFor([] { return EntriesOfImportFolder().isEmpty(); }));
    EXPECT_TRUE(QFile::exists(kept));
    OnlineArchiveConfig().Archives = std::vector<TOnlineArchive>();
    steps.Stop();
    // rmdir() removes only an empty folder, so this also shows that nothing else was put there.
    EXPECT_TRUE(QFile::remove(ofScanner.filePath("a.dcm")) && QDir().rmdir(ofScanner.path()));
    EXPECT_TRUE(QDir(DataPath(kImportFolder)).isEmpty());
}

TEST(Workstation, BringsTheFirstOfTheOpenedSeriesToTheFront)
{
    const QTemporaryDir runtime;
    qputenv("XDG_RUNTIME_DIR", runtime.path().toUtf8());
    const QTemporaryDir folder;
    TMainForm mainForm;
    StepList steps = WorkstationSteps(mainForm);
    steps.Start();
    // Clears earlier requests, so that the one found by file name is the one just made. Waiting
    // until it is no longer pending lets the caller look at the grid without waiting again.
    const auto open = [&](const QStringList& files) {
        GetLoadActions().Clear();
        OpenFiles(files);
        const auto request = GetLoadActions().FindByFileName(files[0]);
        EXPECT_TRUE(WaitFor([&] { return !request->IsPending(); }));
        RequireService<IDataContainer2>("IDataContainer2")->GetDataLoader().CancelAll(); // it has ended then
    };
    const auto firstShown = [] {
        const auto views = Grid().GetSeriesArea(0)->GetViews();
        return views.empty() ? QString() : views[0]->GetDataItem()->GetSOPInstanceUID();
    };

    // There is room for four series, and neither the dose map nor the directory can be shown. The report of
    // another patient doesn't take their place.
    QStringList files;
    for (int series = 1; series <= 5; ++series)
        files += MakeSeries(folder, series, 1);
    files << PydicomFile("rtdose.dcm") << PydicomFile("reportsi.dcm")
          << PydicomFile("dicomdirtests/DICOMDIR");
    open(files);
    EXPECT_EQ(firstShown(), "1.2.3.1.0");
    const auto* errors = GetViewerWindows()->GetWindow(0)->GetWidget()->findChild<QToolButton*>();
    EXPECT_TRUE(WaitFor([&] { return errors->isVisible() && errors->text().contains("DICOMDIR"); }));

    // One slice, then the others of its series, then one of these
    const QStringList slices = MakeSeries(folder, 6, 3);
    // The series is already on the screen when its last slice is opened by itself. That slice must
    // become the active one, though nothing new has to be loaded for it.
    open({slices[0]});
    EXPECT_EQ(firstShown(), "1.2.3.6.0");
    open(slices);
    open({slices[2]});
    EXPECT_EQ(GetGUIManager()->GetActiveViewItem()->GetDataItem()->GetSOPInstanceUID(), "1.2.3.6.2");
    GetLoadActions().Clear();
}

TEST(Workstation, WorksInTheWindowThatTheUserTurnsTo)
{
    const QTemporaryDir runtime;
    qputenv("XDG_RUNTIME_DIR", runtime.path().toUtf8());
    const QTemporaryDir folder;
    TMainForm mainForm;
    StepList steps = WorkstationSteps(mainForm);
    steps.Start();
    const auto viewCount = [](IViewerWindow& window) {
        return static_cast<int>(window.GetSeriesGrid().GetSeriesArea(0)->GetViews().size());
    };
    IViewerWindow& first = *GetViewerWindows()->GetWindow(0);
    OpenFiles(MakeSeries(folder, 1, 2));
    EXPECT_TRUE(WaitFor([&] { return viewCount(first) == 2 && GetLoadActions().GetAll().empty(); }));

    IViewerWindow& second = GetViewerWindows()->CreateViewerWindow();
    second.Show();
    QAction* const clear = second.FindAction("{98D44923-447C-43EF-BB40-AFECAE8D9F98}");
    EXPECT_FALSE(clear->isEnabled()) << "nothing is shown here";

    OpenFiles({PydicomFile("CT_small.dcm")}, &second);
    EXPECT_TRUE(WaitFor([&] { return viewCount(second) == 1 && clear->isEnabled(); }));
    EXPECT_EQ(viewCount(first), 2) << "keeps its patient";

    // The active viewport is in the first window, but the action was taken from the second. It
    // must clear the window it belongs to, not the one where the user is.
    GetGUIManager()->SetActiveViewPort(first.GetSeriesGrid().GetSeriesArea(0)->GetViewPort(0));
    clear->trigger();
    EXPECT_EQ(viewCount(second), 0);
    EXPECT_EQ(viewCount(first), 2);

    ISeriesArea* const last = first.GetSeriesGrid().GetSeriesArea(3);
    GetGUIManager()->SetActiveViewPort(last->GetViewPort(0));
    // Going to the second window and back must not lose the place in the first: its fourth area is
    // active again, though it is empty.
    for (IViewerWindow* window : {&first, &second, &first}) {
        window->BringToFront();
        const auto isActive = [&] {
            return window->GetWidget()->isActiveWindow() && GetGUIManager()->GetActive()->window == window;
        };
        EXPECT_TRUE(WaitFor(isActive)) << "panels work there too";
    }
    EXPECT_EQ(GetGUIManager()->GetActiveSeriesArea(), last) << "where the user was";

    second.BringToFront();
    EXPECT_TRUE(WaitFor([&] { return GetGUIManager()->GetActive()->window == &second; }));
    // The second window is in front, but the tag names the first. Area 0 is taken there, so with
    // onlyFreeAreas the series goes to area 1.
    LoadStudies(
        StudyOf(MakeSeries(folder, 2, 1)[0]), {.onlyFreeAreas = true, .windowTag = first.GetWindowTag()});
    EXPECT_TRUE(WaitFor([&] { return !first.GetSeriesGrid().GetSeriesArea(1)->IsEmpty(); }));
    EXPECT_EQ(GetGUIManager()->GetActive()->window, &second) << "the user went on while it was loaded";

    // The window closes while the request is under way. A tag, unlike a pointer, can still be
    // compared when its window has gone, and the request must end without turning to another one.
    LoadStudies(
        StudyOf(PydicomFile("CT_small.dcm")), {.onlyFreeAreas = true, .windowTag = second.GetWindowTag()});
    second.Close();
    EXPECT_TRUE(WaitFor([] { return GetLoadActions().GetAll().empty(); }));
    EXPECT_EQ(viewCount(first), 2) << "keeps its patient when images come for a window that has gone";
    steps.Stop();
    GetLoadActions().Clear();
}

TEST(Workstation, ShowsImagesFromTheNetworkThatAreWaitedFor)
{
    const QTemporaryDir runtime;
    qputenv("XDG_RUNTIME_DIR", runtime.path().toUtf8());
    const QTemporaryDir folder;
    const QStringList files = MakeSeries(folder, 7, 2);
    // The system picks a free port for the probe, which is closed again so that the workstation
    // can listen there.
    QTcpServer probe;
    ASSERT_TRUE(probe.listen());
    const quint16 port = probe.serverPort();
    probe.close();
    DicomserviceConfig().ServerPort = port;

    TMainForm mainForm;
    StepList steps = WorkstationSteps(mainForm);
    steps.Start();
    GetLoadActions().Add(TLoadAction::CreateForSeries(TDicomIdfrs::CreateForSeries(
        "4MR1", "CompressedSamples^MR1", "1.3.6.1.4.1.5962.1.2.4.20040826185059.5457", "1.2.3.7")
                                                          .GetSeriesKey()));
    TStoreImages images;
    images.node = {"MR", "KORVU", "127.0.0.1", port};
    for (const QString& file : files)
        images.AddFile(file);
    images.SendAll();
    EXPECT_TRUE(WaitFor([] { return Grid().GetSeriesArea(0)->GetViews().size() == 2; }));

    steps.Stop();
    // Nobody listens on the port any more, so sending fails. A request to open files that comes
    // after the end must leave no load action behind.
    EXPECT_THROW(images.SendAll(), EAbort);
    mainForm.TakeRequest(InstanceRequest::Open, files);
    EXPECT_EQ(GetLoadActions().FindByFileName(files[0]), nullptr);
    GetLoadActions().Clear();
    DicomserviceConfig().ServerPort = 0;
}

TEST(Workstation, TheFirstFileBringsTheLayoutOfItsModality)
{
    const QTemporaryDir runtime;
    qputenv("XDG_RUNTIME_DIR", runtime.path().toUtf8());
    TMainForm mainForm;
    StepList steps = WorkstationSteps(mainForm);
    steps.Start();
    ASSERT_EQ(Grid().GetSeriesAreaCount(), 4);
    // The report comes first in the list, yet the CT decides on the layout and takes it from four
    // areas to two.
    mainForm.TakeRequest(InstanceRequest::Open, {PydicomFile("reportsi.dcm"), PydicomFile("CT_small.dcm")});
    EXPECT_TRUE(WaitFor([] { return !Grid().GetSeriesArea(0)->GetViews().empty(); }));
    EXPECT_EQ(Grid().GetSeriesAreaCount(), 2) << "a report is no image to hang";
    GetLoadActions().Clear();
}

TEST(Workstation, StudiesAreFoundAndOpenedByKeyboard)
{
    const QTemporaryDir runtime;
    qputenv("XDG_RUNTIME_DIR", runtime.path().toUtf8());
    const QTemporaryDir folder;
    TMainForm mainForm;
    StepList steps = WorkstationSteps(mainForm);
    steps.Start();
    // Patient and study of their own, so that the typed "Ty" finds just these three slices. They
    // go straight into the database, without the import folder.
    for (const QString& file : MakeSeries(folder, 8000, 3)) {
        TDicomObject slice;
        slice.LoadFromFile(file);
        slice.Data().SetString(tag::PatientName, "Typed^Ann");
        slice.Data().SetString(tag::StudyInstanceUID, "1.2.3.8000");
        slice.SaveToFile(file);
        GetDataBase()->ImportFile(file);
    }

    ShowPatientList();
    // Types into whatever has the focus, as a user would, and asks for it again before Return. An
    // empty name presses Return only.
    const auto type = [](const char* name) {
        QTest::keyClicks(QApplication::focusWidget(), name);
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    };
    const auto isInField = [] { return qobject_cast<QLineEdit*>(QApplication::focusWidget()); };
    const auto viewCount = [] { return Grid().GetSeriesArea(0)->GetViews().size(); };
    ASSERT_TRUE(WaitFor([&] { return isInField(); }));
    type("Nobody");
    EXPECT_TRUE(WaitFor([&] { return isInField(); })) << "to type another name";
    type("Ty");
    type(""); // the rows may not be there yet
    EXPECT_TRUE(WaitFor([&] { return viewCount() == 3; }));
    const auto isListShown = [] {
        return std::ranges::any_of(QApplication::topLevelWidgets(), [](const QWidget* window) {
            return window->isVisible() && qobject_cast<const QDialog*>(window);
        });
    };
    EXPECT_TRUE(WaitFor([&] { return !isListShown(); })) << "the list has made room";
    steps.Stop();
    GetLoadActions().Clear();
}

TEST(Workstation, OpensNothingBeforeTheLoginSucceeds)
{
    const QTemporaryDir runtime;
    qputenv("XDG_RUNTIME_DIR", runtime.path().toUtf8());
    FillDataFolder();
    {
        // Saved before any start, as the accounts are read when the steps run.
        TUserAccounts accounts;
        accounts.AddUser("Anna", UserGroup::Administrator, "right");
        accounts.SetLoginRequired(true);
        accounts.SaveToFile(DataPath(kUserAccountsIni), "UserAccounts");
    }

    // Works the login dialog: types each password in turn, then gives up. Meanwhile another program asks for
    // a file.
    const QString file = PydicomFile("CT_small.dcm");
    const auto isAskedFor = [&] { return GetLoadActions().FindByFileName(file) != nullptr; };
    // Start() doesn't return while the login dialog is open, so a timer plays the user from within
    // the dialog's event loop. Each tick uses up one password: with {"wrong"} the first tick is
    // turned down and the second gives up, which makes Start() throw; with {"wrong", "right"} the
    // second tick logs in.
    const auto start = [&](QStringList passwords) {
        TMainForm mainForm;
        QTimer user;
        QObject::connect(&user, &QTimer::timeout, [&] {
            auto* dialog = qobject_cast<TKVULoginDialog*>(QApplication::activeModalWidget());
            if (!dialog)
                return;
            // Asked for anew at each tick, and each time there must be neither a window nor a load
            // action while the dialog is open.
            mainForm.TakeRequest(InstanceRequest::Open, {file});
            EXPECT_EQ(GetViewerWindows()->GetCount(), 0);
            EXPECT_FALSE(isAskedFor());
            if (passwords.isEmpty())
                return dialog->reject();
            const auto fields = dialog->findChildren<QLineEdit*>();
            // The account is called "Anna", so this also shows that case doesn't matter in the
            // name.
            fields[0]->setText("anna");
            fields[1]->setText(passwords.takeFirst());
            dialog->findChild<QDialogButtonBox*>()->buttons().first()->click();
        });
        user.start(1);
        StepList steps = WorkstationSteps(mainForm);
        steps.Start();
        // The file was asked for only during the login, so a view appears only if that request was
        // kept until the windows were there.
        return WaitFor([] { return !Grid().GetSeriesArea(0)->GetViews().empty(); });
    };
    EXPECT_THROW(start({"wrong"}), EAbort);
    EXPECT_FALSE(isAskedFor());
    EXPECT_TRUE(start({"wrong", "right"}));
    GetLoadActions().Clear();
    // With this file left in place, later starts would ask for a login too.
    QFile::remove(DataPath(kUserAccountsIni));
}
