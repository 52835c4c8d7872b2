// Studies on their way from the image store to the screen, and images that aren't stored yet.

#include "browser/BrowserTexts.h"
#include "browser/correct/MergeForm.h"
#include "browser/correct/OpenImages.h"
#include "browser/discs/CreatePatientMediumForm.h"
#include "browser/discs/PatientCDBurnThread.h"
#include "browser/discs/PatientCDConfirmForm.h"
#include "browser/export/CollectedFiles.h"
#include "browser/list/DataSelector.h"
#include "browser/query/QueryDlgForm.h"
#include "browser/query/WindowWish.h"
#include "browser/reports/ReportTarget.h"
#include "browser/reports/TextReport.h"
#include "browser/retrieves/LateImages.h"
#include "browser/tools/MoveToDatabaseForm.h"
#include "data/container/DataContainer.h"
#include "data/container/LoadActions.h"
#include "data/container/OpenFiles.h"
#include "data/container/SeriesConnection.h"
#include "data/container/StudyLoader.h"
#include "data/items/UnsavedScans.h"
#include "database/archive/ArchiveErrors.h"
#include "database/archive/DiscArchive.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/connection/Schema.h"
#include "database/connection/SqlQuery.h"
#include "database/correct/Corrections.h"
#include "database/correct/HeaderCorrection.h"
#include "database/store/FoundImages.h"
#include "database/store/ImageSelection.h"
#include "database/store/StoreChanges.h"
#include "filters/measurements/MeasurementSetting.h"
#include "filters/transform/TransformationSetting.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/identity/IDService.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/FrameTexts.h"
#include "frame/actions/PluginManager.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "frame/config/folders/OfflineCache.h"
#include "frame/config/folders/OnlineArchiveConfig.h"
#include "frame/gui/DateField.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/FullPath.h"
#include "interfaces/PatientLists.h"
#include "interfaces/SmallPic.h"
#include "interfaces/ViewItem.h"
#include "support/TestFiles.h"
#include "support/WaitFor.h"
#include "viewer/exchange/MakePicture.h"
#include "viewer/index/PicIndex.h"
#include "viewer/mpr/VolumeBuilder.h"
#include "viewer/studies/CloseStudies.h"
#include "viewer/studies/SmallPicRenderer.h"
#include "viewer/studies/UnsavedDataDialog.h"
#include "viewer/window/ViewerWindows.h"
#include "workstation/MainForm.h"
#include "workstation/StartUp.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QDeadlineTimer>
#include <QDir>
#include <QDirIterator>
#include <QKeyEvent>
#include <QLineEdit>
#include <QProgressBar>
#include <QPushButton>
#include <QRadioButton>
#include <QTabBar>
#include <QTimer>
#include <QTreeWidget>

#include <gtest/gtest.h>

namespace {

// Runs the workstation with an image store that the tests fill themselves. MakeImage() writes a
// file, Store() puts it into the database, and AddStored() collects a study for LoadStudies();
// LoadNow() or OpenFiles() bring files to the screen without the database. The fixture is itself a
// sink of the container's events and notes in m_arrived which images came, in which order. Most of
// the loading goes on in the background, so tests wait with WaitFor() for what they expect.
class Studies : public testing::Test, private IDataContainerEvents
{
protected:
    Studies()
    {
        qputenv("XDG_RUNTIME_DIR", m_folder.path().toUtf8());
        m_steps.Start();
        // Looked up after Start(), since the services come with the steps.
        m_container = FindService<IDataContainer2>();
        m_events = m_container->AddEventSink(this);
    }
    ~Studies() override
    {
        // The subscription ends by hand because m_events is declared before the form and the steps
        // and would outlive them: what they still remove would be reported to a fixture on its way
        // out. The patient is deleted here as the database outlasts the test, and the next one
        // starts with ID 7 unused.
        m_events.End();
        GetDataBase()->DeletePatient({.patient = {{"7", "Doe^Jane"}}}, true);
        GetLoadActions().Clear();
    }

    // "2.3" is the third image of the second study; each image differs from the others.
    QString MakeImage(int study, int number, const QString& date = "20240110", const QString& modality = "MR")
    {
        TDicomObject image;
        image.LoadFromFile(PydicomFile("MR_small.dcm"), {.loadPixelData = true});
        TDataset& data = image.Data();
        data.SetString(tag::PatientName, "Doe^Jane");
        data.SetString(tag::PatientID, "7");
        data.SetString(tag::StudyDate, date);
        data.SetString(tag::Modality, modality);
        data.SetString(tag::StudyInstanceUID, QString::number(study));
        data.SetString(tag::SeriesInstanceUID, QStringLiteral("%1.0").arg(study));
        data.SetString(tag::SOPInstanceUID, QStringLiteral("%1.%2").arg(study).arg(number));
        data.SetInt(tag::InstanceNumber, number);
        // Odd numbers get the second half of the pixels followed by zeros, even numbers keep the
        // picture as it is: for 1, mid(4096) leaves 4096 bytes, which are filled up to 8192. So
        // images 1 and 2 look different, while 1 and 3 differ in their UIDs but not in their
        // pixels.
        TElement& pixels = *data.Find(tag::PixelData);
        pixels.SetRawData(pixels.GetRawData().mid(4096 * (number % 2)).leftJustified(8192, '\0'));
        // The name follows from both numbers, so a second call with the same ones overwrites the
        // file, also where a test has altered it in between.
        const QString file = m_folder.filePath(QStringLiteral("%1_%2.dcm").arg(study).arg(number));
        image.SaveToFile(file);
        return file;
    }
    static TUIDSet Store(const QString& file)
    {
        const auto store = GetDataBase()->OpenStore(GetApplication()->GetDatabaseFile());
        store->Store(file);
        return store->GetResult();
    }

    static void AddStored(TStudyTree& tree, int study)
    {
        // Asks by the study UID alone. Where two patients have parts of one study, both parts come
        // into the tree, which is why the tests about such parts fill theirs by hand. Calling it
        // again with another study adds to the same tree, and the order of the calls is the order
        // of the studies.
        const auto retrieval = GetDataBase()->CreateRetrieval();
        retrieval->SetOnRecord([&](const TImageRecord& record, const auto& path) { tree.Add(record, path); });
        TDataset keys;
        keys.SetString(tag::StudyInstanceUID, QString::number(study));
        retrieval->Execute(keys);
    }

    static ISeriesGrid& Grid() { return GetViewerWindows()->GetWindow(0)->GetSeriesGrid(); }
    static std::shared_ptr<IViewItem> Shown(int area)
    {
        return Grid().GetSeriesArea(area)->GetViewPort(0)->GetViewItem();
    }

    QStringList m_arrived; // UIDs
    std::function<void()> m_whenNextIsRemoved;
    QTemporaryDir m_folder;
    std::shared_ptr<IDataContainer2> m_container;

private:
    void InstanceAdded(const std::shared_ptr<TInstance>& instance, int) override
    {
        // An image that is removed and loaded again is noted twice, so a count can be higher than
        // the number of open images.
        m_arrived << instance->GetDataItem()->GetSOPInstanceUID();
    }
    void InstanceRemoved(const std::shared_ptr<TInstance>&, int) override
    {
        // The function is taken out before it runs. It may cause further removals itself, and they
        // would call it again and again otherwise.
        if (m_whenNextIsRemoved)
            std::exchange(m_whenNextIsRemoved, nullptr)();
    }

    Subscription m_events;
    TMainForm m_mainForm;
    StepList m_steps = WorkstationSteps(m_mainForm);
};

// Presses "OK" or "Cancel" in the question about unsaved images, with all of them ticked or none.
void AnswerNextQuestion(bool accept, bool tick = true)
{
    // Queues the answer and returns, so it has to stand right before the call that asks. The timer
    // fires in the event loop of the modal dialog; a WaitFor() in between would let it fire with
    // no dialog there, and the test would fail. The lambda copies its arguments because this
    // function has returned by then.
    QTimer::singleShot(0, [=] {
        auto* dialog = qobject_cast<TUnsavedDataDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(dialog);
        auto* list = dialog->findChild<QTreeWidget*>();
        for (int i = 0; i < list->topLevelItemCount(); ++i)
            list->topLevelItem(i)->setCheckState(0, tick ? Qt::Checked : Qt::Unchecked);
        if (accept)
            dialog->accept();
        else
            dialog->reject();
    });
}

// Closes all images, unless there is a question about unsaved ones.
bool AsksBeforeClosing()
{
    // Unlike AnswerNextQuestion() this allows for no question at all: the timer keeps looking
    // until CloseAllPatients() returns. A question is declined, so after true the images are still
    // open and the test has to close them itself, while after false they are gone.
    bool hasAsked = false;
    QTimer watch;
    watch.callOnTimeout([&] {
        if (auto* dialog = qobject_cast<TUnsavedDataDialog*>(QApplication::activeModalWidget())) {
            hasAsked = true;
            dialog->reject();
        }
    });
    watch.start(0);
    CloseAllPatients(nullptr);
    return hasAsked;
}

}

// The three series are loaded in turns, so that each area has something to show soon. The studies
// are given neither by date nor by size: the newest is the primary one, and of the older two the
// nearer in time is PRIOR1.
TEST_F(Studies, LoadSideBySideAndShowEachSeriesAlsoWithoutMemory)
{
    const struct
    {
        int images;
        const char* date;
        const char* relation;
    } studies[] = {{10, "20240110", "PRIMARY"}, {2, "20220110", "PRIOR2"}, {5, "20230110", "PRIOR1"}};
    TStudyTree tree;
    for (int s = 0; s < 3; ++s) {
        for (int i = 1; i <= studies[s].images; ++i)
            Store(MakeImage(s + 1, i, studies[s].date));
        AddStored(tree, s + 1);
    }
    Grid().SetLayout(3, 1);
    OpenFiles({PydicomFile("CT_small.dcm")});
    ASSERT_TRUE(WaitFor([] { return Shown(0) && Shown(0)->IsUpToDate(); }));

    // With next to no memory allowed, images can't all be kept. Each area must still get its
    // picture.
    dynamic_cast<TDataLoader&>(m_container->GetDataLoader()).SetPhysicalMemory(1);
    // The arrival of the file opened before would otherwise stand first in the list and be counted
    // among the 17.
    m_arrived.clear();
    int calls = 0;
    LoadStudies(tree, {.firstSeries = {"1.0", "2.0", "3.0"}, .onFirstImage = [&](const IDataItem& first) {
                           ++calls;
                           EXPECT_EQ(first.GetSOPInstanceUID(), "1.1");
                           EXPECT_EQ(m_container->GetPatientsList().GetCount(), 1) << "the former is closed";
                       }});
    EXPECT_NE(Shown(0), nullptr) << "what is loaded stays until there is something else";
    ASSERT_TRUE(WaitFor([&] { return m_arrived.size() == 17; }));
    // One image of each series in turn: the second study ends after 2.2, the third after 3.5, and
    // what is left of the first follows by itself. That makes 10 + 2 + 5 = 17.
    EXPECT_EQ(m_arrived.join(' ').toStdString(),
        "1.1 2.1 3.1 1.2 2.2 3.2 1.3 3.3 1.4 3.4 1.5 3.5 1.6 1.7 1.8 1.9 1.10");
    EXPECT_EQ(calls, 1);
    for (int s = 0; s < 3; ++s) {
        ASSERT_TRUE(WaitFor([&] { return Shown(s) && Shown(s)->IsUpToDate(); })) << s;
        EXPECT_EQ(Shown(s)->GetDataItem()->GetStudyRelation(), studies[s].relation);
    }
    // A series that the tree doesn't have is refused before anything is closed, so the patient on
    // the screen stays.
    EXPECT_THROW(LoadStudies(tree, {.firstSeries = {"9"}}), Exception);
    EXPECT_EQ(m_container->GetPatientsList().GetCount(), 1);
}

// Where the user has clicked at an empty area, panels and keys would work on nothing.
TEST_F(Studies, TheFirstImageIsActiveAndLaterOnesLeaveTheUserWhereHeIs)
{
    Grid().SetLayout(2, 2);
    const auto activate = [](int area) {
        GetGUIManager()->SetActiveViewPort(Grid().GetSeriesArea(area)->GetViewPort(0));
    };
    // Does by hand and at once what the loader does in the background: the request is registered
    // first, then its one file is loaded for it.
    const auto load = [&](int study) {
        const QString file = MakeImage(study, 1);
        const auto action = TLoadAction::CreateForFiles({file});
        GetLoadActions().Add(action);
        m_container->GetDataLoader().LoadNow({.fileName = file, .action = action, .loaded = true});
    };
    activate(2);
    // The user has clicked at area 2, but the first image goes to area 0 and has to take the
    // activity along.
    load(1);
    ASSERT_TRUE(Grid().GetSeriesArea(0)->GetConnection());
    EXPECT_EQ(GetGUIManager()->GetActiveSeriesArea(), Grid().GetSeriesArea(0));
    // Divided again now that an image is open, so this division counts as made for the images on
    // the screen and mustn't be changed by the next one. That goes to area 1 while area 3 stays
    // active.
    Grid().SetLayout(2, 2);
    activate(3);
    load(2);
    ASSERT_EQ(Grid().GetSeriesAreaCount(), 4) << "the user has divided the window for these images";
    ASSERT_TRUE(Grid().GetSeriesArea(1)->GetConnection());
    EXPECT_EQ(GetGUIManager()->GetActiveSeriesArea(), Grid().GetSeriesArea(3));
}

