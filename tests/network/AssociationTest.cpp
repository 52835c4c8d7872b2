/*
 * Drives TDIMSEServices as the calling side against a TFakePeer, which runs a function of the test
 * on a thread of its own and writes PDUs byte by byte as the test wants them. The tests look at
 * the condition or exception with which a call ends. Their usual order is Prepare,
 * RequestAssociation, then a command or data set on context 1. The services are declared after
 * their peer and so destroyed before it, which closes their connection before the peer's thread is
 * joined.
 */
#include "FakePeer.h"
#include "network/messages/DIMSEServices.h"
#include "network/messages/ServiceClasses.h"
#include "network/services/Echo.h"
#include "network/services/OpenAssociation.h"

#include <QBuffer>

#include <filesystem>

using namespace std::chrono_literals;

namespace {

const QString kImplicit = QLatin1String(syntax::ImplicitLittleEndian);

// Accepts all that is asked for, with this maximum.
void Accept(QTcpSocket& socket, std::uint32_t maximum = 16384)
{
    // ParseAssociate wants the bytes behind the head. The parsed request is then turned into the
    // answer by changing its type, so all its contexts go back with their ids.
    AssociatePDU pdu = ParseAssociate(PDUType::AssociateRequest, ReadPDU(socket).sliced(PDUHead::kSize));
    pdu.type = PDUType::AssociateAccept;
    pdu.maximumLength = maximum;
    // Only the syntax is chosen here; the result is already Accepted, which ParseAssociate gives
    // for a request whatever its result byte holds.
    for (PresentationContext& context : pdu.contexts)
        context.acceptedSyntax = context.proposedSyntaxes.first();
    SendPDU(socket, BuildAssociate(pdu));
}

void SendMessage(QTcpSocket& socket, std::uint8_t contextID, TDimseMessage& message)
{
    const QByteArray bytes = message.GetBytes();
    // Marked as a command and as the last piece, so the message must fit one PDU.
    const PDV pdv = {contextID, false, true, bytes};
    SendPDU(socket, BuildDataHead(pdv) + bytes);
}

void Prepare(TDIMSEServices& services, const DicomNode& node)
{
    services.Parameters().node = node;
    services.RequestServiceClass(kVerificationClass, {kImplicit});
}

// Counts the sockets open in the whole process, the peer's included, by links that read like
// "socket:[4711]". A descriptor that another thread closes between listing and reading gives an
// empty path through the error code instead of an exception.
int CountSockets()
{
    int count = 0;
    for (const auto& file : std::filesystem::directory_iterator("/proc/self/fd")) {
        std::error_code closed;
        count += std::filesystem::read_symlink(file.path(), closed).string().starts_with("socket:");
    }
    return count;
}

void SendEcho(TDIMSEServices& services)
{
    TDimseMessage request(CommandField::EchoRequest);
    // Context 1 is the one that Prepare has requested first. A failed assertion leaves only this
    // helper, and the calling test goes on.
    ASSERT_EQ(services.SendCommand(1, request), Condition::Normal);
}

}

TEST(Association, ADeafPeerEndsByTimeOrByAStop)
{
    // This peer neither reads nor answers, so only the limit of 1 second given to the services can
    // end the attempt. The 20 seconds merely bound the life of the peer's thread.
    const TFakePeer deaf([](QTcpSocket& socket) { socket.waitForDisconnected(20000); });
    TDIMSEServices services(1s);
    Prepare(services, deaf.Node());
    try {
        OpenAssociation(services);
        FAIL() << "as if it had answered";
    } catch (const EAbort& error) {
        EXPECT_TRUE(error.Message().contains("52250")) << error.Message().toStdString();
    }

    const TFakePeer other([](QTcpSocket& socket) { socket.waitForDisconnected(20000); });
    const QDeadlineTimer limit(2s);
    // The stop comes 50 ms after the start, and the join must follow well before the peer would
    // give up after 20 seconds. So an end within the 2 seconds is the work of the stop.
    std::jthread user(
        [&](const std::stop_token& stop) { EXPECT_THROW(EchoNode(other.Node(), stop), EAbort); });
    std::this_thread::sleep_for(50ms);
    user.request_stop();
    user.join();
    EXPECT_FALSE(limit.hasExpired());
}

