#pragma once

#include "browser/queue/JobWindow.h"
#include "browser/sources/SourceThreads.h"
#include "routing/queue/SendJob.h"

#include <map>

class TStoreImages;

// Sends lists of files that no queue can hold: those of discs and of databases that can't be written to. At
// most four at a time, and as long as the program runs.
class TJobListForm : public TJobWindow
{
    Q_OBJECT
public:
    static constexpr int kMostThreads = 4;
    static constexpr int kMostDone = 50;

    TJobListForm();

    // Shows the window and sends the list when its turn comes: the most urgent first, then the oldest. Raises
    // Exception outside the main thread.
    void AddJob(std::unique_ptr<TStoreImages> images, const JobProtocol& protocol = {},
        const QString& anonymizerKey = {});
    // Asks the user, when the program is about to end, about lists that are on their way.
    bool MayEnd() const;

private:
    struct Job
    {
        std::shared_ptr<TStoreImages> images;
        JobProtocol protocol;
        QString anonymizerKey = {};
        JobStatus status = JobStatus::Pending;
        QString message = {};
    };

    // Sends the list with that id; for 0, the waiting one whose turn it is.
    void StartNextJob(int id = 0);
    int FindNextJob() const;
    void Send(int id);
    void End(int id, bool isSent, const QString& message);
    void ShowJob(int id);
    void Remove(const std::function<bool(int id)>& condition);

    void SendSelected();
    void DeleteSelected();
    void DeleteFailed();
    void ResumeFailed();
    std::vector<int> GetIdleSelected() const; // without those that are being sent

    std::map<int, Job> m_jobs; // not sent yet, by their numbers
    int m_lastNumber = 0;
    int m_running = 0;
    TSourceThreads m_threads; // stands last, so that its threads end first
};
