/*
 * Exercises viewer windows against a container, a window list and a GUI manager that the fixture
 * registers as services for one test at a time. Load() puts a series with one image into the
 * container without showing it; ShowSeries(), a connection or a PatientRequested event then brings
 * it into the areas of a window. Shown() reads the grid back as a line of series UIDs, so an
 * expected arrangement is one string. Windows have to be closed before the services go, which the
 * destructor of the fixture sees to.
 */
#include "viewer/window/ViewerWindows.h"
#include "data/container/DataContainer.h"
#include "data/container/PatientTree.h"
#include "foundation/services/Messages.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/gui/GUIManager.h"
#include "frame/gui/PatientViews.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/MammaMRReport.h"
#include "support/ScopedService.h"
#include "support/TestImageItem.h"
#include "support/TestViews.h"
#include "support/WaitFor.h"
#include "viewer/exchange/Stitching.h"
#include "viewer/grid/SeriesPlacement.h"
#include "viewer/mammo/MammaMRReport.h"

#include <QCoreApplication>
#include <QProcess>

#include <gtest/gtest.h>

namespace {

class PlainViewFactory : public IViewFactory
{
public:
    QString GetServiceName() const override { return QStringLiteral("Plain views"); }
    // Answers the same for whatever item comes, so series of test images get views without a
    // renderer behind them.
    int Accepts(const IDataItem&) const override { return 1; }
    std::shared_ptr<IViewItem> CreateViewItem(const std::shared_ptr<IDataItem>& item, int) override
    {
        auto view = std::make_shared<TestView>();
        view->item = item;
        return view;
    }
};

class Image : public TestImageItem
{
public:
    explicit Image(int mammoView)
        : TestImageItem({.rows = 1, .columns = 1, .photometricInterpretation = "MONOCHROME2"})
        , m_mammoView(mammoView)
    {
        modality = mammoView != 0 ? "MG" : "CT";
    }
    // An image made with -1 has the modality MG but answers 0 here, as a CT image does: a
    // mammogram whose view can't be told.
    int GetMammoView() const override { return std::max(m_mammoView, 0); }

private:
    int m_mammoView; // -1: of an unknown view
};

class ViewerWindows : public testing::Test
{
protected:
    // The body runs before the members are destroyed, so windows close while their services are
    // still registered. Index 0 is taken again and again because the list moves up when a window
    // leaves it.
    ~ViewerWindows() override
    {
        while (windows->GetCount() > 0)
            windows->GetWindow(0)->Close();
        // Nobody runs an event loop between two tests, so what deleteLater() put off is deleted
        // here, with the services still there.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }

    // A series with one image.
    std::shared_ptr<TPatient> Load(const QString& patient, const QString& series, int mammoView = 0)
    {
        // The names are derived from each other: Load("B", "b3") gives the patient B, the study
        // "B1", the series "b3" and the image "b31". The tests look for images by such names.
        const auto identifiers =
            TDicomIdfrs::CreateForInstance(patient, patient, patient + "1", series, series + "1");
        // A second call with the same patient finds the patient and study of the first one and
        // adds a series to them.
        const auto node = container->GetOrAddSeries(identifiers);
        const auto image = std::make_shared<Image>(mammoView);
        image->identity = {patient, patient, patient + "1", series, series + "1"};
        node->Add(std::make_shared<TInstance>(KeysOf(identifiers), image));
        // The result is the patient and not the series, so the patient from the last Load() gives
        // access to the series of the earlier calls as well.
        return node->GetStudy()->GetPatient();
    }
    // The UIDs of the series from area to area.
    QString Shown(IViewerWindow& window)
    {
        QStringList names;
        const ISeriesGrid& grid = window.GetSeriesGrid();
        for (int i = 0; i < grid.GetSeriesAreaCount(); ++i) {
            const auto connection = grid.GetSeriesArea(i)->GetConnection();
            // An area without a connection gives "-", so four areas of which one is filled read
            // "a1 - - -".
            names << (connection ? connection->GetSeries()->GetIdentifiers().GetSeriesInstanceUID() : "-");
        }
        return names.join(' ');
    }

    // Declared before the scoped services that take them, and therefore destroyed after them.
    std::shared_ptr<TDataContainer2> container = std::make_shared<TDataContainer2>();
    std::shared_ptr<TViewerWindows> windows = std::make_shared<TViewerWindows>();
    ScopedService<IDataContainer2> m_container{container};
    ScopedService<IViewerWindows> m_windows{windows};
    ScopedService<IGUIManager> m_gui{std::make_shared<TGUIManager>()};
    ScopedService<IViewFactory> m_factory{std::make_shared<PlainViewFactory>()};
};

}

TEST_F(ViewerWindows, AreFoundUntilTheyClose)
{
    EXPECT_EQ(windows->GetWindow(0), nullptr);
    int closed = 0;
    IViewerWindow& first = windows->CreateViewerWindow([&](IViewerWindow&) { ++closed; });
    IViewerWindow& second = windows->CreateViewerWindow();
    second.SetWindowName("Window01");
    EXPECT_EQ(first.GetWindowTag(), 0);
    EXPECT_EQ(second.GetWindowTag(), 1);
    EXPECT_EQ(windows->FindWindowByName("Window01"), &second);
    // The search by name heeds upper and lower case.
    EXPECT_EQ(windows->FindWindowByName("WINDOW01"), nullptr);
    EXPECT_EQ(windows->GetWindow(2), nullptr);

    first.Close();
    EXPECT_EQ(closed, 1);
    // Closing takes the window off the list at once. The second one moves to index 0 but keeps its
    // tag 1, so index and tag mustn't be mixed up.
    EXPECT_EQ(windows->GetWindow(0), &second);
    // The new window gets the lowest tag that is free: 0, since 1 is still in use.
    IViewerWindow& third = windows->CreateViewerWindow();
    EXPECT_EQ(third.GetWindowTag(), 0) << "no number twice";
    third.Close();
    second.Close();
    EXPECT_EQ(windows->CreateViewerWindow().GetWindowTag(), 0);
}

TEST_F(ViewerWindows, ShowThePatientThatWasAskedFor)
{
    IViewerWindow& window = windows->CreateViewerWindow();
    const auto shown = Load("A", "a1");
    for (const char* series : {"b1", "b2", "b3"})
        Load("B", series);
    const auto other = Load("B", "b4");
    ShowSeries(window.GetSeriesGrid(), shown->GetKey(), 0, false);
    EXPECT_EQ(Shown(window), "a1 - - -");

    // In this mode a request for another patient leaves the grid as it is. The same request
    // replaces a1 once the mode is off. The setting is global, so it has to be off again when the
    // test ends.
    GUIConfig().MixPatientMode = true;
    container->GetPatientsList().Tell(&IDataContainerEvents::PatientRequested, other);
    EXPECT_EQ(Shown(window), "a1 - - -");
    GUIConfig().MixPatientMode = false;
    container->GetPatientsList().Tell(&IDataContainerEvents::PatientRequested, other);
    EXPECT_EQ(Shown(window), "b1 b2 b3 b4");
    // The image b31 belongs to the series b3, which stands in the area with index 2. An image that
    // is loaded but no longer shown, such as a11, isn't found.
    EXPECT_EQ(FindViewItemBySOPInstanceUID("b31"), window.GetSeriesGrid().GetSeriesArea(2)->GetViews()[0]);
    EXPECT_EQ(FindViewItemBySOPInstanceUID("a11"), nullptr);

    // Begins with the series of index 2: of b1 to b4 that leaves b3 and b4, and the other two
    // areas become empty.
    ShowSeries(window.GetSeriesGrid(), other->GetKey(), 2, true);
    EXPECT_EQ(Shown(window), "b3 b4 - -");
    window.GetSeriesGrid().ClearAll();
    // Puts b2 into the second area by hand. Filling goes on from there with b3 and b4 and doesn't
    // touch the empty area before it.
    other->GetReadAccess()[0]->GetReadAccess()[1]->Connect(window.GetSeriesGrid().GetSeriesArea(1));
    FillFollowingAreas(window.GetSeriesGrid());
    EXPECT_EQ(Shown(window), "- b2 b3 b4");
}

TEST_F(ViewerWindows, ShowWhatIsLoadedForThemAndLeaveTheOthersAlone)
{
    IViewerWindow& first = windows->CreateViewerWindow();
    // Frees the tag 1, which the next window then takes over. Loading for that tag has to reach
    // the new window and not the one that had it before.
    windows->CreateViewerWindow().Close();
    IViewerWindow& second = windows->CreateViewerWindow();
    ShowSeries(first.GetSeriesGrid(), Load("A", "a1")->GetKey(), 0, false);
    TSeriesPlacement placement;
    const auto load = [&](const IViewerWindow& window, const char* patientName, const char* seriesName) {
        // Placement goes by the tag of the loading window, so this comes before the series is
        // placed and the patient is requested.
        windows->SetLoadingWindow(window.GetWindowTag());
        const auto patient = Load(patientName, seriesName);
        const auto series = patient->GetReadAccess()[0]->GetReadAccess()[0];
        placement.Place(*series, *Supports<IImageItem>(series->Get(0)->GetDataItem()));
        container->GetPatientsList().Tell(&IDataContainerEvents::PatientRequested, patient);
    };
    load(second, "B", "b1");
    EXPECT_EQ(Shown(first), "a1 - - -");
    EXPECT_EQ(Shown(second), "b1 - - -");
    EXPECT_EQ(FindService<IGUIManager>()->GetActiveSeriesArea(), second.GetSeriesGrid().GetSeriesArea(0));
    second.Close();
    // The tag belongs to no open window by now, so the series goes to the first window and takes
    // the place of a1.
    load(second, "C", "c1");
    EXPECT_EQ(Shown(first), "c1 - - -") << "the window has gone";
}

TEST_F(ViewerWindows, GiveTheViewsOfOnePatientAndTellOfTheOthers)
{
    IViewerWindow& first = windows->CreateViewerWindow();
    IViewerWindow& second = windows->CreateViewerWindow();
    Load("A", "a1");
    // Both series of A appear although just one is loaded in this line, as the key is that of the
    // patient.
    ShowSeries(first.GetSeriesGrid(), Load("A", "a2")->GetKey(), 0, false);
    ShowSeries(second.GetSeriesGrid(), Load("B", "b1")->GetKey(), 0, false);
    const auto collect = [&](IViewerWindow& active) {
        // The patient of the active area decides which views are kept; those of other patients are
        // merely counted. With A active that gives two images and 1 other, with B active one image
        // and 2 others.
        GetGUIManager()->SetActiveViewPort(active.GetSeriesGrid().GetSeriesArea(0)->GetViewPort(0));
        const PatientViews found = CollectPatientViews(false);
        QStringList images;
        for (const auto& view : found.views)
            images << view->GetDataItem()->GetSOPInstanceUID();
        // No answer is prepared, so the question about the others counts as not confirmed.
        const TMessageAnswers answer;
        EXPECT_FALSE(ConfirmWithoutOthers(found));
        return images.join(' ') + ": " + QString::number(found.others);
    };
    EXPECT_EQ(collect(first), "a11 a21: 1");
    EXPECT_EQ(collect(second), "b11: 2");
    EXPECT_EQ(CollectPatientViews().others, 0) << "only the active view is chosen";
    EXPECT_TRUE(ConfirmWithoutOthers(CollectPatientViews()));
}

TEST_F(ViewerWindows, DontEndAProgramThatWorksForThemWithoutAQuestion)
{
    windows->CreateViewerWindow();
    const auto work = UnfinishedStitching();
    EXPECT_TRUE(work->MayEnd());
    // Starts a process that outlasts the test unless it is killed; the windows are disabled while
    // it runs.
    RunWhileWindowsWait("sleep", {"60"});
    {
        // The answers are used up in this order: the first attempt to end is refused, the second
        // agreed to.
        const TMessageAnswers user{Answer::No, Answer::Yes};
        EXPECT_FALSE(work->MayEnd());
        EXPECT_TRUE(work->MayEnd());
    }
    // The processes are children of the application object, which is how the test gets hold of
    // them.
    for (auto* process : QCoreApplication::instance()->findChildren<QProcess*>())
        process->kill();
    // The end of a process is noticed in the event loop, so the window is enabled a little later
    // than kill() returns.
    ASSERT_TRUE(WaitFor([&] { return windows->GetWindow(0)->GetWidget()->isEnabled(); }));
    EXPECT_TRUE(work->MayEnd());
}

TEST_F(ViewerWindows, HangMammogramsAsReadersExpectThem)
{
    IViewerWindow& window = windows->CreateViewerWindow();
    window.GetSeriesGrid().SetLayout(3, 1);
    for (const auto& [series, view] : {std::pair("LCC", 1), {"RML", -1}, {"LMLO", 3}})
        Load("M", series, view);
    const auto patient = Load("M", "RMLO", 4);
    ShowSeries(window.GetSeriesGrid(), patient->GetKey(), 0, true);
    // Not the order of loading, which was LCC, RML, LMLO, RMLO. Four areas are listed although the
    // layout was set to three, so the grid has to make room for the fourth series.
    EXPECT_EQ(Shown(window), "RMLO LMLO RML LCC");
}

namespace {

class TestReports : public IMammaMRReportFilter
{
public:
    bool hasReport = true;
    int shown = 0;

