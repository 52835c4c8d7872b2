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
        CommandNeeds needs = Nothing;
    };
    static constexpr Row kRows[] = {
        // Images in and out
        {"{BF63F83C-6207-4863-B636-098088738FEB}", "actShowEmailForm", "Windows", text::EMail, "mail-send",
            Image},
        {"{9AD6E6D0-821B-4299-B982-BF40B59B7D76}", "actExportToAku", "ImportExport",
            text::PrePurchaseExamination, "animal", Image},
        {"{CC990E6B-091A-4A58-AAA4-57A8ECC532C8}", "actCreateAkuWordReport", "ImportExport",
            text::PrePurchaseReport, "documentation", Image},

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
