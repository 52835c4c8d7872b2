#include "frame/config/viewer/MouseConfig.h"

#include "platform/DataFolder.h"

namespace {

struct ToolRow
{
    MouseTool tool;
    const char* name; // in the file
};
const ToolRow kTools[] = {
    {MouseTool::WindowLevel, "WINDOWLEVEL"},
    {MouseTool::Zoom, "ZOOM"},
    {MouseTool::Pan, "PAN"},
    {MouseTool::Cursor3D, "3D-CURSOR"},
};

const ToolRow& RowOf(MouseTool tool)
{
    return *std::ranges::find(kTools, tool, &ToolRow::tool);
}

}

TMouseConfig::TMouseConfig()
    : TConfigBase(kGlobalDataIni)
{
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

TMouseConfig& MouseConfig()
{
    return Config<TMouseConfig>();
}
