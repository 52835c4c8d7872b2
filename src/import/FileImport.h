// Files that the user opens become images in a window, in the image database, or both.
#pragma once

#include "platform/Worker.h"
#include "viewer/studies/ImageImport.h"

class TLoadAction;

enum class FileImportMode
{
    Open,
    Store,
    OpenAndStore // a file that can't be stored counts as failed, but opens
};

struct FileImportFailure
{
    QString fileName; // as the user knows it
    QString reason;
    bool isCancelled = false; // by the user, who needn't be told
};

struct FileImportRequest
{
    QStringList files;
    int windowTag = -1;
    FileImportMode mode = FileImportMode::Open;
    // In the main thread; the files that were imported, and the others.
    std::function<void(const QStringList&, const std::vector<FileImportFailure>&)> onEnd = {};
};

// Works in a thread of its own.
class TFileImport
{
public:
    // Main thread. Pictures and documents become objects of the patient on display in the window, when the
    // user agrees.
    void Execute(const FileImportRequest& request);
    // Nothing is being converted or stored, and all pictures have come to their patients.
    bool IsIdle() const;
    void Stop() { m_worker.Stop(); }

private:
    struct Run;

    void Work(const std::shared_ptr<Run>& run, const std::stop_token& stop);

    mutable std::mutex m_mutex;
    std::vector<std::weak_ptr<TLoadAction>> m_pictures; // that are on their way to a patient
    TWorker<std::shared_ptr<Run>> m_worker{QStringLiteral("FileImport"),
        [this](std::shared_ptr<Run>& run, std::stop_token stop) { Work(run, stop); }};
};

// What the user reads of files that failed; empty without any.
QString ReportFailures(std::vector<FileImportFailure> failures);
// Shows that text to the user. Any thread, which doesn't wait for him.
void TellFailures(const std::vector<FileImportFailure>& failures);
