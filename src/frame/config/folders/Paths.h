#pragma once

#include "frame/config/ConfigBase.h"
#include "frame/config/folders/SearchPath.h"

// The folders in which image files are looked for.
class TPaths : public TConfigBase
{
public:
    TPaths();

    ConfigValue<std::vector<TSearchPath>> SearchPaths{this, "SearchPaths", "", {}, PathKeys()};
    ConfigValue<bool> UsePathsForQR{this, "SearchPaths", "UsePathsForQR", false};
    ConfigValue<bool> UseOfflinecache{this, "SearchPaths", "UseOfflinecache", true};
    ConfigValue<int> MaxCacheFileAgeDays{this, "SearchPaths", "MaxCacheFileAgeDays", 1,
        {.flags = NotWritten, .limit = [](int days) { return std::max(days, 1); }}};

    // Looks in the picture folder, the online archives, the offline cache and the search paths, and stops at
    // the first hit. From any thread. Without a hit the answer holds only the name.
    std::shared_ptr<IFullPath> FindFullPath(const QString& fileName, bool useCache) const;

    // Looks in one of them.
    static std::shared_ptr<IFullPath> Resolve(const TSearchPath& searchPath, const QString& fileName);

protected:
    void Complete(IDataReader& reader, IDataWriter& writer) override;

private:
    static ConfigRules<std::vector<TSearchPath>> PathKeys();
};

// Raises as long as the workstation has no picture folder.
TPaths& GetPaths();