TEST(Association, ARefusedConnectionAndARejectionSayWhy)
{
    // Listening and closing again yields a port on which nobody listens, so that the connection is
    // refused at once.
    QTcpServer closed;
    closed.listen(QHostAddress::LocalHost);
    const std::uint16_t port = closed.serverPort();
    closed.close();
    TDIMSEServices services;
    Prepare(services, {"TESTS", "PEER", "127.0.0.1", port});
    QStringList texts;
    services.SetOnTrace([&](const QString&, const QString& line) { texts += line; });
    EXPECT_EQ(services.RequestAssociation(), Condition::NotConnected);
    EXPECT_EQ(texts.mid(1), // behind the request
        QStringList({"TCP Initialization Error: requestAssociationTCP",
            "Peer aborted Association (or never connected)", "Failed to establish association"}));

    const TFakePeer peer([](QTcpSocket& socket) {
        ReadPDU(socket);
        // The last number is the reason, which must come back as rejection.reason.
        SendPDU(socket, BuildShortPDU(PDUType::AssociateReject, 1, 1, 7));
        socket.waitForDisconnected(5000);
    });
    // The same services ask a second time, so a failed connection must not spoil the next attempt.
    services.Parameters().node = peer.Node();
    EXPECT_EQ(services.RequestAssociation(), Condition::Rejected);
    EXPECT_EQ(services.Parameters().rejection.reason, 7);
}

// What a peer does after it has accepted, and how the wait for its answer ends.
TEST(Association, PeersThatBreakTheRulesEndTheCall)
{
    struct Case
    {
        const char* name;
        QByteArray bytes;
        Condition result;
    };
    // The lengths explain the broken pieces. A length of 5 leaves 4 bytes for the length of the
    // piece and 1 for its context, none for its flags. In 0000000a the 10 bytes are 4 of length, 2
    // of head and 4 of content, and the flags 03 say command and last, but ffffffff can't be
    // parsed as one. The flags 02 say last but not command, so it is data where a command is
    // awaited.
    const Case cases[] = {
        {"closes at once", "", Condition::PeerAborted},
        {"closes inside a head", QByteArray::fromHex("0400"), Condition::PeerAborted},
        {"closes inside a PDU",
            QByteArray::fromHex("040000000100"
                                "0000"),
            Condition::PeerAborted},
        {"aborts", BuildShortPDU(PDUType::Abort), Condition::PeerAborted},
        {"wants to release", BuildShortPDU(PDUType::ReleaseRequest), Condition::PeerRequestedRelease},
        {"sends a piece without room for its head",
            QByteArray::fromHex("0400"
                                "00000005"
                                "00000001"
                                "01"),
            Condition::ReadFailed},
        {"sends more than was allowed",
            QByteArray::fromHex("0400"
                                "7fffffff"),
            Condition::ReadFailed},
        {"sends an unknown PDU",
            QByteArray::fromHex("0900"
                                "00000000"),
            Condition::ReadFailed},
        {"sends a command that isn't one",
            QByteArray::fromHex("0400"
                                "0000000a"
                                "00000006"
                                "0103"
                                "ffffffff"),
            Condition::CommandParseFailed},
        {"sends data in place of a command",
            QByteArray::fromHex("0400"
                                "00000007"
                                "00000003"
                                "0102"
                                "00"),
            Condition::FragmentFailed},
    };
    const int socketCount = CountSockets();
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        const TFakePeer peer([&](QTcpSocket& socket) {
            Accept(socket);
            // Reading the echo first makes sure that the call is already under way. When the
            // function returns the peer hangs up, so a case with no bytes is a plain close.
            ReadPDU(socket);
            SendPDU(socket, c.bytes);
        });
        TDIMSEServices services(5s);
        Prepare(services, peer.Node());
        ASSERT_EQ(services.RequestAssociation(), Condition::Normal);
        // Shows that CountSockets does see open connections; otherwise the comparison after the
        // loop would prove nothing.
        EXPECT_GT(CountSockets(), socketCount);
        SendEcho(services);
        const auto answer = services.ReceiveCommand();
        EXPECT_EQ(answer.condition, c.result) << std::hex << int(answer.condition);
        EXPECT_EQ(answer.message, nullptr);
    }
    // Services and peers of all turns are destroyed by now, so a higher number would be a socket
    // left open.
    EXPECT_EQ(CountSockets(), socketCount);
}

