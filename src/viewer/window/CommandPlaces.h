// Which command stands in which menu and on which bar of a viewer window.
#pragma once

#include "foundation/texts/TextNumbers.h"
#include "frame/actions/Command.h"

#include <QStringList>

#include <span>

class IViewerWindow;
class QAction;
class QMenu;
class QMenuBar;
class QWidget;

// A row of a table.
struct CommandPlace
{
    const char* name; // in stored layouts, and for the menu that has it as a submenu
    text::Number title;
    // Names of commands and submenus, in their order; "|" begins a group. "*Zoom" stands for the commands of
    // that category that no menu names, "*" for those whose category no menu has.
    const char* commands;
};

// Names of commands and submenus, and "|".
QStringList CommandsOf(const CommandPlace& place);

// The last one is no bar: it tells what stands in the menu of a right click on an image.
std::span<const CommandPlace> CommandBars();
inline constexpr QLatin1String kPopupMenu("Popup");

// Few users need such a command: they find it when they arrange their tool bars.
bool IsForBarsOnly(const Command& command);

void FillMenuBar(QMenuBar& bar, const IViewerWindow& window);
// Shows those commands that can be given now.
void FillPopupMenu(QMenu& menu, const IViewerWindow& window, const QStringList& commands);

// Adds commands, given by name or GUID. "|" begins a group; none is empty.
void AddActions(QWidget& widget, const IViewerWindow& window, const QStringList& commands,
    const std::function<bool(const QAction&)>& condition = {});
