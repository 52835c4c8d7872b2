#pragma once

#include "network/DicomNode.h"
#include "routing/queue/OutgoingCopy.h"
#include "routing/queue/Sender.h"

// Sends images to a DICOM node as they were chosen to be sent: as stored, compressed, or anonymous. Images
// that the node doesn't take so are sent uncompressed.
class TImageSender : public TSender
{
public:
    // The key is that of the anonymizer; none unless the protocol wants one.
    TImageSender(const DicomNode& node, const JobProtocol& protocol, const QString& anonymizerKey);

    void Send(std::span<const JobImage> images, const std::stop_token& stop) override;

private:
    // Both functions answer the images that the node only takes in another transfer syntax.
    std::vector<JobImage> SendAs(
        const OutgoingForm& form, std::span<const JobImage> images, const std::stop_token& stop);
    std::vector<JobImage> SendPart(
        const OutgoingForm& form, std::span<const JobImage> images, const std::stop_token& stop);

    const DicomNode m_node;
    const OutgoingForm m_form;
    bool m_hasFailed = false; // some image, for another reason than its transfer syntax
};
