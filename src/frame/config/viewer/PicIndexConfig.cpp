/*
 * Supplies the rules by which the settings of the picture index that aren't plain values, its
 * lists of lines and its font, get into the file and back.
 */
#include "frame/config/viewer/PicIndexConfig.h"

#include "platform/DataFolder.h"

TPicIndexConfig::TPicIndexConfig()
    : TConfigBase(kGlobalDataIni)
{
}

// A file without lines means that the user wants none.
ConfigRules<QStringList> TPicIndexConfig::Lines(const char* notice)
{
    // The default list that read is handed stays unused, so nothing here puts it in place of an
    // empty result.
    return {.notice = notice,
        .read = [](const IDataReader& file, const QString& key,
                    const QStringList&) { return file.ReadStrings(key); },
        .write = [](IDataWriter& file, const QString& key,
                     const QStringList& lines) { file.WriteStrings(key, lines); }};
}

ConfigRules<ConfigFont> TPicIndexConfig::FontKeys()
{
    return {.read =
                [](const IDataReader& file, const QString& key, ConfigFont missing) {
                    // The defaults come in by value and carry the result out; the colour goes to
                    // ReadFont by address, beside the font that it returns.
                    missing.font = file.ReadFont(key, missing.font, &missing.color);
                    return missing;
                },
        .write = [](IDataWriter& file, const QString& key,
                     const ConfigFont& value) { file.WriteFont(key, value.font, value.color); }};
}

TPicIndexConfig& PicIndexConfig()
{
    return Config<TPicIndexConfig>();
}
