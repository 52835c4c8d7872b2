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
    GreyImage,  // an image with grey levels there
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
    text::Number hint = text::None; // without one the caption serves
    const char* argument = "";      // stands for %1 in caption and hint
    const char* icon;               // of the icon theme, a resource, or "tiles 2x3": columns and rows
    const char* keys = "";          // "Ctrl+O"; several stand with "; " between them
    CommandNeeds needs = CommandNeeds::Nothing;
    std::function<void(const CommandContext&)> run = {}; // without it there is no such command
    // Without it the command is possible whenever what it needs is there. Asked again as isChecked is.
    std::function<bool(const CommandContext&)> isPossible = {};
    // Without it the keys always belong to the command. While it says no, another command may have them.
    // Asked again as isChecked is.
    std::function<bool(const CommandContext&)> hasKeys = {};
    // Without it the command has no check mark. Asked again after each change of the active view, its
    // settings, or the configuration.
    std::function<bool(const CommandContext&)> isChecked = {};
    // The caption of the moment, for a command that doesn't always do the same; empty for the usual one.
    // Asked again as isChecked is.
    std::function<QString()> present = {};
};
