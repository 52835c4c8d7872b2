/*
 * Puts control packets of 16 bytes around a message that is too long for one packet, and
 * recognises them by their length, their size field and both "MAGC" marks.
 */
#include "frame/link/PipeFraming.h"

#include <QtEndian>

namespace {

constexpr int kControlSize = 16; // its own size, "MAGC", the code, "MAGC"

QByteArray ControlPacket(const char* code)
{
    QByteArray packet(4, '\0');
    qToLittleEndian<quint32>(kControlSize, packet.data());
    return packet + "MAGC" + code + "MAGC";
}

}

PipePacket PipePacketKind(const QByteArray& packet)
{
    if (packet.size() != kControlSize || qFromLittleEndian<quint32>(packet.constData()) != kControlSize
        || packet.mid(4, 4) != "MAGC" || packet.mid(12, 4) != "MAGC")
        return PipePacket::Data;
    const QByteArray code = packet.mid(8, 4);
    return code == "STMB" ? PipePacket::Start : code == "ETMB" ? PipePacket::End : PipePacket::Other;
}

QList<QByteArray> CutForPipe(const QByteArray& message)
{
    // An empty message becomes one empty packet, not an empty list.
    if (message.size() <= kLargestPipeMessage)
        return {message};
    QList<QByteArray> packets{ControlPacket("STMB")};
    // A message of 65,535 bytes gives four packets: start, 65,534 bytes, 1 byte, end.
    for (qsizetype start = 0; start < message.size(); start += kLargestPipeMessage)
        packets << message.mid(start, kLargestPipeMessage);
    packets << ControlPacket("ETMB");
    return packets;
}