TEST_F(Studies, AClosedSeriesDoesNotComeBackWhileItLoads)
{
    QStringList files;
    for (int i = 1; i <= 5; ++i)
        files << MakeImage(1, i) << MakeImage(2, i);
    const auto action = TLoadAction::CreateForFiles(files);
    GetLoadActions().Add(action);
    IDataLoader& loader = m_container->GetDataLoader();
    // The files alternate: 1.1, 2.1, 1.2, 2.2, 1.3 and so on. The first series is closed after the
    // fourth, so 1.3, 1.4 and 1.5 must be turned away although their request is still running, and
    // the other series goes on to 2.5.
    for (int i = 0; i < 10; ++i) {
        loader.LoadNow({.fileName = files[i], .action = action, .loaded = true});
        if (i == 3)
            CloseSeries(m_container->GetPatientsList()
                            .FindInstance(GetIDService().GetInstanceKey("1.1"))
                            ->GetSeries(),
                nullptr);
    }
    EXPECT_EQ(m_arrived.join(' ').toStdString(), "1.1 2.1 1.2 2.2 2.3 2.4 2.5");
    // Images that were turned away count as dealt with. Otherwise the request would wait for them
    // for good.
    EXPECT_TRUE(GetLoadActions().GetAll().empty()) << "the request is done";
}

TEST_F(Studies, WhatIsAskedForLastComesFirstAndStaysInFront)
{
    for (int i = 1; i <= 5; ++i)
        Store(MakeImage(1, i));
    TStudyTree tree;
    AddStored(tree, 1);
    LoadStudies(tree, {.onlyFreeAreas = true}); // at most one can be read before the main thread waits
    OpenFiles({PydicomFile("CT_small.dcm")});
    ASSERT_TRUE(WaitFor([&] { return m_arrived.size() == 6 && GetLoadActions().GetAll().empty(); }));
    // When the file is asked for, no more than 1.1 can have been read. The first two arrivals are
    // therefore that file and 1.1, in either order, and 1.2 must come behind them.
    EXPECT_FALSE(m_arrived.mid(0, 2).contains("1.2")) << m_arrived.join(' ').toStdString();
    EXPECT_EQ(Shown(0)->GetDataItem()->GetPatientID(), "1CT1");
}

TEST_F(Studies, StoredSeriesHaveAThumbnailOfAnImageThatIsThere)
{
    const TUIDSet first = Store(MakeImage(1, 1));
    const QString thumbnail = first.smallPicPath;
    const auto picture = [&] { return QImage(thumbnail); };
    // Thumbnails are drawn in the background, after Store() has returned.
    ASSERT_TRUE(WaitFor([&] { return !picture().isNull(); }));
    const QImage before = picture();
    EXPECT_EQ(before.size(), QSize(150, 150));

    Store(MakeImage(1, 2));
    GetDataBase()->DeleteInstance({.sopInstanceUID = "1.1"}, true);
    ASSERT_TRUE(WaitFor([&] { return !picture().isNull(); }));
    // The wait above can't tell the old picture from a new one, so the comparison has to. It works
    // because the pixels of 1.1 and 1.2 differ; with 1.1 and 1.3 both pictures would look the
    // same.
    EXPECT_NE(picture(), before) << "it shows a deleted image";
    GetDataBase()->DeleteSeries({.seriesInstanceUID = "1.0"}, true);
    EXPECT_FALSE(QFile::exists(thumbnail));

    // Pixels that nobody can decode
    TDicomObject image;
    image.LoadFromFile(MakeImage(2, 1), {.loadPixelData = true});
    // The pixels were written for another depth, so they no longer fit the header. No thumbnail
    // may come of it, but the queue has to get past the image and become idle.
    image.Data().SetInt(tag::BitsAllocated, 32);
    image.SaveToFile(m_folder.filePath("odd.dcm"));
    const TUIDSet odd = Store(m_folder.filePath("odd.dcm"));
    ASSERT_TRUE(WaitFor([] { return FindService<TThumbnails>()->IsIdle(); }));
    EXPECT_FALSE(QFile::exists(odd.smallPicPath));

    // The image is deleted while the thumbnail waits to be drawn.
    const auto thumbnails = FindService<TThumbnails>();
    const QString deleted = MakeImage(3, 1);
    const QString left = MakeImage(3, 2);
    const auto nameOf = [&](int i) { return m_folder.filePath(QStringLiteral("thumbnail%1").arg(i)); };
    // Nineteen drawings go ahead, to keep the queue occupied until the file is gone. Then two
    // requests have the same target: the first has lost its image, so the second must be carried
    // out and not be dropped as a repetition.
    for (int i = 1; i < 20; ++i)
        thumbnails->MakeFile(left, nameOf(i));
    thumbnails->MakeFile(deleted, nameOf(0));
    QFile::remove(deleted);
    thumbnails->MakeFile(left, nameOf(0));
    ASSERT_TRUE(WaitFor([&] { return thumbnails->IsIdle(); }));
    EXPECT_TRUE(QFile::exists(nameOf(0)));

    // The folder has one of another series under the name, as after a backup was restored.
    ASSERT_TRUE(QFile::copy(nameOf(0), nameOf(20)));
    // An existing file isn't enough to skip the drawing. Here it names series 3.0, while the image
    // belongs to 4.0, and the series noted in the picture tells the difference.
    thumbnails->MakeFile(MakeImage(4, 1), nameOf(20));
    ASSERT_TRUE(WaitFor([&] { return thumbnails->IsIdle(); }));
    EXPECT_NE(QImage(nameOf(20)).text(kThumbnailSeries), QImage(nameOf(0)).text(kThumbnailSeries));
}

TEST_F(Studies, UnsavedImagesStayUntilTheyAreStoredOrGivenUp)
{
    const auto count = [&] { return m_container->GetUnsavedInstances().size(); };
    OpenFiles({MakeImage(1, 1), MakeImage(2, 1), PydicomFile("CT_small.dcm")});
    ASSERT_TRUE(WaitFor([&] { return count() == 3 && GetLoadActions().GetAll().empty(); }));
    const int jane = GetIDService().GetPatientKey({{"7", "Doe^Jane"}});

    // Cancelling keeps the images of both studies, and the third one of another patient anyway.
    AnswerNextQuestion(false);
    ClosePatient(jane, nullptr);
    EXPECT_EQ(count(), 3u) << "cancelled";

    // The picture folder can't be written.
    const QString pictures = QDir::cleanPath(GetApplication()->GetPicDir());
    const QString aside = pictures + ".aside";
    // A file under the name of the picture folder makes storing fail, even for an administrator
    // whom missing rights wouldn't stop.
    ASSERT_TRUE(QDir().mkpath(pictures) && QDir().rename(pictures, aside));
    QFile(pictures).open(QFile::WriteOnly);
    {
        const TMessageAnswers answers;
        // The user agrees to store, but it can't be done. One message has to name the file, and
        // closing is called off so that nothing is lost.
        AnswerNextQuestion(true);
        GetViewerWindows()->GetWindow(0)->Close();
        EXPECT_EQ(answers.Texts().size(), 1);
        EXPECT_TRUE(answers.Texts().join(' ').contains("1_1.dcm")) << answers.Texts().join(' ').toStdString();
    }
    EXPECT_EQ(count(), 3u);
    EXPECT_EQ(GetViewerWindows()->GetCount(), 1) << "the window stays open";
    QFile::remove(pictures);
    ASSERT_TRUE(QDir().rename(aside, pictures));

    // Now that the folder is back the same answer succeeds. Two of the three images belong to the
    // patient who is closed, which leaves one.
    AnswerNextQuestion(true);
    ClosePatient(jane, nullptr);
    EXPECT_EQ(count(), 1u) << "another patient's image isn't touched";
    EXPECT_TRUE(GetDataBase()->StudyExists({.studyInstanceUID = "1"}));
    EXPECT_TRUE(GetDataBase()->StudyExists({.studyInstanceUID = "2"}));

    // Accepting with nothing ticked gives the images up: they close without being stored.
    AnswerNextQuestion(true, false);
    CloseAllPatients(nullptr);
    EXPECT_EQ(count(), 0u);
}

TEST_F(Studies, WhatIsStillBeingOpenedIsStoredWithTheOthers)
{
    const QStringList files{MakeImage(1, 1), MakeImage(1, 2), MakeImage(1, 3)};
    const auto action = TLoadAction::CreateForFiles(files);
    GetLoadActions().Add(action);
    // The request names three files but only the first has been loaded when the question appears.
    // The second comes while the dialog is open and the third after 100 ms, so closing has to wait
    // for the request and take those two along.
    const auto load = [&](int i) {
        m_container->GetDataLoader().LoadNow(
            {.fileName = files[i], .action = action, .options = DataItemOption::OpenedFile});
    };
    load(0);
    AnswerNextQuestion(true);
    QTimer::singleShot(0, [&] { load(1); });
    QTimer::singleShot(100, [&] { load(2); }); // from a slow disc
    ClosePatient(GetIDService().GetPatientKey({{"7", "Doe^Jane"}}), nullptr);
    int stored = 0;
    GetDataBase()->ForEachImage({.studyInstanceUID = "1"}, [&](auto...) { ++stored; });
    EXPECT_EQ(stored, 3);
    EXPECT_TRUE(m_container->GetUnsavedInstances().empty());
}

TEST_F(Studies, WhatTheUserHasSavedIsStoredBeforeItCloses)
{
    QStringList files;
    for (int i = 1; i <= 10; ++i)
        files << MakeImage(1, i);
    OpenFiles(files);
    ASSERT_TRUE(WaitFor([] { return GetLoadActions().GetAll().empty(); }));
    GetPluginManager()->FindCommand("actSaveAll")->run({.window = *GetViewerWindows()->GetWindow(0)});
    // Closing follows right after the command, while some of the ten images may still be on their
    // way to the database. They no longer count as unsaved, so there is no question, but closing
    // must not cut them off.
    EXPECT_FALSE(AsksBeforeClosing());
    int stored = 0;
    GetDataBase()->ForEachImage({.studyInstanceUID = "1"}, [&](auto...) { ++stored; });
    EXPECT_EQ(stored, files.size());
}

// Else they would go to the patient before, or to an old study.
TEST_F(Studies, NewImagesGoToTheNewestStudyThatWasOpenedLast)
{
    struct Case
    {
        const char* name;
        QList<int> studies; // in the order of their series
        bool closesLoaded;
        const char* current;
    };
    // The cases build on one another, as each starts with what the one before has left open: study
    // 2 takes the place of 1, then 1 and 3 take the place of 2, and then 2 comes beside them. The
    // last is older than 3, so 3 stays the current one.
    const Case kCases[] = {
        {"the first one", {1}, true, "1"},
        {"in place of the former", {2}, true, "2"},
        {"a newer one beside it", {1, 3}, true, "3"},
        {"to compare", {2}, false, "3"},
    };
    // Study 1 gets the date 20210110, 2 gets 20220110 and 3 gets 20230110, so the higher number is
    // the newer study.
    for (const int study : {1, 2, 3})
        Store(MakeImage(study, 1, QString::number(20200110 + 10000 * study)));
    const auto open = [&](const QList<int>& studies, bool closesLoaded) {
        m_arrived.clear();
        TStudyTree tree;
        for (const int study : studies)
            AddStored(tree, study);
        TWindowWish wish(*GetViewerWindows()->GetWindow(0), nullptr, closesLoaded);
        // Gather() only collects. End() is what opens the studies, after a question to the user
        // where one is needed, and returns false when that is cancelled.
        wish.Gather(tree);
        EXPECT_TRUE(wish.End());
        EXPECT_TRUE(WaitFor([&] { return m_arrived.size() == studies.size(); }));
        return GetIDService().GetStudyUID(m_container->GetCurrentStudyKey());
    };
    for (const Case& c : kCases)
        EXPECT_EQ(open(c.studies, c.closesLoaded), c.current) << c.name;
    // Closing leaves the current study as it is. The older study 2 takes over only because no
    // image is open any more that it could be compared with.
    CloseAllPatients(nullptr);
    EXPECT_EQ(GetIDService().GetStudyUID(m_container->GetCurrentStudyKey()), "3");
    EXPECT_EQ(open({2}, false), "2") << "nothing was left to compare it with";
}

