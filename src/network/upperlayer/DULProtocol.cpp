/*
 * Runs one association over a transport as a state machine, for the side that asks as well as for
 * the one that answers. Public calls and incoming PDUs both become events: Dispatch looks up the
 * transition for the current state, enters the next state and has Run carry out the action. An
 * incoming PDU passes through m_head and m_body, from which the actions fill m_parameters or the
 * list that GetPDV hands out. An association begins with RequestAssociation, or with
 * ReceiveRequest and then AcceptRequest or RejectRequest. Most failures come back as a Condition,
 * but an event that the state doesn't allow throws EAbort.
 */
#include "network/upperlayer/DULProtocol.h"

#include "network/upperlayer/ProtocolTrace.h"

using namespace std::chrono_literals;

namespace {

// Caps the wait for the answer to an association request: a timeout of 30 s is cut to 10 s, one of
// 5 s stays.
constexpr std::chrono::seconds kAnswerLimit = 10s;
constexpr std::chrono::seconds kCloseLimit = 2s;
constexpr std::chrono::seconds kFirstByteLimit = 5s; // a caller that says nothing keeps others out
constexpr std::uint32_t kMaxAssociate = 512 * 1024;  // 128 contexts with many long names
// For PDUs that carry neither data nor an association request or acceptance, such as a release or
// an abort.
constexpr std::uint32_t kMaxShort = 128;

constexpr std::uint8_t kServiceUser = 0;
constexpr std::uint8_t kServiceProvider = 2;
constexpr std::uint8_t kUnexpectedPDU = 2;

}

TDULProtocol::TDULProtocol(std::chrono::seconds timeout, std::stop_token stop)
    : m_timeout(timeout)
    , m_transport(timeout, std::move(stop))
{
}

// Sends no release or abort; a caller who wants an orderly end has to ask for it before.
TDULProtocol::~TDULProtocol()
{
    DropAssociation();
}

void TDULProtocol::SetOnTrace(std::function<void(const QString&, const QString&)> onTrace)
{
    m_onTrace = std::move(onTrace);
}

// Hands the condition back unchanged, so that callers can report and return in one statement. When
// the arguments don't fit the text, just the trace line is lost.
Condition TDULProtocol::Report(Condition condition, const ConditionArguments& arguments) const
{
    if (m_onTrace)
        if (const QString text = ConditionText(condition, arguments); !text.isEmpty())
            Trace({text});
    return condition;
}

void TDULProtocol::Trace(const QStringList& lines) const
{
    if (!m_onTrace)
        return;
    for (const QString& line : lines)
        m_onTrace(QStringLiteral("%1@%2:%3")
                      .arg(m_parameters.node.calledAETitle, m_parameters.node.host)
                      .arg(m_parameters.node.port),
            line);
}

Condition TDULProtocol::RequestAssociation()
{
    // Checked before the old association is dropped, so a bad value leaves that one as it was.
    // Both bounds are allowed.
    if (m_parameters.maximumPDU < TAssociateServiceParameters::kMinPDU
        || m_parameters.maximumPDU > TAssociateServiceParameters::kMaxPDU)
        return Report(
            Condition::IllegalParameter, {QStringLiteral("maxPDU"), QStringLiteral("RequestAssociation")});

    DropAssociation();
    m_isRequestor = true;
    Trace({TraceTitle(QStringLiteral("Requesting Association"))});
    if (!ConditionSucceeded(Dispatch(ProtocolEvent::AssociateRequest))) {
        // Dispatch had already entered the next state when connecting failed; this event tells the
        // state machine that there is no connection. The caller gets NotConnected whatever the
        // cause was.
        Dispatch(ProtocolEvent::ConnectionClosed);
        return Report(Condition::NotConnected);
    }
    Condition result = Dispatch(ProtocolEvent::Connected);
    if (ConditionSucceeded(result))
        result = ReadPDU(std::min(kAnswerLimit, m_timeout));
    // Only traced: the timer event isn't dispatched, and DropAssociation below resets the state.
    if (result == Condition::ReadTimeout)
        Report(Condition::StateMachineError, {int(m_state), int(ProtocolEvent::TimerExpired)});
    // Success alone isn't enough: when an unexpected PDU is answered with an abort, SendAbort
    // returns Normal once the abort is written.
    if (ConditionSucceeded(result) && !IsEstablished())
        result = Report(Condition::UnexpectedPDU);
    if (!ConditionSucceeded(result))
        DropAssociation();
    return result;
}