    QString GetServiceName() const override { return QStringLiteral("Test reports"); }
    bool ApplyReport(ISeriesArea&, IViewItem&) override
    {
        // Counts before it answers. When there is no report, the count comes back to 0 only if the
        // command calls RemoveReport() after the refusal.
        ++shown;
        return hasReport;
    }
    void RemoveReport(IViewItem&) override { --shown; }
};

// The second base is what marks a view as a report: the command is checked for such a view and not
// for a plain one.
struct ReportView : TestView, IMammaMRReportView
{
};

}

TEST_F(ViewerWindows, LookAsBeforeWhenTheReportOfABreastMRIsLeft)
{
    // Without a registered report filter there is no command at all.
    EXPECT_TRUE(MammaMRReportCommands().empty());
    const auto reports = std::make_shared<TestReports>();
    const ScopedService<IMammaMRReportFilter> service(reports);
    const std::vector<Command> commands = MammaMRReportCommands();
    ASSERT_EQ(commands.size(), 1);

    IViewerWindow& window = windows->CreateViewerWindow();
    ISeriesGrid& grid = window.GetSeriesGrid();
    grid.SetLayout(3, 1);
    Load("P", "A");
    const auto closed = Load("Q", "B");
    // The series of the study of P in the order of loading: A has index 0 and C has index 1. B
    // belongs to the other patient.
    const auto series = Load("P", "C")->Get(0)->GetReadAccess();
    const auto identifiers = TDicomIdfrs::CreateForInstance("P", "P", "P1", "A", "A2");
    series[0]->Add(std::make_shared<TInstance>(KeysOf(identifiers), std::make_shared<Image>(0)));
    series[0]->Connect(grid.GetSeriesArea(0));
    closed->Get(0)->Get(0)->Connect(grid.GetSeriesArea(1));
    series[1]->Connect(grid.GetSeriesArea(2));
    const CommandContext images{window, grid.GetSeriesArea(0), grid.GetSeriesArea(0)->GetViews().front()};

    reports->hasReport = false;
    commands[0].run(images);
    EXPECT_EQ(reports->shown, 0);
    EXPECT_EQ(Shown(window), "A B C") << "there is none";
    reports->hasReport = true;
    commands[0].run(images);
    EXPECT_EQ(reports->shown, 1);
    EXPECT_EQ(grid.GetSeriesAreaCount(), 4);
    EXPECT_FALSE(commands[0].isChecked(images));

    container->RemovePatient(closed->GetIdentifiers());
    grid.GetSeriesArea(2)->Clear();
    // Made by hand, because TestReports doesn't create a view for the report it is asked to show.
    const CommandContext report{window, grid.GetSeriesArea(0), std::make_shared<ReportView>()};
    EXPECT_TRUE(commands[0].isChecked(report));
    commands[0].run(report);
    EXPECT_EQ(reports->shown, 0);
    // The three areas are back. That of B stays empty since its patient was removed meanwhile,
    // while C returns although its area was cleared.
    EXPECT_EQ(Shown(window), "A - C");
}
