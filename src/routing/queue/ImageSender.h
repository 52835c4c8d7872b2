#pragma once

#include "network/DicomNode.h"
#include "routing/queue/JobImages.h"
#include "routing/queue/OutgoingCopy.h"

#include <stop_token>

// Sends images as they were chosen to be sent: as stored, compressed, or anonymous. Images that the node
// doesn't take so are sent uncompressed.
class TImageSender
{
public:
    // The key is that of the anonymizer; none unless the protocol wants one.
    TImageSender(const DicomNode& node, const JobProtocol& protocol, const QString& anonymizerKey);

    // Told of each image that the node has confirmed, in the calling thread.
    std::function<void(const JobImage& image)> onSent;

    // One that can't be sent doesn't keep the others back. Ends early when the node is lost, and after a
    // stop.
    void Send(std::span<const JobImage> images, const std::stop_token& stop);

    const QString& GetError() const { return m_error; } // the first one
    // An image can't be read or prepared: another try won't help.
    bool IsHopeless() const { return m_isHopeless; }
    bool IsNodeLost() const { return m_isNodeLost; }

private:
    // Both answer the images that the node wants in another transfer syntax.
    std::vector<JobImage> SendAs(
        const OutgoingForm& form, std::span<const JobImage> images, const std::stop_token& stop);
    std::vector<JobImage> SendPart(
        const OutgoingForm& form, std::span<const JobImage> images, const std::stop_token& stop);
    void NoteError(const QString& text);

    const DicomNode m_node;
    OutgoingForm m_form;
    QString m_error;
    bool m_hasFailed = false; // an image, for another reason than its transfer syntax
    bool m_isHopeless = false;
    bool m_isNodeLost = false;
};
