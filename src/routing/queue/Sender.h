#pragma once

#include "routing/queue/JobImages.h"

#include <span>
#include <stop_token>

// Sends the images of a job, and knows what became of them.
class TSender
{
public:
    virtual ~TSender() = default;

    // Asked before images leave, as they may have been corrected since the sending began. After a "no", which
    // also stops the sending, nothing more leaves.
    std::function<bool()> mayLeave = [] { return true; };

    // Told which images have arrived together, in the thread that sends.
    std::function<void(std::span<const JobImage> images)> onSent;

    // An image that can't be sent doesn't keep the others back. Ends early when the station is lost, and
    // after a stop.
    virtual void Send(std::span<const JobImage> images, const std::stop_token& stop) = 0;

    const QString& GetError() const { return m_error; } // the first one; a refusal for good is none
    // How many images can't be read or prepared: another try won't help them.
    int CountHopeless() const { return m_hopeless; }
    // What the station will never take, and what it said of the first one.
    const std::vector<JobImage>& GetRefused() const { return m_refused; }
    const QString& GetRefusal() const { return m_refusal; }
    // Documents that stay here, since they can't be anonymous. No other try sends them.
    const std::vector<JobImage>& GetLeftOut() const { return m_leftOut; }
    bool IsNodeLost() const { return m_isNodeLost; }

protected:
    // Raises EAbort when the file holds another image: the files of all databases have the same names, so
    // that one of another patient may lie there.
    static void CheckIdentity(const JobImage& image);

    // Notes the exception that is being handled: the image can't be sent.
    void NoteFailure(const JobImage& image);
    void NoteError(const QString& text);

    QString m_error;
    int m_hopeless = 0;
    std::vector<JobImage> m_refused;
    QString m_refusal;
    std::vector<JobImage> m_leftOut;
    bool m_isNodeLost = false;
};
