/*
 * Loads the viewer's configurations from short ini files and checks how they deal with old
 * sections, other spellings, missing values and unusable ones. The helper Load writes the file and
 * expects success; an object that is loaded again keeps values for which the new file has nothing.
 * Loading can change the file, by moving old sections or adding defaults, so some tests read it
 * afterwards.
 */
#include "foundation/services/PluginServices.h"
#include "frame/actions/PluginManager.h"
#include "frame/config/viewer/ColorFontConfig.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/config/viewer/HangingProtocolConfig.h"
#include "frame/config/viewer/MouseConfig.h"
#include "frame/config/viewer/PatientListConfig.h"
#include "frame/config/viewer/ScoutConfig.h"
#include "frame/config/viewer/ViewerInternalConfig.h"
#include "support/ConfigFiles.h"

#include <gtest/gtest.h>

namespace {

// Replaces the whole file, so nothing of an earlier content is left in it.
template <class T>
void Load(T& config, const ConfigFiles& files, const QString& name, const QByteArray& content)
{
    files.Write(name, content);
    EXPECT_EQ(config.Load(files.Path(name)).toStdString(), "");
}

}

TEST(ColorFontConfig, TakesOverTheOldSection)
{
    const ConfigFiles files;
    TColorFontConfig config;
    // The three colour values become one annotation colour and the factor "1,5" becomes
    // AnnotationScale, written with a point. The old section is removed, or it would override
    // later changes with each Load.
    Load(config, files, "Display.ini",
        "[setting]\ncolor_red=10\ncolor_green=20\ncolor_blue=30\nFontScaleFactor=1,5\n[GUIPreferences]"
        "\nFocusWidth=5\n");
    EXPECT_EQ(config.AnnotationColor.Get(), QColor(10, 20, 30));
    EXPECT_EQ(config.AnnotationScale, 1.5);
    EXPECT_EQ(config.FocusWidth, 6);
    const TIniFile file = TIniFile::Load(files.Path("Display.ini"));
    EXPECT_FALSE(file.HasSection("setting"));
    EXPECT_EQ(file.Value("GUIPreferences", "AnnotationScale"), "1.5");

    // Blue is missing, so the colour of the first Load stays. The old section goes all the same.
    Load(config, files, "Display.ini", "[setting]\ncolor_red=1\ncolor_green=2\n[GUIPreferences]\n");
    EXPECT_EQ(config.AnnotationColor.Get(), QColor(10, 20, 30)) << "an incomplete colour is none";
    EXPECT_FALSE(TIniFile::Load(files.Path("Display.ini")).HasSection("setting"));
}

TEST(ColorFontConfig, PriorStudiesMayHaveColoursOfTheirOwn)
{
    const ConfigFiles files;
    TColorFontConfig config;
    Load(config, files, "Display.ini",
        "[GUIPreferences]\nAnnotationColorPRIOR1RED=1\nAnnotationColorPRIOR1GREEN="
        "2\nAnnotationColorPRIOR1BLUE=3\n");
    // Set after loading, to show that studies without a colour of their own follow the current
    // annotation colour.
    config.AnnotationColor = Qt::yellow;
    EXPECT_EQ(config.GetAnnotationColor("PRIOR1"), QColor(1, 2, 3));
    EXPECT_EQ(config.GetAnnotationColor("PRIMARY"), QColor(Qt::yellow));
    EXPECT_EQ(config.GetAnnotationColor({}), QColor(Qt::yellow));
}

TEST(ScoutConfig, RenamesItsOldSection)
{
    const ConfigFiles files;
    TScoutConfig config;
    // The section moves as a whole, including the line Own that the configuration doesn't know.
    Load(config, files, "Display.ini", "[Scouts]\nScoutMode=3\nOwn=1\n[Other]\nA=1\n");
    EXPECT_EQ(config.ScoutMode, ScoutLines::None);
    EXPECT_EQ(files.Section("Display.ini", "Scoutlines"), QStringList({"ScoutMode=3", "Own=1"}));
    // The bracket belongs to the text looked for; it ties the check to the end of a section name.
    EXPECT_FALSE(files.Read("Display.ini").contains("Scouts]"));
}

