#pragma once

#include "frame/config/ConfigBase.h"
#include "frame/config/ConfigPaths.h"

// A choice that a page offers, with the number that it stands for.
struct ArchiveChoice
{
    QString name;
    int value = 0; // megabytes or days

    bool operator==(const ArchiveChoice&) const = default;
};

// How old studies are written to discs.
class TArchiveConfig : public TConfigBase
{
public:
    TArchiveConfig();

    // With a slash at its end
    static QString GetDefaultArchiveMainDir();

    ConfigValue<bool> UseCompression{this, "ArchiveSettings", "UseCompression", false};
    // The user can't choose another folder.
    ConfigValue<bool> FixedArchiveDir{this, "ArchiveSettings", "FixedArchiveDir", true, {.flags = ReadOnly}};
    // Where discs are put together; ends in a slash
    ConfigValue<QString> ArchiveMainDir{this, "ArchiveSettings", "ArchiveMainDir", GetDefaultArchiveMainDir(),
        PathSetting({.limit = FolderOrDefault})};
    ConfigValue<int> MediaSizeInMB{
        this, "ArchiveSettings", "MediaSizeInMB", 650, {.limit = Clamp(50, 10240)}};
    ConfigValue<int> MinimumAgeInDays{
        this, "ArchiveSettings", "MinimumAgeInDays", 7, {.limit = Clamp(0, 3650)}};
    // Discs that are less full, in percent, are only written when the user says so.
    ConfigValue<int> ConfirmLevel{this, "ArchiveSettings", "ConfirmLevel", 60, {.limit = Clamp(1, 70)}};

    ConfigValue<std::vector<ArchiveChoice>> MediaSizes{
        this, "ArchiveMediaSizes", "", UsualMediaSizes(), ChoiceLines("Mediasize", 50, UsualMediaSizes())};
    ConfigValue<std::vector<ArchiveChoice>> MinAges{
        this, "ArchiveMinAges", "", UsualMinAges(), ChoiceLines("MinimumAge value", 1, UsualMinAges())};

    // Nothing here reads these: they are kept for the files of older installations.
    ConfigValue<bool> AutoarchiveActive{this, "ArchiveSettings", "AutoarchiveActive", false};
    ConfigValue<int> NotBurnLevel{this, "ArchiveSettings", "NotBurnLevel", 50, {.limit = FullTens}};

private:
    static QString FolderOrDefault(const QString& folder);
    static int FullTens(const int& percent);
    static std::vector<ArchiveChoice> UsualMediaSizes();
    static std::vector<ArchiveChoice> UsualMinAges();
    // The "name=value" lines of a section, without values below the least one.
    static ConfigRules<std::vector<ArchiveChoice>> ChoiceLines(
        const char* what, int least, const std::vector<ArchiveChoice>& usual);
};

TArchiveConfig& ArchiveConfig();
