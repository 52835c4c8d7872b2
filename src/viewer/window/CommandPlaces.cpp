/*
 * Turns tables of command names into the menus and bars of a viewer window. A table row is split
 * into words, words with a star are replaced by commands that no menu names, and FillMenu resolves
 * the result to submenus or to actions of the window. AddActions does the last step for lists that
 * come from outside, by name or GUID and without submenus. Both leave separators to
 * GroupedActions. The plugin manager is asked at each filling, so commands have to be registered
 * before a menu is filled.
 */
#include "viewer/window/CommandPlaces.h"

#include "foundation/texts/Texts.h"
#include "frame/actions/PluginManager.h"
#include "interfaces/Viewer.h"
#include "viewer/ViewerTexts.h"
#include "viewer/window/CommandBar.h"

#include <QMenuBar>

namespace {

// The rows stand in the order of the menu bar. Adjacent literals are joined without a gap, so a
// continued line needs a space at its start or at the end of the line before; otherwise two names
// would melt into one unknown name.
constexpr CommandPlace kMenus[] = {
    {"mmiFile", text::File,
        "actOpenFiles actImportDirectory actRawImageAutoImport | actSaveFocused actSaveAll |"
        " actDicomPrint |"
        " actExportFocusImage actExportSelected btnExportFocusAsAvi actShowEmailForm"
        " actSendFilteredImagesDirectly actAddImageToPatientCD |"
        " actStiching mmiWordProcessor actExportToAku actCreateAkuWordReport |"
        " actNewWindow actExit *ImportExport"},
    {"mmiPatients", text::Patients,
        "actShowQueryDialog actShowPicIndex |"
        " actNewPatient actEditPatientdata actEditStudydata actAddNewStudy cmdMoveToDatabase |"
        " cmdShowSRCreateForm actNewReport | actShowSendQueue actShowStationList |"
        " actShowRJournal actShowPasswordList *PicIndex"},
    {"btnImages", text::Images,
        "actSelectSAAll actClearSelected | actRotLeft actRotRight actMirrorH actMirrorV |"
        " mmiZoom mmiDrawings | actShowHeaderInspector | actStartMPR actResetMPR"},
    {"btnSeries", text::Series,
        "actPreviousSerie actNextSerie | mmiSort mmiScoutMode mmiSyncScroll |"
        " actSplitSerieByImgTime cmdSplitSerieLimit | actClearSA *Serieshandling *Stack"},
    {"mmiLayout", text::LayoutMenu,
        "mmiSeriesGrid mmiTiles mmiHotkeys mmiMammography | actTilesIndividual actLayoutDlg |"
        " actShowHPManagerForm actEasyCaptureHPLayout cmdPreviousHPLayout cmdNextHPLayout |"
        " actCustomize *Layout"},
    {"mmiWindowLevel", text::WindowLevelMenu,
        "actShowWindowLevel actShowHistogramInspector actShowLutForm | actAuto actReset actInverse |"
        " mmiPresets *WindowLevel"},
    {"mmiTools", text::Tools,
        "actShowStack actShowMeasurements actShowFilterMakro *Panels |"
        " mmiMeasurements actRetangleShutter actRetangleCutter | *"},
    {"mmiSystem", text::System,
        "actSetup actUserAccountsDlg | actLog DataContainerInfo |"
        " cmdShowArchiveForm actDBDeleteLog cmdDBIntegrityCheck *GUI *Windows"},
    {"mmiHelp", text::Help, "btnShowHelp btnOnlineSupport | btnAbout"},
};

// A submenu appears where a row names it, so the order of these rows has no effect. FillMenu
// descends into them recursively: a submenu must not contain itself, directly or through another.
constexpr CommandPlace kSubmenus[] = {
    {"mmiZoom", text::Zoom, "actUnzoom act1To1 actTrueSize | actFullScreen *Zoom"},
    {"mmiWordProcessor", text::WordProcessor,
        "actWordInsertPatientname actWordInsertPatientId actWordInsertDateOfBirth"
        " actWordInsertStudyDescription actWordInsertSeriesDescription actWordInsertSeriesComment |"
        " actAcceptImageData"},
    {"mmiPresets", text::Presets,
        "actPresetsDlg |"
        " actPreset1 actPreset2 actPreset3 actPreset4 actPreset5 actPreset6 actPreset7 actPreset8"},
    {"mmiDrawings", text::Drawings,
        "actAnnotationsEnabled actMeasurementsEnabled actOverlaysEnabled actScoutsEnabled |"
        " actToggleMeasurementGrid"},
    {"mmiMeasurements", text::DrawAndMeasure,
        "actPointer | *Measurements | *DrawingTools | actDeleteSelected actDeleteAll"},
    {"mmiSort", text::Sort,
        "actSortDirectionAscending actSortDirectionDescending |"
        " actSortTypeImagenumber actSortTypeLoaded | actSort"},
    {"mmiScoutMode", text::ScoutLinesMenu,
        "actScoutModeAll actScoutModeFirst actScoutModeNone | actScoutOnlySlicesOfFocusedSerie"},
    {"mmiSyncScroll", text::ScrollTogetherCommand,
        "actSyncScroll actSyncScrollBySlicePosition |"
        " actSyncScrollStacksOnly actSyncScrollParalellSeriesOnly actSyncScrollIngnoreFrameOfRefUID"
        " *SyncScrolling"},
    {"mmiSeriesGrid", text::SeriesGrid,
        "actSeries1x1 actSeries1x2 actSeries2x1 actSeries2x2 | actSeries2x3 actSeries3x2 actSeries3x3 |"
        " actSeries2x4 actSeries3x4 actSeries4x3 actSeries4x4 actSeries5x5"},
    {"mmiTiles", text::ImageTiles,
        "actTiles1x1 actTiles1x2 actTiles2x1 actTiles2x2 | actTiles2x3 actTiles3x2 actTiles3x3 |"
        " actTiles3x4 actTiles4x3 actTiles4x4"},
    {"mmiMammography", text::Mammography, "*Mammography"},
    {"mmiHotkeys", text::HangingProtocols,
        "actHotkeyDummy1 actHotkeyDummy2 actHotkeyDummy3 actHotkeyDummy4 actHotkeyDummy5 actHotkeyDummy6"
        " actHotkeyDummy7 actHotkeyDummy8 actHotkeyDummy9 actHotkeyDummy0"},
};

// These rows don't count as menus: a command named only here still appears where a menu has its
// category. For the same reason "*Panels" on a bar leaves out the commands that a menu names, and
// the bar has to name those itself.
constexpr CommandPlace kBars[] = {
    {"Images", text::Images,
        "actOpenFiles actShowQueryDialog actDicomPrint | actPreviousSerie actNextSerie |"
        " actSeries1x1 actSeries2x1 actSeries2x2 | actUnzoom act1To1 actTrueSize actFullScreen |"
        " actRotLeft actRotRight actMirrorH actMirrorV | actStartMPR |"
        " actAnnotationsEnabled actMeasurementsEnabled actScoutsEnabled"},
    {"ToolWindows", text::Tools,
        "actShowPicIndex actShowWindowLevel actShowStack actShowMeasurements actShowFilterMakro *Panels"},
    {kPopupMenu.data(), text::RightMouseMenu,
        "actFullScreen | actRotLeft actRotRight actMirrorH actMirrorV |"
        " actSortDirectionAscending actSortDirectionDescending | actPlay actStop |"
        " actSplitSerieByImgTime cmdSplitSerieLimit | actStartMPR actResetMPR btnExportFocusAsAvi"},
};

// No menu is made from this row, but its words count among those of the menus. That keeps its
// commands out of the "*" at the end of the tools menu, which would otherwise collect them.
constexpr CommandPlace kOnlyForBars{"", text::OtherCommands, "actShowConfigForm *SpecialMeasurements"};

constexpr QLatin1Char kCategory('*');

QString TitleOf(const CommandPlace& place)
{
    return Text(place.title);
}

QStringList WordsOf(const CommandPlace& place)
{
    // "|" is a word of its own only with spaces around it. Doubled spaces yield no empty names.
    return QString::fromLatin1(place.commands).split(' ', Qt::SkipEmptyParts);
}

const CommandPlace* FindSubmenu(const QString& name)
{
    const auto found = std::ranges::find_if(
        kSubmenus, [&](const CommandPlace& place) { return name == QLatin1String(place.name); });
    // Null tells the caller that the word is no submenu; it may then be a command.
    return found == std::end(kSubmenus) ? nullptr : found;
}

// Names and categories of all menus.
const QSet<QString>& WordsOfMenus()
{
    // Built once, at the first call. It can't become outdated, since it depends on the constant
    // tables alone and not on the registered commands.
    static const QSet<QString> words = [] {
        QSet<QString> all;
        const auto add = [&](const CommandPlace& place) {
            for (const QString& word : WordsOf(place))
                all << word;
        };
        std::ranges::for_each(kMenus, add);
        std::ranges::for_each(kSubmenus, add);
        add(kOnlyForBars);
        return all;
    }();
    return words;
}

// What "*Category" stands for: its commands that no menu names. For "*" alone, those whose category no menu
// has.
QStringList UnnamedCommands(const QString& category)
{
    QStringList names;
    for (const Command& command : GetPluginManager()->GetCommands()) {
        const QString own = kCategory + QLatin1String(command.category);
        // The star stays part of the word, so a category is compared as "*Zoom", never as "Zoom",
        // which could also be a command's name.
        const bool isMeant = category == kCategory ? !WordsOfMenus().contains(own) : category == own;
        // A command that some menu names is left out even if its category is meant, so it doesn't
        // appear a second time. If actUnzoom has the category Zoom, "*Zoom" doesn't yield it,
        // because the zoom submenu names it.
        if (const QString name = QLatin1String(command.name); isMeant && !WordsOfMenus().contains(name))
            names << name;
    }
    return names;
}

// Adds a separator before an action when a new group is due, so that none stands at an end.
class GroupedActions
{
public:
    explicit GroupedActions(QWidget& widget)
        : m_widget(widget)
    {
    }

