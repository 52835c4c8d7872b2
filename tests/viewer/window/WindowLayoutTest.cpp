/*
 * Checks that the arrangement of command bars, panels and popup menu outlasts a window, is shared
 * between open windows and survives unreadable files. The fixture registers the services and
 * commands a viewer window needs and deletes the two layout files first, so a test begins with the
 * default. Open() closes the windows that are there and creates a new one, which reads the files
 * again. Changes to the bars are made between SetEditing(true) and SetEditing(false), and a
 * prepared answer confirms the question at the end.
 */
#include "data/container/DataContainer.h"
#include "filters/RegisterFilters.h"
#include "foundation/log/LogAdapter.h"
#include "foundation/services/Messages.h"
#include "foundation/services/PluginServices.h"
#include "frame/actions/PluginManager.h"
#include "frame/gui/GUIManager.h"
#include "platform/DataFolder.h"
#include "support/ConfigFiles.h"
#include "viewer/RegisterViewer.h"
#include "viewer/window/CommandBar.h"
#include "viewer/window/ViewerWindow.h"
#include "viewer/window/ViewerWindows.h"

#include <QApplication>
#include <QDockWidget>
#include <QMenu>
#include <QTest>

#include <gtest/gtest.h>

namespace {

const QString kNextSeries = "{D112E3D5-81A6-46BE-9C2D-42DDA82C7921}";
const char kWindowLevel[] = "{BBDEDCA3-62F8-42B6-A304-1AEF28CC6F98}";

class WindowLayout : public testing::Test
{
protected:
    // The order matters: services are registered first, then filters and commands, and
    // InitializeAll() runs when they are all there.
    WindowLayout()
    {
        TPluginServices& services = TPluginServices::Instance();
        services.Register<ILogMessage>(log);
        services.Register<IGUIManager>(std::make_shared<TGUIManager>());
        services.Register<IDataContainer2>(std::make_shared<TDataContainer2>());
        services.Register<IViewerWindows>(windows);
        services.Register<TPluginManager>(std::make_shared<TPluginManager>());
        RegisterFilters();
        RegisterViewerCommands();
        services.InitializeAll();
        QDir().mkpath(DataPath(kConfigFolder));
        // Files of an earlier test would otherwise decide how the first window looks.
        for (const char* name : {kBarFile, kDockFile})
            QFile::remove(files.Path(name));
    }
    ~WindowLayout() override
    {
        // Windows use the services, so they are closed and deleted before Shutdown().
        Close();
        TPluginServices::Instance().Shutdown();
    }

