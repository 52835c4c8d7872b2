// What a video capture program makes for one study lies in a folder of its own until it has come there. So
// nobody else can get it, and the next start finds what a killed workstation has left.
#pragma once

#include "acquisition/run/ScanOrder.h"

#include <memory>

class QLockFile;

// The DICOM file into which a capture program may have turned its film.
QString DicomObjectOf(const QString& film);

class TVideoFolder
{
public:
    // Raises EInOutError when it can't be made.
    explicit TVideoFolder(const ScanOrder& order);
    // The folder goes with all that the program hasn't named.
    ~TVideoFolder();

    // It stays where it is, since the user was told of something in it that couldn't be brought. The disk may
    // have been full: the next start tries it once more, unless it is left to the user.
    void LeaveToNextStart() { m_isLeft = true; }
    void LeaveToUser();

    const ScanOrder& GetOrder() const { return m_order; }
    QString GetTagFile() const; // tells the program of patient and study
    QString GetPath() const;    // for its files
    bool Holds(const QString& file) const;
    // The oldest first, but none that became a DICOM object beside it
    QStringList ListFiles() const;
    qint64 CountBytes() const;

    // The folders that ended workstations have left, with patient and study as they are stored now.
    static std::vector<std::unique_ptr<TVideoFolder>> TakeOver();

private:
    TVideoFolder(const QString& folder, std::unique_ptr<QLockFile> lock);

    QString m_folder;
    std::unique_ptr<QLockFile> m_lock;
    ScanOrder m_order;
    bool m_isLeft = false;
};
