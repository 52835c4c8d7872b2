#include "frame/config/viewer/MouseConfig.h"

#include "foundation/services/PluginServices.h"
#include "interfaces/Filter.h"
#include "interfaces/FilterEventHandler.h"
#include "platform/DataFolder.h"

namespace {

struct ToolRow
{
    MouseTool tool;
    const char* name; // in the file
    std::string_view filterID;
    bool mode;
};
const ToolRow kTools[] = {
    {MouseTool::WindowLevel, "WINDOWLEVEL", filterid::WindowLevel, false},
    {MouseTool::Zoom, "ZOOM", filterid::Transformation, true},
    {MouseTool::Pan, "PAN", filterid::Transformation, false},
    {MouseTool::Cursor3D, "3D-CURSOR", filterid::Transformation, true},
};

const ToolRow& RowOf(MouseTool tool)
{
    return *std::ranges::find(kTools, tool, &ToolRow::tool);
}

}

TMouseConfig::TMouseConfig()
    : TConfigBase(kGlobalDataIni)
{
    BindButtons();
}

// An unknown name leaves the button as it is.
ConfigRules<MouseTool> TMouseConfig::ToolNames(bool isLeft)
{
    return {.notice = "",
        .limit =
            [isLeft](
                MouseTool tool) { return isLeft && tool == MouseTool::Cursor3D ? MouseTool::Pan : tool; },
        .read =
            [isLeft](const IDataReader& file, const QString& key, MouseTool current) {
                const QString name = file.ReadString(key, {});
                for (const ToolRow& row : kTools)
                    if (name.compare(QLatin1String(row.name), Qt::CaseInsensitive) == 0
                        && !(isLeft && row.tool == MouseTool::Cursor3D))
                        return row.tool;
                return current;
            },
        .write = [](IDataWriter& file, const QString& key,
                     MouseTool tool) { file.WriteString(key, QLatin1String(RowOf(tool).name)); }};
}

void TMouseConfig::AfterNotify(const QString&)
{
    BindButtons();
}

void TMouseConfig::BindButtons() const
{
    const auto handler = FindService<IFilterEventHandler>();
    if (!handler)
        return;
    const std::pair<Qt::MouseButton, MouseTool> buttons[] = {
        {Qt::LeftButton, Left}, {Qt::RightButton, Right}, {Qt::MiddleButton, Middle}};
    for (const auto& [button, tool] : buttons)
        handler->BindMouseButton(RowOf(tool).filterID, RowOf(tool).mode, button, Qt::NoModifier);
}

TMouseConfig& MouseConfig()
{
    return Config<TMouseConfig>();
}
