// What the print server of the operating system is asked.
#pragma once

#include "frame/link/PrintServerConnection.h"
#include "print/paper/PaperSetup.h"

#include <QDateTime>
#include <QStringList>

#include <memory>
#include <stop_token>
#include <vector>

struct _ipp_s;

// The printers that can be chosen.
struct PaperPrinters
{
    QStringList names;
    QString usual; // the system's default, or the first
};

// A job in the queue of a printer, as the list of jobs shows it.
struct TJOBINFO
{
    int id = 0;
    QString document;
    QString statusText; // what the printer says of it
    QString status;     // "PENDING", "PRINTING", "DONE" or "FAILURE"
    QString priority;   // "LOW", "MED" or "HIGH"
    int totalPages = 0; // known of our own jobs only
    QDateTime submitted;

    bool operator==(const TJOBINFO&) const = default;
};

// A connection to the print server. Its functions wait for an answer, so the main thread doesn't call them; a
// stop ends the waiting. They raise when no answer comes, and when the server refuses.
class TPrintServer
{
public:
    explicit TPrintServer(const std::stop_token& stop = {});

    PaperPrinters GetPrinters();
    // The set-up has the paper and the margins that the server has for the printer.
    TPaperSetup GetUsualSetup(const QString& printer);

    // Answers the number of the job.
    int Print(const QString& pdfFile, const QString& title, int pages, const TPaperSetup& setup);

    std::vector<TJOBINFO> GetJobs(const QString& printer); // those that aren't finished
    void CancelJob(int id);
    void SetJobPriority(int id, const QString& priority);

private:
    // Sends a request and gives its answer.
    std::shared_ptr<_ipp_s> Ask(_ipp_s* request, const QString& purpose);
    [[noreturn]] void RaiseError(const QString& purpose) const;

    TPrintServerConnection m_connection;
};
