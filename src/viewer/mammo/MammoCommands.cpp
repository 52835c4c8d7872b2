#include "viewer/mammo/MammoCommands.h"

#include "viewer/mammo/MammographyHelper.h"

std::vector<Command> MammoCommands()
{
    std::vector<Command> commands;
    for (const MammoLayout& layout : MammoLayouts())
        commands.push_back({.guid = layout.guid,
            .name = layout.name,
            .category = "Mammography",
            .caption = layout.caption,
            .argument = layout.argument,
            .icon = "view-grid",
            .keys = layout.keys,
            .needs = CommandNeeds::Image,
            .run =
                [&layout](const CommandContext& c) {
                    const bool isFourViews = &layout == &MammoLayouts().front();
                    TMammographyHelper::Of(c.window).ApplyMammoLayout(
                        isFourViews ? FourViewLayout() : layout, *c.view);
                },
            .isPossible = [](const CommandContext& c) { return IsMammogramToHang(*c.view); }});
    return commands;
}
