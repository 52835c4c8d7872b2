#pragma once

#include "routing/queue/Sender.h"

#include <chrono>
#include <stop_token>

// Sends the images of one job that was taken from the queue, and writes into its row what became of it.
class TJobSender
{
public:
    explicit TJobSender(TSendJob job);

    // Answers false when the node was lost. After a stop the job waits as if it hadn't been tried. Raises
    // nothing.
    bool Run(std::stop_token stop);

private:
    // Only after TryAgain another try may help.
    enum class Result
    {
        Sent,
        Failed,
        TryAgain
    };

    Result Send(const std::stop_token& stop);
    Result SendImages(const JobImages& found, const std::stop_token& stop);
    void NoteProgress();
    void NoteRefused(const TSender& sender);
    // Names the images that the station refuses for good, with its reason. Empty when there are none.
    QString TellRefused() const;
    // Adds a hint when the station may know the image under an earlier name of the patient.
    QString Explain(const QString& error, const JobImage& image) const;
    int CountSent() const { return m_sentBefore + int(m_sent.size()); } // by all tries together
    // Both functions answer false when the images were corrected since the job was taken.
    bool SaveProgress();
    bool IsInForce() const;
    // Decides what the row says from now on. The function writes it, unless the images were corrected.
    std::function<bool()> Conclude(Result result, bool isStopped);

    TSendJob m_job;
    std::vector<int> m_ids;  // of the images that this try began with
    std::set<int> m_sent;    // those that the node has taken in this try
    std::set<int> m_leftOut; // documents of an anonymous study, which stay here
    int m_total = 0;         // images of the job
    int m_sentBefore = 0;
    QString m_error;
    QString m_refusal;     // for the user, when the job ends
    int m_corrections = 0; // CorrectedSendJobs at the last look
    bool m_isNodeLost = false;
    bool m_isOutOfReach = false; // the node or the disk of the images isn't there
    std::chrono::steady_clock::time_point m_saved;
};
