// Folders of images go into the image database, or to another station.
#pragma once

#include "import/DirectoryScan.h"
#include "platform/Worker.h"

#include <QElapsedTimer>
#include <QStringList>

// What a job tells of itself.
struct DirectoryJobState
{
    bool isRunning = false;
    QStringList lines{}; // for the log, since the state was asked for the last time
    QString file{};      // being worked on
    QString speed{};
    int done = 0;
    int count = 0;                                      // of files; 0 while nobody knows
    std::shared_ptr<const DirectoryScanResult> found{}; // by the last scan; null while it runs
};

struct DirectoryScanRequest
{
    QString folder;
    DirectoryScanOptions options{};
    QString maskText{};          // as the user reads it
    bool needsDiskSpace = false; // for a copy of all files
};

// One scan, import or transfer at a time, in a thread of its own. Its owner asks for the state now and then.
class TDirectoryJob
{
public:
    ~TDirectoryJob() { Stop(); }

    void Scan(const DirectoryScanRequest& request);
    // Both take the files of the last scan of the folder. Compressed files of old installations are expanded
    // when told so.
    void Import(const QString& folder, bool expandsFiles);
    void Send(const QString& folder, const QString& station);

    void Cancel();
    void Stop();
    DirectoryJobState TakeState();

    // Log lines also go to DirImport.log.
    void SetWritesLog(bool writes) { m_writesLog = writes; }

private:
    using Work = std::function<void(const std::stop_token&)>;
    struct Job
    {
        Work work;
        std::stop_token stop;
    };

    void Start(Work work);
    void Run(const Job& job);
    template <class Change> void Update(Change change)
    {
        const std::lock_guard lock(m_mutex);
        change(m_state);
    }

    // With the state locked: no other job has been asked for since.
    bool IsLatest(const std::stop_token& job) const { return job == m_stop.get_token(); }
    std::shared_ptr<const DirectoryScanResult> GetFound();
    void AddLine(const QString& line);
    void Log(const QString& text);
    void LogRule(char character);
    void LogTime(const QElapsedTimer& clock, std::int64_t bytes);

    void ScanFolder(const DirectoryScanRequest& request, const std::stop_token& stop);
    // Answers how many bytes were read.
    std::int64_t ImportFiles(
        const DirectoryScanResult& found, bool expandsFiles, const std::stop_token& stop);
    void SendFiles(const DirectoryScanResult& found, const QString& station, const std::stop_token& stop);

    std::mutex m_mutex; // guards the state, and which job is the latest
    DirectoryJobState m_state;
    std::stop_source m_stop;
    std::atomic<bool> m_writesLog = false;
    TWorker<Job> m_worker{QStringLiteral("DirectoryImport"), [this](Job& job, std::stop_token) { Run(job); }};
};

// "1.50 KB"
QString FormatSize(std::int64_t bytes);
