/*
 * Tests the pipe client against a hand-written server on a local socket that keeps packet borders.
 * The peer sends and receives raw packets, so the tests see how a long message is split between a
 * start and an end packet and how the client puts one together. The peer has to listen before the
 * client connects and accepts afterwards; messages and disconnects are collected through the
 * client's signals. A last test covers the parsing of service messages.
 */
#include "frame/link/PipeCom.h"
#include "frame/link/PipeException.h"
#include "platform/LocalSockets.h"
#include "support/WaitFor.h"

#include <QFile>
#include <QSocketNotifier>

#include <gtest/gtest.h>

#include <cstring>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace {

// The other end: speaks raw pipe messages, so that the framing itself is seen.
class Peer
{
public:
    explicit Peer(const char* name)
        : m_path(QFile::encodeName(SocketFolder() + '/' + name))
        , m_listener(::socket(AF_UNIX, SOCK_SEQPACKET, 0))
    {
        sockaddr_un address = {};
        address.sun_family = AF_UNIX;
        std::memcpy(address.sun_path, m_path.constData(), m_path.size());
        ::unlink(m_path.constData());
        EXPECT_EQ(::bind(m_listener, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
        EXPECT_EQ(::listen(m_listener, 1), 0);
    }
    ~Peer()
    {
        Close();
        ::close(m_listener);
        ::unlink(m_path.constData());
    }
    void Accept() { m_socket = ::accept(m_listener, nullptr, nullptr); }
    // Leaves -1 behind, so that the destructor after an earlier Close does not close a number that
    // may be in use again.
    void Close() { ::close(std::exchange(m_socket, -1)); }
    void Send(const QByteArray& message)
    {
        EXPECT_EQ(::send(m_socket, message.constData(), message.size(), MSG_NOSIGNAL), message.size());
    }
    // Polls without blocking, so that WaitFor can go on between two tries. Each recv takes one
    // whole packet, and a size of 0 counts as an empty message, not as a failure.
    QByteArray Receive()
    {
        QByteArray message(100000, '\0');
        ssize_t size = -1;
        EXPECT_TRUE(WaitFor([&] {
            size = ::recv(m_socket, message.data(), message.size(), MSG_DONTWAIT);
            return size >= 0;
        }));
        return message.left(size);
    }

private:
    QByteArray m_path;
    int m_listener;
    int m_socket = -1;
};

QByteArray Control(const char* code)
{
    // The length is given because the zero bytes would otherwise end the text early. With a code
    // of four letters the packet has 16 bytes.
    return QByteArray("\x10\0\0\0MAGC", 8) + code + "MAGC";
}

struct PipeTest : testing::Test
{
    PipeTest()
    {
        client.SetPipeName("test-" + QString::number(::getpid()));
        QObject::connect(&client, &TPipeClient::Received, [this](QIODevice& m) { received << m.readAll(); });
        QObject::connect(&client, &TPipeClient::Disconnected, [this] { ++disconnected; });
    }
    // Declared before the client, so it is already listening when a test connects. The process id
    // keeps test programs that run side by side apart.
    Peer peer{qPrintable("test-" + QString::number(::getpid()))};
    TPipeClient client;
    QList<QByteArray> received;
    int disconnected = 0;
};

}

TEST_F(PipeTest, MessagesOfEverySizeKeepTheFraming)
{
    ASSERT_TRUE(client.Connect());
    peer.Accept();

    const struct
    {
        int size;
        // 65534 bytes still go out as one packet. One byte more makes a start, parts of 65534 and
        // 1, and an end; 131068 is exactly two full parts, with no empty one after them.
        QList<int> parts; // between start and end packet; empty: sent as it is
    } cases[] = {{0, {}}, {1, {}}, {65534, {}}, {65535, {65534, 1}}, {131068, {65534, 65534}}};

    for (const auto& c : cases) {
        QByteArray payload(c.size, 'x');
        // Changing bytes make a lost or swapped part show, which equal ones would not.
        for (int i = 0; i < c.size; ++i)
            payload[i] = static_cast<char>(i * 7);

        ASSERT_TRUE(client.Write(payload));
        QList<QByteArray> packets;
        for (int i = 0; i < (c.parts.isEmpty() ? 1 : c.parts.size() + 2); ++i)
            packets << peer.Receive();
        if (!c.parts.isEmpty()) {
            EXPECT_EQ(packets.takeFirst(), Control("STMB"));
            EXPECT_EQ(packets.takeLast(), Control("ETMB"));
            for (int i = 0; i < c.parts.size(); ++i)
                EXPECT_EQ(packets[i].size(), c.parts[i]);
        }
        EXPECT_EQ(packets.join(), payload) << c.size;

        // Now the other way round: the peer sends the same packets, and the client has to report
        // them as one message.
        received.clear();
        for (const QByteArray& packet :
            c.parts.isEmpty() ? packets : QList{Control("STMB")} + packets + QList{Control("ETMB")})
            peer.Send(packet);
        EXPECT_TRUE(WaitFor([&] { return !received.isEmpty(); })) << c.size;
        EXPECT_EQ(received, QList{payload}) << c.size;
    }
    EXPECT_EQ(disconnected, 0);
}

TEST_F(PipeTest, StrayControlPacketsLoseOnlyTheirOwnMessage)
{
    ASSERT_TRUE(client.Connect());
    peer.Accept();
    peer.Send(Control("ETMB")); // ends nothing
    peer.Send(Control("STMB"));
    peer.Send("lost");
    peer.Send(Control("STMB")); // begins anew
    peer.Send("kept");
    peer.Send(Control("ETMB"));
    peer.Send(Control("STMB"));
    peer.Send("lost");
    // An unknown code ends the message begun before it, whose part is dropped. "alone" then counts
    // as a message of its own, not as a further part.
    peer.Send(Control("ABCD"));
    peer.Send("alone");
    EXPECT_TRUE(WaitFor([&] { return received.size() == 2; }));
    EXPECT_EQ(received, (QList<QByteArray>{"kept", "alone"}));
}

TEST_F(PipeTest, ThePeerMayDisappearAndComeBack)
{
    EXPECT_FALSE(client.Write("nobody there"));
    ASSERT_TRUE(client.Connect());
    // The name cannot be changed while the link is up.
    EXPECT_THROW(client.SetPipeName("other"), EPipeException);
    peer.Accept();
    peer.Close();
    EXPECT_TRUE(WaitFor([&] { return disconnected == 1; }));
    EXPECT_FALSE(client.Connected());
    EXPECT_FALSE(client.Write("gone"));

    ASSERT_TRUE(client.Connect());
    peer.Accept();
    // Ending the link from within its own event is allowed.
    QObject::connect(&client, &TPipeClient::Received, &client, &TPipeClient::Disconnect);
    peer.Send("back");
    EXPECT_TRUE(WaitFor([&] { return disconnected == 2; }));
    EXPECT_EQ(received, QList<QByteArray>{"back"});
}

TEST(ServiceMessage, CommandAndDataArePartedAtTheFirstBrackets)
{
    // The text in the first brackets becomes the command in capitals. The J in later brackets is
    // added to the command and also stays in the data, there without its brackets.
    const ServiceMessage message = ParseServiceMessage("<NewImageReceived>12\rDoe^<J>\r1.2");
    EXPECT_EQ(message.command, "NEWIMAGERECEIVEDJ");
    EXPECT_EQ(message.data, "12\rDoe^J\r1.2");
}
