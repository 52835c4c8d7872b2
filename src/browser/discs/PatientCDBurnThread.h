#pragma once

#include "browser/discs/PatientDisc.h"
#include "platform/Worker.h"

#include <QObject>

// Writes discs one after the other while the user goes on working, and tells him how each of them ended. Main
// thread.
class TPatientCDBurnThread : public QObject
{
    Q_OBJECT
public:
    // The only object of the program.
    static TPatientCDBurnThread& Instance();

    struct Job
    {
        PatientDisc disc;
        DiscSettings settings;
        QString status = {}; // as the user reads it
        std::stop_source stop = {};
    };
    using Jobs = std::vector<std::shared_ptr<Job>>;

    void Start(PatientDisc disc, const DiscSettings& settings);
    const Jobs& GetJobs() const { return m_jobs; } // that wait or are being written
    void Cancel(Job& job);

    // Asks the user whether the program may end while discs are being written. If so, Stop gives up what
    // isn't written.
    bool MayEnd() const;
    void Stop();

Q_SIGNALS:
    void Changed();

private:
    void Write(const std::shared_ptr<Job>& job);
    void Burn(const std::shared_ptr<Job>& job, const QString& name);
    void ShowStatus(const std::shared_ptr<Job>& job, const QString& status);

    Jobs m_jobs;
    std::unique_ptr<TWorker<std::shared_ptr<Job>>> m_worker;
};
