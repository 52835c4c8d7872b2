// The messages of the DICOM upper layer (PDUs) as bytes, without sockets.
#pragma once

#include "network/upperlayer/AssociateParameters.h"
#include "network/upperlayer/Condition.h"
#include "platform/Exception.h"

#include <array>
#include <optional>

enum class PDUType : std::uint8_t
{
    AssociateRequest = 1,
    AssociateAccept = 2,
    AssociateReject = 3,
    Data = 4,
    ReleaseRequest = 5,
    ReleaseReply = 6,
    Abort = 7
};

// Raised for a received PDU that breaks the rules, and for one that can't be built by them.
class EPDUException : public Exception
{
public:
    explicit EPDUException(Condition condition, ConditionArguments arguments = {});

    Condition GetCondition() const { return m_condition; }
    const ConditionArguments& GetArguments() const { return m_arguments; }

private:
    Condition m_condition;
    ConditionArguments m_arguments;
};

struct PDUHead
{
    static constexpr int kSize = 6;

    std::uint8_t type = 0;
    std::uint32_t length = 0; // the length of what follows
};
PDUHead ParsePDUHead(const std::array<char, PDUHead::kSize>& bytes);

struct RoleSelection
{
    QString abstractSyntax;
    bool scu = false;
    bool scp = false;
};

// A request for an association, or its acceptance.
struct AssociatePDU
{
    PDUType type = PDUType::AssociateRequest;
    std::uint16_t protocolVersion = 1;
    QString calledAETitle;
    QString callingAETitle;
    QString applicationContext;
    std::vector<PresentationContext> contexts; // an accepted one has its syntax in acceptedSyntax
    std::uint32_t maximumLength = 0;
    DicomImplementation implementation;
    std::vector<RoleSelection> roles;
};

AssociatePDU MakeAssociateRequest(const TAssociateServiceParameters& parameters);
AssociatePDU MakeAssociateAccept(const TAssociateServiceParameters& parameters);
// Raises EPDUException for titles and UIDs of a wrong length.
QByteArray BuildAssociate(const AssociatePDU& pdu);
// The body is what follows the head. Raises EPDUException for a length that leads outside.
AssociatePDU ParseAssociate(PDUType type, QByteArrayView body);

// These put the peer's answer, or its request, into the parameters.
void TakeAssociateAccept(const AssociatePDU& pdu, TAssociateServiceParameters& parameters);
void TakeAssociateRequest(const AssociatePDU& pdu, TAssociateServiceParameters& parameters);

// Builds a rejection, a release or an abort.
QByteArray BuildShortPDU(
    PDUType type, std::uint8_t result = 0, std::uint8_t source = 0, std::uint8_t reason = 0);
AssociationRejection ParseRejection(QByteArrayView body);

// A piece of a command or a data set.
struct PDV
{
    std::uint8_t contextID = 0;
    bool isData = false; // else it belongs to a command
    bool isLast = false;
    QByteArrayView bytes;
};

// The bytes that stand before the only piece of a PDU.
QByteArray BuildDataHead(const PDV& pdv);
// The pieces in a PDU, which must stay as long as they are used. Raises EPDUException when their lengths
// don't add up; its last argument is the number of those before the fault.
std::vector<PDV> IndexPDVs(QByteArrayView body);
// How long a piece may be for a peer that takes PDUs of this length: even, and at most 1 MB.
std::uint32_t FragmentSize(std::uint32_t peerMaximumPDU);
