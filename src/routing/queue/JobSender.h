#pragma once

#include "routing/queue/Sender.h"

#include <chrono>
#include <stop_token>

// Sends the images of one job that was taken from the queue, and writes into its row what became of it.
class TJobSender
{
public:
    explicit TJobSender(TSendJob job);

    // After a stop the job waits as if it hadn't been tried. False when the node was lost. Raises nothing.
    bool Run(std::stop_token stop);

private:
    // What may help is another try.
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
    // What the station won't take, with its reason. Empty when it is nothing.
    QString TellRefused() const;
    // With a hint when the station may know the image under an earlier name.
    QString Explain(const QString& error, const JobImage& image) const;
    int CountSent() const { return m_sentBefore + int(m_sent.size()); } // in all tries
    // Both are false when the images were corrected.
    bool SaveProgress();
    bool IsInForce() const;
    // What the row says from now on, unless the images were corrected.
    std::function<bool()> Conclude(Result result, bool isStopped);

    TSendJob m_job;
    std::vector<int> m_ids;  // of the images that this try began with
    std::set<int> m_sent;    // of them
    std::set<int> m_leftOut; // of them: documents of an anonymous study
    int m_total = 0;         // images of the job
    int m_sentBefore = 0;
    QString m_error;
    QString m_refusal;     // what the station won't take at all
    int m_corrections = 0; // by this program, up to now
    bool m_isNodeLost = false;
    bool m_isOutOfReach = false; // the node, or the disk of the images
    std::chrono::steady_clock::time_point m_saved;
};
