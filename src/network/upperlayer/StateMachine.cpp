/*
 * Looks up what an association does next, without keeping any state itself. EventOf turns the type
 * number of a received PDU into an event. FindTransition takes such an event, or one that arises
 * on this side, together with the present state and searches the table for the row that covers
 * both. The caller gets action and next state, and has to carry out the one and remember the
 * other.
 */
#include "network/upperlayer/StateMachine.h"

#include <algorithm>

namespace {

using enum ProtocolEvent;
using enum ProtocolAction;

// Both ends belong to the range: {AcceptReceived, 6, 12, AA8, 13} holds from Established to
// CollisionAcceptorLocal. Rows of the same event must not overlap, since the search takes the
// first that fits.
struct Row
{
    ProtocolEvent event;
    std::uint8_t first; // the row is for the states from first to last
    std::uint8_t last;
    ProtocolAction action;
    // Becomes a ProtocolState by a plain cast, so it has to be one of that enum's numbers, 1 to
    // 13.
    std::uint8_t next;
};

// clang-format off
constexpr Row kTransitions[] = {
    {AssociateRequest,       1,  1, AE1,  4},
    {Connected,              4,  4, AE2,  5},

    {AcceptReceived,         2,  2, AA1, 13},
    {AcceptReceived,         3,  3, AA8, 13},
    {AcceptReceived,         5,  5, AE3,  6},
    {AcceptReceived,         6, 12, AA8, 13},
    {AcceptReceived,        13, 13, AA6, 13},

    {RejectReceived,         2,  2, AA1, 13},
    {RejectReceived,         3,  3, AA8, 13},
    {RejectReceived,         5,  5, AE4,  1},
    {RejectReceived,         6, 12, AA8, 13},
    {RejectReceived,        13, 13, AA6, 13},

    {ConnectionReceived,     1,  1, AE5,  2},

    {RequestReceived,        2,  2, AE6,  3},
    {RequestReceived,        3,  3, AA8, 13},
    {RequestReceived,        5,  5, AE4,  1},
    {RequestReceived,        6, 12, AA8, 13},
    {RequestReceived,       13, 13, AA7, 13},

    {AcceptResponse,         3,  3, AE7,  6},
    {RejectResponse,         3,  3, AE8, 13},

    {SendData,               6,  6, DT1,  6},
    {SendData,               8,  8, AR7,  8},

    {DataReceived,           2,  2, AA1, 13},
    {DataReceived,           3,  3, AA8, 13},
    {DataReceived,           5,  5, AA8, 13},
    {DataReceived,           6,  6, DT2,  6},
    {DataReceived,           7,  7, AR6,  7},
    {DataReceived,           8, 12, AA8, 13},
    {DataReceived,          13, 13, AA6, 13},

    {ReleaseRequest,         6,  6, AR1,  7},

    {ReleaseRequestReceived, 2,  2, AA1, 13},
    {ReleaseRequestReceived, 3,  3, AA8, 13},
    {ReleaseRequestReceived, 5,  5, AA8, 13},
    {ReleaseRequestReceived, 6,  6, AR2,  8},
    {ReleaseRequestReceived, 7,  7, AR8,  9},
    {ReleaseRequestReceived, 8, 12, AA8, 13},
    {ReleaseRequestReceived,13, 13, AA6, 13},

    {ReleaseReplyReceived,   2,  2, AA1, 13},
    {ReleaseReplyReceived,   3,  3, AA8, 13},
    {ReleaseReplyReceived,   5,  6, AA8, 13},
    {ReleaseReplyReceived,   7,  7, AR3,  1},
    {ReleaseReplyReceived,   8,  9, AA8, 13},
    {ReleaseReplyReceived,  10, 10, AR10,12},
    {ReleaseReplyReceived,  11, 11, AR3,  1},
    {ReleaseReplyReceived,  12, 12, AA8, 13},
    {ReleaseReplyReceived,  13, 13, AA6, 13},

    {ReleaseResponse,        8,  8, AR4, 13},
    {ReleaseResponse,        9,  9, AR9, 11},
    {ReleaseResponse,       12, 12, AR4, 13},

    {AbortRequest,           3,  3, AA1, 13},
    {AbortRequest,           4,  4, AA2,  1},
    {AbortRequest,           5, 12, AA1, 13},

    {AbortReceived,          2,  2, AA2,  1},
    {AbortReceived,          3,  3, AA3,  1},
    {AbortReceived,          5, 12, AA3,  1},
    {AbortReceived,         13, 13, AA2,  1},

    {ConnectionClosed,       2,  2, AA5,  1},
    {ConnectionClosed,       3, 12, AA4,  1},
    {ConnectionClosed,      13, 13, AR5,  1},

    {TimerExpired,           2,  2, AA2,  1},
    {TimerExpired,           7,  7, ReleaseTimeout, 1},
    {TimerExpired,          13, 13, AA2,  1},

    {InvalidReceived,        2,  2, AA1, 13},
    {InvalidReceived,        3,  3, AA8, 13},
    {InvalidReceived,        5, 12, AA8, 13},
    {InvalidReceived,       13, 13, AA7, 13},
};
// clang-format on

}

// DataReceived in Established passes over the rows for states 2, 3 and 5, meets the one for 6 with
// DT2 and stays in Established. SendData in AwaitingRelease, state 7, fits neither the row for 6
// nor that for 8, so the answer is empty.
std::optional<ProtocolTransition> FindTransition(ProtocolState state, ProtocolEvent event)
{
    const auto* row = std::ranges::find_if(kTransitions, [&](const Row& candidate) {
        return candidate.event == event && candidate.first <= std::uint8_t(state)
            && std::uint8_t(state) <= candidate.last;
    });
    if (row == std::end(kTransitions))
        return {};
    return ProtocolTransition{row->action, ProtocolState(row->next)};
}

ProtocolEvent EventOf(std::uint8_t pduType)
{
    // In the order of the PDU type numbers 1 to 7, which isn't that of ProtocolEvent: type 4 takes
    // index 3, DataReceived.
    constexpr ProtocolEvent kEvents[] = {RequestReceived, AcceptReceived, RejectReceived, DataReceived,
        ReleaseRequestReceived, ReleaseReplyReceived, AbortReceived};
    // Type 0 and those from 8 on become InvalidReceived, which has rows of its own in the table.
    // Without the test for 1, type 0 would read before the array.
    return pduType >= 1 && pduType <= std::size(kEvents) ? kEvents[pduType - 1] : InvalidReceived;
}
