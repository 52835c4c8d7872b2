// A tool window that docks beside the images.
#pragma once

#include "foundation/texts/TextNumbers.h"

#include <qnamespace.h>

#include <functional>
#include <string_view>

class TExtForm;
class QWidget;

// A row of a table. Tables lie in the room that their panels work on.
struct Panel
{
    std::string_view guid;
    const char* name; // in stored layouts
    text::Number title;
    const char* icon; // of the icon theme, or a resource
    // The command that shows and hides the panel. It has the same title and icon; stored layouts name it by
    // both members.
    struct
    {
        std::string_view guid;
        const char* name;
    } command;
    std::function<TExtForm*(QWidget* parent)> make;
    Qt::DockWidgetArea place = Qt::RightDockWidgetArea; // in a new layout
    Qt::DockWidgetAreas allowed = Qt::LeftDockWidgetArea | Qt::RightDockWidgetArea;
    bool hasOwnColumn = false; // beside the others of its side, not behind them
    // By this name the next start knows that the panel was chosen last, and raises it. Empty for a panel that
    // isn't raised.
    const char* tool = "";
};
