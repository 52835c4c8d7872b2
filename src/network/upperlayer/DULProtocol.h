// One DICOM association at a time, from its opening to its end.
#pragma once

#include "network/upperlayer/Pdu.h"
#include "network/upperlayer/StateMachine.h"
#include "network/upperlayer/Transport.h"

#include <functional>

// Used by one thread, which waits in its calls. Every call answers how it ended; only an event that the
// protocol doesn't allow raises EAbort.
class TDULProtocol
{
public:
    static constexpr std::chrono::seconds kDefaultTimeout{180};

    // The time-out is that of a release, and of a silence inside a PDU. A stop ends every call soon.
    explicit TDULProtocol(std::chrono::seconds timeout = kDefaultTimeout, std::stop_token stop = {});
    ~TDULProtocol();
    TDULProtocol(const TDULProtocol&) = delete;
    TDULProtocol& operator=(const TDULProtocol&) = delete;

    // What this side asks for, and what both sides have agreed on.
    TAssociateServiceParameters& Parameters() { return m_parameters; }
    const TAssociateServiceParameters& Parameters() const { return m_parameters; }

    // The function gets a readable transcript of all that is sent and received, and of what goes wrong, in
    // the thread of the call.
    void SetOnTrace(std::function<void(const QString& association, const QString& line)> onTrace);

    // Opens an association by the parameters. Normal when the peer has accepted, ReadTimeout when it has
    // taken the connection but doesn't answer.
    Condition RequestAssociation();
    // Answers ReleaseConfirmed when the association has ended well.
    Condition ReleaseAssociation();
    void AbortAssociation();
    // Closes the connection, whatever its state.
    void DropAssociation();
    bool IsEstablished() const { return m_state == ProtocolState::Established; }

    // These open an association that the peer asks for. ReceiveRequest takes a connection over and reads the
    // request into the parameters. Each requested context must have its result before the request is
    // accepted.
    Condition ReceiveRequest(qintptr socket, const QDeadlineTimer& limit);
    Condition AcceptRequest();
    Condition RejectRequest(const AssociationRejection& rejection);
    Condition ConfirmRelease();
    QString GetPeerAddress() const { return m_transport.GetPeerAddress(); }

protected:
    // Writes the piece in as many PDUs as the peer's maximum asks for. Only the last one is marked as the
    // last, if the piece is.
    Condition WritePDV(const PDV& pdv);
    // Takes the next PDU: DataArrived, PeerRequestedRelease, PeerAborted... or ReadTimeout after the limit.
    Condition ReadPDU(const QDeadlineTimer& limit);
    // The next piece of the last PDU, valid until another one is read; nothing when all were handed out.
    std::optional<PDV> GetPDV();
    std::chrono::seconds GetTimeout() const { return m_timeout; }
    std::uint32_t GetFragmentSize() const { return FragmentSize(m_parameters.peerMaximumPDU); }

    // Puts the condition into the transcript, and answers it.
    Condition Report(Condition condition, const ConditionArguments& arguments = {}) const;
    bool IsTraced() const { return m_onTrace != nullptr; }
    void Trace(const QStringList& lines) const;

private:
    Condition Dispatch(ProtocolEvent event, const PDV* pdv = nullptr);
    Condition Run(ProtocolAction action, const PDV* pdv);

    Condition Connect();
    Condition SendAssociate(const AssociatePDU& pdu);
    Condition TakeAccept();
    Condition TakeRejection();
    Condition TakeRequest();
    Condition TakeData();
    Condition WriteFragments(const PDV& pdv);
    Condition Send(const QByteArray& pdu, const char* routine);
    Condition SendAbort(std::uint8_t source, std::uint8_t reason);

    Condition ReadWholePDU(const QDeadlineTimer& limit);

    TAssociateServiceParameters m_parameters;
    const std::chrono::seconds m_timeout;
    TTransport m_transport;
    ProtocolState m_state = ProtocolState::Idle;
    bool m_isRequestor = true;

    PDUHead m_head; // of the last PDU read
    QByteArray m_body;
    std::vector<PDV> m_pdvs;
    std::size_t m_nextPDV = 0;

    std::function<void(const QString&, const QString&)> m_onTrace;
};
