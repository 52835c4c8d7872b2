/*
 * Walks through a folder, and its subfolders if asked, and collects the files that match the
 * options. Enter goes through one folder and gives each entry to Take, which asks the callback and
 * then either descends or keeps the file. The end recorded in the shared result is tested by every
 * loop, so one cancellation or limit ends all levels of the recursion.
 */
#include "import/DirectoryScan.h"

#include "platform/Wildcards.h"

#include <QDirIterator>
#include <QFileInfo>
#include <QSet>

namespace {

class DirectoryWalk
{
public:
    DirectoryWalk(const DirectoryScanOptions& options, const std::function<bool(const QFileInfo&)>& onEntry)
        : m_options(options)
        , m_onEntry(onEntry)
    {
    }

    void Enter(const QString& folder)
    {
        const QString place = QFileInfo(folder).canonicalFilePath();
        // A path that can't be resolved is empty. Known places are left out, or a link to a parent
        // folder would make the walk endless.
        if (place.isEmpty() || m_entered.contains(place))
            return;
        m_entered.insert(place);
        QDirIterator entries(folder, QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot);
        while (result.end == ScanEnd::Complete && entries.hasNext())
            Take(entries.nextFileInfo());
    }

    DirectoryScanResult result;

private:
    void Take(const QFileInfo& entry)
    {
        // Asked before anything else, so the entry at which the walk is cancelled isn't taken.
        if (m_onEntry && !m_onEntry(entry))
            result.end = ScanEnd::Cancelled;
        else if (entry.isDir() && m_options.isRecursive)
            TakeFolder(entry);
        else if (entry.isFile() && IsWanted(entry))
            TakeFile(entry);
    }

    void TakeFolder(const QFileInfo& folder)
    {
        ++result.folders;
        // The folder that reaches the limit is counted but not entered: with a limit of 3, two
        // subfolders are searched. The starting folder doesn't count.
        if (m_options.mostFolders > 0 && result.folders >= m_options.mostFolders)
            result.end = ScanEnd::FolderLimit;
        else
            Enter(folder.filePath());
    }

    bool IsWanted(const QFileInfo& file) const
    {
        const QString exclude = m_options.exclude.trimmed();
        return (!m_options.since.isValid() || file.lastModified() >= m_options.since)
            && MatchesMask(m_options.mask, file.fileName())
            && (exclude.isEmpty() || !MatchesMask(exclude, file.fileName()));
    }

    void TakeFile(const QFileInfo& file)
    {
        result.files.push_back({file.filePath(), file.size()});
        result.size += file.size();
        // The file that reaches a limit is kept: with a limit of 100 bytes, two files of 60 are
        // both in the result.
        if (m_options.mostFiles > 0 && result.files.size() >= std::size_t(m_options.mostFiles))
            result.end = ScanEnd::FileLimit;
        else if (m_options.mostBytes > 0 && result.size >= m_options.mostBytes)
            result.end = ScanEnd::SizeLimit;
    }

    // Both are references to the caller's objects, so a walk must not outlive the call of
    // ScanDirectory.
    const DirectoryScanOptions& m_options;
    const std::function<bool(const QFileInfo&)>& m_onEntry;
    QSet<QString> m_entered;
};

}

DirectoryScanResult ScanDirectory(const QString& folder, const DirectoryScanOptions& options,
    const std::function<bool(const QFileInfo&)>& onEntry)
{
    DirectoryWalk walk(options, onEntry);
    walk.Enter(folder);
    return std::move(walk.result);
}