// Sends the request and reads a single PDU. DataArrived and PeerRequestedRelease count as
// successes too, so a caller has to compare with ReleaseConfirmed to know that the release is
// done.
Condition TDULProtocol::ReleaseAssociation()
{
    const Condition result = Dispatch(ProtocolEvent::ReleaseRequest);
    if (!ConditionSucceeded(result))
        return result;
    const Condition answer = ReadPDU(m_timeout);
    return answer == Condition::ReadTimeout ? Dispatch(ProtocolEvent::TimerExpired) : answer;
}

void TDULProtocol::AbortAssociation()
{
    // Dispatch throws where a state has no transition for the event. Asking first makes this call
    // do nothing there.
    if (FindTransition(m_state, ProtocolEvent::AbortRequest))
        Dispatch(ProtocolEvent::AbortRequest);
}

void TDULProtocol::DropAssociation()
{
    // Here the peer is expected to close the connection, and gets up to 2 s for it.
    if (m_state == ProtocolState::AwaitingClose)
        m_transport.WaitForClose(kCloseLimit);
    m_transport.Close();
    // Set directly instead of by an event, so that it works from every state. m_nextPDV can stay,
    // as GetPDV finds nothing in an empty list.
    m_state = ProtocolState::Idle;
    m_pdvs.clear();
}

Condition TDULProtocol::ReceiveRequest(qintptr socket, const QDeadlineTimer& limit)
{
    DropAssociation();
    m_isRequestor = false;
    if (!m_transport.Attach(socket))
        return Report(Condition::InitializationError, {QStringLiteral("ReceiveRequest")});
    m_transport.SetTimer(limit);
    Dispatch(ProtocolEvent::ConnectionReceived);
    // This limit holds for the head of the PDU only; ReadWholePDU reads the body with m_timeout.
    // With 30 s left the head gets 5 s, with 3 s left it gets 3 s.
    const Condition result = ReadPDU(std::min(limit, QDeadlineTimer(kFirstByteLimit)));
    m_transport.SetTimer(QDeadlineTimer::Forever);
    if (result == Condition::ReadTimeout)
        Dispatch(ProtocolEvent::TimerExpired);
    // A PDU other than a request may also be handled with success, but doesn't lead to this state.
    const bool isRequest = m_state == ProtocolState::AwaitingLocalResponse;
    return ConditionSucceeded(result) && !isRequest ? Report(Condition::UnexpectedPDU) : result;
}

// The answer is built from m_parameters as they are now, so they must be complete before this
// call.
Condition TDULProtocol::AcceptRequest()
{
    return Dispatch(ProtocolEvent::AcceptResponse);
}

Condition TDULProtocol::RejectRequest(const AssociationRejection& rejection)
{
    // The action AE8 takes the answer from here, as Dispatch passes on no rejection.
    m_parameters.rejection = rejection;
    return Dispatch(ProtocolEvent::RejectResponse);
}

Condition TDULProtocol::ConfirmRelease()
{
    return Dispatch(ProtocolEvent::ReleaseResponse);
}

Condition TDULProtocol::WritePDV(const PDV& pdv)
{
    return Dispatch(ProtocolEvent::SendData, &pdv);
}

Condition TDULProtocol::ReadPDU(const QDeadlineTimer& limit)
{
    const Condition result = ReadWholePDU(limit);
    // What a closed connection means depends on the state, so it becomes an event. Other read
    // failures go back to the caller without a change of state.
    if (result == Condition::ConnectionClosed)
        return Dispatch(ProtocolEvent::ConnectionClosed);
    return ConditionSucceeded(result) ? Dispatch(EventOf(m_head.type)) : result;
}

// Gives each PDV once, in order. They have to be fetched before the next ReadPDU, which empties
// the list.
std::optional<PDV> TDULProtocol::GetPDV()
{
    if (m_nextPDV >= m_pdvs.size())
        return {};
    return m_pdvs[m_nextPDV++];
}

