// What two nodes agree on when they open an association.
#pragma once

#include "network/DicomNode.h"

#include <QStringList>

#include <vector>

// Who sends requests of a service: the side that opens the association (SCU), the other one, or both.
enum class ContextRole : std::uint8_t
{
    Default = 0, // the same as SCU, but the role isn't proposed
    SCU = 1,
    SCP = 2,
    Both = 3
};

enum class ContextResult : std::uint8_t
{
    Accepted = 0,
    UserRejected = 1,
    NoReason = 2,
    UnknownAbstractSyntax = 3,
    UnknownTransferSyntaxes = 4
};

// One service in one encoding. Messages name it by its ID.
struct PresentationContext
{
    std::uint8_t id = 0; // odd
    ContextResult result = ContextResult::Accepted;
    QString abstractSyntax;            // the SOP class
    QStringList proposedSyntaxes = {}; // transfer syntaxes, in order of preference
    QString acceptedSyntax = {};
    ContextRole proposedRole = ContextRole::Default;
    ContextRole acceptedRole = ContextRole::Default;
};

// Why an association was rejected: the numbers of the standard.
struct AssociationRejection
{
    std::uint8_t result = 0; // 1 for good, 2 for now
    std::uint8_t source = 0; // 1 the program, 2 and 3 its layers below
    std::uint8_t reason = 0;
};

// Who made the program of one side.
struct DicomImplementation
{
    QString classUID;
    QString versionName;
};
extern const DicomImplementation kOwnImplementation;

struct TAssociateServiceParameters
{
    static constexpr std::uint32_t kNoLimit = 0x100000; // the most that a peer without limit is sent at once
    static constexpr std::uint32_t kMinPDU = 4096;
    static constexpr std::uint32_t kMaxPDU = 131072;

    DicomNode node = {QStringLiteral("Calling AP Title"), QStringLiteral("Called AP Title"),
        QStringLiteral("localhost"), 104};
    QString applicationContext = QStringLiteral("1.2.840.10008.3.1.1.1");
    std::uint32_t maximumPDU = 65536; // the longest that this side takes
    std::vector<PresentationContext> requested;
    DicomImplementation implementation = kOwnImplementation;

    // Known after the peer has answered.
    std::vector<PresentationContext> accepted;
    QString respondingAETitle;
    std::uint32_t peerMaximumPDU = 0;
    DicomImplementation peerImplementation;
    AssociationRejection rejection;

    const PresentationContext* GetAcceptedContextByID(std::uint8_t id) const; // null when there is none
    const PresentationContext* FindAcceptedContext(const QString& abstractSyntax) const;
};
