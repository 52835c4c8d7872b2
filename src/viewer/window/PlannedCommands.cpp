/*
 * Makes commands from a table and gives them no function to run, so that they are known by GUID,
 * name, caption and icon before they can do anything.
 */
#include "viewer/window/PlannedCommands.h"

std::vector<Command> PlannedCommands()
{
    using enum CommandNeeds;
    struct Row
    {
        std::string_view guid;
        const char* name;
        const char* category;
        text::Number caption;
        const char* icon;
        // Rows may leave this out, as the one below does.
        CommandNeeds needs = Nothing;
    };
    static constexpr Row kRows[] = {
        // Panels
        {"{000DD02C-01F6-4B4A-84A8-4E077D4268FA}", "actShowVideo", "Panels", text::Video, "player-time"},
    };
    std::vector<Command> commands;
    for (const Row& row : kRows)
        commands.push_back({.guid = row.guid,
            .name = row.name,
            .category = row.category,
            .caption = row.caption,
            .icon = row.icon,
            .needs = row.needs});
    return commands;
}
