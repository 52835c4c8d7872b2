/*
 * Keeps the choices for exporting images as pictures and films in the global data file. Limits
 * stand beside the members, so the dialog and the export share the same ranges, and
 * ImageExportConfig() gives access to the one settings object.
 */
#pragma once

#include "frame/config/ConfigBase.h"
#include "platform/DataFolder.h"

inline constexpr int kMostFilmFrames = 60; // a second

// How images become pictures and films.
class TImageExportConfig : public TConfigBase
{
public:
    // Names the file before the members below are built, since they are given this as their owner.
    TImageExportConfig()
        : TConfigBase(kGlobalDataIni)
    {
    }

    // As the user left the dialog
    ConfigValue<QString> LastDirectory{this, "ImageExport", "LastDirectory"};
    ConfigValue<QString> LastFileMask{
        this, "ImageExport", "LastFileMask", QStringLiteral("JPEG (*.jpg;*.jpeg)")};
    ConfigValue<bool> ExportAnnotations{this, "ImageExport", "ExportAnnotations", true};
    ConfigValue<bool> ExportOverlays{this, "ImageExport", "ExportOverlays", false};
    ConfigValue<bool> ExportMeasurements{this, "ImageExport", "ExportMeasurements", false};
    ConfigValue<bool> ConvertToGrayscale{this, "ImageExport", "ConvertToGrayscale", false};

    // Out-of-range numbers go to the nearest limit: 0 becomes 1 and 150 becomes 100.
    // CompressionType below differs, as an unknown type becomes 0.
    ConfigValue<int> JPEGQuality{this, "ImageExport", "JPEGQuality", 90, {.limit = Clamp(1, 100)}};
    ConfigValue<int> PNGCompression{this, "ImageExport", "PNGCompression", 5, {.limit = Clamp(1, 9)}};

    // Films: 0 uncompressed, 1 Motion JPEG, 2 the codec of that name
    ConfigValue<int> CompressionType{this, "ImageExport", "CompressionType", 0,
        {.limit = [](const int& type) { return type == 1 || type == 2 ? type : 0; }}};
    // The trailing space belongs to the name, which has four characters.
    ConfigValue<QString> FixedCompressionType{
        this, "ImageExport", "FixedCompressionType", QStringLiteral("DIB ")};
    ConfigValue<bool> UseHeaderFramerate{this, "ImageExport", "UseHeaderFramerate", false};
    // kMostFilmFrames is the upper limit, and the lower one keeps the rate above zero.
    ConfigValue<int> FixFramerate{
        this, "ImageExport", "FixFramerate", 15, {.limit = Clamp(1, kMostFilmFrames)}};
    ConfigValue<bool> PlayAfterCompression{this, "ImageExport", "PlayAfterCompression", false};
};

inline TImageExportConfig& ImageExportConfig()
{
    return Config<TImageExportConfig>();
}