Condition TDULProtocol::ReadWholePDU(const QDeadlineTimer& limit)
{
    m_pdvs.clear();
    std::array<char, PDUHead::kSize> head;
    if (const Condition result = m_transport.Read(head.data(), head.size(), limit);
        !ConditionSucceeded(result))
        return result;
    m_head = ParsePDUHead(head);

    std::uint32_t maximum = kMaxShort;
    switch (EventOf(m_head.type)) {
    case ProtocolEvent::InvalidReceived:
        return Report(Condition::UnrecognizedPDU, {m_head.type});
    case ProtocolEvent::DataReceived:
        maximum = m_parameters.maximumPDU;
        break;
    case ProtocolEvent::RequestReceived:
    case ProtocolEvent::AcceptReceived:
        maximum = kMaxAssociate;
        break;
    default:
        break;
    }
    // Checked before the buffer grows, so the peer's number can't claim memory at will: a release
    // request of 200 bytes fails against 128. The body stays unread, so the next read wouldn't
    // start at a PDU.
    if (m_head.length > maximum)
        return Report(
            Condition::IllegalPDULength, {int(m_head.length), int(maximum), QStringLiteral("readPDUHead")});

    m_body.resize(m_head.length);
    return m_transport.Read(m_body.data(), m_body.size(), m_timeout);
}

Condition TDULProtocol::Dispatch(ProtocolEvent event, const PDV* pdv)
{
    const std::optional<ProtocolTransition> transition = FindTransition(m_state, event);
    if (!transition) {
        const int state = int(m_state);
        Report(Condition::StateMachineError, {state, int(event)});
        throw EAbort(
            QStringLiteral("Finite State Machine Error!  State: %1  Event: %2").arg(state).arg(int(event)));
    }
    // Entered before the action runs, and kept if the action fails.
    m_state = transition->next;
    // When both sides ask for release at once, they go on in different states; the one for the
    // acceptor is chosen here.
    if (transition->action == ProtocolAction::AR8 && !m_isRequestor)
        m_state = ProtocolState::CollisionAcceptorPeer;
    try {
        return Run(transition->action, pdv);
    } catch (const EPDUException& fault) {
        // Parsers throw this for malformed PDUs; callers get an ordinary condition instead.
        return Report(fault.GetCondition(), fault.GetArguments());
    }
}

// Apart from ReleaseTimeout, the actions bear the names of the DICOM upper layer state tables. pdv
// is null except for the event SendData.
Condition TDULProtocol::Run(ProtocolAction action, const PDV* pdv)
{
    switch (action) {
    case ProtocolAction::AE1:
        return Connect();
    case ProtocolAction::AE2:
        return SendAssociate(MakeAssociateRequest(m_parameters));
    case ProtocolAction::AE3:
        return TakeAccept();
    case ProtocolAction::AE4:
        return TakeRejection();
    case ProtocolAction::AE6:
        return TakeRequest();
    case ProtocolAction::AE7:
        return SendAssociate(MakeAssociateAccept(m_parameters));
    case ProtocolAction::AE8: {
        const AssociationRejection& answer = m_parameters.rejection;
        return Send(BuildShortPDU(PDUType::AssociateReject, answer.result, answer.source, answer.reason),
            "sendAssociationRJTCP");
    }
    case ProtocolAction::DT1:
    case ProtocolAction::AR7:
        return WriteFragments(*pdv);
    case ProtocolAction::DT2:
        return TakeData();
    case ProtocolAction::AA1:
        return SendAbort(kServiceUser, 0);
    case ProtocolAction::AA7:
    case ProtocolAction::AA8:
        return SendAbort(kServiceProvider, kUnexpectedPDU);
    case ProtocolAction::AA2:
        m_transport.Close();
        return Condition::Normal;
    case ProtocolAction::AA3:
    case ProtocolAction::AA4:
        m_transport.Close();
        return Report(Condition::PeerAborted);
    case ProtocolAction::ReleaseTimeout:
        m_transport.Close();
        return Report(Condition::ReadTimeout);
    case ProtocolAction::AR1:
        return Send(BuildShortPDU(PDUType::ReleaseRequest), "sendReleaseRQTCP");
    case ProtocolAction::AR4:
    case ProtocolAction::AR9:
        return Send(BuildShortPDU(PDUType::ReleaseReply), "sendReleaseRPTCP");
    case ProtocolAction::AR2:
    case ProtocolAction::AR8:
        // Nothing is sent yet: the caller answers with ConfirmRelease.
        return Condition::PeerRequestedRelease;
    case ProtocolAction::AR3:
        m_transport.Close();
        return Condition::ReleaseConfirmed;
    case ProtocolAction::AR10:
        // The connection stays open, unlike in AR3, because after a release collision the peer
        // still waits for its own reply.
        return Condition::ReleaseConfirmed;
    case ProtocolAction::AR6:
        return Condition::DataArrived;
    case ProtocolAction::AE5:
    case ProtocolAction::AA5:
    case ProtocolAction::AA6:
    case ProtocolAction::AR5:
        break;
    }
    return Condition::Normal;
}

