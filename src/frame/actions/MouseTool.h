// What dragging with a mouse button can do on images.
#pragma once

#include "foundation/texts/TextNumbers.h"
#include "interfaces/UserEvents.h"

#include <QLatin1String>

#include <memory>

// A row of a table. Tables lie in the room that their tools work on; the user gives a tool to a button on the
// page of the mouse.
struct MouseTool
{
    QLatin1String name; // in the file of the settings
    text::Number caption = {};
    std::shared_ptr<IUserEvents> handler = {}; // gets all events from the press of the button to its release
    bool isForLeftButton = true;               // false for tools that act on the press: a left click selects
};