TEST_F(Studies, WhatIsDrawnOnImagesOfADiscIsAskedAbout)
{
    // The disc brings along what was drawn before it was written.
    QFile companion(m_folder.filePath("M_1.dcm"));
    // The drawings of 1_1.dcm are looked for beside it under a name whose first letter is M. This
    // one holds a distance from (9, 9) to (40, 9); the second image has none.
    ASSERT_TRUE(companion.open(QIODevice::WriteOnly));
    companion.write("[Object#000]\nClassname=TKVUDistance\nPoint#000.X=9\nPoint#000.Y=9\nPoint#001.X=40\n"
                    "Point#001.Y=9\n");
    companion.close();
    // The undrawn pass comes first, as it ends with the images closed and the next pass opens them
    // again. Drawings that the disc itself holds are no reason to ask, but a change made here is,
    // and after the declined question the images are still open for the last part.
    for (const bool isDrawnOn : {false, true}) {
        for (int i = 1; i <= 2; ++i)
            m_container->GetDataLoader().LoadNow(
                {.fileName = MakeImage(1, i), .options = DataItemOption::FromMedium});
        ASSERT_TRUE(WaitFor([] { return Shown(0) != nullptr; }));
        EXPECT_FALSE(FindMeasurements(*Shown(0))->GetValues().graphics.empty());
        if (isDrawnOn)
            EditValues(*FindMeasurements(*Shown(0)), nullptr,
                [](MeasurementValues& values) { values.calibration = 0.5; });
        EXPECT_EQ(AsksBeforeClosing(), isDrawnOn);
    }
    AnswerNextQuestion(true);
    GetViewerWindows()->GetWindow(0)->Close();
    int stored = 0;
    GetDataBase()->ForEachImage({.studyInstanceUID = "1"}, [&](auto...) { ++stored; });
    EXPECT_EQ(stored, 2) << "the whole series";
}

// The patient list would show the study, with a part of its images.
TEST_F(Studies, ASeriesOfADiscIsAskedAboutWhenOneOfItsImagesIsStored)
{
    for (int i = 1; i <= 3; ++i)
        m_container->GetDataLoader().LoadNow(
            {.fileName = MakeImage(1, i), .options = DataItemOption::FromMedium});
    ASSERT_TRUE(WaitFor([] { return Shown(0) != nullptr; }));
    // Stores one image of three. The other two would have gone without a question as long as the
    // series was merely looked at; now they must be offered and stored too.
    GetPluginManager()
        ->FindCommand("actSaveFocused")
        ->run({.window = *GetViewerWindows()->GetWindow(0), .view = Shown(0)});
    EXPECT_TRUE(AsksBeforeClosing());
    AnswerNextQuestion(true);
    GetViewerWindows()->GetWindow(0)->Close();
    int stored = 0;
    GetDataBase()->ForEachImage({.studyInstanceUID = "1"}, [&](auto...) { ++stored; });
    EXPECT_EQ(stored, 3);
}

TEST_F(Studies, AStoredImageOpenedByItsFileKeepsMeasurements)
{
    const QString stored = Store(MakeImage(1, 1)).storagePath;
    // Each pass checks what the one before has left: the first finds 0 and sets 0.5, the second
    // finds 0.5 and sets 0.25, the third finds 0.25. There is never a question, since the drawings
    // are kept with the stored image, so AsksBeforeClosing() really closes it and the next pass
    // reads it anew.
    for (const double calibration : {0.0, 0.5, 0.25}) {
        OpenFiles({stored});
        ASSERT_TRUE(WaitFor([] { return Shown(0) != nullptr; }));
        const auto measurements = FindMeasurements(*Shown(0));
        EXPECT_EQ(measurements->GetValues().calibration, calibration);
        EditValues(*measurements, nullptr,
            [=](MeasurementValues& values) { values.calibration = calibration == 0 ? 0.5 : 0.25; });
        EXPECT_FALSE(AsksBeforeClosing());
    }
}

TEST_F(Studies, OnlyWhatNoDatabaseHasIsAskedAbout)
{
    const QString original = MakeImage(1, 1);
    const QString stored = Store(original).storagePath;
    const QString link = m_folder.filePath("link.dcm");
    const QString folder = m_folder.filePath("pictures");
    // Two ways to the same stored file, one by a link to the file and one by a link to its folder.
    // Neither path equals the stored one as text.
    ASSERT_TRUE(QFile::link(stored, link) && QFile::link(QFileInfo(stored).path(), folder));
    const QString changed = m_folder.filePath("changed.dcm");
    TDicomObject image;
    image.LoadFromFile(original, {.loadPixelData = true});
    image.Data().SetString(tag::WindowCenter, "777");
    const QString windowed = m_folder.filePath("windowed.dcm");
    image.SaveToFile(windowed);
    // Goes on from the windowed copy, so this file has the other window too. What makes it count
    // as changed is the description.
    image.Data().SetString(tag::SeriesDescription, "changed");
    image.SaveToFile(changed);

    const struct
    {
        const char* name;
        QString file;
        bool isDrawnOn;
        bool isAskedAbout;
    } cases[] = {
        {"a link to the stored file", link, true, false},
        {"the stored file in a linked folder", folder + '/' + QFileInfo(stored).fileName(), false, false},
        {"a copy of a stored image", original, false, false},
        {"a copy with another window", windowed, false, false},
        {"a copy that has drawings of its own", original, true, true},
        {"another content under the same UID", changed, false, true},
        {"a new image", MakeImage(1, 2), false, true},
    };
    for (const auto& [name, file, isDrawnOn, isAskedAbout] : cases) {
        SCOPED_TRACE(name);
        OpenFiles({file});
        ASSERT_TRUE(WaitFor([] { return Shown(0) != nullptr && GetLoadActions().GetAll().empty(); }));
        if (isDrawnOn)
            EditValues(*FindMeasurements(*Shown(0)), nullptr,
                [](MeasurementValues& values) { values.calibration = 0.5; });
        EXPECT_EQ(AsksBeforeClosing(), isAskedAbout);
        if (!isAskedAbout)
            continue;
        // AsksBeforeClosing() has declined the question, so the image is still open. It is given
        // up here to leave the next case an empty window.
        AnswerNextQuestion(true, false);
        CloseAllPatients(nullptr);
    }
    OpenFiles({stored});
    ASSERT_TRUE(WaitFor([] { return Shown(0) != nullptr; }));
    // The first case drew on the image through the link, and that had to be kept for the stored
    // file without a question.
    EXPECT_EQ(FindMeasurements(*Shown(0))->GetValues().calibration, 0.5) << "drawn on by way of the link";
    EXPECT_FALSE(AsksBeforeClosing());
}

// Whoever only looks at a disc or a folder of somebody else would fill the database with it.
TEST_F(Studies, OpenedFilesAreOnlyTickedWhenTheyWouldBeLost)
{
    const QString gone = MakeImage(1, 3);
    OpenFiles({MakeImage(1, 1), MakeImage(1, 2), gone});
    ASSERT_TRUE(WaitFor(
        [&] { return m_arrived.size() == 3 && Shown(0) != nullptr && GetLoadActions().GetAll().empty(); }));
    const auto findTicks = [] {
        std::map<int, int> ticks; // how many images are ticked, how many aren't
        // The lambda may refer to the local map because CloseAllPatients() doesn't return before
        // the dialog has been declined. That also leaves the images open, so the ticks can be
        // compared again later.
        QTimer::singleShot(0, [&] {
            auto* dialog = qobject_cast<TUnsavedDataDialog*>(QApplication::activeModalWidget());
            ASSERT_TRUE(dialog);
            const auto* list = dialog->findChild<QTreeWidget*>();
            for (int i = 0; i < list->topLevelItemCount(); ++i)
                ++ticks[list->topLevelItem(i)->checkState(0)];
            dialog->reject();
        });
        CloseAllPatients(nullptr);
        return ticks;
    };
    EXPECT_EQ(findTicks(), (std::map<int, int>{{Qt::Unchecked, 3}}));
    // The image that is drawn on must not be the one whose file is removed, or the two reasons for
    // a tick would fall on one image and the count below would be 1.
    ASSERT_TRUE(Shown(0) && Shown(0)->GetDataItem()->GetFileName() != gone);
    EditValues(
        *FindMeasurements(*Shown(0)), nullptr, [](MeasurementValues& values) { values.calibration = 0.5; });
    ASSERT_TRUE(QFile::remove(gone));
    // One is ticked for its drawing, one because its file no longer exists, and the third can
    // still be opened from the disc.
    EXPECT_EQ(findTicks(), (std::map<int, int>{{Qt::Unchecked, 1}, {Qt::Checked, 2}}));
    AnswerNextQuestion(true, false);
    CloseAllPatients(nullptr);
}

TEST_F(Studies, ImagesThatStayOpenBecauseOfAnotherKeepWhatIsDrawnLater)
{
    // A picture without patient data can't be stored, so it keeps the window from closing. The
    // other image is stored in the same go but stays open along with it.
    const QString picture = m_folder.filePath("nobody.jpg");
    QImage colours(64, 64, QImage::Format_RGB32);
    colours.fill(Qt::blue);
    ASSERT_TRUE(colours.save(picture));
    for (const QString& file : {picture, MakeImage(1, 1)}) {
        OpenFiles({file});
        ASSERT_TRUE(WaitFor([] { return GetLoadActions().GetAll().empty(); }));
    }
    {
        const TMessageAnswers answers;
        AnswerNextQuestion(true);
        CloseAllPatients(nullptr);
        EXPECT_EQ(answers.Texts().size(), 1) << "a picture without a patient";
    }
    EXPECT_EQ(m_container->GetUnsavedInstances().size(), 1u);
    const auto shown = [] { return FindViewItemBySOPInstanceUID("1.1"); };
    ASSERT_TRUE(WaitFor([&] { return shown() && GetLoadActions().GetAll().empty(); }));
    // The image is in the database by now and isn't asked about any more. What is drawn from here
    // on must therefore be kept without the user ticking anything.
    EditValues(
        *FindMeasurements(*shown()), nullptr, [](MeasurementValues& values) { values.calibration = 0.5; });
    AnswerNextQuestion(true, false);
    CloseAllPatients(nullptr);

    // Read from the database, since the drawing has to be found by someone who opens the study
    // later and not just in memory.
    TStudyTree tree;
    AddStored(tree, 1);
    LoadStudies(tree);
    ASSERT_TRUE(WaitFor([&] { return shown() != nullptr; }));
    EXPECT_EQ(FindMeasurements(*shown())->GetValues().calibration, 0.5);
}

TEST_F(Studies, AnotherPatientTakesNoDrawingsAway)
{
    Store(MakeImage(2, 1));
    // Files that were merely opened make way for another patient without a question. With a
    // drawing there is one, and cancelling it must call off the opening as well, so End() returns
    // false and both images stay.
    for (const bool isDrawnOn : {true, false}) {
        SCOPED_TRACE(isDrawnOn);
        OpenFiles({MakeImage(1, 1), MakeImage(1, 2)});
        ASSERT_TRUE(WaitFor([&] { return Shown(0) != nullptr && GetLoadActions().GetAll().empty(); }));
        if (isDrawnOn)
            EditValues(*FindMeasurements(*Shown(0)), nullptr,
                [](MeasurementValues& values) { values.calibration = 0.5; });
        TStudyTree tree;
        AddStored(tree, 2);
        TWindowWish wish(*GetViewerWindows()->GetWindow(0), nullptr, true);
        wish.Gather(tree);
        // Queued only where a question is expected, as the answer fails the test when it finds no
        // dialog.
        if (isDrawnOn)
            AnswerNextQuestion(false);
        EXPECT_EQ(wish.End(), !isDrawnOn);
        if (isDrawnOn) {
            EXPECT_EQ(m_container->GetUnsavedInstances().size(), 2u) << "cancelled";
            AnswerNextQuestion(true, false);
            CloseAllPatients(nullptr);
        }
    }
}

TEST_F(Studies, RetrievesCloseNeitherWhatIsDrawnMeanwhileNorWhatIsAskedForLater)
{
    OpenFiles({MakeImage(1, 1)});
    ASSERT_TRUE(WaitFor([&] { return Shown(0) != nullptr && GetLoadActions().GetAll().empty(); }));
    const auto ask = [] {
        return std::make_unique<TWindowWish>(*GetViewerWindows()->GetWindow(0), nullptr, true);
    };
    // Adds a request to a wish and returns nothing when the wish takes no more. No image of the
    // studies 11 to 13 comes in this test: TellFirstItem() plays the arrival, with the image that
    // is open anyway.
    const auto retrieve = [](IViewerWish& wish, int study) {
        const auto request = TLoadAction::CreateForStudy(study);
        return wish.Add(request) ? request : nullptr;
    };
    // Both wishes are made before anything is drawn, so neither had a reason to ask about the open
    // image.
    const auto first = ask();
    const auto second = ask();
    const auto earlier = retrieve(*first, 11);
    const auto later = retrieve(*second, 12);
    EditValues(
        *FindMeasurements(*Shown(0)), nullptr, [](MeasurementValues& values) { values.calibration = 0.5; });
    const auto item = Shown(0)->GetDataItem();

    // The first image of a retrieve would close what was loaded before. The drawing is newer than
    // the wish, so the image has to stay, and the request made later must not be stopped by the
    // earlier one.
    earlier->TellFirstItem(*item);
    EXPECT_EQ(m_container->GetUnsavedInstances().size(), 1u) << "drawn on since the user was asked";
    EXPECT_FALSE(later->GetStopped());
    later->TellFirstItem(*item);
    // The other way round the later wish wins: once its first image is there, the earlier request
    // is stopped and its wish accepts no further study.
    EXPECT_TRUE(earlier->GetStopped());
    EXPECT_FALSE(retrieve(*first, 13)) << "its next study would stand among the images of the second one";

    AnswerNextQuestion(true, false);
    CloseAllPatients(nullptr);
}