    TViewerWindow& Open()
    {
        // Ends the window before, so a reference from an earlier Open() mustn't be used after this
        // call.
        Close();
        IViewerWindow& window = windows->CreateViewerWindow();
        window.Show();
        QCoreApplication::processEvents();
        return dynamic_cast<TViewerWindow&>(window);
    }
    void Close()
    {
        while (windows->GetCount() > 0)
            windows->GetWindow(0)->Close();
        // Deletes the closed windows now instead of at some later turn of the event loop, so the
        // next window begins alone.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
    static TCommandBar& Bar(const TViewerWindow& window) { return *window.findChild<TCommandBar*>("Images"); }

    static constexpr char kBarFile[] = "AdministratorBarLayout.ini";
    static constexpr char kDockFile[] = "AdministratorDockLayout.ini";
    const ConfigFiles files{DataPath(kConfigFolder)};
    const std::shared_ptr<TLogAdapter> log = std::make_shared<TLogAdapter>();
    const std::shared_ptr<TViewerWindows> windows = std::make_shared<TViewerWindows>();
};

}

TEST_F(WindowLayout, IsTheSameTheNextDay)
{
    {
        TViewerWindow& window = Open();
        const TMessageAnswers answers({Answer::Yes});
        window.SetEditing(true);
        // The last entry names a command that isn't registered. It has to be kept when the layout
        // is written, or a user who goes back and forth between versions would lose it.
        Bar(window).SetCommands({kNextSeries, "|", "{of-a-later-version}"});
        window.addDockWidget(Qt::LeftDockWidgetArea, window.FindPanel(kWindowLevel));
        window.SetEditing(false);
        EXPECT_EQ(answers.Texts().size(), 1);
    }
    const int warnings = log->GetWarningCount(); // of settings that this test has no files for
    TViewerWindow& window = Open();
    EXPECT_EQ(Bar(window).GetCommands(), QStringList({kNextSeries, "|", "{of-a-later-version}"}));
    // Three entries but one action: the unknown command has none, and the separator with nothing
    // behind it is left out.
    EXPECT_EQ(Bar(window).actions().size(), 1);
    EXPECT_EQ(window.dockWidgetArea(window.FindPanel(kWindowLevel)), Qt::LeftDockWidgetArea);
    // The unknown command came from the file, and reading it again adds no warning.
    EXPECT_EQ(log->GetWarningCount(), warnings);
}

// Window managers put a panel behind its window when it comes first.
TEST_F(WindowLayout, PanelsThatFloatComeAfterTheirWindow)
{
    Open().FindPanel(kWindowLevel)->setFloating(true);
    Close();
    // Open() would show the window at once, but the connection below has to be made before that.
    IViewerWindow& window = windows->CreateViewerWindow();
    bool hasComeLater = false;
    QObject::connect(window.FindPanel(kWindowLevel), &QDockWidget::visibilityChanged,
        [&](bool isShown) { hasComeLater = isShown && window.GetWidget()->isVisible(); });
    window.Show();
    EXPECT_TRUE(window.FindPanel(kWindowLevel)->isFloating());
    EXPECT_TRUE(hasComeLater);
}

TEST_F(WindowLayout, ChangesOnceByADoubleClick)
{
    const TViewerWindow& window = Open();
    QWidget* const button =
        window.findChild<TCommandBar*>("ToolWindows")
            ->widgetForAction(window.FindAction("{4FECBC26-F7F9-4863-A0E5-DC56E1882EE8}"));
    // The panel is visible at first, so the first double click hides it and the second one shows
    // it again. If both clicks of a pair counted, it would end as it began.
    for (const bool isShown : {false, true}) {
        QTest::mouseClick(button, Qt::LeftButton);
        QTest::mouseDClick(button, Qt::LeftButton);
        QTest::mouseRelease(button, Qt::LeftButton);
        EXPECT_EQ(window.FindPanel(kWindowLevel)->isVisible(), isShown);
    }
}

TEST_F(WindowLayout, KeepsThePopupMenuWithTheBars)
{
    const auto shown = [](const TViewerWindow& window) {
        // Emitted by hand, since the menu is filled on this signal; it needn't open, which would
        // block the test.
        Q_EMIT window.GetPopupMenu()->aboutToShow();
        QStringList names;
        for (const QAction* action : window.GetPopupMenu()->actions())
            names << action->objectName();
        return names.join(' ');
    };
    {
        TViewerWindow& window = Open();
        const TMessageAnswers answers({Answer::Yes});
        window.SetEditing(true);
        // The menu has a command bar of its own inside, which is edited and stored like those of
        // the window.
        window.GetPopupMenu()->findChild<TCommandBar*>()->SetCommands({"actShowStack"});
        window.SetEditing(false);
        EXPECT_EQ(shown(window), "actShowStack");
    }
    EXPECT_EQ(shown(Open()), "actShowStack");
}

TEST_F(WindowLayout, IsSharedByTheWindows)
{
    TViewerWindow& first = Open();
    // Not by Open(), which would close the first window.
    auto& second = dynamic_cast<TViewerWindow&>(windows->CreateViewerWindow());
    auto& tools = *second.findChild<TCommandBar*>("ToolWindows");
    const TMessageAnswers answers({Answer::Yes, Answer::Yes});
    // The second window begins first and ends last. If it wrote back all bars as they were when it
    // began, the change that the first one made to "Images" would be lost.
    second.SetEditing(true);
    first.SetEditing(true);
    Bar(first).SetCommands({kNextSeries});
    first.SetEditing(false);
    tools.SetCommands({});
    second.SetEditing(false);
    EXPECT_EQ(Bar(second).GetCommands().join(' '), kNextSeries);
    EXPECT_EQ(first.findChild<TCommandBar*>("ToolWindows")->GetCommands().join(' '), "");
}

TEST_F(WindowLayout, FilesThatCannotBeReadGiveTheDefaultAndALineInTheLog)
{
    const QStringList standard = Bar(Open()).GetCommands();
    struct Case
    {
        const char* name;
        QByteArray bars;
        QByteArray docks;
    };
    // Has a section and an entry of the same names as the real file, but mustn't be taken for a
    // bar that the user emptied.
    const QByteArray foreign = "[Item1]\r\nItemName=BI_Query\r\n[Bars]\r\nImages=\r\nEnd=1\r\n";
    const Case kCases[] = {
        {"empty", "", ""},
        {"cut off", "[Bars]\r\nImages={D112E3D5-81A6-46B", "[Window00]\r\nState=AAAA/wAAAAD9AAAAAQA"},
        {"of another program", foreign, foreign},
        {"of yet another one", "[Something]\r\nFoo=bar\r\n", "[Something]\r\nFoo=bar\r\n"},
    };
    for (const auto& [name, bars, docks] : kCases) {
        Close(); // writes where the panels were
        files.Write(kBarFile, bars);
        files.Write(kDockFile, docks);
        // Reset after the files are written and before they are read, so the 2 below are one
        // warning for each file.
        log->ResetCounters();
        TViewerWindow& window = Open();
        EXPECT_EQ(Bar(window).GetCommands(), standard) << name;
        EXPECT_EQ(window.dockWidgetArea(window.FindPanel(kWindowLevel)), Qt::RightDockWidgetArea) << name;
        EXPECT_EQ(log->GetWarningCount(), 2) << name;
    }
}