TEST(Association, AnAnswerCanBeAwaitedInSteps)
{
    // Holds the answer back until the short wait below has run out, which makes the timeout
    // certain instead of a matter of speed.
    std::promise<void> mayAnswer;
    const TFakePeer peer([&](QTcpSocket& socket) {
        Accept(socket);
        ReadPDU(socket);
        mayAnswer.get_future().wait();
        SendMessage(socket, 1, *MakeResponse(TDimseMessage(CommandField::EchoRequest), 0));
        ReadPDU(socket);
        SendPDU(socket, BuildShortPDU(PDUType::ReleaseReply));
    });
    TDIMSEServices services;
    Prepare(services, peer.Node());
    ASSERT_EQ(services.RequestAssociation(), Condition::Normal);
    SendEcho(services);
    // Running out of time must leave the association usable: the next call fetches the answer to
    // the same echo, and the release still works.
    EXPECT_EQ(services.ReceiveCommand(20ms).condition, Condition::MessageTimeout);
    mayAnswer.set_value();
    const auto answer = services.ReceiveCommand(10s);
    ASSERT_TRUE(answer.message);
    EXPECT_EQ(answer.message->GetField(), ResponseTo(CommandField::EchoRequest));
    EXPECT_EQ(services.ReleaseAssociation(), Condition::ReleaseConfirmed);
}

// The data set arrives whole and in even pieces, whatever the peer announces as its longest PDU.
TEST(Association, PiecesFitThePeer)
{
    // With 16, a PDU has room for 10 bytes of data beside the 6 in front of a piece, so 1000 bytes
    // already make many PDUs. 65535 is odd and would tempt to an odd piece. 0 stands for no limit,
    // hence the exception in the check of the size. The large data set is longer than one piece
    // may be even without a limit.
    for (const std::uint32_t maximum : {16U, 65535U, 0U, 0xFFFFFFFFU}) {
        SCOPED_TRACE(maximum);
        QByteArray sent(maximum == 16 ? 1000 : 3'000'000, Qt::Uninitialized);
        // The values run 0, 31, 62 and so on and pass through all 256 before they repeat, so lost
        // or shifted bytes show.
        for (qsizetype i = 0; i < sent.size(); ++i)
            sent[i] = char(i * 31);
        std::promise<QByteArray> received;
        const TFakePeer peer([&](QTcpSocket& socket) {
            Accept(socket, maximum);
            QByteArray all;
            for (bool isLast = false; !isLast;) {
                const QByteArray pdu = ReadPDU(socket);
                // An early end of the connection still reaches set_value, so the test fails on the
                // comparison and doesn't wait for ever.
                if (pdu.isEmpty())
                    break;
                EXPECT_TRUE(maximum == 0 || pdu.size() - PDUHead::kSize <= maximum);
                for (const PDV& pdv : IndexPDVs(QByteArrayView(pdu).sliced(PDUHead::kSize))) {
                    EXPECT_EQ(pdv.bytes.size() % 2, 0);
                    all += pdv.bytes;
                    isLast = pdv.isLast;
                }
            }
            received.set_value(all);
        });
        TDIMSEServices services;
        Prepare(services, peer.Node());
        ASSERT_EQ(services.RequestAssociation(), Condition::Normal);
        QBuffer stream(&sent);
        stream.open(QIODevice::ReadOnly);
        EXPECT_EQ(services.SendDataSet(1, stream), Condition::Normal);
        // Waits for the peer's thread. A plain comparison keeps millions of bytes out of the
        // message of a failure.
        EXPECT_TRUE(received.get_future().get() == sent);
    }
}

TEST(Association, ThereAreNoMoreThan128Contexts)
{
    TDIMSEServices services;
    // The ids are the odd numbers that fit a byte: the first is 1, the 128th is 1 + 2 * 127 = 255,
    // and another would need 257. Asking for the same class again still takes a new context.
    for (int i = 0; i < 128; ++i)
        ASSERT_EQ(services.RequestServiceClass("1.2.3", {kImplicit}), Condition::ServiceNormal);
    EXPECT_EQ(services.Parameters().requested.back().id, 255);
    EXPECT_EQ(services.RequestServiceClass("1.2.3", {kImplicit}), Condition::ContextError);
}
