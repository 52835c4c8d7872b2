/*
 * Turns a Panel into a command that shows, hides or raises its dock. Docks that share a place are
 * treated as a group, whose names and width are kept in dynamic properties of the docks while they
 * are hidden.
 */
#include "frame/panels/PanelCommand.h"

#include "frame/config/viewer/ViewerInternalConfig.h"
#include "frame/panels/Panel.h"
#include "interfaces/Viewer.h"

#include <QDockWidget>
#include <QLayout>
#include <QMainWindow>

namespace {

// The names of all panels in the same place. Qt forgets them while they are hidden.
QStringList GroupOf(const QMainWindow& frame, QDockWidget& dock)
{
    constexpr char kGroup[] = "group";
    if (IsInFront(dock)) {
        QStringList names(dock.objectName());
        for (const QDockWidget* other : frame.tabifiedDockWidgets(&dock))
            names << other->objectName();
        // Every member gets the full list, so any of them can bring the whole group back later.
        for (const QString& name : names)
            frame.findChild<QDockWidget*>(name)->setProperty(kGroup, names);
    }
    const QStringList known = dock.property(kGroup).toStringList();
    return known.isEmpty() ? QStringList(dock.objectName()) : known;
}

// Panels in the same place come and go together. The images get their room, not the panels beside them.
void Toggle(IViewerWindow& window, std::string_view panel, const char* tool)
{
    QDockWidget* const dock = window.FindPanel(panel);
    auto* frame = qobject_cast<QMainWindow*>(window.GetWidget());
    if (!dock || !frame)
        return;
    // A panel that is open but behind another tab is neither shown nor hidden: it skips this block
    // and is only raised.
    if (dock->isHidden() || IsInFront(*dock)) {
        const bool show = dock->isHidden();
        QList<QDockWidget*> columns;
        QList<int> widths;
        // The widths are noted before anything is shown or hidden, since the layout changes them
        // afterwards. Floating docks take no room from the columns.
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
            auto* member = frame->findChild<QDockWidget*>(name);
            // Tabs share one width, so each member stores that of the front dock.
            if (!show)
                member->setProperty(kPanelWidth, dock->width());
            member->setVisible(show);
        }
        frame->layout()->activate(); // first: else the other columns would grow afterwards
        frame->resizeDocks(columns, widths, Qt::Horizontal);
    }
    dock->raise();
    if (*tool) {
        ViewerInternalConfig().LastActiveTool = QLatin1String(tool);
        ViewerInternalConfig().SaveToDefaultFile();
    }
}

}

Command CommandOf(const Panel& panel)
{
    // The lambdas copy the view and the pointer, not the characters, so the texts must outlive the
    // command; the Panel itself need not.
    return {.guid = panel.command.guid,
        .name = panel.command.name,
        .category = "Panels",
        .caption = panel.title,
        .icon = panel.icon,
        .run = [guid = panel.guid, tool = panel.tool](
                   const CommandContext& c) { Toggle(c.window, guid, tool); },
        .isChecked =
            [guid = panel.guid](const CommandContext& c) {
                const QDockWidget* dock = c.window.FindPanel(guid);
                return dock && IsInFront(*dock);
            }};
}

bool IsInFront(const QDockWidget& panel)
{
    return panel.isVisible() && (panel.isFloating() || panel.x() >= 0); // Qt puts hidden tabs outside
}
