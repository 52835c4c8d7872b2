// What a tool adds to the menu of the right mouse button.
#pragma once

class IViewPort;
class QMenu;

// Reached by Supports on the filter that the user picked.
class IFilterMenu
{
public:
    virtual ~IFilterMenu() = default;
    // Actions for what lies under the pointer; they belong to the menu.
    virtual void FillMenu(QMenu& menu, IViewPort& viewPort) = 0;
    // The click was for the tool: no menu opens.
    virtual bool TakesMenuClick(IViewPort&) { return false; }
};
