/*
 * Remembers files in scanner folders that are to be passed over, each with the size and time it
 * had when added. Once somebody writes the file anew, its state differs and Contain no longer
 * reports it. The three lists at the end live as long as the program and are kept apart by reason.
 */
#include "acquisition/images/FormerFiles.h"

#include <QFileInfo>

FileState::FileState(const QString& path)
    : size(QFileInfo(path).size())
    , modified(QFileInfo(path).lastModified())
{
}

bool FileState::IsOlderThan(std::chrono::milliseconds age) const
{
    // The distance counts in both directions, so a file dated in the future, as by another
    // computer's clock, also comes of age.
    return std::abs(modified.msecsTo(QDateTime::currentDateTime())) >= age.count();
}

bool IsMuchOlder(const QString& file, const QString& image)
{
    constexpr int kSameExposure = 60; // seconds
    return QFileInfo(file).lastModified().secsTo(QFileInfo(image).lastModified()) > kSameExposure;
}

void TFormerFiles::Add(const QString& path, const QString& exceptFor)
{
    const std::lock_guard lock(m_mutex);
    m_files.insert_or_assign(QFileInfo(path).canonicalFilePath(), File{FileState(path), exceptFor});
}

bool TFormerFiles::Contain(const QString& path, const QString& study) const
{
    const std::lock_guard lock(m_mutex);
    if (m_files.empty())
        return false;
    const auto found = m_files.find(QFileInfo(path).canonicalFilePath());
    if (found == m_files.end() || found->second.state != FileState(path))
        return false;
    const QString& exceptFor = found->second.exceptFor;
    // With an exception set, the file still counts for that study and for a search over all
    // studies.
    return exceptFor.isEmpty() || (study != exceptFor && study != kAnyStudy);
}

TFormerFiles& GetStuckImages()
{
    static TFormerFiles images;
    return images;
}

TFormerFiles& GetWaitingImages()
{
    static TFormerFiles images;
    return images;
}

TFormerFiles& GetFormerSideFiles()
{
    static TFormerFiles files;
    return files;
}