// Each study of a retrieve has its turn when the one before has come.
TEST_F(Studies, WhatComesLateOfARetrieveLeavesTheUserWithWhatHeHasOpenedSince)
{
    Store(MakeImage(3, 1));
    for (const bool closesLoaded : {false, true}) {
        SCOPED_TRACE(closesLoaded);
        const auto load = [&](TWindowWish& wish, const QString& file) {
            const auto request = TLoadAction::CreateForFiles({file});
            if (wish.Add(request))
                m_container->GetDataLoader().Load({.fileName = file, .action = request, .loaded = true});
        };
        const auto isIdle = [] {
            return std::ranges::none_of(GetLoadActions().GetAll(), &TLoadAction::IsPending);
        };
        // Both wishes are made before the user opens the file, one for images that come from a
        // node and one for the database. What they bring after that is late and has to go behind
        // the file, whether or not they were allowed to close what was loaded.
        TWindowWish node(*GetViewerWindows()->GetWindow(0), nullptr, closesLoaded);
        TWindowWish database(*GetViewerWindows()->GetWindow(0), nullptr, closesLoaded);
        load(node, MakeImage(1, 1));
        ASSERT_TRUE(WaitFor([&] { return Shown(0) && isIdle(); }));

        OpenFiles({PydicomFile("CT_small.dcm")});
        const auto isInFront = [] { return Shown(0) && Shown(0)->GetDataItem()->GetPatientID() == "1CT1"; };
        ASSERT_TRUE(WaitFor([&] { return isInFront() && isIdle(); }));
        load(node, MakeImage(2, 1));
        TStudyTree tree;
        AddStored(tree, 3);
        database.Gather(tree);
        EXPECT_TRUE(database.End());
        // Waits for both late images before looking at the front, since before their arrival the
        // check would prove nothing.
        ASSERT_TRUE(
            WaitFor([&] { return m_arrived.contains("2.1") && m_arrived.contains("3.1") && isIdle(); }));
        EXPECT_TRUE(isInFront());
        m_arrived.clear();
        AnswerNextQuestion(true, false);
        CloseAllPatients(nullptr);
    }
}

TEST_F(Studies, RetrievesLeaveWhatIsOpenedMeanwhileInAnotherWindow)
{
    Store(MakeImage(3, 1));
    const auto shown = [](IViewerWindow& window) {
        const auto view = window.GetSeriesGrid().GetSeriesArea(0)->GetViewPort(0)->GetViewItem();
        return view ? view->GetDataItem()->GetPatientID() : QString();
    };
    // The wish can be fulfilled in two ways, by collecting stored studies or by a request whose
    // images arrive one by one. Both must behave alike towards the second window.
    for (const bool isGathered : {false, true}) {
        SCOPED_TRACE(isGathered);
        OpenFiles({PydicomFile("MR_small.dcm")});
        ASSERT_TRUE(WaitFor([&] { return Shown(0) && GetLoadActions().GetAll().empty(); }));
        IViewerWindow& first = *GetViewerWindows()->GetWindow(0);
        TWindowWish node(first, nullptr, true);
        IViewerWindow& second = GetViewerWindows()->CreateViewerWindow();
        second.Show();
        // Opened after the wish was made, and in another window. The wish may replace the patient
        // of the first window but has to leave this one alone, so two patients remain.
        OpenFiles({PydicomFile("CT_small.dcm")}, &second);
        ASSERT_TRUE(WaitFor([&] { return shown(second) == "1CT1"; }));

        if (isGathered) {
            TStudyTree tree;
            AddStored(tree, 3);
            node.Gather(tree);
            EXPECT_TRUE(node.End());
        } else {
            const QString file = MakeImage(2, 1);
            const auto request = TLoadAction::CreateForFiles({file});
            ASSERT_TRUE(node.Add(request));
            m_container->GetDataLoader().Load({.fileName = file, .action = request, .loaded = true});
        }
        EXPECT_TRUE(WaitFor([&] { return shown(first) == "7"; }));
        EXPECT_EQ(shown(second), "1CT1");
        EXPECT_EQ(m_container->GetPatientsList().GetCount(), 2) << "the former one has gone";
        second.Close();
        // A closed window is deleted by a posted event that waits for the outer event loop.
        // Sending it here gets rid of the window before the next pass counts patients and windows.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        m_container->GetPatientsList().ClearAll();
    }
}

TEST_F(Studies, ThePatientListClosesAfterOpeningUnlessTheUserIsSearching)
{
    Store(MakeImage(1, 1));
    const auto lists = RequireService<IPatientLists>("IPatientLists");
    lists->ShowAndSearch(*GetViewerWindows()->GetWindow(0));
    const auto windows = QApplication::topLevelWidgets();
    // The patient list is a window of its own, so it is looked for among the top-level widgets by
    // its type.
    const auto form = std::ranges::find_if(
        windows, [](const QWidget* window) { return qobject_cast<const TQueryDlgForm*>(window); });
    ASSERT_NE(form, windows.end());
    auto* tabs = (*form)->findChild<QTabBar*>();
    const auto all = (*form)->findChildren<TDataSelector*>();
    auto* list = *std::ranges::find_if(all, &QWidget::isVisible);
    // The pass in which the user is searching comes first, because the list stays visible then and
    // can be used again. In the second pass it has to hide itself once the study is opened.
    for (const bool isSearching : {true, false}) {
        SCOPED_TRACE(isSearching);
        tabs->setCurrentIndex(0);
        ASSERT_TRUE(
            WaitFor([&] { return !list->GetRows().IsSearching() && list->GetRows().GetTopRowCount() == 1; }));
        auto* rows = list->findChild<QAbstractItemView*>();
        rows->setFocus();
        rows->selectAll();
        list->MoveSelected();
        if (isSearching)
            tabs->setCurrentIndex(1); // on another station
        ASSERT_TRUE(WaitFor([&] { return !list->GetRows().IsRetrieving(); }));
        // The retrieve has ended, but hiding may still wait in the event queue.
        QApplication::processEvents();
        EXPECT_EQ((*form)->isVisible(), isSearching);
    }
}

TEST_F(Studies, ASearchThatFindsNobodyLeavesTheUserInHisField)
{
    RequireService<IPatientLists>("IPatientLists")->ShowAndSearch(*GetViewerWindows()->GetWindow(0));
    const auto windows = QApplication::topLevelWidgets();
    const auto form = std::ranges::find_if(
        windows, [](const QWidget* window) { return qobject_cast<const TQueryDlgForm*>(window); });
    ASSERT_NE(form, windows.end());
    const auto fields = (*form)->findChildren<QLineEdit*>();
    const auto id = std::ranges::find_if(fields, [](const QLineEdit* field) {
        return field->isVisible() && field->toolTip() == Text(text::WithoutIDHint);
    });
    ASSERT_NE(id, fields.end());
    ASSERT_TRUE(WaitFor([&] { return (*form)->isActiveWindow(); }));
    // The field that has the focus when the list opens is the one for the last name.
    auto* const lastName = qobject_cast<QLineEdit*>((*form)->focusWidget());
    ASSERT_TRUE(lastName);
    // Without a name the user has searched by ID and gets back to the ID field. With a name the
    // focus must go to the name, although Enter was pressed in the ID field both times.
    for (const char* name : {"", "Nobody"}) {
        lastName->setText(name);
        (*id)->setFocus();
        (*id)->setText("nobody");
        QKeyEvent enter(QEvent::KeyPress, Qt::Key_Return, Qt::NoModifier);
        QApplication::sendEvent(*id, &enter);
        // The field gives the focus away when the search begins. Without this check, the one after
        // it could be met by a focus that has not moved at all.
        EXPECT_FALSE((*id)->hasFocus());
        const QLineEdit* const next = *name ? lastName : *id; // who began with a name types the next one
        EXPECT_TRUE(WaitFor([&] { return next->hasFocus(); })) << name;
    }
    const auto lists = (*form)->findChildren<TDataSelector*>();
    for (const char* typed : {"Z", "*", "-"}) {
        // For these characters the key code of Qt equals the ASCII code, so the character serves
        // as both. The text that was in the name field is replaced and not continued, as the
        // comparison with the single character shows.
        QKeyEvent key(QEvent::KeyPress, *typed, Qt::ShiftModifier, typed);
        QApplication::sendEvent((*std::ranges::find_if(lists, &QWidget::isVisible))->focusProxy(), &key);
        EXPECT_EQ(lastName->text(), typed) << "typed in the list";
    }
}

TEST_F(Studies, AfterMidnightTheFieldsShowTheDayThatIsListed)
{
    const auto lists = RequireService<IPatientLists>("IPatientLists");
    lists->ShowAndSearch(*GetViewerWindows()->GetWindow(0));
    const auto windows = QApplication::topLevelWidgets();
    const auto form = std::ranges::find_if(
        windows, [](const QWidget* window) { return qobject_cast<const TQueryDlgForm*>(window); });
    ASSERT_NE(form, windows.end());
    const QDate today = QDate::currentDate();
    for (auto* choice : (*form)->findChildren<QComboBox*>())
        if (const int place = choice->findText(Text(text::Today)); place >= 0) {
            choice->setCurrentIndex(place);
            // QComboBox sends activated() for a choice of the user, not for setCurrentIndex(), so
            // the signal is sent by hand.
            Q_EMIT choice->activated(place);
        }
    lists->ShowAndSearch(*GetViewerWindows()->GetWindow(0));
    const auto dates = (*form)->findChildren<TDateField*>();
    const auto day = std::ranges::find(dates, today, &TDateField::GetDate);
    ASSERT_NE(day, dates.end());
    (*day)->SetDate(today.addDays(-1)); // as if it had been chosen then
    // Makes the list look again. The day has been set back to yesterday while the choice still
    // says today, as it would be after midnight, and the field must follow the choice.
    TellImagesChanged();
    EXPECT_TRUE(WaitFor([&] { return (*day)->GetDate() == QDate::currentDate(); }));
}

TEST_F(Studies, OpenedFilesAreStoredAsTheyWereThoughOthersHaveTakenTheirNames)
{
    const auto read = [](const QString& name) {
        QFile file(name);
        return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
    };
    const QString file = MakeImage(1, 1);
    TDicomObject image;
    image.LoadFromFile(file, {.loadPixelData = true});
    // Two windows in one value, separated by a backslash as DICOM has it. Showing the image picks
    // a window, which must not find its way into the stored file.
    image.Data().SetString(tag::WindowCenter, "600\\300");
    image.Data().SetString(tag::WindowWidth, "1600\\400");
    image.SaveToFile(file);
    const QByteArray content = read(file);
    OpenFiles({file});
    ASSERT_TRUE(WaitFor([] { return Shown(0) && Shown(0)->IsUpToDate(); }));
    ASSERT_TRUE(WaitFor([] { return Shown(0)->GetDataItem()->UserValue().has_value(); })) << "its window";

    // The path now leads to an image of study 2. Storing must use what was read when the file was
    // opened, or study 2 would turn up in the database.
    ASSERT_TRUE(QFile::remove(file) && QFile::copy(MakeImage(2, 1), file));
    AnswerNextQuestion(true);
    CloseAllPatients(nullptr);
    EXPECT_TRUE(m_container->GetUnsavedInstances().empty());
    EXPECT_FALSE(GetDataBase()->StudyExists({.studyInstanceUID = "2"}));
    // The second image is stored to learn where the first one lies: the two paths differ in their
    // last digit, so replacing it by 1 gives the first. That file must have the same bytes as the
    // one that was opened.
    const QString next = Store(MakeImage(1, 2)).storagePath;
    EXPECT_TRUE(read(next.chopped(1) + '1') == content);
}

TEST_F(Studies, StoredImagesOpenAsTheyWereLeft)
{
    OpenFiles({MakeImage(1, 1)});
    ASSERT_TRUE(WaitFor([] { return Shown(0) && Shown(0)->IsUpToDate(); }));
    // Looks the setting up anew at each call, because the view after the study is loaded again is
    // another one.
    const auto setting = [] {
        return std::dynamic_pointer_cast<TLTransformationFS>(
            Shown(0)->FindFilterSetting(filterid::Transformation));
    };
    EditValues(*setting(), Shown(0).get(), [](TransformationValues& values) { values.zoomFactor = 3; });
    AnswerNextQuestion(true);
    CloseAllPatients(nullptr);
    ASSERT_FALSE(Shown(0));

    TStudyTree tree;
    AddStored(tree, 1);
    LoadStudies(tree);
    ASSERT_TRUE(WaitFor([] { return Shown(0) != nullptr; }));
    EXPECT_EQ(setting()->GetValues().zoomFactor, 3);
}

TEST_F(Studies, WhatIsDrawnStaysWithAnImageThatAnotherWorkstationCorrects)
{
    const QString stored = Store(MakeImage(1, 1)).storagePath;
    TStudyTree tree;
    AddStored(tree, 1);
    LoadStudies(tree);
    ASSERT_TRUE(WaitFor([] { return Shown(0) && Shown(0)->IsUpToDate(); }));
    // Rewrites the stored file behind the viewer's back, as another workstation would. The image
    // on the screen still has the former name when it is drawn on, and the drawing has to be found
    // again with the file that has the new one.
    TDicomObject image;
    image.LoadFromFile(stored, {.loadPixelData = true});
    image.Data().SetString(tag::PatientName, "Doe^Joanna");
    image.SaveToFile(stored);

    EditValues(
        *FindMeasurements(*Shown(0)), nullptr, [](MeasurementValues& values) { values.calibration = 0.5; });
    CloseAllPatients(nullptr);
    ASSERT_FALSE(Shown(0));
    LoadStudies(tree);
    ASSERT_TRUE(WaitFor([] { return Shown(0) != nullptr; }));
    EXPECT_EQ(FindMeasurements(*Shown(0))->GetValues().calibration, 0.5);
}

