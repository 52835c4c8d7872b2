// A library that is loaded beside the program works like one of its own rooms.

#include "data/container/LoadActions.h"
#include "data/container/OpenFiles.h"
#include "filters/macros/FilterMakroFilter.h"
#include "foundation/ini/IniFile.h"
#include "frame/actions/PluginManager.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/ViewItem.h"
#include "platform/DataFolder.h"
#include "support/TestFiles.h"
#include "support/WaitFor.h"
#include "viewer/exchange/MakePicture.h"
#include "workstation/MainForm.h"
#include "workstation/StartUp.h"

#include <QCheckBox>
#include <QDir>
#include <QDockWidget>
#include <QLabel>
#include <QMainWindow>

#include <gtest/gtest.h>

namespace {

// Loads the library when the program's own rooms are there, and no window yet.
class LibraryLoader : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "LibraryLoader";

    QString GetServiceName() const override { return "Library loader"; }
    // Runs during Start(). A failed assertion ends only this method, and the test goes on without
    // the library.
    void Initialize() override
    {
        auto library = std::make_unique<QLibrary>(PANEL_LIBRARY);
        const auto registerLibrary = library->resolve("RegisterLibrary");
        ASSERT_TRUE(registerLibrary) << library->errorString().toStdString();
        // The function is resolved before this, because `library` is empty after the move.
        TPluginServices::Instance().AddLibrary(std::move(library));
        registerLibrary();
        // Comes last, so that what the library registers is there when the macros are read.
        GetFilterMakroList()->LoadFromFile(DataPath(kFilterMacroIni));
    }
};

// A small picture with both filter stages, made afresh at each call, so that two of them can be
// compared.
QImage Render(const std::shared_ptr<IViewItem>& view)
{
    return MakePicture(
        view, {.includePreprocessingFilter = true, .includeStandardFilter = true, .width = 64, .height = 64});
}

}

TEST(Library, BringsAPanelAndAFilter)
{
    const QTemporaryDir folder;
    // Has to come before the first DataPath(), so that the macro file is written to and read from
    // the temporary folder.
    qputenv("XDG_RUNTIME_DIR", folder.path().toUtf8());
    // Opening a file for writing doesn't create its folder.
    QDir().mkpath(DataPath(kConfigFolder));
    QFile makros(DataPath(kFilterMacroIni));
    ASSERT_TRUE(makros.open(QFile::WriteOnly));
    makros.write(
        "[Negative]\nFilter#000.GUID={6B1B8C04-9D6A-4E39-8C05-0E3B4C4A1D5E}\nFilter#000.Negative=0\n");
    makros.close();
    // Must happen before Start(), which is when the loader's Initialize() gets its turn.
    TPluginServices::Instance().Register(std::make_shared<LibraryLoader>());
    TMainForm mainForm;
    StepList steps = WorkstationSteps(mainForm);
    steps.Start();

    OpenFiles({PydicomFile("MR_small.dcm")});
    IViewerWindow& viewer = *GetViewerWindows()->GetWindow(0);
    const ISeriesGrid& grid = viewer.GetSeriesGrid();
    ASSERT_TRUE(WaitFor([&] { return grid.GetSeriesArea(0)->GetViewPort(0)->GetViewItem() != nullptr; }));
    const auto view = grid.GetSeriesArea(0)->GetViewPort(0)->GetViewItem();
    auto& window = dynamic_cast<QMainWindow&>(*viewer.GetWidget());

    auto* dock = window.findChild<QDockWidget*>("Name");
    ASSERT_TRUE(dock);
    // Makes the area active and reads what the panel then shows. Area 1 has no image, so its text
    // is empty.
    const auto activate = [&](int area) {
        GetGUIManager()->SetActiveViewPort(grid.GetSeriesArea(area)->GetViewPort(0));
        return dock->findChild<QLabel*>()->text();
    };
    const QString name = view->GetDataItem()->GetPatientName();
    EXPECT_FALSE(window.tabifiedDockWidgets(dock).isEmpty()) << "it lies behind the others";
    const auto* command = GetPluginManager()->FindCommand("actShowName");
    ASSERT_TRUE(command);
    command->run({.window = viewer});
    // Docked, floating and docked again: the panel has to follow the active view in each state,
    // and return among its tabs at the end.
    for (const bool isFloating : {false, true, false}) {
        dock->setFloating(isFloating);
        QCoreApplication::processEvents();
        EXPECT_EQ(activate(1), "");
        EXPECT_EQ(activate(0), name);
        EXPECT_EQ(window.tabifiedDockWidgets(dock).isEmpty(), isFloating);
    }

    const QImage plain = Render(view);
    // The macro file says Negative=0, so applying the macro must leave the picture as it was.
    ApplyFilterMakro({view}, GetFilterMakroList()->FindByName("Negative"));
    QCheckBox* box = nullptr;
    GetPluginManager()->FindCommand("actShowFilterMakro")->run({.window = viewer});
    ASSERT_TRUE(WaitFor([&] { // panels follow a burst of changes when it has ended
        // Searches anew at each try, as the box may not exist yet at the first ones.
        for (auto* each : window.findChild<QDockWidget*>("FilterMakros")->findChildren<QCheckBox*>())
            if (each->text() == "Negative")
                box = each;
        return box != nullptr;
    }));
    EXPECT_EQ(Render(view), plain) << "it is off";
    box->click();
    EXPECT_NE(Render(view), plain);
    // The click changes the file too, from the 0 written above to 1.
    EXPECT_EQ(TIniFile::Load(DataPath(kFilterMacroIni)).Value("Negative", "Filter#000.Negative"), "1");
    box->click();
    EXPECT_EQ(Render(view), plain);
    GetLoadActions().Clear();
}
