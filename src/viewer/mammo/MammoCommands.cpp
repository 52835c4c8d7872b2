/*
 * Turns each entry of the layout table into a command whose run and isPossible both ask
 * FindMammogram, so both agree on the mammogram whose patient is hung.
 */
#include "viewer/mammo/MammoCommands.h"

#include "viewer/mammo/MammographyHelper.h"

std::vector<Command> MammoCommands()
{
    std::vector<Command> commands;
    // The captured reference outlives the loop because the table is static; with a copy, the
    // comparison of addresses in run would fail.
    for (const MammoLayout& layout : MammoLayouts())
        commands.push_back({.guid = layout.guid,
            .name = layout.name,
            .category = "Mammography",
            .caption = layout.caption,
            .argument = layout.argument,
            .icon = "view-grid",
            .keys = layout.keys,
            .run =
                [&layout](const CommandContext& c) {
                    const bool isFourViews = &layout == &MammoLayouts().front();
                    if (const auto view = FindMammogram(c.window, c.view))
                        TMammographyHelper::Of(c.window).ApplyMammoLayout(
                            isFourViews ? FourViewLayout() : layout, *view);
                },
            .isPossible =
                [](const CommandContext& c) { return FindMammogram(c.window, c.view) != nullptr; }});
    return commands;
}