TEST_F(Studies, WhatArrivesOfAnOpenStudyFollowsUnlessTheUserHasClosedIt)
{
    Store(MakeImage(1, 1));
    Store(MakeImage(2, 1));
    TStudyTree tree;
    AddStored(tree, 1);
    AddStored(tree, 2);
    FollowLateImages(tree, ImageLevel::Study);
    LoadStudies(tree);
    ASSERT_TRUE(
        WaitFor([&] { return m_arrived.size() == 2 && Shown(0) && GetLoadActions().GetAll().empty(); }));
    const auto shown = Shown(0);
    const auto second = m_container->SelectInstances(
        [](const TInstance& image) { return image.GetDataItem()->GetStudyInstanceUID() == "2"; });
    m_container->RemoveSeries(second.front()->GetSeries());
    // The image of the closed series is stored first. If it were followed too, it would not come
    // after 1.2, so the last arrival and the count of three show that it was left out.
    Store(MakeImage(2, 2));
    Store(MakeImage(1, 2));
    EXPECT_TRUE(WaitFor([&] { return m_arrived.size() == 3; }));
    EXPECT_EQ(m_arrived.back(), "1.2");
    EXPECT_EQ(Shown(0), shown);
}

// The user has drawn on it, paged on, and made an image that isn't stored yet.
TEST_F(Studies, AnOpenStudyThatAnotherWorkstationCorrectsGetsItsNewNameAndStaysAsItIs)
{
    for (int number : {1, 2, 3})
        Store(MakeImage(1, number));
    TStudyTree tree;
    AddStored(tree, 1);
    const auto& path = tree.GetImages()[2].path; // this one is shown from its copy, as those on a share
    // The path object is shared with the tree, so LoadStudies() reads this image from the cache
    // while the database keeps the original place.
    path->SetFullImagePath(GetOfflineCache().AddFile(path->GetFullImagePath()));
    LoadStudies(tree);
    ASSERT_TRUE(WaitFor([&] { return m_arrived.size() == 3 && GetLoadActions().GetAll().empty(); }));
    // A scan lives in a file of its own until it is stored. The image 1.4 plays one here and is
    // the fourth image of the series.
    const QString own = NewUnsavedScan(GetApplication()->GetDatabaseFile());
    ASSERT_TRUE(QFile::copy(MakeImage(1, 4), own));
    m_container->GetDataLoader().LoadNow({.fileName = own, .options = DataItemOption::Scanned});
    Grid().GetSeriesArea(0)->ShowView(1);
    const auto shown = Shown(0);
    EditValues(
        *FindMeasurements(*shown), nullptr, [](MeasurementValues& values) { values.calibration = 0.5; });

    TDBPatient patient;
    patient.LoadByNameAndID("Doe^Jane", "7");
    TDBPatient corrected = patient;
    corrected.patientName = "Roe^Rita";
    const TMessageAnswers user;
    TCorrection().ChangePatient(patient, corrected);
    EXPECT_TRUE(WaitFor([&] { return !user.Texts().isEmpty(); }));
    EXPECT_TRUE(user.Texts()[0].contains("Roe, Rita (7)")) << user.Texts()[0].toStdString();
    EXPECT_EQ(Shown(0), shown);
    EXPECT_EQ(FindMeasurements(*shown)->GetValues().calibration, 0.5);
    const auto images = m_container->SelectInstances([](const TInstance&) { return true; });
    EXPECT_EQ(images.size(), 4U);
    for (const auto& image : images) {
        const auto item = Supports<IImageItem>(image->GetDataItem());
        EXPECT_EQ(DatasetOf(item.get())->GetString(tag::PatientName), "Roe^Rita");
        EXPECT_EQ(image->GetIdentifiers().GetPatientName(), "Roe^Rita");
        EXPECT_EQ(FindView(*image)->GetOwner(), Grid().GetSeriesArea(0));
        // The buffer is taken away and its owner dropped, so LoadBuffer() has to read the pixels
        // again. That fails if the correction has left the image with a path that no longer holds
        // its file.
        item->AdoptBuffer(0);
        item->LoadBuffer(0);
        EXPECT_EQ(item->GetAcquisitionStatus(0), TAcquisitionStatus::acqLoaded);
    }
    const auto first = Supports<IImageItem>(images[0]->GetDataItem());
    const auto second = Supports<IImageItem>(images[1]->GetDataItem());
    // Empties both images before each use, as memory pressure would. The volume and the picture
    // then have to load the pixels themselves.
    const auto forget = [&] {
        for (const auto& item : {first, second}) {
            item->AdoptBuffer(0);
            item->ClearBufferIntf(0);
        }
    };
    forget();
    const auto volume = BuildVolume(
        {{first, 0}, {second, 1}}, *first, {.first = 0, .last = 1, .sliceCount = 2}, [](double) {}, {});
    EXPECT_TRUE(volume->slices.back());
    forget();
    EXPECT_FALSE(MakePicture(FindView(*images[1]), {.width = 64, .height = 64}).isNull());
    TDicomObject unsaved;
    // The scan isn't in the database, so its own file must get the new name, or it would return
    // with the old one after a restart.
    unsaved.LoadFromFile(own);
    EXPECT_EQ(unsaved.Data().GetString(tag::PatientName), "Roe^Rita");
    // The former name is given back because the destructor deletes the patient by name and ID. The
    // record is read again first, so that the change starts from its present state.
    corrected.LoadByID(corrected.id);
    TCorrection().ChangePatient(corrected, patient);
}

// It was cut off at first. The screen has it from its copy, as those on a share.
TEST_F(Studies, AnOpenImageIsReadFromItsNewCopy)
{
    const QString whole = MakeImage(1, 1);
    const QString cut = m_folder.filePath("cut.dcm");
    // The last 1000 bytes are cut off, which leaves the header whole and the pixels incomplete.
    // The cache takes over this state, and the image is opened from there.
    ASSERT_TRUE(QFile::copy(whole, cut) && QFile::resize(cut, QFileInfo(cut).size() - 1000));
    const QString stored = Store(cut).storagePath;
    const QString copy = GetOfflineCache().AddFile(stored);
    m_container->GetDataLoader().LoadNow({.fileName = copy,
        .fullPath = std::make_shared<TFullPath>(QFileInfo(stored).fileName(), copy),
        .loaded = true});
    // The same UID with the full content replaces the stored file. The copy in the cache is
    // outdated from now on, and the open image has to turn to another file.
    Store(whole);
    TellImagesChanged();
    EXPECT_TRUE(WaitFor([&] {
        const auto images = m_container->SelectInstances([](const TInstance&) { return true; });
        return images.size() == 1 && images.front()->GetDataItem()->GetFileName() != copy;
    }));
    // The cache lies outside m_folder and would keep these copies for the tests that follow.
    QDir(GetApplication()->GetOfflineCacheDir()).removeRecursively();
}

TEST_F(Studies, AnOpenStudyThatAnotherWorkstationDeletesIsTold)
{
    Store(MakeImage(1, 1));
    TStudyTree tree;
    AddStored(tree, 1);
    FollowLateImages(tree, ImageLevel::Study);
    LoadStudies(tree);
    ASSERT_TRUE(WaitFor([] { return Shown(0) != nullptr; }));
    const TMessageAnswers user;
    ASSERT_GT(GetDataBase()->DeleteStudy({.studyInstanceUID = "1"}, true), 0);
    // The notice is repeated at each poll, so the test doesn't depend on which look at the
    // database finds the study gone.
    EXPECT_TRUE(WaitFor([&] {
        TellImagesChanged();
        return !user.Texts().isEmpty();
    }));
    EXPECT_TRUE(user.Texts().join(' ').contains("Doe, Jane (7)")) << user.Texts().join(' ').toStdString();
}

// The first image came under a patient without ID, and one of the others is shown from a copy of its share.
TEST_F(Studies, AnOpenStudyStaysWholeWhenAnotherWorkstationJoinsItsParts)
{
    Store(MakeImage(1, 1));
    QStringList files;
    for (const int number : {2, 3}) {
        const QString file = MakeImage(1, number);
        TDicomObject image;
        image.LoadFromFile(file, {.loadPixelData = true});
        image.Data().SetString(tag::PatientID, "");
        image.SaveToFile(file);
        files << Store(file).storagePath;
    }
    // Two patients have a study with the UID "1": ID 7 has image 1.1, the one without ID has 1.2
    // and 1.3. The identity picks the part, and the tree gets a single image of it by hand, as
    // AddStored() would bring all three.
    TDBStudy part;
    part.LoadByStudyInstanceUID("1", {}, {{"", "Doe^Jane"}});
    TSqlFilter filter;
    filter.Add(QStringLiteral("stud.id = %1"), part.id);
    const std::vector<FoundImage> images = FindImages(filter);
    TStudyTree tree;
    tree.Add(images[0].record, GetPaths().FindFullPath(images[0].file, true));
    FollowLateImages(tree, ImageLevel::Study);
    LoadStudies(tree);
    ASSERT_TRUE(WaitFor([&] { return m_arrived.size() == 1 && GetLoadActions().GetAll().empty(); }));
    const QString copy = GetOfflineCache().AddFile(files[1]);
    ASSERT_FALSE(copy.isEmpty());
    // The third image is shown from the cache while its full path names the stored file. The join
    // moves that file, so the viewer must not go by either path as it was.
    m_container->GetDataLoader().LoadNow(
        {.fileName = copy, .fullPath = GetPaths().FindFullPath(images[1].file, false), .loaded = true});
    ASSERT_EQ(m_arrived.size(), 2);
    const auto viewOf = [&](const char* uid) {
        const auto images = m_container->SelectInstances(
            [&](const TInstance& image) { return image.GetDataItem()->GetSOPInstanceUID() == uid; });
        return images.empty() ? nullptr : FindView(*images.front());
    };

    TDBPatient target;
    target.LoadByNameAndID("Doe^Jane", "7");
    const TMessageAnswers user;
    TCorrection().MoveStudy(part, target);
    EXPECT_FALSE(QFile::exists(files[0]));
    // The two open images stay where they are, and the third arrival is 1.1, which the target
    // patient had already.
    EXPECT_TRUE(WaitFor([&] { return m_arrived.size() == 3; }));
    EXPECT_EQ(m_arrived.back(), "1.1");
    for (const auto& image : m_container->SelectInstances([](const TInstance&) { return true; }))
        EXPECT_EQ(image->GetDataItem()->GetPatientID(), "7");

    for (const char* uid : {"1.2", "1.3"})
        EditValues(*FindMeasurements(*viewOf(uid)), nullptr,
            [](MeasurementValues& values) { values.calibration = 0.5; });
    CloseAllPatients(nullptr);
    TStudyTree joined;
    AddStored(joined, 1);
    LoadStudies(joined);
    // Three arrivals from before the closing and three from now. The drawings must have gone with
    // the files to their new place, and 1.1, on which nothing was drawn, must not have received
    // one.
    ASSERT_TRUE(WaitFor([&] { return m_arrived.size() == 6 && GetLoadActions().GetAll().empty(); }));
    for (const char* uid : {"1.1", "1.2", "1.3"}) {
        // The comparison needs a std::string, as two char pointers would be compared by address.
        const auto drawn = FindMeasurements(*viewOf(uid));
        EXPECT_EQ(drawn && drawn->GetValues().calibration == 0.5, uid != std::string("1.1")) << uid;
    }
}

// Its images were stored before those that the user has opened.
TEST_F(Studies, APartThatJoinsAStudyWhileThatIsBeingOpenedComesToTheScreen)
{
    const QString file = MakeImage(1, 1);
    TDicomObject image;
    image.LoadFromFile(file, {.loadPixelData = true});
    image.Data().SetString(tag::PatientID, "");
    image.SaveToFile(file);
    Store(file);
    Store(MakeImage(1, 2));
    TDBStudy part;
    part.LoadByStudyInstanceUID("1", {}, {{"", "Doe^Jane"}});
    TDBPatient target;
    target.LoadByNameAndID("Doe^Jane", "7");
    TDBStudy study;
    study.LoadByStudyInstanceUID("1", {}, target.GetIdentity());
    TSqlFilter filter;
    filter.Add(QStringLiteral("stud.id = %1"), study.id);
    // The study of ID 7 has only image 1.2 at this time. Image 1.1 was stored earlier under the
    // patient without ID.
    const FoundImage opened = FindImages(filter).at(0);
    TStudyTree tree;
    tree.Add(opened.record, GetPaths().FindFullPath(opened.file, true));
    FollowLateImages(tree, ImageLevel::Study);
    LoadStudies(tree);
    // The join follows at once, before the event loop has run and delivered an image. Looking only
    // for images that were stored later than 1.2 would miss 1.1.
    TCorrection().MoveStudy(part, target);
    EXPECT_TRUE(WaitFor([&] { return m_arrived.size() == 2; }));
}