TEST(MouseConfig, KnowsTheToolsByTheirNames)
{
    const ConfigFiles files;
    TMouseConfig config;
    Load(config, files, "GlobalData.ini",
        "[MouseConfiguration]\nLeft=3d-cursor\nMiddle=3d-Cursor\nRight=WindowLevel\n");
    TPluginManager manager;
    // The 3D cursor isn't meant for the left button, so asking for it there gives Pan instead.
    manager.AddMouseTools({{mousetool::Pan}, {mousetool::WindowLevel},
        {.name = mousetool::Cursor3D, .isForLeftButton = false}});
    EXPECT_EQ(manager.FindMouseTool(Qt::LeftButton, config)->name, mousetool::Pan) << "its usual one";
    EXPECT_EQ(manager.FindMouseTool(Qt::MiddleButton, config)->name, mousetool::Cursor3D);
    EXPECT_EQ(manager.FindMouseTool(Qt::RightButton, config)->name, mousetool::WindowLevel);
    config.Left = mousetool::Zoom;
    EXPECT_EQ(config.Save(files.Path("GlobalData.ini")), "");
    // Only Left was changed. The names of the other two come back as they were in the file.
    EXPECT_EQ(files.Section("GlobalData.ini", "MouseConfiguration"),
        QStringList({"Left=ZOOM", "Middle=3d-Cursor", "Right=WindowLevel"}));
}

TEST(HangingProtocolConfig, FindsProtocolsAndKeepsThoseSwitchedOff)
{
    const ConfigFiles files;
    files.Write("Display.ini", "[HangingProtocol]\n");
    THangingProtocolConfig config;
    THPProtocol ct, standard;
    ct.name = "CT";
    // An inactive protocol is saved like any other, so that it can be switched on again.
    ct.inactive = true;
    ct.seriesAreaColumns = 2;
    ct.areas[1] = {10, 9};
    ct.areas[2] = {3, 3}; // of an area that isn't shown
    standard.name = "DEFAULT";
    config.Protocols = {ct, standard};
    EXPECT_EQ(config.Save(files.Path("Display.ini")), "");

    THangingProtocolConfig loaded;
    EXPECT_EQ(loaded.Load(files.Path("Display.ini")), "");
    // Blanks and case of the name don't matter. The last argument passes over inactive protocols,
    // the one before it lets DEFAULT step in. So "ct" with both gives DEFAULT, and "MR" without
    // the fallback gives nothing.
    const auto found = loaded.FindProtocol(" ct ", false, false);
    ASSERT_TRUE(found);
    EXPECT_EQ(found->areas[1], (THPProtocol::Grid{10, 9}));
    EXPECT_TRUE(found->HasSeriesAreaAssignments());
    // The grid of the hidden area wasn't saved and comes back as the default.
    EXPECT_EQ(found->areas[2], THPProtocol::Grid());
    EXPECT_EQ(loaded.FindProtocol("ct", true, true), standard);
    EXPECT_EQ(loaded.FindProtocol("MR", false, true), std::nullopt);

    // Saving an empty list must clear the lines of the earlier protocols, or they would return
    // with the next Load.
    loaded.Protocols = {};
    EXPECT_EQ(loaded.Save(files.Path("Display.ini")), "");
    EXPECT_EQ(files.Section("Display.ini", "HangingProtocol"), QStringList());
}

