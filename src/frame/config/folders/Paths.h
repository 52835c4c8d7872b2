#pragma once

#include "frame/config/ConfigBase.h"
#include "frame/config/folders/SearchPath.h"

// A file as a row of an image database names it. All databases use the same names, so a file that lies
// elsewhere than in the database's own folder is only taken when it holds the image of the row.
struct ImageFile
{
    QString name;
    QString sopInstanceUID = {}; // empty: no row names the file, and any image will do
    // Folders of the database, with a slash at the end; empty: of the current one
    QString pictures = {};
    QString smallPics = {};
    // The label of the disc that the image was written to, if any. Discs are mounted under their label.
    QString mediaLabel = {};
};

// Whether the file can be read and has that image; any will do without a UID.
bool HoldsImage(const QString& path, const QString& sopInstanceUID);

// The folders in which image files are looked for.
class TPaths : public TConfigBase
{
public:
    TPaths();

    ConfigValue<std::vector<TSearchPath>> SearchPaths{this, "SearchPaths", "", {}, PathKeys()};
    ConfigValue<bool> UsePathsForQR{this, "SearchPaths", "UsePathsForQR", false};
    ConfigValue<bool> UseOfflinecache{this, "SearchPaths", "UseOfflinecache", true};
    ConfigValue<int> MaxCacheFileAgeDays{
        this, "SearchPaths", "MaxCacheFileAgeDays", 1, {.flags = NotWritten, .limit = AtLeast(1)}};

    // Looks in the picture folder, the online archives and the search paths, and stops at the first hit. The
    // offline cache stands in for what lies on a share or a medium. From any thread. Without a hit the answer
    // holds only the name.
    std::shared_ptr<IFullPath> FindFullPath(const ImageFile& file, bool useCache) const;
    // Where a stored file is that was found at that path before. It may have gone to an archive since, or got
    // another name as two parts of its study were joined. Without a hit the answer holds only the name.
    std::shared_ptr<IFullPath> FindMoved(const QString& formerPath, const QString& sopInstanceUID) const;
    // Whether the file lies in one of these folders, or in that of another database, by whatever name it is
    // called.
    bool Contain(const QString& fileName) const;
    // Files of that name in the search paths alone, or their copies in the offline cache. Another workstation
    // gave the name, so they may be anybody's: look which image they hold.
    QStringList FindInSearchPaths(const QString& fileName) const;

private:
    static ConfigRules<std::vector<TSearchPath>> PathKeys();
};

// Raises as long as the workstation has no picture folder.
TPaths& GetPaths();
