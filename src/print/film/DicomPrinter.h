#pragma once

#include "interfaces/PatientIdentity.h"
#include "print/film/PrintJobFile.h"
#include "print/parameters/PrintParam.h"
#include "print/parameters/PrinterStatus.h"

#include <QDeadlineTimer>
#include <QSet>

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <thread>

class TPrintAssociation;

// A film job in the queue of its printer. Any thread may use it.
class TPrintJob
{
public:
    explicit TPrintJob(const QString& fileName);

    const QString& GetFileName() const { return m_fileName; }
    int GetPageCount() const { return m_pageCount; } // with all copies
    const QString& GetPriority() const { return m_priority; }
    const QStringList& GetStudies() const { return m_studies; } // empty in jobs of former versions
    PrintJobRecord GetRecord() const;
    bool HasImages() const; // without them it can't be sent again

    // Changes the job when it is in one of these states, and tells whether it was.
    bool Change(
        std::initializer_list<PrintJobState> from, const std::function<void(PrintJobRecord&)>& change);
    // Does nothing while it may still be printed.
    void RemoveImages();
    // Takes over what another program has changed in the file.
    void Reload();

private:
    const QString m_fileName;
    int m_pageCount = 0;
    QString m_priority;
    QStringList m_studies;
    mutable std::mutex m_mutex;
    PrintJobRecord m_record;
    bool m_hasImages = false;
};
using PrintJobPtr = std::shared_ptr<TPrintJob>;

inline constexpr QLatin1String kSpoolFolder("SPOOLER/"); // has a folder for each printer

struct PrinterPauses
{
    std::chrono::milliseconds reconnect = std::chrono::seconds(7);
    std::chrono::milliseconds status = std::chrono::seconds(15);   // between two questions for the status
    std::chrono::milliseconds finished = std::chrono::seconds(10); // how long done jobs stay in the list
};

// A film printer with its queue, and the thread that works it off. Of several programs that share the data
// folder one prints; the others add jobs and see how they get on. Everything may be asked from any thread.
class TDicomPrinter
{
public:
    using TraceEvent = std::function<void(const QString& printer, const QString& line)>;

    explicit TDicomPrinter(TPrintParam params);
    ~TDicomPrinter();
    TDicomPrinter(const TDicomPrinter&) = delete;
    TDicomPrinter& operator=(const TDicomPrinter&) = delete;

    const QString& GetName() const { return m_name; }
    TPrintParam GetParams() const;
    void SetParams(TPrintParam params); // keeps the name

    void Start(TraceEvent onTrace = {}, const PrinterPauses& pauses = {});
    void Stop(); // returns soon, also while a film is being sent
    // Ends the thread, and deletes all jobs.
    void RemoveQueue();

    PrinterStatus GetStatus() const;
    std::vector<PrintJobPtr> GetJobs() const; // the newest first
    // Another program prints here: jobs can't be changed.
    bool IsQueueElsewhere() const { return m_isElsewhere; }

    // Both raise when another program has deleted the printer.
    std::unique_ptr<TFilmSessionWriter> NewJob() const;
    void SubmitJob(std::unique_ptr<TFilmSessionWriter> job);

    // Lists the jobs of the folder. A started printer does so by itself.
    void FindJobs();
    // Deletes the listed jobs, and tells the user of those that wait.
    void DropJobs();

    // Each does nothing when the job has got too far for it meanwhile.
    void Cancel(TPrintJob& job);
    void Resend(TPrintJob& job);
    void Delete(const PrintJobPtr& job);

    // To be called when these studies of a patient have got another name or ID: films that show them have the
    // former ones in their pictures. Those that wait fail, and none can be sent again.
    void GiveUpFilmsOf(const PatientIdentity& former, const QStringList& studies);

private:
    void Run(const std::stop_token& stop);
    void TakeOver();
    std::vector<PrintJobPtr> CompareWithFolder();
    void RemoveFinished();
    void RemoveImages(TPrintJob& job);
    void Work(const std::stop_token& stop);
    TPrintParam FindParams();
    bool HasJobs(std::initializer_list<PrintJobState> states) const;
    static PrintJobPtr TakeNext(const std::vector<PrintJobPtr>& jobs); // the newest first
    void Send(TPrintJob& job, const std::stop_token& stop);
    void FollowJobs();
    void ReportFailure(const TPrintJob& job) const;
    void ReportLoss(const TPrintJob& job) const;
    bool IsDeleted() const;
    void Disconnect(const QString& reason);
    void SetStatus(const PrinterStatus& status);
    // Answers whether news came: a film, or another address.
    bool Pause(const std::stop_token& stop, std::chrono::milliseconds time);
    void Wake();

    const QString m_name;
    const QString m_folder;
    TraceEvent m_onTrace;
    PrinterPauses m_pauses;

    std::mutex m_files; // held while the folder is compared with the queue
    QSet<QString> m_damaged;

    mutable std::mutex m_mutex; // guards what follows
    TPrintParam m_params;
    PrinterStatus m_status;
    std::vector<PrintJobPtr> m_jobs;
    std::condition_variable_any m_wake;
    bool m_hasNews = false;
    std::atomic<bool> m_isElsewhere = false;
    std::atomic<bool> m_hasQueue = false; // until it is true another program may change the jobs

    // Only the thread uses what follows.
    std::unique_ptr<TPrintAssociation> m_association;
    std::tuple<QString, QString, int> m_address; // AE title, host, port
    QDeadlineTimer m_statusDue;
    QDeadlineTimer m_farewell; // until films at the former address are given up
    std::map<PrintJobPtr, QDeadlineTimer> m_finished;

    std::jthread m_thread;
};
