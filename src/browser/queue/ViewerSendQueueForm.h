#pragma once

#include "browser/queue/JobWindow.h"
#include "browser/sources/SourceThreads.h"
#include "routing/queue/JobQueue.h"

#include <QTimer>

#include <map>

// Shows this workstation's jobs in the database in use, as they are being sent. The database is read and
// changed in threads: a server that is away holds nobody up.
class TViewerSendQueueForm : public TJobWindow
{
    Q_OBJECT
public:
    TViewerSendQueueForm();

protected:
    bool event(QEvent* event) override;
    void showEvent(QShowEvent* event) override;

private:
    struct Answer
    {
        QString database;
        std::map<int, TSendJob> jobs; // those that wait
        JobListRows waiting;
        JobListRows finished;
        int last = 0; // the highest id
        QString fault;
    };

    static Answer Read(const QString& database, const KnownJobs& known);
    void Refresh();
    void Show(Answer& answer);
    // Does it with each selected job, in a thread.
    void ChangeSelected(bool (*change)(const TSendJob& job));

    std::map<int, TSendJob> m_jobs; // those that wait, by their ids
    QString m_database;             // the database of these jobs
    int m_last = 0;                 // the highest id that is shown
    bool m_isReading = false;
    bool m_isOpening = false;
    QTimer m_timer;
    TSourceThreads m_threads; // stands last, so that its threads end first
};
