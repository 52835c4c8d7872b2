/*
 * Stores the named windows of the user in the global data file. PresetKeys describes the list as
 * numbered keys and hands over ReadPreset and WritePreset, which turn one preset from and into
 * three entries below its key.
 */
#include "filters/windowlevel/WindowLevelPresets.h"

#include "frame/config/ConfigLists.h"
#include "platform/DataFolder.h"

namespace {

std::optional<TPresetItem> ReadPreset(const IDataReader& file, const QString& key)
{
    constexpr double kMissing = -99999;
    const TPresetItem preset{file.ReadString(key + QStringLiteral(".Caption"), {}),
        {file.ReadFloat(key + QStringLiteral(".Window"), kMissing),
            file.ReadFloat(key + QStringLiteral(".Center"), kMissing)}};
    // A missing width is negative and fails the test for being above 0. The centre can't be tested
    // like that, because one such as -600 is valid, so it is compared with kMissing itself.
    const bool isWhole =
        !preset.caption.isEmpty() && preset.window.width > 0 && preset.window.centre != kMissing;
    return isWhole ? std::optional(preset) : std::nullopt;
}

void WritePreset(IDataWriter& file, const QString& key, const TPresetItem& preset)
{
    file.WriteString(key + QStringLiteral(".Caption"), preset.caption);
    file.WriteFloat(key + QStringLiteral(".Window"), preset.window.width);
    file.WriteFloat(key + QStringLiteral(".Center"), preset.window.centre);
}

}

TWindowLevelPresets::TWindowLevelPresets()
    : TConfigBase(kGlobalDataIni)
{
}

ConfigRules<std::vector<TPresetItem>> TWindowLevelPresets::PresetKeys()
{
    return Numbered<TPresetItem>("Presets",
        {.prefix = QStringLiteral("Preset#"),
            .first = 0,
            .digits = 3,
            .read = ReadPreset,
            .write = WritePreset,
            .name = &TPresetItem::caption});
}

TWindowLevelPresets& WindowLevelPresets()
{
    return Config<TWindowLevelPresets>();
}
