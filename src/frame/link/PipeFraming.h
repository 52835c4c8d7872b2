// How messages are cut for the pipe, and how their parts are told apart.
#pragma once

#include <QByteArray>
#include <QList>

inline constexpr int kLargestPipeMessage = 65534;

enum class PipePacket
{
    Data,
    Start, // of a message in parts
    End,
    Other // a control packet without meaning for the workstation
};

// A packet that looks like a control packet is taken as one: the peer does the same.
PipePacket PipePacketKind(const QByteArray& packet);

QList<QByteArray> CutForPipe(const QByteArray& message);
