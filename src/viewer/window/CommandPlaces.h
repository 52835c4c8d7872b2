// Which command stands in which menu and on which bar of a viewer window.
#pragma once

#include <QStringList>

#include <span>
#include <string_view>

class IViewerWindow;
class QMenu;
class QMenuBar;
class QWidget;

// A row of a table.
struct CommandPlace
{
    const char* name; // in stored layouts, and for the menu that has it as a submenu
    int title;        // number of its text
    // Names of commands and submenus, in their order; "|" begins a group.
    const char* commands;
    // Commands of these categories that no menu names stand at the end.
    const char* categories = "";
};

std::span<const CommandPlace> CommandBars();

// All commands, also those that are still without function.
void FillMenuBar(QMenuBar& bar, const IViewerWindow& window);
// For the right click on an image: what can be done with it now.
QMenu* MakePopupMenu(const IViewerWindow& window, QWidget* parent);

// The widget shows these commands in place of those it has: names or GUIDs, and "|" before a new group.
// Unknown ones and those without function are left out.
void ShowCommands(QWidget& bar, const IViewerWindow& window, const QStringList& commands);
