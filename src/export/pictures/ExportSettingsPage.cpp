/*
 * Describes the settings page for exported pictures and films as a table of headings and fields.
 * Most fields are tied straight to a member of the image export configuration; the film codec has
 * its own function, because one choice there sets two values.
 */
#include "export/pictures/ExportSettingsPage.h"

#include "export/ExportTexts.h"
#include "export/pictures/FilmWriter.h"
#include "frame/config/viewer/ImageExportConfig.h"
#include "frame/pages/PageLines.h"

namespace {

void AddCodec(TConfigPage& page, TImageExportConfig& config)
{
    FieldOptions<QString> codecs;
    for (const FilmCodec& codec : FilmCodecs())
        codecs.choices.push_back({Text(codec.name), QString::fromLatin1(codec.fourCC)});
    // The fourCC links both sides: what GetFilmCodec answers is looked up among the choices, and a
    // new choice is stored together with the CompressionType. The configuration is captured by
    // reference, so it has to outlive the page.
    const Binding<QString> chosen{[] { return QString::fromLatin1(GetFilmCodec().fourCC); },
        [&config](const QString& fourCC) {
            config.FixedCompressionType = fourCC;
            config.CompressionType = 2;
        }};
    page.AddField(text::PngCompression, MakeChoice(chosen, codecs));
}

}

PageRow ExportSettingsPage()
{
    using Config = TImageExportConfig;
    return {.name = kExportSettingsPage,
        .title = text::ExportSettings,
        .make = EditAtOnce<Config>(&ImageExportConfig,
            {{text::JpegPictures}, {text::Quality, &Config::JPEGQuality}, {text::PngPictures},
                {text::PngCompression, &Config::PNGCompression}, {text::Films}, {AddCodec},
                {text::FilmSpeed, &Config::UseHeaderFramerate,
                    {.choices = {{Text(text::AsRecorded), true}, {Text(text::SpeedAsSet), false}}}},
                {text::FramesPerSecond, &Config::FixFramerate},
                {text::PlayAfterExport, &Config::PlayAfterCompression}})};
}
