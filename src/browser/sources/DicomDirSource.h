// The patients, studies and images that the DICOMDIR of a disc or folder lists.
#pragma once

#include "browser/sources/DicomSource.h"
#include "browser/sources/MediumFiles.h"
#include "interfaces/DataContainer.h"

#include <chrono>
#include <mutex>

class TDataset;
struct TListedDirectory;

// Reads the directory with each search for top rows, unless it is still the same.
class TDicomDirSource : public TDicomSource
{
public:
    // The folder that holds the file DICOMDIR, or the file itself. The disc may come later. Sorted by
    // instance number the images are loaded so, else in the order of the directory.
    explicit TDicomDirSource(const QString& folder, bool doFileSorting = false);

    int GetRowLimit() const override;
    FindResult Find(
        const FindRequest& request, const std::function<void(FoundRow)>& add, std::stop_token stop) override;
    // Hands the files to the data loader. When another disc was put in, raises ESourceChanged and loads
    // nothing.
    void Move(const MoveRequest& request, const std::function<void(const MoveCounts&)>& notify,
        std::stop_token stop) override;

private:
    using DirectoryPtr = std::shared_ptr<const TListedDirectory>;

    QByteArray ReadFile() const;
    DirectoryPtr Refresh();
    DirectoryPtr GetDirectory() const;
    // Raises ESourceChanged when another one is in the drive.
    void RequireDisc(const TListedDirectory& directory) const;
    std::vector<const TDataset*> CollectImages(
        const TListedDirectory& directory, const MoveRequest& request) const;
    // Finds the files of the images that the disc really has.
    std::vector<LoadItem> FindFiles(const TListedDirectory& directory,
        const std::vector<const TDataset*>& records, const std::stop_token& stop);

    const QString m_folder;
    const bool m_doFileSorting;
    mutable std::mutex m_mutex;
    DirectoryPtr m_directory;

    // The rows of a retrieve follow each other at once: the disc isn't read again for each.
    std::mutex m_mediumMutex;
    TMediumFiles m_medium;
    QString m_mediumHash; // of the directory for which the medium was read
    std::chrono::steady_clock::time_point m_mediumUse;
};