Condition TDULProtocol::Connect()
{
    if (m_parameters.node.host.isEmpty())
        return Report(Condition::IllegalServiceParameter, {QStringLiteral("calledPresentationAddress")});
    const Condition result = m_transport.Connect(m_parameters.node.host, m_parameters.node.port);
    if (result == Condition::UnknownHost)
        return Report(result, {m_parameters.node.host});
    return ConditionSucceeded(result) ? result : Report(result, {QStringLiteral("requestAssociationTCP")});
}

Condition TDULProtocol::SendAssociate(const AssociatePDU& pdu)
{
    const QByteArray bytes = BuildAssociate(pdu);
    if (IsTraced())
        Trace(DescribeAssociate(pdu));
    return Send(
        bytes, pdu.type == PDUType::AssociateRequest ? "sendAssociationRQTCP" : "sendAssociationACTCP");
}

Condition TDULProtocol::TakeAccept()
{
    const AssociatePDU pdu = ParseAssociate(PDUType::AssociateAccept, m_body);
    if (IsTraced())
        Trace(DescribeAssociate(pdu));
    TakeAssociateAccept(pdu, m_parameters);
    return Condition::Normal;
}

Condition TDULProtocol::TakeRejection()
{
    // The body is already in m_body, so it can be parsed after closing.
    m_transport.Close();
    if (m_head.type != std::uint8_t(PDUType::AssociateReject))
        return Report(Condition::UnexpectedPDU);
    m_parameters.rejection = ParseRejection(m_body);
    return Report(Condition::Rejected);
}

Condition TDULProtocol::TakeRequest()
{
    TakeAssociateRequest(ParseAssociate(PDUType::AssociateRequest, m_body), m_parameters);
    return Condition::Normal;
}

Condition TDULProtocol::TakeData()
{
    try {
        m_pdvs = IndexPDVs(m_body);
    } catch (const EPDUException& fault) {
        // Relies on the last argument of the fault being an int; std::get would throw otherwise.
        Trace({QStringLiteral("PDV Lengths don\u00B4t add up correctly: %1 pdvs.")
                   .arg(std::get<int>(fault.GetArguments().back())),
            QStringLiteral("In DT_2_IndicatePData.  This probably indicates a"),
            QStringLiteral("malformed P DATA PDU.\\n")});
        throw;
    }
    m_nextPDV = 0;
    return Condition::DataArrived;
}

Condition TDULProtocol::WriteFragments(const PDV& pdv)
{
    const qsizetype size = GetFragmentSize();
    qsizetype start = 0;
    // Runs at least once, so that an empty PDV is sent too. With a size of 16000, 40000 bytes go
    // out as 16000, 16000 and 8000, and only the third can be marked as last.
    do {
        PDV fragment = pdv;
        fragment.bytes = pdv.bytes.sliced(start, std::min(size, pdv.bytes.size() - start));
        start += fragment.bytes.size();
        fragment.isLast = pdv.isLast && start == pdv.bytes.size();
        // Commands still go out after a stop, so that the peer gets its last answer.
        const bool isEnded = pdv.isData && m_transport.IsStopped();
        // A stop between two fragments of a data set ends it here and is reported as a transport
        // error; fragments already written stay sent.
        if (isEnded || !ConditionSucceeded(m_transport.Write(BuildDataHead(fragment), fragment.bytes)))
            return Report(
                Condition::TransportError, {m_transport.GetError(), QStringLiteral("writeDataPDU")});
    } while (start < pdv.bytes.size());
    return Condition::Normal;
}

Condition TDULProtocol::Send(const QByteArray& pdu, const char* routine)
{
    if (ConditionSucceeded(m_transport.Write(pdu)))
        return Condition::Normal;
    return Report(Condition::TransportError, {m_transport.GetError(), QLatin1String(routine)});
}

Condition TDULProtocol::SendAbort(std::uint8_t source, std::uint8_t reason)
{
    return Send(BuildShortPDU(PDUType::Abort, 0, source, reason), "sendAbortTCP");
}
