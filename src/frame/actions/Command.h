// What the user can do in a viewer window, from a menu, a tool bar or by a key.
#pragma once

#include "foundation/texts/TextNumbers.h"

#include <functional>
#include <memory>
#include <string_view>

class ISeriesArea;
class IViewerWindow;
class IViewItem;

// What must be there for a command to have an effect. Without it the command is greyed.
enum class CommandNeeds
{
    Nothing,
    Image,      // in the active tile
    GreyImage,  // the same, with grey levels
    Series,     // in the active series area
    StoredStudy // the active image is in the image store
};

// Where a command was given, and what is active.
struct CommandContext
{
    IViewerWindow& window;
    ISeriesArea* area = nullptr;
    std::shared_ptr<IViewItem> view = {};
};

// A row of a table. Tables lie in the room that their commands work on.
struct Command
{
    std::string_view guid; // names it in stored layouts
    const char* name;
    const char* category = "";
    text::Number caption;
    text::Number hint = text::None; // none: the caption
    const char* argument = "";      // stands for %1 in both
    const char* icon;               // of the icon theme, a resource, or "tiles 2x3": columns and rows
    const char* keys = "";          // "Ctrl+O"; several stand with "; " between them
    CommandNeeds needs = CommandNeeds::Nothing;
    std::function<void(const CommandContext&)> run = {}; // none: it isn't there
    // None: what it needs is enough. Asked again as isChecked is.
    std::function<bool(const CommandContext&)> isPossible = {};
    // None: its keys always work. Else they are another command's in between; asked again as isChecked is.
    std::function<bool(const CommandContext&)> hasKeys = {};
    // None: it has no check mark. Asked again after each change of the active view, its settings, or the
    // configuration.
    std::function<bool(const CommandContext&)> isChecked = {};
    // Another caption when it isn't empty, for a command that doesn't always do the same; asked again as
    // isChecked is.
    std::function<QString()> present = {};
};
