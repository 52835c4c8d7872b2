/*
 * Turns entries of the display settings into the frame widths, pen styles and colours of the
 * viewer. The rule functions serve the member declarations in the class, so width and style are
 * corrected there and not by the callers. Migrate moves an old section to the names those members
 * use, and the colour lookup works on what was loaded.
 */
#include "frame/config/viewer/ColorFontConfig.h"

#include "foundation/services/Log.h"
#include "platform/DataFolder.h"

TColorFontConfig::TColorFontConfig()
    : TConfigBase(kDisplayIni)
{
}

QColor TColorFontConfig::GetAnnotationColor(const QString& studyRelation) const
{
    const std::pair<const char*, const ConfigValue<QColor>&> colors[] = {
        {"PRIMARY", m_primaryColor},
        {"PRIOR1", m_prior1Color},
        {"PRIOR2", m_prior2Color},
        {"PRIOR3", m_prior3Color},
    };
    // The match is case-sensitive. An unknown relation, or a known one whose colour is invalid,
    // ends at AnnotationColor.
    for (const auto& [relation, color] : colors)
        if (studyRelation == QLatin1String(relation) && color.Get().isValid())
            return color;
    return AnnotationColor;
}

// Frames are drawn half inside and half outside of a view's edge, so their width is even.
ConfigRules<int> TColorFontConfig::FrameWidth()
{
    // Rounds up to even after clamping: 3 gives 4 / 2 * 2 = 4, 4 stays 4, and 1 becomes 2.
    return {.limit = [](int width) { return (std::clamp(width, 1, 20) + 1) / 2 * 2; }, .initial = 3};
}

// The file counts pen styles from 0 for a solid line.
ConfigRules<Qt::PenStyle> TColorFontConfig::LineStyle()
{
    return {.read =
                [](const IDataReader& file, const QString& key, Qt::PenStyle missing) {
                    // Qt counts Qt::SolidLine as 1, hence the shift by one. The clamp to 0 to 4
                    // keeps out Qt::NoPen and Qt::CustomDashLine: a 9 in the file becomes 4 and
                    // then Qt::DashDotDotLine.
                    return static_cast<Qt::PenStyle>(
                        std::clamp(file.ReadInteger(key, missing - 1), 0, 4) + 1);
                },
        .write = [](IDataWriter& file, const QString& key,
                     Qt::PenStyle style) { file.WriteInteger(key, style - 1); }};
}

// Annotation colour and scale once had a section of their own.
void TColorFontConfig::Migrate(IDataReader& reader, IDataWriter& writer)
{
    const QString oldSection = QStringLiteral("setting");
    if (!reader.SectionExists(oldSection))
        return;

    reader.SetSection(oldSection);
    // -1 marks a missing part, and the colour is taken over when all three are there.
    const int red = reader.ReadInteger(QStringLiteral("color_red"), -1);
    const int green = reader.ReadInteger(QStringLiteral("color_green"), -1);
    const int blue = reader.ReadInteger(QStringLiteral("color_blue"), -1);
    const double scale = reader.ReadFloat(QStringLiteral("FontScaleFactor"), -1);

    writer.SetSection(QStringLiteral("GUIPreferences"));
    if (red >= 0 && green >= 0 && blue >= 0)
        writer.WriteColor(QStringLiteral("AnnotationColor"), QColor(red & 255, green & 255, blue & 255));
    if (scale != -1)
        writer.WriteFloat(QStringLiteral("AnnotationScale"), scale);
    // Erasing comes after the values were read, and it makes the next call return early.
    writer.EraseSection(oldSection);
    LogInformation(
        QStringLiteral("Display.ini"), QStringLiteral("Section [setting] moved to [GUIPreferences]."));
}

TColorFontConfig& ColorFontConfig()
{
    return Config<TColorFontConfig>();
}
