/*
 * Lists the commands for window and level: fixed ones for automatic window, reset, inversion and
 * the tool windows, then eight for the first presets. Those that change values go through the
 * filter or through ChangeActiveWindow, which works on the active view. Conditions such as
 * UsesWindow and IsInverse are handed over as functions, so they are answered from the state at
 * the time of asking and not from that at the start.
 */
#include "filters/windowlevel/WindowLevelCommands.h"

#include "filters/FiltersTexts.h"
#include "filters/ToolWindow.h"
#include "filters/curves/LutForm.h"
#include "filters/histogram/HistogramForm.h"
#include "filters/windowlevel/ActiveWindow.h"
#include "filters/windowlevel/PresetsDialog.h"
#include "filters/windowlevel/WindowLevelFilter.h"
#include "filters/windowlevel/WindowLevelPresets.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "interfaces/DataItem.h"
#include "interfaces/ViewItem.h"
#include "interfaces/Viewer.h"

namespace {

// Without a setting, as on a view that has no grey image, the command counts as unchecked.
bool IsInverse(const CommandContext& context)
{
    const auto setting = FindWindowLevel(context.view);
    return setting && setting->GetValues().inverse;
}

// A table chosen from the image replaces the window, so changing the window would show nothing;
// automatic window and presets are then not possible. Without a view there is no table, and the
// answer is true.
bool UsesWindow(const CommandContext& context)
{
    return !context.view || !UsesTable(*context.view);
}

// Applies the preset at this place and names it in the status bar.
void ChoosePreset(const CommandContext& context, int index)
{
    // A copy, so that caption and window belong to the same entry throughout.
    const std::vector<TPresetItem> presets = WindowLevelPresets().Presets;
    // The list may be shorter than the row of preset commands, as the user can delete entries.
    if (index >= std::ssize(presets))
        return;
    ChangeActiveWindow([&](WindowLevelValues& values) { ShowWindow(values, presets[index].window); });
    context.window.ShowStatusText(presets[index].caption);
}

// Empty when there is no such preset, which is also how the preset commands learn that they can't
// run.
QString NameOfPreset(int index)
{
    const std::vector<TPresetItem>& presets = WindowLevelPresets().Presets.Get();
    return index < std::ssize(presets) ? presets[index].caption : QString();
}

// On mammograms the function keys choose how they are hung.
bool IsMammogram(const CommandContext& context)
{
    const auto image = context.view ? context.view->GetImageItem() : nullptr;
    // All three must hold: an image, a mammographic view that isn't 0, and the active module.
    // Otherwise the presets keep their keys.
    return image && image->GetMammoView() != 0 && GUIConfig().IsMammoModuleActive();
}

// The first presets have keys.
std::vector<Command> PresetCommands()
{
    // What differs between the preset commands; all else is the same and is filled in by the loop.
    struct Row
    {
        std::string_view guid;
        const char* name;
        const char* number;
        const char* keys;
    };
    static constexpr Row kRows[] = {
        {"{9B7C6B8D-DA25-40B8-8AA1-772356A2262C}", "actPreset1", "1", "F9"},
        {"{D095F82D-A321-457F-8891-B3203DE3E008}", "actPreset2", "2", "F10"},
        {"{FF94622E-2701-43D4-8EA3-B97E9FB5681F}", "actPreset3", "3", "F11"},
        {"{1757FC81-D5F2-44CD-9BD3-07A360305D8B}", "actPreset4", "4", "F12"},
        {"{A22D8A28-BF24-4E4C-88CD-018D16C47293}", "actPreset5", "5", "Shift+F9"},
        {"{A6699873-6DC2-43BC-94F6-28BAD53C449C}", "actPreset6", "6", "Shift+F10"},
        {"{0404460A-F817-43D9-AD45-7872F1323ADD}", "actPreset7", "7", "Shift+F11"},
        {"{FC26F838-F67B-4DB9-BD54-1D5E9622816A}", "actPreset8", "8", "Shift+F12"},
    };
    std::vector<Command> commands;
    for (const Row& row : kRows) {
        // The number of commands made so far is the index of the preset: the command with number 1
        // gets 0. It is a place in the list and not a fixed entry, so after deleting the first
        // preset, F9 applies what was the second.
        const int index = static_cast<int>(commands.size());
        // The functions capture the index by value, because they outlive the loop, and look up the
        // name on each call, so edits in the dialog show without building the commands again. Keys
        // are told apart by their first letter: F9 to F12 give way on mammograms, while those with
        // Shift begin with S and stay. A new row whose keys begin with F would give way too.
        commands.push_back({.guid = row.guid,
            .name = row.name,
            .category = "WindowLevel",
            .caption = text::PresetNumber,
            .argument = row.number,
            .icon = "contrast",
            .keys = row.keys,
            .needs = CommandNeeds::GreyImage,
            .run = [index](const CommandContext& c) { ChoosePreset(c, index); },
            .isPossible =
                [index](const CommandContext& c) { return UsesWindow(c) && !NameOfPreset(index).isEmpty(); },
            .hasKeys = [isFree = row.keys[0] != 'F'](
                           const CommandContext& c) { return isFree || !IsMammogram(c); },
            .present = [index] { return NameOfPreset(index); }});
    }
    return commands;
}

}

