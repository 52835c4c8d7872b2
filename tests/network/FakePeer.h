// A node at the other end of a connection that does what a test wants.
#pragma once

#include "network/upperlayer/Pdu.h"

#include <QTcpServer>
#include <QTcpSocket>

#include <future>
#include <thread>

// Reads one PDU and gives its bytes; empty when the connection ends first.
inline QByteArray ReadPDU(QTcpSocket& socket)
{
    const auto wait = [&](qint64 size) {
        while (socket.bytesAvailable() < size)
            if (!socket.waitForReadyRead(10000))
                return false;
        return true;
    };
    if (!wait(PDUHead::kSize))
        return {};
    std::array<char, PDUHead::kSize> head;
    socket.peek(head.data(), head.size());
    const qint64 size = PDUHead::kSize + ParsePDUHead(head).length;
    return wait(size) ? socket.read(size) : QByteArray();
}

inline void SendPDU(QTcpSocket& socket, const QByteArray& pdu)
{
    socket.write(pdu);
    while (socket.bytesToWrite() > 0 && socket.waitForBytesWritten(10000)) { }
}

// Serves one connection and hangs up when the function returns.
class TFakePeer
{
public:
    explicit TFakePeer(std::function<void(QTcpSocket&)> behave)
    {
        std::promise<std::uint16_t> port;
        std::future<std::uint16_t> opened = port.get_future();
        m_thread = std::jthread([behave = std::move(behave), port = std::move(port)]() mutable {
            QTcpServer server;
            server.listen(QHostAddress::LocalHost);
            port.set_value(server.serverPort());
            if (!server.waitForNewConnection(10000))
                return;
            QTcpSocket& socket = *server.nextPendingConnection();
            behave(socket);
        });
        m_node = {QStringLiteral("TESTS"), QStringLiteral("PEER"), QStringLiteral("127.0.0.1"), opened.get()};
    }
    const DicomNode& Node() const { return m_node; }

private:
    DicomNode m_node;
    std::jthread m_thread;
};
