// The protocol machine of the DICOM upper layer as a table: what is done at an event, and what comes next.
#pragma once

#include <cstdint>
#include <optional>

enum class ProtocolState : std::uint8_t
{
    Idle = 1,
    AwaitingRequest = 2,       // connected by the other side
    AwaitingLocalResponse = 3, // the request is here, this side hasn't answered
    AwaitingConnection = 4,
    AwaitingResponse = 5,
    Established = 6,
    AwaitingRelease = 7,
    AwaitingLocalRelease = 8,
    CollisionRequestorLocal = 9, // both sides have asked for release: this one and the next three
    CollisionAcceptorPeer = 10,
    CollisionRequestorPeer = 11,
    CollisionAcceptorLocal = 12,
    AwaitingClose = 13
};

// The events stand in the order of the standard's tables.
enum class ProtocolEvent : std::uint8_t
{
    AssociateRequest,
    Connected,
    AcceptReceived,
    RejectReceived,
    ConnectionReceived,
    RequestReceived,
    AcceptResponse,
    RejectResponse,
    SendData,
    DataReceived,
    ReleaseRequest,
    ReleaseRequestReceived,
    ReleaseReplyReceived,
    ReleaseResponse,
    AbortRequest,
    AbortReceived,
    ConnectionClosed,
    TimerExpired,
    InvalidReceived
};

// The actions have their names in the standard. ReleaseTimeout is our own.
// clang-format off
enum class ProtocolAction : std::uint8_t
{
    AE1, AE2, AE3, AE4, AE5, AE6, AE7, AE8,
    DT1, DT2,
    AA1, AA2, AA3, AA4, AA5, AA6, AA7, AA8,
    AR1, AR2, AR3, AR4, AR5, AR6, AR7, AR8, AR9, AR10,
    ReleaseTimeout
};
// clang-format on

struct ProtocolTransition
{
    ProtocolAction action;
    ProtocolState next;
};

// Nothing when the event can't happen in this state. A release collision goes on as the requestor's.
std::optional<ProtocolTransition> FindTransition(ProtocolState state, ProtocolEvent event);

// What a received PDU of this type is to the machine.
ProtocolEvent EventOf(std::uint8_t pduType);
