// Images go over loopback: one of 2 GB to a node that drops it and to the storage receiver, and many slices.

#include "network/messages/DIMSEServices.h"
#include "network/services/StorageReceiver.h"
#include "network/services/StoreImages.h"

#include <QCoreApplication>
#include <QTcpServer>
#include <QTemporaryDir>

#include <benchmark/benchmark.h>

#include <future>
#include <thread>

#include <netinet/in.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

// Written as it is into the 32-bit length field of the pixel element, hence the type. It has to
// stay even, as DICOM demands of lengths, and below 0xFFFFFFFF, which would mean an undefined
// length.
constexpr quint32 kPixelSize = 2'000'000'000;

// The pixels are a hole in the file, read once: the disk doesn't count.
QString WriteLargeImage(const QString& folder)
{
    const QString path = folder + QStringLiteral("/large.dcm");
    TDicomObject object;
    object.SetTransferSyntax(QLatin1String(syntax::ExplicitLittleEndian));
    object.Data().SetString(tag::SOPClassUID, QStringLiteral("1.2.840.10008.5.1.4.1.1.2"));
    object.Data().SetString(tag::SOPInstanceUID, QStringLiteral("1.2.3"));
    // The object is saved without pixels, and their element is appended by hand. That gives a
    // valid file because elements stand in ascending order of their tags and (7FE0,0010) comes
    // after the two set above.
    object.SaveToFile(path);
    QFile file(path);
    if (!file.open(QIODevice::Append))
        qFatal("The image can't be written.");
    // Tag (7FE0,0010) in little endian, the VR and two reserved bytes; the length follows in the
    // next write. The size 8 must be given: without it QByteArray would stop at the first zero,
    // after three bytes.
    file.write(QByteArray("\xE0\x7F\x10\x00OW\0\0", 8));
    file.write(reinterpret_cast<const char*>(&kPixelSize), sizeof kPixelSize);
    // Growing the file writes no data: the new range reads as zeros.
    file.resize(file.size() + kPixelSize);
    file.close();
    if (!file.open(QIODevice::ReadOnly | QIODevice::Unbuffered))
        qFatal("The image can't be read.");
    QByteArray block(1 << 20, Qt::Uninitialized);
    // Reads through to the end so that the system has the file in its cache. read() returns 0 at
    // the end and -1 on an error, and both stop the loop.
    while (file.read(block.data(), block.size()) > 0) { }
    return path;
}

// Linux gives ru_maxrss in KB, so this is in MB. It is the highest value since the process began
// and never falls.
double PeakMemory()
{
    rusage usage = {};
    getrusage(RUSAGE_SELF, &usage);
    return double(usage.ru_maxrss) / 1024;
}

void Send(benchmark::State& state, const QString& file, int port)
{
    TStoreImages images;
    images.node = {
        QStringLiteral("BENCH"), QStringLiteral("PEER"), QStringLiteral("127.0.0.1"), std::uint16_t(port)};
    images.AddFile(file);
    // Taken after the file was written, so the counter shows only how far sending raises the peak.
    // Memory that fits below the earlier peak doesn't show, and the receiving side counts too,
    // since it runs in this process.
    const double before = PeakMemory();
    for (auto _ : state)
        images.SendAll();
    state.SetBytesProcessed(state.iterations() * std::int64_t(kPixelSize));
    state.counters["extra MB"] = PeakMemory() - before;
}

