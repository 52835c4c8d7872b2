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
    // Shows and hides it; has the same title and icon. Both name it in stored layouts.
    struct
    {
        std::string_view guid;
        const char* name;
    } command;
    std::function<TExtForm*(QWidget* parent)> make;
    Qt::DockWidgetArea place = Qt::RightDockWidgetArea; // in a new layout
    Qt::DockWidgetAreas allowed = Qt::LeftDockWidgetArea | Qt::RightDockWidgetArea;
    bool hasOwnColumn = false; // beside the others of its side, not behind them
    // By this name the next start knows that it was chosen last, and raises it. Empty: it isn't.
    const char* tool = "";
};