    // Only notes the wish; Add makes the separator once something follows. "| a | | b |" gives a,
    // one separator and b: the first "|" finds the widget empty, the next two set the same flag,
    // and the last is never followed by an action.
    void BeginGroup() { m_isGroupDue = !m_widget.actions().isEmpty(); }
    void Add(QAction* action)
    {
        if (std::exchange(m_isGroupDue, false)) {
            // The widget owns the separator, unlike the actions passed to Add, which this class
            // doesn't take over.
            auto* separator = new QAction(&m_widget);
            separator->setSeparator(true);
            m_widget.addAction(separator);
        }
        m_widget.addAction(action);
    }

private:
    QWidget& m_widget;
    bool m_isGroupDue = false;
};

void FillMenu(QMenu& menu, const CommandPlace& place, const IViewerWindow& window)
{
    GroupedActions actions(menu);
    for (const QString& name : CommandsOf(place)) {
        if (name == kNewGroup) {
            // The order of the tests matters: a submenu takes precedence over a command of the
            // same name. A name that is neither adds nothing, so a table may name commands that
            // aren't registered.
            actions.BeginGroup();
        } else if (const CommandPlace* submenu = FindSubmenu(name)) {
            // The parent menu owns the child and deletes it along with itself.
            auto* child = new QMenu(TitleOf(*submenu), &menu);
            FillMenu(*child, *submenu, window);
            actions.Add(child->menuAction());
        } else if (const Command* command = GetPluginManager()->FindCommand(name)) {
            actions.Add(window.FindAction(command->guid));
        }
    }
}

}

