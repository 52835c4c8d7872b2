/*
 * Lets the filter take the right click itself, else opens the window's own menu, or a temporary
 * one that joins the window's actions with the filter's when there is a filter that can handle the
 * view.
 */
#include "viewer/grid/ImageMenu.h"

#include "filters/interaction/FilterAdapter.h"
#include "foundation/services/PluginServices.h"
#include "interfaces/FilterMenu.h"
#include "interfaces/Viewer.h"

#include <QMenu>

void ShowImageMenu(IViewPort& viewPort, QPoint position)
{
    const ISeriesArea* area = viewPort.GetSeriesArea();
    const ISeriesGrid* grid = area ? area->GetSeriesGrid() : nullptr;
    QMenu* const windowMenu = grid && grid->GetOwner() ? grid->GetOwner()->GetPopupMenu() : nullptr;
    if (!windowMenu)
        return;
    QWidget* const widget = viewPort.GetWidget();
    const auto tools = FindService<TFilterAdapter>();
    const auto filter = tools ? tools->GetFilter() : nullptr;
    const auto view = viewPort.GetViewItem();
    const auto own = filter && view && filter->CanHandle(*view) ? Supports<IFilterMenu>(filter) : nullptr;
    if (own && own->TakesMenuClick(viewPort))
        return;
    if (!own)
        return windowMenu->popup(widget->mapToGlobal(position));

    // The filter's entries go into a menu of their own, deleted when it closes, so they don't pile
    // up in the window menu. The window's actions are shared, not moved.
    auto* menu = new QMenu(widget->window());
    menu->setAttribute(Qt::WA_DeleteOnClose);
    Q_EMIT windowMenu->aboutToShow(); // it is filled then
    menu->addActions(windowMenu->actions());
    menu->addSeparator();
    own->FillMenu(*menu, viewPort);
    menu->popup(widget->mapToGlobal(position));
}
