// Searches what another node stores (C-FIND), and has it sent from there (C-MOVE).
#pragma once

#include "network/DicomNode.h"
#include "network/upperlayer/AssociateParameters.h"

#include <functional>
#include <memory>
#include <stop_token>

class TDataset;

// Nodes find their studies by their patients, or by themselves.
enum class QueryModel
{
    PatientRoot,
    StudyRoot
};

// How many images of a retrieve are still to come, and what became of the others.
struct MoveCounts
{
    int remaining = 0;
    int completed = 0;
    int failed = 0;
    int warning = 0;

    int GetTotal() const { return remaining + completed + failed + warning; }
    bool operator==(const MoveCounts&) const = default;
    MoveCounts operator+(const MoveCounts& other) const
    {
        return {remaining + other.remaining, completed + other.completed, failed + other.failed,
            warning + other.warning};
    }
};

// Both functions below wait, so call them in a thread of their own; a stop ends them at once. What goes wrong
// raises EAbort with a text for the user.

// The request is made when it is known whose program answers.
using MakeRequest = std::function<std::unique_ptr<TDataset>(const DicomImplementation& peer)>;
void FindOnNode(const DicomNode& node, QueryModel model, const MakeRequest& makeRequest,
    const std::function<void(const TDataset& answer)>& onAnswer, std::stop_token stop = {});

// The node sends the images to the title that calls it. Raises too when some of them weren't sent, or
// none was there.
void MoveFromNode(const DicomNode& node, QueryModel model, TDataset& identifiers,
    const std::function<void(const MoveCounts&)>& notify, std::stop_token stop = {});