std::vector<Command> WindowLevelCommands()
{
    // Reset and inversion have no condition beyond a grey image, so they also remain possible
    // while a table is in use. The dialog and the look-up tables need no image at all.
    std::vector<Command> commands{
        {.guid = "{DE37A6DD-7594-4C5D-B829-C2F412982B45}",
            .name = "actAuto",
            .category = "WindowLevel",
            .caption = text::Auto,
            .hint = text::AutoWindowHint,
            .icon = "color-mode-black-white",
            .needs = CommandNeeds::GreyImage,
            .run =
                [](const CommandContext& c) {
                    GetWindowLevelFilter()->AutoWindow(*c.view, SettingScope::Chosen);
                },
            .isPossible = UsesWindow},
        {.guid = "{C4811AD2-7349-4B37-9CCD-A028409EBDE0}",
            .name = "actReset",
            .category = "WindowLevel",
            .caption = text::Reset,
            .hint = text::ResetWindowHint,
            .icon = "edit-reset",
            .needs = CommandNeeds::GreyImage,
            .run = [](const CommandContext& c) { GetWindowLevelFilter()->ResetWindow(*c.view); }},
        {.guid = "{86D6EFF8-B70F-4659-BC82-2FE6EB23006F}",
            .name = "actInverse",
            .category = "WindowLevel",
            .caption = text::Inverse,
            .icon = "invertimage",
            .keys = "I",
            .needs = CommandNeeds::GreyImage,
            .run =
                [](const CommandContext&) {
                    // Turns over the value that each setting holds, so views of the scope that
                    // differed before still differ afterwards.
                    ChangeActiveWindow([](WindowLevelValues& values) { values.inverse = !values.inverse; });
                },
            .isChecked = IsInverse},
        {.guid = "{BCA1741A-3F80-42EE-B4C7-6B59197A9C82}",
            .name = "actPresetsDlg",
            .category = "WindowLevel",
            .caption = text::WindowAndLevelPresets,
            .icon = "view-list-details",
            .run = [](const CommandContext& c) { TWLPresetsDlg(c.window.GetWidget()).exec(); }},
        {.guid = "{F5A2D15D-443B-4DF7-B21C-EC6F228BC76B}",
            .name = "actShowLutForm",
            .category = "WindowLevel",
            .caption = text::LookUpTables,
            .icon = "adjustcurves",
            .run = [](const CommandContext& c) { ShowToolWindow<TLutForm>(*c.window.GetWidget()); }},
        {.guid = "{8A549168-2759-4C1C-A7A2-70DBA55F4D37}",
            .name = "actShowHistogramInspector",
            .category = "WindowLevel",
            .caption = text::Histogram,
            .icon = "view-object-histogram-linear",
            .needs = CommandNeeds::Image,
            .run = [](const CommandContext& c) { ShowToolWindow<THistogramForm>(*c.window.GetWidget()); }},
    };
    // The preset commands follow the fixed ones in the order of their numbers, moved out of a
    // temporary list.
    std::ranges::move(PresetCommands(), std::back_inserter(commands));
    return commands;
}
