// Whole folders. Links to folders are never followed.
#pragma once

#include <QString>

#include <cstdint>
#include <functional>

struct DirectoryCounts
{
    int folders = 0;
    int files = 0;
    std::int64_t bytes = 0;
};

// Whether the path leads to the folder or below it, in whatever way it is written. Both must exist.
bool IsInside(const QString& path, const QString& folder);

class TDirectoryHelper
{
public:
    static DirectoryCounts CountDirectory(const QString& folder, bool recursive);
    static std::int64_t GetSize(const QString& folder, bool recursive);
    // Whether the folder holds no file. When its subfolders don't count, a folder of folders is empty, too.
    static bool IsEmpty(const QString& folder, bool recursive);
    // With subfolders, only those whose own names match the mask are searched.
    static bool ContainsFiles(const QString& folder, const QString& mask, bool recursive);

    // Deletes the folder with its files. Raises EInOutError when something of it stays, or when the name is
    // empty or stands for the whole disk.
    static void DeleteDirectory(const QString& folder, bool recursive);

    // Copies what is in the folder into another that exists, over files of the same names. A file that can't
    // be copied doesn't hold up the others; then raises the first EInOutError. Into itself a folder isn't
    // copied. What the function raises that is called before each file ends it at once.
    static void CopyDirectory(const QString& source, const QString& target, bool recursive,
        const std::function<void()>& beforeEach = {});
};