// Takes one image and answers for it.
void Drop(std::promise<int> port)
{
    QTcpServer server;
    server.listen(QHostAddress::LocalHost);
    // Only now can the port be told: listen() was called without one, so the system chose it. The
    // sender waits for this value and therefore can't connect too early.
    port.set_value(server.serverPort());
    server.waitForNewConnection(-1);
    QTcpSocket* socket = server.nextPendingConnection();
    TDIMSEServices services;
    // The services get a descriptor of their own, because the QTcpSocket closes its own when the
    // server is destroyed. No event loop runs in this thread, so the QTcpSocket doesn't read any
    // bytes away from them.
    services.ReceiveRequest(dup(int(socket->socketDescriptor())), QDeadlineTimer::Forever);
    // Every proposed context is accepted with its first syntax, before AcceptRequest sends the
    // answer. Each must propose at least one, as first() needs an element.
    for (PresentationContext& context : services.Parameters().requested)
        context.acceptedSyntax = context.proposedSyntaxes.first();
    services.AcceptRequest();
    const auto request = services.ReceiveAnyCommand();
    services.ReceiveDataSet(request.contextID, [](QByteArrayView) { return true; });
    services.SendCommand(request.contextID, *MakeResponse(*request.message, 0));
    // What comes after the one image is read but gets no response of its own, only the
    // confirmation of a release. So the node serves a single association with a single image, and
    // its benchmark runs one iteration.
    services.ReceiveAnyCommand();
    services.ConfirmRelease();
}

void SendToNodeThatDrops(benchmark::State& state)
{
    const QTemporaryDir folder;
    const QString file = WriteLargeImage(folder.path());
    std::promise<int> port;
    std::future<int> opened = port.get_future();
    // The thread is joined when the function is left, before the folder is removed. Drop waits for
    // a connection without a time limit, so Send has to reach it.
    const std::jthread node(Drop, std::move(port));
    Send(state, file, opened.get());
}
// Real time, because the CPU time of the main thread would leave out what the node does in its
// own.
BENCHMARK(SendToNodeThatDrops)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1);

// Writes what comes into the folder, and drops it then.
class TDroppingReceiver
{
public:
    explicit TDroppingReceiver(const QString& folder)
    {
        ReceiverSettings settings;
        settings.port = ReceiverSettings::kAnyFreePort;
        settings.maxDiskUsage = 100;
        settings.temporaryFolder = folder;
        m_receiver.Start(settings);
    }
    int GetPort() const { return m_receiver.GetPort(); }

private:
    // The handler is in place before the constructor's body calls Start, as members are
    // initialized first.
    TStorageReceiver m_receiver{[](const ReceivedImage&) { return StoreStatus::Success; }};
};

void SendToReceiver(benchmark::State& state)
{
    const QTemporaryDir folder;
    const QString file = WriteLargeImage(folder.path());
    // Declared after the folder, so the receiver is gone before the folder it writes to is
    // deleted.
    const TDroppingReceiver receiver(folder.path());
    Send(state, file, receiver.GetPort());
}
BENCHMARK(SendToReceiver)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1);