// Another patient may be in the first window.
TEST_F(Studies, WhatArrivesOfAnOpenStudyComesToItsWindow)
{
    OpenFiles({PydicomFile("CT_small.dcm")});
    ASSERT_TRUE(WaitFor([] { return Shown(0) != nullptr; }));
    IViewerWindow& second = GetViewerWindows()->CreateViewerWindow();
    second.Show();
    const auto shows = [&](int area) { return !second.GetSeriesGrid().GetSeriesArea(area)->IsEmpty(); };
    second.GetSeriesGrid().SetLayout(2, 1);
    Store(MakeImage(1, 1));
    TStudyTree tree;
    AddStored(tree, 1);
    FollowLateImages(tree, ImageLevel::Study);
    LoadStudies(tree, {.onlyFreeAreas = true, .windowTag = second.GetWindowTag()});
    ASSERT_TRUE(WaitFor([&] { return shows(0); }));

    const QString file = MakeImage(1, 2);
    TDicomObject image;
    image.LoadFromFile(file, {.loadPixelData = true});
    // Another series, so the image can't join the first one but needs an area of its own. It has
    // to be area 1 of the second window, although the first window is open as well.
    image.Data().SetString(tag::SeriesInstanceUID, "1.9");
    image.SaveToFile(file);
    Store(file);
    EXPECT_TRUE(WaitFor([&] { return shows(1); }));
    second.Close();
}

// Another workstation may delete a study while it is being opened. Nobody misses a presentation state.
TEST_F(Studies, WhatCannotBeLoadedIsTold)
{
    const QString file = MakeImage(2, 2);
    TDicomObject state;
    state.LoadFromFile(file);
    // Turns image 2.2 into a presentation state, an object that describes how others are displayed
    // and has neither rows nor pixels itself.
    state.Data().SetString(tag::SOPClassUID, "1.2.840.10008.5.1.4.1.1.11.1");
    state.Data().Remove(tag::Rows);
    state.Data().Remove(tag::PixelData);
    state.SaveToFile(file);
    Store(file);
    Store(MakeImage(1, 1));
    const QString lost = Store(MakeImage(1, 2)).storagePath;
    Store(MakeImage(2, 1));
    TStudyTree tree;
    AddStored(tree, 1);
    AddStored(tree, 2);
    const TMessageAnswers user;
    LoadStudies(tree);
    // Three of the four arrive and the state doesn't. No message may come of that, which the count
    // of texts at the end covers as well.
    ASSERT_TRUE(WaitFor([&] { return m_arrived.size() == 3 && GetLoadActions().GetAll().empty(); }));
    CloseAllPatients(nullptr);
    ASSERT_TRUE(QFile::remove(lost));
    LoadStudies(tree);
    ASSERT_TRUE(WaitFor([&] { return !user.Texts().isEmpty(); }));
    // The second time 1.1 and 2.1 arrive, which makes 3 + 2 = 5. The message counts the removed
    // file alone as lost, while the state is among the 4 images of the patient but isn't reported.
    EXPECT_EQ(m_arrived.size(), 5);
    EXPECT_EQ(user.Texts().size(), 1);
    EXPECT_TRUE(user.Texts()[0].startsWith("Doe, Jane: 1 of 4 images")) << user.Texts()[0].toStdString();
}

// Another workstation corrects the patient while the second report is written.
TEST_F(Studies, AReportStandsBesideItsImagesOrTheUserLearnsWhereItIs)
{
    Store(MakeImage(1, 1));
    TStudyTree tree;
    AddStored(tree, 1);
    LoadStudies(tree);
    ASSERT_TRUE(WaitFor([&] { return m_arrived.size() == 1; }));
    TDBStudy study;
    study.LoadByStudyInstanceUID("1");
    const TReportTarget target(study.id, GetApplication()->GetDatabaseFile());
    const auto store = [&] {
        target.Store([](const TDBPatient& patient, const TDBStudy& study, const QString& object) {
            WriteTextReport({}, patient, study, object);
        });
    };
    // Changes the name in the database directly, so nothing announces it and the open image keeps
    // the former name. The second report goes to the patient as the database has him now and can't
    // stand beside that image, so the user must be told.
    const auto rename = [](const char* name) {
        TSqlQuery(GetConnection(), "UPDATE dicpat SET tag00100010 = :name").Bind("name", name).Exec();
    };
    const TMessageAnswers user;
    store();
    EXPECT_TRUE(WaitFor([&] { return m_arrived.size() == 2; }));
    EXPECT_EQ(user.Texts(), QStringList());
    rename("Roe^Jane");
    store();
    EXPECT_TRUE(WaitFor([&] { return user.Texts().join(' ').contains("Roe, Jane"); }));
    // Back to the name by which the destructor deletes the patient.
    rename("Doe^Jane");
}

TEST_F(Studies, ImagesThatGoToAnArchiveMeanwhileOpenAndKeepWhatIsDrawn)
{
    const QString stored = Store(MakeImage(1, 1)).storagePath;
    const QString archive = m_folder.filePath(QStringLiteral("Archive/"));
    OnlineArchiveConfig().Archives = {{QStringLiteral("Old studies"), archive}};
    const auto ended = qScopeGuard([] { OnlineArchiveConfig().Archives = {}; });
    // The archive repeats the folders below the picture folder, so the path relative to that is
    // kept. The tree was built before the move and still has the old place.
    const QString archived = archive + stored.mid(GetApplication()->GetPicDir().size());
    QDir().mkpath(QFileInfo(archived).path());
    TStudyTree tree;
    AddStored(tree, 1);
    ASSERT_TRUE(QFile::rename(stored, archived));
    LoadStudies(tree);
    ASSERT_TRUE(WaitFor([] { return Shown(0) && Shown(0)->IsUpToDate(); }));

    // Back again, and to a disc that isn't there.
    double drawn = 0.5;
    // In the first pass the file is back at its original place while it is drawn on, in the second
    // it is nowhere that the program looks. It returns to the archive before the study is opened
    // again. The value goes from 0.5 to 0.75, so the second pass can't be satisfied by the drawing
    // of the first.
    for (const QString& place : {stored, m_folder.filePath(QStringLiteral("Disc"))}) {
        ASSERT_TRUE(QFile::rename(archived, place));
        EditValues(*FindMeasurements(*Shown(0)), nullptr,
            [&](MeasurementValues& values) { values.calibration = drawn; });
        CloseAllPatients(nullptr);
        ASSERT_FALSE(Shown(0));
        ASSERT_TRUE(QFile::rename(place, archived));
        LoadStudies(tree);
        ASSERT_TRUE(WaitFor([] { return Shown(0) != nullptr; }));
        EXPECT_EQ(FindMeasurements(*Shown(0))->GetValues().calibration, drawn) << place.toStdString();
        drawn += 0.25;
    }
}

// Its files would have to stay, and the disc would be of no use.
// The user has turned to the next patient when the rest of the study comes.
TEST_F(Studies, ADiscOfAllImagesHasWhatCannotBeShownAndWhatArrivesLater)
{
    const QString unknown = MakeImage(1, 2);
    // The file gets a frame that is no picture under a compressed transfer syntax. It can be
    // stored and copied but not shown, and the disc must have it nevertheless.
    RunPython(R"(
import pydicom, pydicom.encaps, sys
image = pydicom.dcmread(sys.argv[1])
image.PixelData = pydicom.encaps.encapsulate([b'frame'])
image['PixelData'].is_undefined_length = True
image.file_meta.TransferSyntaxUID = '1.2.840.10008.1.2.4.80'
image.save_as(sys.argv[1])
)",
        {unknown});
    const TMessageAnswers answers{Answer::No};
    Store(MakeImage(1, 1));
    Store(unknown);
    TStudyTree tree;
    AddStored(tree, 1);
    LoadStudies(tree);
    ASSERT_TRUE(WaitFor([] { return Shown(0) && GetLoadActions().GetAll().empty(); }));
    const auto sending = TLoadAction::CreateForStudy(GetIDService().GetStudyKey("1")); // by another node
    // A request that is still open makes the study look incomplete.
    GetLoadActions().Add(sending);
    for (const bool isOfDatabase : {false, true}) {
        if (isOfDatabase)
            FollowLateImages(tree, ImageLevel::Study);
        QTimer::singleShot(0, [] {
            auto* question = dynamic_cast<TPatientCDConfirmForm*>(QApplication::activeModalWidget());
            ASSERT_TRUE(question);
            question->findChildren<QRadioButton*>().last()->click();
            question->accept();
        });
        IViewerWindow& window = *GetViewerWindows()->GetWindow(0);
        AddToPatientDisc({window, Grid().GetSeriesArea(0), Shown(0)});
        // The count runs over both passes. In the first the user is asked whether to go on before
        // all is loaded, and declines; in the second the study is followed in the database, so
        // what is left can be fetched later and the question must not come again.
        EXPECT_EQ(answers.Texts().count(Text(text::DiscBeforeAllIsLoaded)), 1) << isOfDatabase;
    }
    GetLoadActions().Remove(sending);
    TCreatePatientMediumForm& form = ShowPatientMediumForm(nullptr);
    const auto& list = *form.findChild<TCollectedFiles*>();
    EXPECT_TRUE(WaitFor([&] { return list.GetImages().size() == 2; }));
    CloseAllPatients(nullptr);
    // Stored after the images were collected and the study was closed. The disc is made from the
    // study and so has to include it.
    Store(MakeImage(1, 3));

    int count = 0;
    auto& discs = TPatientCDBurnThread::Instance();
    // Counts the image files in the folder of the disc at the first signal that finds a job with
    // files. After that the count stays, as the signal comes repeatedly.
    QObject::connect(&discs, &TPatientCDBurnThread::Changed, &form, [&] {
        if (discs.GetJobs().empty() || count > 0)
            return;
        QDirIterator images(discs.GetJobs().front()->disc.folder->GetDisc(), {"I0*"}, QDir::Files,
            QDirIterator::Subdirectories);
        for (; images.hasNext(); images.next())
            ++count;
    });
    // The default button begins the disc. The connection above has to exist by then, or the signal
    // could be missed.
    for (auto* button : form.findChildren<QPushButton*>())
        if (button->isDefault())
            button->click();
    discs.Stop();
    EXPECT_EQ(count, 3) << answers.Texts().join('\n').toStdString();
    delete &form;
}

TEST_F(Studies, AnOpenStudyGoesOnNoDisc)
{
    struct Silence : IArchiveProgress
    {
        void JobStarted(const ArchiveJob& /*job*/) override { }
        void ShowStatus(const QString& /*text*/) override { }
        void ShowProgress(qint64 /*position*/, qint64 /*maximum*/) override { }
    } progress;
    qputenv("XDG_DATA_HOME", m_folder.path().toUtf8()); // the trash of the test, not of its user
    const QString open = Store(MakeImage(1, 1)).storagePath;
    TStudyTree tree;
    AddStored(tree, 1);
    LoadStudies(tree);
    ASSERT_TRUE(WaitFor([] { return Shown(0) != nullptr; }));
    const DiscArchiveTask task{.database = GetCurrentDatabase(),
        .archiveMainDir = m_folder.filePath(QStringLiteral("Discs/")),
        .confirmLevel = 0};
    // The open study is the only candidate, and as it is left out the archive has nothing to do.
    EXPECT_THROW(RunDiscArchive(task, progress, {}), EArchiveEmpty);

    const QString closed = Store(MakeImage(2, 1)).storagePath;
    // With a closed study beside it the same task goes through. The closed one leaves the picture
    // folder, and the open one keeps its file there.
    RunDiscArchive(task, progress, {});
    EXPECT_TRUE(QFile::exists(open));
    EXPECT_FALSE(QFile::exists(closed));
}

TEST_F(Studies, WhatIsDrawnOnAnOpenStudyIsCopiedToAnotherDatabase)
{
    const TDatabaseItem other{
        QStringLiteral("Other"), m_folder.filePath("Other/Other.gdb"), m_folder.filePath("Other")};
    CreateImageDatabase(other.databaseFilepath);
    MultiDatabaseConfig().Databases = std::vector{other};
    const auto ended = qScopeGuard([] { MultiDatabaseConfig().Databases = std::vector<TDatabaseItem>(); });
    Store(MakeImage(1, 1));
    TStudyTree tree;
    AddStored(tree, 1);
    LoadStudies(tree);
    ASSERT_TRUE(WaitFor([] { return Shown(0) && Shown(0)->IsUpToDate(); }));
    EditValues(
        *FindMeasurements(*Shown(0)), nullptr, [](MeasurementValues& values) { values.calibration = 0.5; });

    // Queued before Execute(), which blocks until the form is closed. The button is found by its
    // translated text, so this works in whichever language the program runs.
    QTimer::singleShot(0, [] {
        for (auto* button : QApplication::activeModalWidget()->findChildren<QPushButton*>())
            if (button->text() == Translated(QStringLiteral("#51259")))
                button->click();
    });
    TMoveToDatabaseForm::Execute({{.patient = {{"7", "Doe^Jane"}}, .studyInstanceUID = "1"}}, nullptr);
    // The drawing was made on the open image and the study has not been closed, so it has to be
    // written out before the copy. In the other database it lies in a file whose name begins with
    // M, beside the image.
    EXPECT_TRUE(QFile::exists(PicturesOf(other) + "0/1/M0000001.001"));
}