TEST(PatientListConfig, ReadsModalitiesAndRangesOfAllTimes)
{
    const ConfigFiles files;
    const struct
    {
        QByteArray text;
        QStringList modalities;
    } cases[] = {
        {"CT/MR/ALL", {"CT", "MR", "#54"}},
        {"alle\\CR", {"#54", "CR"}},
        {"CT, \"MR\"", {"CT", "MR"}},
        {"CT", {"CT"}},
    };
    for (const auto& [text, modalities] : cases) {
        // A new object for each case, so that no modalities are left from the one before.
        TPatientListConfig config;
        Load(config, files, "Display.ini", "[Patientlist]\nModalities=" + text + '\n');
        EXPECT_EQ(config.Modalities.Get(), modalities) << text.toStdString();
    }

    TPatientListConfig config;
    // From Date-6 to Date is seven days, as both ends count. A range without any length is one
    // day, and one of zero days is left out.
    Load(config, files, "Display.ini",
        "[PatientList]\nStudydateRange#00.Text=week\nStudydateRange#00.StartDate=Date-6\nStudydateRange#00."
        "EndDate=Date\n"
        "StudydateRange#1.Text=day\nStudydateRange#2.Text=none\nStudydateRange#2.DurationDays=0\n");
    EXPECT_EQ(config.StudyDateRanges.Get(), (std::vector<TDateRange>{{"week", 7}, {"day", 1}}));
    EXPECT_EQ(config.Modalities.Get(), TPatientListConfig::BuiltInModalities());
    EXPECT_TRUE(files.Read("Display.ini").contains("Modalities=ALL/CR/")) << "the file gets what it lacks";
}

TEST(ViewerInternalConfig, TakesTheSkinAndTheToolThatAreThere)
{
    const ConfigFiles files;
    TViewerInternalConfig config;
    // No folder exists for this skin, so the built-in name is used.
    Load(config, files, "GlobalData.ini", "[ViewerInternal]\nSkinName=gone\nLastActiveTool=Scan\n");
    EXPECT_EQ(config.SkinName.Get(), "WMP11");
    EXPECT_EQ(config.LastActiveTool.Get(), "WindowLevel") << "the scan window isn't open yet";

    // Now one skin is there, and it is taken although the file doesn't name it.
    ASSERT_TRUE(QDir().mkpath(config.SkinFolder + "/Night"));
    EXPECT_EQ(config.Load(files.Path("GlobalData.ini")), "");
    EXPECT_EQ(config.SkinName.Get(), "Night");
    // While Night exists, a missing skin is replaced by it, and the first check of this test would
    // fail.
    QDir(config.SkinFolder).removeRecursively();
}

TEST(GUIGeneralConfig, ReadsTheFilterCurveWithPointOrComma)
{
    const ConfigFiles files;
    TGUIGeneralConfig config;
    // Pivots count from 1 in the file and from 0 in the list. A Y that is no number or is missing
    // keeps its default, here 0.5 and 0.75.
    Load(config, files, "Display.ini",
        "[UnsharpMaskFilterLut]\nPivot#2.X=0,6\nPivot#2.Y=much\nPivot#3.X=0.7\n");
    const auto pivots = config.UnsharpMaskPivots.Get();
    EXPECT_EQ(pivots[1], QPointF(0.6, 0.5));
    EXPECT_EQ(pivots[2], QPointF(0.7, 0.75));
}

// The file has a bit for each of 64 modules.
TEST(GUIGeneralConfig, KnowsWhetherMammographyIsSwitchedOff)
{
    const ConfigFiles files;
    // -1 has all bits set. $FFFFFF7F is hexadecimal and lacks the bit of value 128, the one for
    // mammography; 4294967167 is the same number in decimal, 4294967295 less 128.
    for (const auto& [modules, isActive] :
        {std::pair("-1", true), {"$FFFFFF7F", false}, {"4294967167", false}}) {
        TGUIGeneralConfig config;
        Load(config, files, "Display.ini", QByteArray("[GUIPreferences]\nActiveModules=") + modules + '\n');
        EXPECT_EQ(config.IsMammoModuleActive(), isActive) << modules;
    }
}
