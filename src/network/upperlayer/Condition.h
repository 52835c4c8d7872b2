// How operations of the network layers end, and the texts for the log.
#pragma once

#include <QString>

#include <variant>
#include <vector>

// The last digit tells success (1) from failure. There are more codes than are named here: ConditionText
// knows those that have a text.
enum class Condition : std::uint16_t
{
    Normal = 0x1011,
    InitializationError = 0x1062,
    UnexpectedPDU = 0x10B2,
    UnknownHost = 0x10D2,
    TransportError = 0x10F2,
    UnrecognizedPDU = 0x1112,
    PeerAborted = 0x1132,
    IllegalServiceParameter = 0x1172,
    NotConnected = 0x1182,
    Rejected = 0x11A2,
    ReleaseConfirmed = 0x11D1,
    PeerRequestedRelease = 0x11E1, // a success that brings no data, as is ReleaseConfirmed
    DataArrived = 0x11F1,
    ReadTimeout = 0x1205,
    ConnectionClosed = 0x1212,
    IllFormedPDU = 0x1222,
    StateMachineError = 0x1234,
    IllegalParameter = 0x1292,
    IllegalPDULength = 0x12B4,
    UnsupportedProtocol = 0x12D2,
    IllegalTransferSyntaxCount = 0x12E2,

    ServiceNormal = 0x8011,
    ReadFailed = 0x8062,
    FragmentFailed = 0x8072,
    ObjectTooLarge = 0x8082,
    UnexpectedContext = 0x8092,
    UnexpectedPDVType = 0x80A2,
    SendFailed = 0x80C2,
    ContextError = 0x8112,
    CommandParseFailed = 0x8122,
    UnsupportedCommand = 0x8132,
    MessageTimeout = 0x8263,
};

constexpr bool ConditionSucceeded(Condition condition)
{
    return (std::uint16_t(condition) & 0xF) == 1;
}

// What a text speaks of: a number or a word.
using ConditionArguments = std::vector<std::variant<int, QString>>;

// Empty for a condition without a text, and when arguments are missing.
QString ConditionText(Condition condition, const ConditionArguments& arguments = {});
