/*
 * Remembers the choices of the folder import under [ImageImport] in the file of global data.
 */
#pragma once

#include "frame/config/ConfigBase.h"
#include "platform/DataFolder.h"

// The folder import as the user left it.
class TImportSettings : public TConfigBase
{
public:
    TImportSettings()
        : TConfigBase(kGlobalDataIni)
    {
    }

    ConfigValue<QString> LastDirectory{this, "ImageImport", "LastDirectory", DataPath(kImportFolder)};
    ConfigValue<bool> IncludeSubfolders{this, "ImageImport", "IncludeSubfolders", false};
    // A position in the list of masks, not a mask: if that list is reordered, stored numbers mean
    // something else.
    ConfigValue<int> IndexOfFileMask{this, "ImageImport", "IndexOfFileMask", 3}; // all files
};

inline TImportSettings& ImportSettings()
{
    return Config<TImportSettings>();
}
