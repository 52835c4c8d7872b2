// The kinds of scanners, and what is set up for each of them.
#pragma once

#include "frame/config/ConfigPaths.h"

#include <span>

struct ScannerKind
{
    int type;            // as settings name it, from 1
    const char* section; // of its settings: the type as a text
    const char* name;    // as the user chooses it
    const char* manufacturer = "";
    const char* model = "";
    const char* version = "";
};

std::span<const ScannerKind> ScannerKinds(); // by type

struct ScannerSettings
{
    ScannerSettings(TConfigBase* owner, const ScannerKind& kind);

    ConfigValue<QString> ScanExePath; // empty: the images are left in the folder by somebody else
    ConfigValue<QString> ImagePath;
    // What is written into the images
    ConfigValue<QString> ManufacturerName;
    ConfigValue<QString> ManufacturerModelName;
    ConfigValue<QString> VersionInfo; // of the maker's program
};
