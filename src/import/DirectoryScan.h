// Finds files below a folder.
#pragma once

#include <QDateTime>
#include <QString>

#include <functional>
#include <vector>

class QFileInfo;

// A limit of -1 is none.
struct DirectoryScanOptions
{
    bool isRecursive = true;
    QString mask = QStringLiteral("*.*");
    QString exclude = {}; // mask of the files that are left out
    QDateTime since = {}; // when files were last changed; invalid: at any time
    int mostFolders = -1;
    int mostFiles = -1;
    std::int64_t mostBytes = -1;
};

enum class ScanEnd
{
    Complete,
    Cancelled,
    FolderLimit,
    FileLimit,
    SizeLimit
};

struct FoundFile
{
    QString path;
    std::int64_t size = 0;
};

struct DirectoryScanResult
{
    std::vector<FoundFile> files{}; // files of one folder follow each other
    int folders = 0;
    std::int64_t size = 0; // of all files
    ScanEnd end = ScanEnd::Complete;
};

// The function is told of each entry that the walk comes to; it answers false to end it. A folder that can't
// be read is passed over, and one that links lead to several times is entered once. Any thread.
DirectoryScanResult ScanDirectory(const QString& folder, const DirectoryScanOptions& options,
    const std::function<bool(const QFileInfo&)>& onEntry = {});
