/*
 * Declares the settings of the picture index: its lines of text, its font and the height of its
 * bar. Each value names its section, key and default, and takes rules where plain reading and
 * writing isn't enough.
 */
#pragma once

#include "frame/config/ConfigBase.h"

struct ConfigFont
{
    QFont font;
    QColor color;

    // Compares the font and the colour, so two values that differ in the colour alone aren't
    // equal.
    bool operator==(const ConfigFont&) const = default;
};

// The picture index. Its lines are texts in which "tag$00100010" stands for the value of that element.
class TPicIndexConfig : public TConfigBase
{
public:
    TPicIndexConfig();

    ConfigValue<int> FieldForStudySeperator{this, "PicIndex", "FieldForStudySeperator", 0};
    ConfigValue<QStringList> Infos{this, "PicIndex", "Infoline#",
        {QStringLiteral("tag$00100010/tag$00100020"), QStringLiteral("Seriesdate: tag$00080022")},
        Lines("InfoLines")};
    ConfigValue<QStringList> Hints{this, "PicIndex", "Hintline#",
        {QStringLiteral("Study: tag$00081030"), QStringLiteral("Serie: tag$0008103E"),
            QStringLiteral("Date: tag$00080021"), QStringLiteral("SOPUID: tag$00080018"),
            QStringLiteral("FrameOfRef: tag$00200052")},
        Lines("HintLines")};
    ConfigValue<ConfigFont> InfoFont{
        this, "PicIndex", "InfoFont", {QFont(QStringLiteral("Arial"), 8), Qt::white}, FontKeys()};
    // The height of the bar in pixels
    ConfigValue<int> ProgressHeight{
        this, "PicIndex", "ProgressHeight", 3, {.flags = KeptByDefaults, .limit = Clamp(3, 40)}};

private:
    // Static like FontKeys, because the initialisers of the members above call it while the object
    // is still being built.
    static ConfigRules<QStringList> Lines(const char* notice);
    static ConfigRules<ConfigFont> FontKeys();
};

TPicIndexConfig& PicIndexConfig();