TEST_F(Studies, ASeriesThatAnotherWorkstationCorrectsWhileItLoadsIsNotParted)
{
    const QStringList files = {Store(MakeImage(1, 1)).storagePath, Store(MakeImage(1, 2)).storagePath};
    const auto load = [&](const QString& file) {
        m_container->GetDataLoader().LoadNow(
            {.fileName = file, .options = DataItemOption::FromStudyLoader, .loaded = true});
    };
    load(files[0]);
    // Both files get the new name after the first was loaded and before the second is. The viewer
    // then has one image under each name.
    for (const QString& file : files) {
        TDicomObject image;
        image.LoadFromFile(file, {.loadPixelData = true});
        image.Data().SetString(tag::PatientName, "Doe^Joanna");
        image.SaveToFile(file);
    }
    load(files[1]);
    // Two images and three arrivals: the first is taken out and loaded again when the second
    // brings the new name. Otherwise they would stand on the screen as two patients.
    ASSERT_TRUE(WaitFor([&] { return m_arrived.size() == 3; }));
    const auto images = m_container->SelectInstances([](const TInstance&) { return true; });
    ASSERT_EQ(images.size(), 2u);
    for (const auto& image : images)
        EXPECT_EQ(image->GetIdentifiers().GetPatientName(), "Doe^Joanna");
}

// Its file gets another name when it was written anew already, and the viewer wants to read that.
TEST_F(Studies, APartThatJoinsAnotherWhileBothLoadStaysOnTheScreen)
{
    QString file = MakeImage(1, 1);
    // Refers to the variable and not to a copy, so the first call changes the file in the test's
    // folder and the second, after the assignment below, the stored one.
    const auto setID = [&](const char* id) {
        TDicomObject image;
        image.LoadFromFile(file, {.loadPixelData = true});
        image.Data().SetString(tag::PatientID, id);
        image.SaveToFile(file);
    };
    setID("");
    file = Store(file).storagePath;
    const QString other = Store(MakeImage(1, 2)).storagePath;
    const auto load = [&](const QString& name) {
        m_container->GetDataLoader().LoadNow({.fileName = name, .loaded = true});
    };
    load(file);
    setID("7");
    // Loading the second image shows the viewer that the first is outdated and has it removed to
    // be read again. At this very moment the join gives the file another name, so the path that
    // the viewer is about to read leads nowhere.
    m_whenNextIsRemoved = [] {
        TDBStudy part;
        part.LoadByStudyInstanceUID("1", {}, {{"", "Doe^Jane"}});
        TDBPatient target;
        target.LoadByNameAndID("Doe^Jane", "7");
        TCorrection().MoveStudy(part, target);
    };
    load(other);
    EXPECT_FALSE(QFile::exists(file));
    // The third arrival is the first image again, found at its new place.
    EXPECT_TRUE(WaitFor([&] { return m_arrived.size() == 3; }));
    EXPECT_EQ(m_container->SelectInstances([](const TInstance&) { return true; }).size(), 2U);
}

TEST_F(Studies, RadiographsOfASeriesLieTogetherAlsoAfterACorrection)
{
    for (const auto& [study, number] : {std::pair(1, 1), std::pair(2, 1), std::pair(2, 2)})
        Store(MakeImage(study, number, "20240110", "CR"));
    TStudyTree tree;
    AddStored(tree, 2);
    AddStored(tree, 1);
    LoadStudies(tree);
    ASSERT_TRUE(WaitFor([&] { return m_arrived.size() == 3; }));
    // Radiographs come series by series, in the order of the tree, and not in turns as the MR
    // series do, which would give 2.1, 1.1, 2.2.
    EXPECT_EQ(m_arrived.join(' ').toStdString(), "2.1 2.2 1.1");

    m_arrived.clear();
    TOpenImages open(SelectByKeys({.patient = {{"7", "Doe^Jane"}}}, ImageLevel::Patient));
    open.Close();
    // A request for another study is under way when the images return. Reopening mustn't take it
    // for something to be replaced.
    const auto awaited = TLoadAction::CreateForStudy(9); // from a node
    GetLoadActions().Add(awaited);
    open.Reopen(*GetViewerWindows()->GetWindow(0));
    ASSERT_TRUE(WaitFor([&] { return m_arrived.size() == 3; }));
    EXPECT_EQ(m_arrived.join(' ').toStdString(), "2.1 2.2 1.1");
    EXPECT_FALSE(awaited->GetStopped());
}

// Else the user corrects or measures in the other study next.
TEST_F(Studies, ACorrectionLeavesImagesWhereTheUserHasPutThem)
{
    for (const auto& [study, number] : {std::pair(1, 1), std::pair(1, 2), std::pair(1, 3), std::pair(2, 1)})
        Store(MakeImage(study, number));
    TStudyTree tree;
    AddStored(tree, 1);
    AddStored(tree, 2);
    Grid().SetLayout(2, 1);
    LoadStudies(tree);
    ASSERT_TRUE(WaitFor([&] { return m_arrived.size() == 4 && Shown(0) && Shown(1); }));
    const auto first = m_container->SelectInstances(
        [](const TInstance& image) { return image.GetDataItem()->GetStudyInstanceUID() == "1"; });
    // The series change places: study 1 goes to area 1 and study 2 to area 0, the opposite of
    // where loading has put them. The third image of study 1 is then paged to.
    first.front()->GetSeries()->Connect(Grid().GetSeriesArea(1), true, false);
    const auto second = m_container->SelectInstances(
        [](const TInstance& image) { return image.GetDataItem()->GetStudyInstanceUID() == "2"; });
    second.front()->GetSeries()->Connect(Grid().GetSeriesArea(0), true, false);
    Grid().GetSeriesArea(1)->ShowView(2);
    // Gives the images of area 0, area 1 and the active view in one string. "2.1 1.3 1.3 " means
    // that area 1 shows the third image and is the active one.
    const auto shown = [] {
        const auto active = GetGUIManager()->GetActiveViewItem();
        QString uids;
        for (const auto& view : {Shown(0), Shown(1), active})
            uids += (view ? view->GetDataItem()->GetSOPInstanceUID() : QString()) + ' ';
        return uids.toStdString();
    };
    ASSERT_EQ(shown(), "2.1 1.3 1.3 ");

    m_arrived.clear();
    TOpenImages open(SelectByKeys({.patient = {{"7", "Doe^Jane"}}}, ImageLevel::Patient));
    open.Close();
    open.Reopen(*GetViewerWindows()->GetWindow(0));
    EXPECT_TRUE(WaitFor([&] { return m_arrived.size() == 4 && shown() == "2.1 1.3 1.3 "; })) << shown();
    Store(MakeImage(1, 4));
    // This test doesn't call FollowLateImages() itself, so the study must be followed without that
    // after it was reopened.
    EXPECT_TRUE(WaitFor([&] { return m_arrived.contains("1.4"); })) << "the study still arrives";
}

TEST_F(Studies, WhatArrivesWhileItIsCorrectedComesToTheScreen)
{
    for (const int study : {1, 2})
        Store(MakeImage(study, 1));
    TStudyTree tree;
    AddStored(tree, 1);
    AddStored(tree, 2);
    FollowLateImages(tree, ImageLevel::Study);
    LoadStudies(tree);
    ASSERT_TRUE(WaitFor([&] { return m_arrived.size() == 2; }));
    const auto second = m_container->SelectInstances(
        [](const TInstance& image) { return image.GetDataItem()->GetStudyInstanceUID() == "2"; });
    m_container->RemoveSeries(second.front()->GetSeries());

    // Three images are stored around the closing: 1.2 and 2.2 before it, with no event loop in
    // between to deliver them, and 1.3 while nothing is on the screen. Those of study 1 must come
    // with the reopening, but study 2 was closed by the user and has to stay away.
    Store(MakeImage(1, 2));
    Store(MakeImage(2, 2));
    m_arrived.clear();
    TOpenImages open(SelectByKeys({.patient = {{"7", "Doe^Jane"}}}, ImageLevel::Patient));
    open.Close();
    Store(MakeImage(1, 3));
    open.Reopen(*GetViewerWindows()->GetWindow(0));
    EXPECT_TRUE(WaitFor([&] { return m_arrived.size() == 3; })) << m_arrived.join(' ').toStdString();
    // The order of arrival isn't part of what is promised here, so the UIDs are sorted before the
    // comparison.
    m_arrived.sort();
    EXPECT_EQ(m_arrived.join(' ').toStdString(), "1.1 1.2 1.3") << "the user has closed the other study";
}

TEST_F(Studies, WhatIsStillLoadingComesAfterACorrectionAndOpenedFilesStay)
{
    OpenFiles({MakeImage(1, 3)});
    ASSERT_TRUE(WaitFor([&] { return m_arrived.size() == 1 && GetLoadActions().GetAll().empty(); }));
    for (const auto& [study, number] : {std::pair(1, 1), std::pair(1, 2), std::pair(2, 1)})
        Store(MakeImage(study, number));
    TStudyTree tree;
    AddStored(tree, 1);
    AddStored(tree, 2);
    LoadStudies(tree, {.onlyFreeAreas = true}); // none can arrive before the main thread waits
    TOpenImages open(SelectByKeys({.patient = {{"7", "Doe^Jane"}}}, ImageLevel::Patient));
    // Nothing of the two studies has arrived yet. Closing has to stop their loading, as they would
    // come with the values from before the correction, and to remember them for the reopening.
    open.Close();
    ASSERT_TRUE(WaitFor([] { return GetLoadActions().GetAll().empty(); }));
    EXPECT_EQ(m_arrived.join(' ').toStdString(), "1.3") << "with the former name";

    // Goes through closing and reopening twice, so that what was reopened can be closed again. The
    // three stored images come back each time, and the opened file 1.3 is neither closed nor asked
    // about.
    for (const char* time : {"first", "second"}) {
        SCOPED_TRACE(time);
        m_arrived.clear();
        open.Reopen(*GetViewerWindows()->GetWindow(0));
        ASSERT_TRUE(WaitFor([&] { return m_arrived.size() == 3; }));
        open = TOpenImages(SelectByKeys({.patient = {{"7", "Doe^Jane"}}}, ImageLevel::Patient));
        open.Close();
        EXPECT_EQ(m_container->GetUnsavedInstances().size(), 1u) << "nobody was asked";
    }
}

TEST_F(Studies, ACorrectionLeavesEachWindowItsPatient)
{
    Store(MakeImage(1, 1));
    TStudyTree tree;
    AddStored(tree, 1);
    LoadStudies(tree);
    ASSERT_TRUE(WaitFor([] { return Shown(0) != nullptr; }));
    IViewerWindow& second = GetViewerWindows()->CreateViewerWindow();
    second.Show();
    OpenFiles({PydicomFile("CT_small.dcm")}, &second);
    const auto shown = [](IViewerWindow& window) {
        const auto view = window.GetSeriesGrid().GetSeriesArea(0)->GetViewPort(0)->GetViewItem();
        return view ? view->GetDataItem()->GetPatientID() : QString();
    };
    ASSERT_TRUE(WaitFor([&] { return shown(second) == "1CT1" && GetLoadActions().GetAll().empty(); }));

    TOpenImages open(SelectByKeys({.patient = {{"7", "Doe^Jane"}}}, ImageLevel::Patient));
    open.Close();
    // Lets the events of the closing run, which might move the other patient into the emptied
    // window.
    QCoreApplication::processEvents();
    EXPECT_EQ(shown(second), "1CT1") << "the empty window has taken it";
    // The correction is finished from the second window, but the images return to the one in which
    // they were.
    open.Reopen(second); // from its patient list
    EXPECT_TRUE(WaitFor([&] { return shown(*GetViewerWindows()->GetWindow(0)) == "7"; }));
    EXPECT_EQ(shown(second), "1CT1");
    second.Close();
}

TEST_F(Studies, AnOpenImageOfADiscComesBackUnderItsNewName)
{
    const QString stored = Store(MakeImage(1, 1)).storagePath;
    // The same path below another root, as an archive disc would have it. The search path makes
    // that root known, and the rows below tell the database that the image belongs to an archive
    // job.
    const QString onDisc = m_folder.filePath("Disc/") + stored.mid(GetApplication()->GetPicDir().size());
    ASSERT_TRUE(QDir().mkpath(QFileInfo(onDisc).path()) && QFile::rename(stored, onDisc));
    GetPaths().SearchPaths =
        std::vector{TSearchPath(m_folder.filePath("Disc"), false, Qt::blue, QStringLiteral("Drive"))};
    const auto ended = qScopeGuard([] { GetPaths().SearchPaths = std::vector<TSearchPath>(); });
    TSqlQuery job(GetConnection(), "INSERT INTO archivejob (medialabel) VALUES ('0001') RETURNING id");
    ASSERT_TRUE(job.ExecFirst());
    TSqlQuery(GetConnection(),
        "UPDATE dicinstance SET archivestatus = 80, archivejobid = :job WHERE tag00080018 = '1.1'")
        .Bind("job", job.GetInt(0))
        .Exec();
    TStudyTree tree;
    AddStored(tree, 1);
    LoadStudies(tree);
    ASSERT_TRUE(WaitFor([] { return Shown(0) != nullptr; }));

    TDBPatient patient;
    patient.LoadByNameAndID("Doe^Jane", "7");
    TDBPatient corrected = patient;
    corrected.patientName = "Roe^Rita";
    TSqlFilter images;
    images.Add(QStringLiteral("pat.id = %1"), patient.id);
    TOpenImages open(images);
    open.Close();
    TCorrection().ChangePatient(patient, corrected);
    open.Reopen(*GetViewerWindows()->GetWindow(0));
    ASSERT_TRUE(WaitFor([] { return Shown(0) != nullptr; }));
    EXPECT_EQ(Shown(0)->GetDataItem()->GetPatientName(), "Roe^Rita");
    // The patient has another name now, so the destructor wouldn't find him.
    GetDataBase()->DeletePatient({.patient = {{"7", "Roe^Rita"}}}, true);
}

