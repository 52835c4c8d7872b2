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
    QString usual; // the first when the system names none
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

// A connection to the server. Everything waits for an answer, and raises when none comes or the server
// refuses: so no work for the main thread. A stop ends the waiting.
class TPrintServer
{
public:
    explicit TPrintServer(const std::stop_token& stop = {});

    PaperPrinters GetPrinters();
    // With the paper and the margins that the server has for it.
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
