// The studies of another DICOM node.
#pragma once

#include "browser/sources/DicomSource.h"

class TDicomQRSource : public TDicomSource
{
public:
    // The node sends images to the calling title: this workstation, as the node knows it.
    explicit TDicomQRSource(const DicomNode& node);

    QString GetNode() const override { return m_node.calledAETitle; }
    std::optional<DicomNode> GetAddress() const override { return m_node; }
    FindResult Find(
        const FindRequest& request, const std::function<void(FoundRow)>& add, std::stop_token stop) override;
    // Returns when the node has sent all. The images come by way of the receiver.
    void Move(const MoveRequest& request, const std::function<void(const MoveCounts&)>& notify,
        std::stop_token stop) override;

private:
    FindResult FindPatientsOfStudies(
        FindRequest request, const std::function<void(FoundRow)>& add, const std::stop_token& stop);
    std::vector<MoveRequest> FindStudies(const MoveRequest& patient, const std::stop_token& stop);
    void MoveNamed(const MoveRequest& request, const std::function<void(const MoveCounts&)>& notify,
        const std::stop_token& stop) const;

    const DicomNode m_node;
};