TEST_F(Studies, WhatAnotherWindowShowsIsBroughtToTheFrontThere)
{
    Store(MakeImage(1, 1));
    TStudyTree tree;
    AddStored(tree, 1);
    LoadStudies(tree);
    ASSERT_TRUE(WaitFor([] { return Shown(0) != nullptr; }));
    IViewerWindow& second = GetViewerWindows()->CreateViewerWindow();
    second.Show();
    second.BringToFront();
    // The second window must really be in front first, or the check below would already be met
    // before the study is asked for.
    ASSERT_TRUE(WaitFor([&] { return second.GetWidget()->isActiveWindow(); }));
    LoadStudies(tree, {.onlyFreeAreas = true, .windowTag = second.GetWindowTag()});
    EXPECT_TRUE(WaitFor([] { return GetViewerWindows()->GetWindow(0)->GetWidget()->isActiveWindow(); }));
    second.Close();
}

TEST_F(Studies, AnImageThatWasMadeHereIsStoredBeforeItsPatientIsCorrected)
{
    Store(MakeImage(1, 1));
    // Loaded without the options of an opened file or a medium. It counts as unsaved, so MayGo()
    // has to ask and then store it before the correction looks for the images of the patient.
    m_container->GetDataLoader().LoadNow({.fileName = MakeImage(1, 2)});
    ASSERT_EQ(m_container->GetUnsavedInstances().size(), 1u);
    const auto patient = SelectByKeys({.patient = {{"7", "Doe^Jane"}}}, ImageLevel::Patient);
    AnswerNextQuestion(true);
    EXPECT_TRUE(TOpenImages(patient).MayGo(nullptr));
    EXPECT_TRUE(m_container->GetUnsavedInstances().empty()) << "it would keep the former name";
    EXPECT_EQ(FindImages(patient).size(), 2u);
}

// In the patient list behind that window, Enter ends the search.
TEST_F(Studies, AStudyIsMovedOnlyWhenTheUserHasSeenToWhom)
{
    Store(MakeImage(1, 1));
    for (const char* name : {"Roe^Amy", "Roe^Bob"}) {
        TDBPatient patient;
        patient.patientName = name;
        TDBStudy study;
        // Both patients have no ID, so the name serves as the study UID to keep the two studies
        // apart.
        study.studyInstanceUID = name;
        TCorrection().AddStudy(patient, study);
    }
    const auto removed = qScopeGuard([] {
        for (const char* name : {"Roe^Amy", "Roe^Bob"})
            GetDataBase()->DeletePatient({.patient = {{"", name}}}, true);
    });
    TStudyMergeForm form(FindStudy({.studyInstanceUID = "1"}), FindPatient({.studyInstanceUID = "1"}),
        *GetViewerWindows()->GetWindow(0), nullptr);
    form.show();
    // Sends the key to whatever has the focus at that time: the field at first, and the list of
    // patients after the search.
    const auto press = [&](int key) {
        QKeyEvent event(QEvent::KeyPress, key, Qt::NoModifier);
        QApplication::sendEvent(form.focusWidget(), &event);
    };
    form.findChild<QLineEdit*>()->setText("Roe");
    press(Qt::Key_Return);
    // The first Enter must only search. The found patients stand in the list by then, and Down
    // followed by a second Enter moves the study to the second of them.
    EXPECT_TRUE(form.findChild<QProgressBar*>()->isHidden()) << "it is being moved";
    press(Qt::Key_Down);
    press(Qt::Key_Return);
    EXPECT_TRUE(WaitFor([&] { return form.result() == QDialog::Accepted; }));
    EXPECT_EQ(FindPatient({.studyInstanceUID = "1"}).patientName, "Roe^Bob");
}

TEST_F(Studies, AScanThatIsMadeWhileAStudyArrivesStays)
{
    TStudyTree tree;
    Store(MakeImage(1, 1));
    AddStored(tree, 1);
    LoadStudies(tree);
    const QString scan = m_folder.filePath("scan.dcm");
    ASSERT_TRUE(QFile::copy(PydicomFile("CT_small.dcm"), scan));
    // The scan comes while the study has been asked for but has not arrived. The first image of
    // the study closes what was loaded before, and the scan must not be among that.
    m_container->GetDataLoader().LoadNow({.fileName = scan, .options = DataItemOption::Scanned});
    ASSERT_TRUE(WaitFor([&] { return m_arrived.contains("1.1"); }));
    EXPECT_EQ(m_container->GetUnsavedInstances().size(), 1u);
}

TEST_F(Studies, AnImageStaysInMemoryWhenItsThumbnailIsDrawn)
{
    OpenFiles({MakeImage(1, 1)});
    ASSERT_TRUE(WaitFor([] { return Shown(0) && Shown(0)->IsUpToDate(); }));
    const auto image = Shown(0)->GetImageItem();
    // The picture has to be in memory before the thumbnail is drawn, as the test is about whether
    // it is still there afterwards.
    ASSERT_TRUE(WaitFor([&] { return image->GetImageBuffer(0) != nullptr; }));
    EXPECT_FALSE(TryRenderSmallPic(image).isNull());
    EXPECT_TRUE(image->GetImageBuffer(0)) << "painting would wait for it";
}

TEST_F(Studies, EachWindowKeepsTheThumbnailsThatItShows)
{
    OpenFiles({MakeImage(1, 1), PydicomFile("CT_small.dcm")});
    ASSERT_TRUE(WaitFor([&] { return m_arrived.size() == 2; }));
    const auto image = m_container->GetPatientsList().FindInstance(GetIDService().GetInstanceKey("1.1"));
    const auto picture = Supports<ISmallPic>(image->GetDataItem());
    // Two lists show the same image and share one thumbnail. Turning one of them to no patient
    // must not drop the picture that the other still paints; it may go when the second has turned
    // away too.
    TPicIndex first(nullptr);
    TPicIndex second(nullptr);
    for (TPicIndex* index : {&first, &second}) {
        index->resize(170, 700);
        index->show();
        index->SetPatient(image->GetKeys().patient);
        ASSERT_TRUE(WaitFor([&] { return !picture->IsEmpty() && index->testAttribute(Qt::WA_Mapped); }));
        // Makes the list paint itself, so that it asks for the thumbnails that are visible.
        index->grab();
    }
    second.SetPatient(-1);
    second.grab();
    EXPECT_FALSE(picture->IsEmpty());
    first.SetPatient(-1);
    first.grab();
    EXPECT_TRUE(WaitFor([&] { return picture->IsEmpty(); })) << "nobody shows it";
}

// Jane Doe's worklist entry was used for Ann Smith, and both examinations are open as Jane's. Another
// workstation has corrected Ann's images, which arrive one by one.
class TwoExaminations : public Studies
{
protected:
    // Runs before the destructor of the base, while the workstation and its database are still
    // there.
    ~TwoExaminations() override { GetDataBase()->DeletePatient({.patient = {{"8", "Smith^Ann"}}}, true); }

    QString Make(int number, const char* series, const char* time)
    {
        // The images share the study and the patient. The series and the time are what tells the
        // two examinations apart.
        const QString file = MakeImage(1, number);
        TDicomObject image;
        image.LoadFromFile(file, {.loadPixelData = true});
        image.Data().SetString(tag::PatientBirthDate, "19500101");
        image.Data().SetString(tag::StudyTime, time);
        image.Data().SetString(tag::SeriesInstanceUID, series);
        image.SaveToFile(file);
        return file;
    }
    static QString Correct(const QString& file)
    {
        // The corrected version goes to a file of its own and the original stays, so a test can
        // store the wrong one first and the right one later, both with the same image UID.
        WriteCorrected(file,
            {{tag::PatientName, "Smith^Ann"}, {tag::PatientID, "8"}, {tag::PatientBirthDate, "19600203"}},
            file + "now");
        return file + "now";
    }
};

TEST_F(TwoExaminations, OnlyTheCorrectedExaminationGetsAnotherPatientOnTheScreen)
{
    // The first examination has three images from 10:15, which belong to somebody else. The second
    // has one image from 11:40, and an unsaved scan of the same time joins it below.
    const QStringList sent{
        Make(1, "1.1.0", "101500"), Make(2, "1.1.0", "101500"), Make(3, "1.1.0", "101500")};
    QStringList corrected;
    for (const QString& file : sent)
        corrected << Correct(file);
    Store(Make(4, "1.4.0", "114000"));
    for (const QString& file : sent)
        Store(file);
    TStudyTree tree;
    AddStored(tree, 1);
    FollowLateImages(tree, ImageLevel::Study);
    LoadStudies(tree);
    ASSERT_TRUE(WaitFor([&] { return m_arrived.size() == 4 && GetLoadActions().GetAll().empty(); }));
    const QString scan = NewUnsavedScan(GetApplication()->GetDatabaseFile());
    ASSERT_TRUE(QFile::copy(Make(5, "1.5.0", "114000"), scan));
    m_container->GetDataLoader().LoadNow({.fileName = scan, .options = DataItemOption::Scanned});
    const auto shown = [] {
        QStringList areas;
        for (int area = 0; area < Grid().GetSeriesAreaCount(); ++area)
            if (const auto connection = Grid().GetSeriesArea(area)->GetConnection())
                if (const auto series = connection->GetSeries(); series && series->GetCount() > 0)
                    areas << QStringLiteral("%1 of %2")
                                 .arg(series->GetCount())
                                 .arg(series->Get(0)->GetDataItem()->GetPatientName());
        return areas.join(", ").toStdString();
    };
    ASSERT_EQ(shown(), "1 of Doe^Jane, 3 of Doe^Jane, 1 of Doe^Jane");
    const TMessageAnswers user;
    // The corrected images replace the stored ones one by one, with a second in between for the
    // viewer to notice. As long as one image still has the former patient, the series must stay as
    // it is, without a message.
    for (const QString& file : corrected) {
        EXPECT_TRUE(user.Texts().isEmpty()) << "the series stays whole";
        Store(file);
        const QDeadlineTimer look(1000);
        WaitFor([&] { return look.hasExpired(); });
    }
    EXPECT_TRUE(WaitFor([&] { return !user.Texts().isEmpty(); }));
    // All three have changed, so the series changes patient as a whole. Its area stays the same,
    // and the areas beside it keep theirs.
    EXPECT_EQ(shown(), "1 of Doe^Jane, 3 of Smith^Ann, 1 of Doe^Jane");
    const auto isScanOf = [&](const char* name) {
        TDicomObject unsaved;
        unsaved.LoadFromFile(scan);
        return unsaved.Data().GetString(tag::PatientName) == name;
    };
    // The scan was made at the time of the second examination, so the correction of the first must
    // not touch its file.
    EXPECT_TRUE(isScanOf("Doe^Jane"));

    // All of it turns out to be Ann's.
    TDBStudy rest;
    // Now the rest of the study moves to the same patient. The scan belongs to that rest, and its
    // file has to follow, although the database doesn't know it.
    rest.LoadByStudyInstanceUID("1", {}, {{"7", "Doe^Jane"}});
    TDBPatient ann;
    ann.LoadByNameAndID("Smith^Ann", "8");
    TCorrection().MoveStudy(rest, ann);
    TellImagesChanged();
    EXPECT_TRUE(WaitFor([&] { return isScanOf("Smith^Ann"); }));
}

TEST_F(TwoExaminations, TheImageThatTheUserLooksAtStaysWhenOthersOfItsSeriesAreCorrected)
{
    // Here both examinations stand in one series, so the correction of its first image parts it.
    // The user has paged on to the second, which keeps its patient.
    const QString sent = Make(1, "1.0", "101500");
    const QString corrected = Correct(sent);
    Store(sent);
    Store(Make(2, "1.0", "114000"));
    TStudyTree tree;
    AddStored(tree, 1);
    LoadStudies(tree);
    ASSERT_TRUE(WaitFor([&] { return m_arrived.size() == 2 && GetLoadActions().GetAll().empty(); }));
    Grid().GetSeriesArea(0)->ShowView(1);
    const auto shown = Shown(0);
    const int current = m_container->GetCurrentPatientKey();

    const TMessageAnswers user;
    Store(corrected);
    ASSERT_TRUE(WaitFor([&] { return !user.Texts().isEmpty(); }));
    QCoreApplication::processEvents();
    EXPECT_EQ(Shown(0), shown);
    // The corrected image leaves the area, since two patients may not share one. The view, its
    // place and the current patient stay with the image that the user is looking at.
    EXPECT_EQ(Grid().GetSeriesArea(0)->GetViews().size(), 1U) << "the other one is Ann's";
    EXPECT_EQ(m_container->GetCurrentPatientKey(), current) << "the next X-ray would be Ann's";
}
