/*
 * Turns a fixed table of panels into commands that show, raise or hide them beside the images.
 * PanelCommands makes a command of each row; its function calls Toggle, which finds the dock
 * through the window and treats the panels that share its place as one group. Group names and
 * widths are kept as properties of the docks, so they last while the panels are hidden. A tool
 * that was chosen is also written to the viewer configuration, from which LastToolPanel reads it.
 */
#include "viewer/window/PanelCommands.h"

#include "frame/actions/PluginManager.h"
#include "frame/config/viewer/ViewerInternalConfig.h"
#include "interfaces/Viewer.h"
#include "viewer/window/PanelDocks.h"

#include <QDockWidget>
#include <QLayout>
#include <QMainWindow>

namespace {

struct PanelRow
{
    std::string_view guid;
    const char* name;
    text::Number caption;
    const char* icon;
    std::string_view panel;
    const char* tool = ""; // under which the configuration remembers it as the last one
};

constexpr PanelRow kPanels[] = {
    {"{F28576C0-9A15-424F-87CA-C6072C63735F}", "actShowPicIndex", text::Thumbnails, "view-list-icons",
        "{33C2BFB4-2007-4A7B-97F2-BAFD17944AF5}"},
    {"{4FECBC26-F7F9-4863-A0E5-DC56E1882EE8}", "actShowWindowLevel", text::WindowLevel, "contrast",
        "{BBDEDCA3-62F8-42B6-A304-1AEF28CC6F98}", "WindowLevel"},
    {"{1D00A608-9F97-49B4-B15C-19D826DD41A2}", "actShowStack", text::Stack, "view-pages-continuous",
        "{3E5CAF74-9A79-46C5-9A91-D993D83FA7C7}", "Stack"},
    {"{1A248901-72E6-40E1-8417-3F3CB123D81E}", "actShowMeasurements", text::Measurements, "tool-measure",
        "{8BD56C87-C8E7-413F-9C26-ABB395AB4F81}", "Measurements"},
    {"{4E67F429-CCE2-4D3E-97AF-ECBACD08D257}", "actShowFilterMakro", text::Filters, "tools-wizard",
        "{3F7F9E97-17E2-4029-9EC7-2383458101EA}", "Filter"},
    {"{C0B42580-66CA-4C44-B956-8B6E88BD9407}", "actShowScan", text::Scan, "document-scan",
        "{FB87B30E-AAA3-4885-A3DC-064EFE5BDB22}", "Scan"},
    {"{000DD02C-01F6-4B4A-84A8-4E077D4268FA}", "actShowVideo", text::Video, "player-time",
        "{B6283CE6-611A-4363-B7D2-69875BAFE81D}", "Video"},
    {"{022181E2-AF61-4E52-B28A-E35AA358FEA2}", "actShowCyclopus", text::CADFindings, "zone-in",
        "{D7AA0910-BE88-4FC6-B00E-0A6D337A90E5}", "Cyclopus"},
};

// The names of all panels in the same place. Qt forgets them while they are hidden.
QStringList GroupOf(const QMainWindow& frame, QDockWidget& dock)
{
    constexpr char kGroup[] = "group";
    // Only a panel in front renews the list, and every member gets the whole of it, so that any of
    // them can bring back the others later.
    if (IsInFront(dock)) {
        QStringList names(dock.objectName());
        for (const QDockWidget* other : frame.tabifiedDockWidgets(&dock))
            names << other->objectName();
        for (const QString& name : names)
            frame.findChild<QDockWidget*>(name)->setProperty(kGroup, names);
    }
    const QStringList known = dock.property(kGroup).toStringList();
    return known.isEmpty() ? QStringList(dock.objectName()) : known;
}

// Panels in the same place come and go together. The images get their room, not the panels beside them.
void Toggle(IViewerWindow& window, const PanelRow& row)
{
    QDockWidget* const dock = window.FindPanel(row.panel);
    auto* frame = qobject_cast<QMainWindow*>(window.GetWidget());
    if (!dock || !frame)
        return;
    // A hidden panel comes with its group, one in front goes with it. One that lies behind another
    // tab is only raised, so it takes a second click to hide it.
    if (dock->isHidden() || IsInFront(*dock)) {
        const bool show = dock->isHidden();
        QList<QDockWidget*> columns;
        QList<int> widths;
        // Widths are noted before anything is shown or hidden, as that changes them. Floating
        // panels take no room from the images and are left out.
        for (QDockWidget* column : frame->findChildren<QDockWidget*>())
            if (column != dock && IsInFront(*column) && !column->isFloating()) {
                columns << column;
                widths << column->width();
            }
        if (show) {
            columns << dock;
            widths << dock->property(kPanelWidth).toInt();
        }
        for (const QString& name : GroupOf(*frame, *dock)) {
            auto* panel = frame->findChild<QDockWidget*>(name);
            // All of the group keep the width of the panel that was in front, whichever of them is
            // asked for next.
            if (!show)
                panel->setProperty(kPanelWidth, dock->width());
            panel->setVisible(show);
        }
        frame->layout()->activate(); // else the others would grow afterwards
        frame->resizeDocks(columns, widths, Qt::Horizontal);
    }
    dock->raise();
    if (*row.tool) {
        ViewerInternalConfig().LastActiveTool = QLatin1String(row.tool);
        ViewerInternalConfig().SaveToDefaultFile();
    }
}

Command CommandOf(const PanelRow& row)
{
    Command command{
        .guid = row.guid, .name = row.name, .category = "Windows", .caption = row.caption, .icon = row.icon};
    const auto& panels = GetPluginManager()->GetPanels();
    if (std::ranges::find(panels, row.panel, &Panel::guid) == panels.end())
        return command;
    // The row is copied; its views point to string literals, which last as long as the program.
    command.run = [row](const CommandContext& c) { Toggle(c.window, row); };
    // Checked means in front, not merely shown: a panel behind another tab is unchecked, and its
    // command raises it.
    command.isChecked = [row](const CommandContext& c) {
        const QDockWidget* dock = c.window.FindPanel(row.panel);
        return dock && IsInFront(*dock);
    };
    return command;
}

}

std::vector<Command> PanelCommands()
{
    std::vector<Command> commands;
    std::ranges::transform(kPanels, std::back_inserter(commands), CommandOf);
    return commands;
}

std::string_view LastToolPanel()
{
    // "Stack" gives the panel GUID in the row of actShowStack; a name that no row has gives an
    // empty view.
    const QString tool = ViewerInternalConfig().LastActiveTool;
    const auto row = std::ranges::find_if(
        kPanels, [&](const PanelRow& panel) { return tool == QLatin1String(panel.tool); });
    return row == std::end(kPanels) ? std::string_view() : row->panel;
}