QStringList CommandsOf(const CommandPlace& place)
{
    QStringList names;
    // Category words are expanded where they stand; everything else, "|" and unknown names
    // included, passes through unchanged. Whoever reads the result has to resolve the names.
    for (const QString& word : WordsOf(place))
        names += word.startsWith(kCategory) ? UnnamedCommands(word) : QStringList(word);
    return names;
}

std::span<const CommandPlace> CommandBars()
{
    return kBars;
}

void FillMenuBar(QMenuBar& bar, const IViewerWindow& window)
{
    // Menus are appended to what the bar already has, so a second call on the same bar would show
    // each of them twice.
    for (const CommandPlace& place : kMenus)
        FillMenu(*bar.addMenu(TitleOf(place)), place, window);
}

void FillPopupMenu(QMenu& menu, const IViewerWindow& window, const QStringList& commands)
{
    // The menu can be filled again and again. Clearing deletes the separators, which it owns,
    // while the actions of the window live on.
    menu.clear();
    // Whether an action is enabled is asked now and not followed later, so the menu has to be
    // filled shortly before it is shown.
    AddActions(menu, window, commands, &QAction::isEnabled);
}

void AddActions(QWidget& widget, const IViewerWindow& window, const QStringList& commands,
    const std::function<bool(const QAction&)>& condition)
{
    // No group is due at the start, even if the widget already has actions. A list that is to be
    // set apart from them must begin with "|".
    GroupedActions actions(widget);
    for (const QString& name : commands) {
        const Command* command = GetPluginManager()->FindCommand(name);
        // Unknown commands and those without an action in this window are passed over; the
        // caller's list keeps them.
        QAction* const action = command ? window.FindAction(command->guid) : nullptr;
        if (name == kNewGroup)
            actions.BeginGroup();
        else if (action && (!condition || condition(*action)))
            actions.Add(action);
    }
}

bool IsForBarsOnly(const Command& command)
{
    // The row is expanded at each call, so this holds for the command it names and for those of
    // its category that no menu names. A command of that category that a menu does name gives
    // false.
    return CommandsOf(kOnlyForBars).contains(QLatin1String(command.name));
}
