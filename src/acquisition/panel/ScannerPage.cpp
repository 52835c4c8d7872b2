/*
 * Describes the settings page of the scanner as a list of lines bound to TScanConfig. The first
 * line chooses the kind of scanner, and the lines from OfScanner edit the settings kept for that
 * kind. The lines from Asked share one number, HeaderModifierField, and each changes a single bit
 * of it.
 */
#include "acquisition/panel/ScannerPage.h"

#include "acquisition/AcquisitionTexts.h"
#include "acquisition/drivers/ScannerDriver.h"
#include "frame/config/exchange/ScanConfig.h"
#include "frame/pages/PageLines.h"
#include "import/AskedValues.h"

namespace {

using Line = PageLine<TScanConfig>;

// Searches all kinds, also those without a driver, which ScannerChoices leaves out. An unknown
// type gives an empty name.
QString NameOf(const int& type)
{
    const auto kinds = ScannerKinds();
    const auto found = std::ranges::find(kinds, type, &ScannerKind::type);
    return found == kinds.end() ? QString() : QString::fromUtf8(found->name);
}

std::vector<Choice<int>> ScannerChoices()
{
    std::vector<Choice<int>> choices;
    for (const ScannerKind& kind : ScannerKinds())
        if (FindScannerDriver(kind.type))
            choices.push_back({NameOf(kind.type), kind.type});
    return choices;
}

// A value of the scanner that is chosen above it.
Line OfScanner(
    text::Number label, ConfigValue<QString> ScannerSettings::*value, TextKind kind = TextKind::Plain)
{
    return {[=](TConfigPage& page, TScanConfig& config) {
        // Looks the settings up at each reading and writing. A reference taken once would go on
        // editing the former kind after another one is chosen. The config is held by reference and
        // must outlive the editor.
        const auto settings = [&config]() -> ScannerSettings& {
            return config.SettingsOf(config.ScannerType);
        };
        const Binding<QString> binding{[=] { return (settings().*value).Get(); },
            [=](const QString& text) { (settings().*value).Set(text); }};
        page.AddField(label, MakeEditor(binding, {.kind = kind, .maxLength = 255}));
    }};
}

// Whether the user is asked for it before a new image is stored.
Line Asked(const AskedValue& value)
{
    return {[label = value.caption, bit = value.bit](TConfigPage& page, TScanConfig& config) {
        const Binding<bool> binding{[=, &config] { return (config.HeaderModifierField & bit) != 0; },
            [=, &config](bool isAsked) {
                // The other bits are kept: with a field of 5 and a bit of 4, unticking writes 1
                // and ticking again writes 5.
                const int others = config.HeaderModifierField & ~bit;
                config.HeaderModifierField = isAsked ? others | bit : others;
            }};
        page.AddWide(MakeCheckBox(Text(label), binding));
    }};
}

}

PageRow ScannerPage()
{
    std::vector<Line> lines{
        {text::KindOfScanner, &TScanConfig::ScannerType, {.choices = ScannerChoices(), .name = NameOf}},
        OfScanner(text::ScannerProgram, &ScannerSettings::ScanExePath, TextKind::UsedFile),
        OfScanner(text::ScannerFolder, &ScannerSettings::ImagePath, TextKind::UsedFolder),
        OfScanner(text::ScannerManufacturer, &ScannerSettings::ManufacturerName),
        OfScanner(text::ScannerModel, &ScannerSettings::ManufacturerModelName),
        {text::NumberOfBackups, &TScanConfig::MaxBackup},
        {text::BackupFolder, &TScanConfig::ImageBackupPath, {.kind = TextKind::UsedFolder, .maxLength = 255}},
        {text::AskedAfterScan},
    };
    // Appended after the last fixed line, as that one is their caption.
    for (const AskedValue& value : AskedValues())
        lines.push_back(Asked(value));
    return {.name = "ScanConfigForm",
        .title = text::Scanner,
        .make = EditCopy(ScanConfig, std::move(lines)),
        .hasDefaults = false};
}
