// Receives the images that other nodes send, and answers their echoes.
#pragma once

#include <QString>
#include <QStringList>

#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <thread>
#include <vector>

// Zeros and empty lists mean the default.
struct ReceiverSettings
{
    static constexpr int kAnyFreePort = -1; // for tests: GetPort tells which one it became

    int port = 0;           // 0: nothing is received
    int maxPDU = 0;         // the largest piece that a sender may send, 4096 to 131072 bytes
    int maxConnections = 0; // at the same time
    // When all connections are taken, the sender who has said nothing for longest, and for longer than this,
    // gives way to a new one.
    std::chrono::seconds patience{30};
    int maxDiskUsage = 0; // percent: fuller disks take no more images
    bool acceptAllSOPClasses = false;
    QStringList sopClasses; // the classes of images that are taken; none: all that are known
    // The first of these that a sender offers is used; none: the uncompressed ones.
    QStringList transferSyntaxes;
    QString temporaryFolder; // holds images that are on their way; only the user should be able to read it
    QString imageFolder;     // where the images are stored: the disk of this folder counts, too
};

// An image as it came in.
struct ReceivedImage
{
    QString fileName; // a complete DICOM file in the temporary folder; it is deleted after the call
    QString sopClassUID;
    QString sopInstanceUID; // the same in command and data set
    QString transferSyntaxUID;
    QString callingAETitle; // without control characters; the sender may write anything
    QString calledAETitle;
    QString host; // the sender's address
};

// What the sender is told.
enum class StoreStatus : std::uint16_t
{
    Success = 0x0000,
    NotSupported = 0x0122,   // class or transfer syntax was not agreed on
    OutOfResources = 0xA700, // disk or database in trouble: the sender tries again later
    WrongDataSet = 0xA900,   // another image than announced
    CannotUnderstand = 0xC000
};

// Called in the thread of the sender's connection, for several senders at the same time. The sender gets the
// answer when the call returns, so the image must be safe by then. An exception goes to the log and is
// answered with OutOfResources.
using StoreImage = std::function<StoreStatus(const ReceivedImage& image)>;

// Since when the next message of a sender is awaited.
using PauseStart = std::atomic<std::chrono::steady_clock::time_point>;
inline constexpr auto kNoPause = std::chrono::steady_clock::time_point::max();

// One thread listens, one more serves each connection.
class TStorageReceiver
{
public:
    explicit TStorageReceiver(StoreImage store);
    ~TStorageReceiver();
    TStorageReceiver(const TStorageReceiver&) = delete;
    TStorageReceiver& operator=(const TStorageReceiver&) = delete;

    // Begins, or goes on with other settings: connections that are open keep theirs. Raises Exception when
    // the port can't be opened; nothing is received then.
    void Start(const ReceiverSettings& settings);
    // Ends all connections. An image that is being stored is stored and answered first.
    void Stop();

    int GetPort() const { return m_port; } // 0 while nothing is received

private:
    struct Connection
    {
        std::atomic<bool> isDone = false;
        PauseStart pauseStart = kNoPause;
        std::jthread thread;
    };

    void Listen(const ReceiverSettings& settings, std::promise<int>& port, std::stop_token stop);
    void Serve(const ReceiverSettings& settings, qintptr socket);
    bool EndLongestPause(std::chrono::seconds patience);
    void StopListening();

    const StoreImage m_store;
    int m_port = 0;
    // Only the listening thread uses them while it runs.
    std::vector<std::unique_ptr<Connection>> m_connections;
    std::jthread m_listener;
};
