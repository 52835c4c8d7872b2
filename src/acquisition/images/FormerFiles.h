// Files in the folders of scanners that concern nobody any more.
#pragma once

#include <QDateTime>
#include <QString>

#include <map>
#include <mutex>

// The size of a file and its age tell whether somebody still writes it.
struct FileState
{
    explicit FileState(const QString& path);
    bool IsOlderThan(std::chrono::milliseconds age) const;
    bool operator==(const FileState&) const = default;

    qint64 size;
    QDateTime modified;
};

// Whether the file is so much older than the image that it may belong to an earlier exposure, and another
// patient.
bool IsMuchOlder(const QString& file, const QString& image);

// Stands for all studies where a file is looked for.
inline const QString kAnyStudy = QStringLiteral("*");

// A set of files that count as if they weren't there until somebody writes them anew. May be used from any
// thread.
class TFormerFiles
{
public:
    // With the UID of a study, the file still counts for that one.
    void Add(const QString& path, const QString& exceptFor = {});
    bool Contain(const QString& path, const QString& study = {}) const;

private:
    struct File
    {
        FileState state;
        QString exceptFor;
    };
    mutable std::mutex m_mutex;
    std::map<QString, File> m_files;
};

// Images that couldn't be moved away mustn't come to the next patient. They have come to their own already,
// but for those that couldn't be converted either: the disk may have been full, and his next scan tries
// again.
TFormerFiles& GetStuckImages();
// Images that the user left in their folder when he was asked or told about them: whoever is scanned next, he
// is asked again.
TFormerFiles& GetWaitingImages();
// What was written beside images of earlier patients, and never went along with one.
TFormerFiles& GetFormerSideFiles();
