/*
 * Counts, searches, deletes and copies folder trees. The walks are recursive and share EntriesOf
 * for the listing and IsFolder for the decision whether to go down, so a change to either touches
 * them all. GetSize and IsEmpty only evaluate what CountDirectory returns. Failures in deleting
 * and copying are raised as EInOutError, while counting and searching treat a missing folder like
 * one without entries.
 */
#include "foundation/files/DirectoryHelper.h"

#include "foundation/files/FileUtilities.h"
#include "platform/Exception.h"
#include "platform/Wildcards.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>

#include <algorithm>
#include <optional>

namespace {

// Hidden and system entries, broken links among them, must be listed, or DeleteDirectory would
// leave them and its rmdir would fail. Without NoDotAndDotDot the recursion would climb to the
// parent folder.
const QDir::Filters kEverything = QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot;

QFileInfoList EntriesOf(const QString& folder)
{
    // QDir takes an empty name for the current folder.
    return folder.isEmpty() ? QFileInfoList() : QDir(folder).entryInfoList(kEverything, QDir::Name);
}

// isDir alone follows a link. DeleteDirectory would then empty the folder that the link leads to,
// instead of removing just the link.
bool IsFolder(const QFileInfo& entry)
{
    return entry.isDir() && !entry.isSymLink();
}

}

bool IsInside(const QString& path, const QString& folder)
{
    // Canonical paths have links and ".." resolved, and are empty for what doesn't exist. The
    // added slash keeps /data/ab from counting as inside /data/a; the root already ends with one.
    const QString outer = QFileInfo(folder).canonicalFilePath();
    const QString inner = QFileInfo(path).canonicalFilePath();
    return !outer.isEmpty()
        && (inner == outer || inner.startsWith(outer.endsWith('/') ? outer : outer + '/'));
}

DirectoryCounts TDirectoryHelper::CountDirectory(const QString& folder, bool recursive)
{
    DirectoryCounts counts;
    // A subfolder with one file of 5 bytes beside a file of 3 bytes gives 1 folder, 2 files and 8
    // bytes, or 0, 1 and 3 without recursion. A link to a folder counts as neither.
    for (const QFileInfo& entry : EntriesOf(folder)) {
        if (!entry.isDir()) {
            ++counts.files;
            counts.bytes += entry.size();
        } else if (recursive && IsFolder(entry)) {
            const DirectoryCounts inner = CountDirectory(entry.filePath(), true);
            counts.folders += inner.folders + 1;
            counts.files += inner.files;
            counts.bytes += inner.bytes;
        }
    }
    return counts;
}

std::int64_t TDirectoryHelper::GetSize(const QString& folder, bool recursive)
{
    return CountDirectory(folder, recursive).bytes;
}

bool TDirectoryHelper::IsEmpty(const QString& folder, bool recursive)
{
    // With recursion even an empty subfolder makes the folder not empty, as it is counted in
    // folders.
    const DirectoryCounts counts = CountDirectory(folder, recursive);
    return counts.files == 0 && counts.folders == 0;
}

bool TDirectoryHelper::ContainsFiles(const QString& folder, const QString& mask, bool recursive)
{
    const QString names = mask.isEmpty() ? QStringLiteral("*.*") : mask;
    // The name of a matching subfolder is not enough: a file inside must match as well. The search
    // ends at the first hit.
    return std::ranges::any_of(EntriesOf(folder), [&](const QFileInfo& entry) {
        return MatchesMask(names, entry.fileName())
            && (!entry.isDir()
                || (recursive && IsFolder(entry) && ContainsFiles(entry.filePath(), mask, true)));
    });
}

void TDirectoryHelper::DeleteDirectory(const QString& folder, bool recursive)
{
    // The path is cleaned first, so that "/tmp/.." is recognized as the root.
    const QString path =
        folder.trimmed().isEmpty() ? QString() : QDir::cleanPath(QDir(folder).absolutePath());
    if (path.isEmpty() || QDir(path).isRoot() || !IsFolder(QFileInfo(path)))
        throw EInOutError(QStringLiteral("\"%1\" is no folder that can be deleted.").arg(folder));

    // Results of the single removals needn't be checked: rmdir takes only an empty folder, so it
    // fails if anything stayed. Without recursion a folder with subfolders therefore loses its
    // files and then raises.
    for (const QFileInfo& entry : EntriesOf(folder)) {
        if (!IsFolder(entry))
            QFile::remove(entry.filePath());
        else if (recursive)
            DeleteDirectory(entry.filePath(), true);
    }
    if (!QDir().rmdir(folder))
        throw EInOutError(QStringLiteral("The folder %1 can't be deleted.").arg(folder));
}

void TDirectoryHelper::CopyDirectory(
    const QString& source, const QString& target, bool recursive, const std::function<void()>& beforeEach)
{
    // Copying into itself would keep finding the folders it has just made.
    if (!QFileInfo(source).isDir() || !QFileInfo(target).isDir() || IsInside(target, source))
        throw EInOutError(QStringLiteral("The folder %1 can't be copied to %2.").arg(source, target));
    std::optional<EInOutError> failure;
    for (const QFileInfo& entry : EntriesOf(source)) {
        const QString copy = QDir(target).filePath(entry.fileName());
        try {
            if (!IsFolder(entry)) {
                if (beforeEach)
                    beforeEach();
                CopyWholeFile(entry.filePath(), copy);
            } else if (recursive) {
                // A failure here shows up in the nested call, which raises when its target is no
                // folder.
                QDir().mkpath(copy);
                CopyDirectory(entry.filePath(), copy, true, beforeEach);
            }
        } catch (const EInOutError& error) {
            if (!failure)
                failure = error;
        }
    }
    if (failure)
        throw *failure;
}