// Passes on what two nodes say to each other, and writes as most nodes do: the head of a message first, and
// the rest as soon as that is acknowledged.
class TWriterInPieces
{
public:
    // When the constructor returns, the port is already listening: a caller can connect even if
    // the thread hasn't reached accept() yet. One connection is served, and somebody has to make
    // it, since the destructor joins a thread that waits in accept().
    explicit TWriterInPieces(int port)
    {
        // Port 0 lets the system choose; getsockname() then reads the chosen port back into the
        // same structure.
        sockaddr_in address = LoopbackAddress(0);
        socklen_t size = sizeof address;
        const int server = ::socket(AF_INET, SOCK_STREAM, 0);
        if (::bind(server, reinterpret_cast<const sockaddr*>(&address), size) != 0 || ::listen(server, 1) != 0
            || ::getsockname(server, reinterpret_cast<sockaddr*>(&address), &size) != 0)
            qFatal("No port is free.");
        m_port = ntohs(address.sin_port);
        m_thread = std::jthread([server, address = LoopbackAddress(port)] {
            const int caller = ::accept(server, nullptr, nullptr);
            const int called = ::socket(AF_INET, SOCK_STREAM, 0);
            if (::connect(called, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
                qFatal("The node can't be reached.");
            {
                // One thread for each direction, as both sides may talk at once. The inner block
                // ends by joining this one, so no socket is closed while it is still being read or
                // written.
                const std::jthread answers(Pass, called, caller);
                Pass(caller, called);
            }
            for (const int socket : {server, caller, called})
                ::close(socket);
        });
    }
    int GetPort() const { return m_port; }

private:
    static sockaddr_in LoopbackAddress(int port)
    {
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_port = htons(std::uint16_t(port));
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        return address;
    }
    static void Pass(int from, int to)
    {
        constexpr ssize_t kHead = 6;
        std::vector<char> bytes(1 << 16);
        for (;;) {
            const ssize_t size = ::read(from, bytes.data(), bytes.size());
            // 0 is the end of the stream, below 0 an error. Either way only the writing half of
            // the other socket is shut down: the peer learns of the end, while the opposite
            // direction can still deliver its answers.
            if (size <= 0)
                break;
            // A read of 65,536 bytes leaves as 6 and 65,530; one of 4 bytes as 4 and 0, and the
            // second Write does nothing. TCP_NODELAY isn't set on these sockets, so the system may
            // hold a short second part back until the first is acknowledged. Setting it would
            // remove the delay that this class is there to produce.
            const ssize_t head = std::min(size, kHead);
            Write(to, bytes.data(), head);
            Write(to, bytes.data() + head, size - head);
        }
        ::shutdown(to, SHUT_WR);
    }
    static void Write(int to, const char* bytes, ssize_t size)
    {
        // write() may take fewer bytes than offered, so the rest is offered again. On an error the
        // remainder is dropped, and Pass goes on until its own read ends.
        while (size > 0) {
            const ssize_t written = ::write(to, bytes, size);
            if (written <= 0)
                return;
            bytes += written;
            size -= written;
        }
    }

    int m_port = 0;
    std::jthread m_thread;
};

// 1,000 slices of 0.5 MB, each answered before the next one.
void SendSlices(benchmark::State& state, bool inPieces)
{
    constexpr int kSlices = 1000;
    const QTemporaryDir folder;
    const TDroppingReceiver receiver(folder.path());
    TStoreImages images;
    // The port is left out here and set in each iteration, because the class in between gets a new
    // one every time.
    images.node = {QStringLiteral("BENCH"), QStringLiteral("PEER"), QStringLiteral("127.0.0.1")};
    TDicomObject slice;
    slice.SetTransferSyntax(QLatin1String(syntax::ExplicitLittleEndian));
    slice.Data().SetString(tag::SOPClassUID, QStringLiteral("1.2.840.10008.5.1.4.1.1.2"));
    slice.Data().Put(TElement::CreateFromData(tag::PixelData, QByteArray(512 * 512 * 2, 'x'), VR::OW));
    for (int i = 0; i < kSlices; ++i) {
        // One object is saved 1,000 times with another instance UID, 1.2.1 to 1.2.1000, so only
        // one copy of the pixels is in memory while the files are written.
        slice.Data().SetString(tag::SOPInstanceUID, QStringLiteral("1.2.%1").arg(i + 1));
        const QString file = folder.filePath(QString::number(i));
        slice.SaveToFile(file);
        images.AddFile(file);
    }
    for (auto _ : state) {
        // Made anew for each iteration, since it passes on one connection only. Its destructor
        // waits for both directions to end, and that wait belongs to the measured time.
        std::optional<TWriterInPieces> between;
        if (inPieces)
            between.emplace(receiver.GetPort());
        images.node.port = std::uint16_t(between ? between->GetPort() : receiver.GetPort());
        images.SendAll();
    }
    state.SetItemsProcessed(state.iterations() * kSlices);
}
BENCHMARK_CAPTURE(SendSlices, AsTheyAre, false)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3);
BENCHMARK_CAPTURE(SendSlices, InPieces, true)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3);

}

int main(int argc, char* argv[])
{
    const QCoreApplication application(argc, argv);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    return 0;
}
