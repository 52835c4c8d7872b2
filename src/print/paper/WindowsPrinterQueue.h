#pragma once

#include "print/paper/PrintServer.h"

#include <functional>
#include <thread>

// The jobs that wait at a printer of the operating system. They are asked for again and again in a thread of
// their own, in which commands run, too.
class TWindowsPrinterQueue
{
public:
    // Called in the main thread after the first look at the queue, and whenever something has changed.
    using ChangeEvent = std::function<void()>;

    TWindowsPrinterQueue(const QString& printer, ChangeEvent onChange,
        std::chrono::milliseconds interval = std::chrono::seconds(1));
    ~TWindowsPrinterQueue();
    TWindowsPrinterQueue(const TWindowsPrinterQueue&) = delete;
    TWindowsPrinterQueue& operator=(const TWindowsPrinterQueue&) = delete;

    const QString& GetPrinter() const;
    std::vector<TJOBINFO> GetJobs() const;

    // What the server refuses goes to the log.
    void CancelJob(int id);
    void SetJobPriority(int id, const QString& priority);

private:
    struct Watch;
    std::shared_ptr<Watch> m_watch;
    std::jthread m_thread;
};
