/*
 * Builds the layout commands from three tables: tiles within the active area, series areas within
 * the window, and number keys for hanging protocols. A function per table turns each row into a
 * Command whose lambdas hold a copy of the row, and two single commands follow, for the default
 * protocol and the layout dialog. The numbers of a grid are written once, in its icon name, and
 * read from there for the caption argument and the action.
 */
#include "viewer/window/LayoutCommands.h"

#include "foundation/texts/Texts.h"
#include "frame/config/viewer/HangingProtocolConfig.h"
#include "interfaces/Viewer.h"
#include "viewer/ViewerTexts.h"
#include "viewer/grid/SeriesPlacement.h"
#include "viewer/protocols/ModalityLayout.h"
#include "viewer/window/LayoutDialog.h"

#include <QGuiApplication>

namespace {

// A row for a grid command. The accessors read the icon name by position, so it has to be "tiles "
// followed by one digit, an x and one digit; a number such as 10 would be misread.
struct GridRow
{
    std::string_view guid;
    const char* name;
    const char* icon; // "tiles 2x3", which says columns and rows
    const char* keys = "";

    // Skips the six characters of "tiles "; std::size counts the closing zero as well, hence the
    // -1. "tiles 2x3" gives "2x3", so Columns is 2 and Rows is 3.
    const char* Size() const { return icon + std::size("tiles ") - 1; }
    int Columns() const { return Size()[0] - '0'; }
    int Rows() const { return Size()[2] - '0'; }
};

// The layout dialog looks up commands by these names, so a renamed one has to be changed there,
// too.
constexpr GridRow kTiles[] = {
    {"{53C0EB8E-2A14-4101-B312-2CF1C2E85E43}", "actTiles1x1", "tiles 1x1"},
    {"{B8104EF7-0CEE-4000-94C3-17BD0318789C}", "actTiles2x1", "tiles 2x1"},
    {"{DA1FDB98-1C98-4FF3-80C7-21EBEE61460C}", "actTiles1x2", "tiles 1x2"},
    {"{2B15BE1A-4AFA-423A-B2FB-763838E9184C}", "actTiles2x2", "tiles 2x2"},
    {"{72054363-F648-4EEB-92CD-4B78916A0674}", "actTiles2x3", "tiles 2x3"},
    {"{0033C7FE-BCC7-4997-8256-A17B1E3D9F87}", "actTiles3x2", "tiles 3x2"},
    {"{8B8ABF0C-CFCF-4318-BF0E-BABCE58A2CFB}", "actTiles3x3", "tiles 3x3"},
    {"{7B05EF01-033B-4C65-B4A9-317737012C50}", "actTiles4x3", "tiles 4x3"},
    {"{7FCE8458-54D2-41AC-BBD4-F17C2BEB6AC4}", "actTiles3x4", "tiles 3x4"},
    {"{2360DF21-6A0F-47E4-961C-E7E402FC1227}", "actTiles4x4", "tiles 4x4"},
};

// The dialog uses these names as well, apart from actSeries5x5. The first number is the columns:
// Ctrl+2 gives two areas side by side. Rows without keys get the empty default.
constexpr GridRow kSeries[] = {
    {"{A6686D77-9937-4796-ADDD-9FD1D87C7ED7}", "actSeries1x1", "tiles 1x1", "Ctrl+1"},
    {"{1BA67F0E-AF46-4373-8A3E-69D6F10785E2}", "actSeries1x2", "tiles 1x2"},
    {"{F8C720B5-868E-49A9-AAF7-CD1372244B12}", "actSeries2x1", "tiles 2x1", "Ctrl+2"},
    {"{5605A2FE-4F56-4E4E-B589-0B750A9E0503}", "actSeries2x2", "tiles 2x2"},
    {"{097FB8F3-D7B3-4BD7-B6EA-A43C39BFF5C0}", "actSeries2x3", "tiles 2x3", "Ctrl+3"},
    {"{7751DAF0-D82E-40C8-ADF7-024576C2991A}", "actSeries3x2", "tiles 3x2"},
    {"{5C9A2706-B5A8-4070-91F7-5CB843EA6A32}", "actSeries3x3", "tiles 3x3"},
    {"{6CCA8AB3-2205-4F2A-A4CE-18335E4027C2}", "actSeries2x4", "tiles 2x4"},
    {"{BDDA8261-F825-4FE4-AB6C-3E5896101EF3}", "actSeries3x4", "tiles 3x4"},
    {"{1E498FE7-382A-4B05-8DAC-0FA821EC913C}", "actSeries4x3", "tiles 4x3"},
    {"{E3BA2D96-38B3-4389-99BC-A5B50A74A3A8}", "actSeries4x4", "tiles 4x4"},
    {"{E1E4671E-B6A9-4607-BAF4-7074571762D6}", "actSeries5x5", "tiles 5x5"},
};

struct KeyRow
{
    std::string_view guid;
    const char* name;
    const char* key;
};

// The key in each row is both the shortcut and the value that is looked up among the protocols.
constexpr KeyRow kHotkeys[] = {
    {"{E898B28E-0FCE-4E95-98C4-DEC0F045D2B5}", "actHotkeyDummy1", "1"},
    {"{1AC17E16-1579-4D39-953B-71AF28B6DED0}", "actHotkeyDummy2", "2"},
    {"{DA475F04-E3A7-4067-B8FD-1FD6BA7D36C0}", "actHotkeyDummy3", "3"},
    {"{85887BF5-C670-4F92-A478-9EB89E86D29E}", "actHotkeyDummy4", "4"},
    {"{E986AEFC-D4A3-4608-A2D4-57007CAE070D}", "actHotkeyDummy5", "5"},
    {"{2DF44ED8-A0F9-4D26-BEE8-A81B40797ECE}", "actHotkeyDummy6", "6"},
    {"{87E57D7B-3D81-4554-8E95-3F06C02DE377}", "actHotkeyDummy7", "7"},
    {"{48D17765-73FB-489E-92D7-C78C5340B35F}", "actHotkeyDummy8", "8"},
    {"{B2CDB5E9-7C47-42EF-AAF6-84367E32D514}", "actHotkeyDummy9", "9"},
    {"{1A65F911-0654-490F-B961-CBBC6D199863}", "actHotkeyDummy0", "0"},
};

// The grid is set first, because the areas to be filled have to exist by then.
void SetSeriesGrid(ISeriesGrid& grid, int columns, int rows)
{
    grid.SetLayout(columns, rows);
    FillFollowingAreas(grid);
}

// Does nothing when no area is active.
void SetAreaTiles(const CommandContext& context, int columns, int rows)
{
    if (context.area)
        context.area->SetLayout(columns, rows);
}

// The row is captured by value. Its pointers refer to string literals, so the command can be kept
// for as long as the program runs.
Command TilesCommand(const GridRow& row)
{
    return {.guid = row.guid,
        .name = row.name,
        .category = "Layout",
        .caption = text::TilesTitle,
        .hint = text::TilesHint,
        .argument = row.Size(),
        .icon = row.icon,
        .run = [row](const CommandContext& c) { SetAreaTiles(c, row.Columns(), row.Rows()); },
        .isChecked =
            [row](const CommandContext& c) {
                // Checked while the active area has just this division. QSize takes the columns as
                // width, so 2x3 and 3x2 stay distinct.
                return c.area && c.area->GetTiles() == QSize(row.Columns(), row.Rows());
            }};
}

// Shares icon and caption with the tile command of the same size; the hint tells them apart.
// Unlike that one it has no checked state, and it acts on the window's grid even without an active
// area.
Command SeriesCommand(const GridRow& row)
{
    return {.guid = row.guid,
        .name = row.name,
        .category = "Layout",
        .caption = text::TilesTitle,
        .hint = text::SeriesGridHint,
        .argument = row.Size(),
        .icon = row.icon,
        .keys = row.keys,
        .run = [row](const CommandContext& c) {
            SetSeriesGrid(c.window.GetSeriesGrid(), row.Columns(), row.Rows());
        }};
}

Command HotkeyCommand(const KeyRow& row)
{
    return {.guid = row.guid,
        .name = row.name,
        .category = "Layout",
        .caption = text::ProtocolKeyHint,
        .argument = row.key,
        .icon = "view-grid",
        .keys = row.key,
        .run = [row](const CommandContext& c) {
            // A key without a protocol changes nothing but the status bar, which then names the
            // key.
            if (!ApplyProtocolByHotkey(c.window.GetSeriesGrid(), QLatin1String(row.key)))
                c.window.ShowStatusText(Text(text::NoProtocolOnKey).arg(QLatin1String(row.key)));
        }};
}

// With Shift the numbers of the protocol divide the window into series, else the active series into images.
void ApplyDefaultProtocol(const CommandContext& context)
{
    const auto protocol = HangingProtocolConfig().GetDefaultProtocol();
    // Without a default protocol the command has no effect.
    if (!protocol)
        return;
    // The modifier is read when the command runs, so Shift has to be held at that moment.
    if (QGuiApplication::keyboardModifiers().testFlag(Qt::ShiftModifier))
        context.window.GetSeriesGrid().SetLayout(protocol->seriesAreaColumns, protocol->seriesAreaRows);
    else
        SetAreaTiles(context, protocol->imageColumns, protocol->imageRows);
}

}

// Makes a new list on each call, in the order of the tables, with the two single commands at the
// end.
std::vector<Command> LayoutCommands()
{
    std::vector<Command> commands;
    std::ranges::transform(kTiles, std::back_inserter(commands), TilesCommand);
    std::ranges::transform(kSeries, std::back_inserter(commands), SeriesCommand);
    std::ranges::transform(kHotkeys, std::back_inserter(commands), HotkeyCommand);
    commands.push_back({.guid = "{027593A6-6AE7-4D75-9C8C-47EEA7C8452F}",
        .name = "actTilesIndividual",
        .category = "Layout",
        .caption = text::DefaultLayout,
        .hint = text::DefaultLayoutHint,
        .icon = "view-restore",
        .run = ApplyDefaultProtocol});
    // The dialog lives on the stack and exec blocks until it is closed, so the window reference it
    // holds stays in use just that long.
    commands.push_back({.guid = "{18463E5E-8855-45D7-9C86-2CE8FC3604E0}",
        .name = "actLayoutDlg",
        .category = "Layout",
        .caption = text::LayoutDialog,
        .icon = "view-group",
        .run = [](const CommandContext& c) { TLayoutDialog(c.window).exec(); }});
    return commands;
}
