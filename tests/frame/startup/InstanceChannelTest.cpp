/*
 * Tests the channel through which a second start of the program hands its request to the one that
 * is running. Each test has a socket folder of its own and plays the running instance in its main
 * thread, while the senders run in other threads. The main thread has to process events for a
 * request to be answered, so waiting for a sender normally goes through WaitFor and not straight
 * through the future.
 */
#include "frame/startup/InstanceChannel.h"
#include "platform/LocalSockets.h"
#include "support/WaitFor.h"

#include <QFile>
#include <QLocalServer>
#include <QLocalSocket>
#include <QTemporaryDir>
#include <QTimer>

#include <gtest/gtest.h>

#include <future>

namespace {

// Waits for a millisecond at most and leaves the result in the future, so it can be asked
// repeatedly before get.
bool IsReady(const std::future<bool>& answer)
{
    return answer.wait_for(std::chrono::milliseconds(1)) == std::future_status::ready;
}

}

TEST(InstanceChannel, OnlyTheFirstListensAndGetsWhatOthersAsk)
{
    const QTemporaryDir runtime;
    // Set before the socket folder is first used, so that an instance running on this computer
    // isn't disturbed.
    qputenv("XDG_RUNTIME_DIR", runtime.path().toUtf8());

    EXPECT_FALSE(TInstanceChannel::Send(InstanceRequest::Open, {"nobody"}));
    // A leftover under the name of the socket, with nobody behind it. Listen has to succeed all
    // the same.
    QFile stale(SocketFolder() + "/QZV");
    ASSERT_TRUE(stale.open(QIODevice::WriteOnly));

    TInstanceChannel first;
    ASSERT_TRUE(first.Listen());
    QStringList received;
    first.SetReceiver([&](InstanceRequest request, const QStringList& values) {
        received = values;
        return request == InstanceRequest::Open;
    });

    QStringList files;
    // More than 120,000 characters in all, so the message can't be expected to arrive in one
    // piece. The semicolon and the umlaut must not split or change a name.
    for (int i = 0; i < 5000; ++i)
        files << QStringLiteral("/a folder/M\u00FCller;%1.dcm").arg(i);
    // ListenOrSend gives false when another instance has taken the request, hence the negation.
    auto second = std::async(
        std::launch::async, [&] { return !TInstanceChannel().ListenOrSend(InstanceRequest::Open, files); });
    EXPECT_TRUE(WaitFor([&] { return IsReady(second); }));
    EXPECT_TRUE(second.get());
    EXPECT_EQ(received, files);

    // The receiver takes only Open, so this request arrives but is turned down.
    auto refused = std::async(
        std::launch::async, [] { return TInstanceChannel::Send(InstanceRequest::Import, {"gone.dcm"}); });
    EXPECT_TRUE(WaitFor([&] { return IsReady(refused); }));
    EXPECT_FALSE(refused.get()) << "what can't be taken over is no success";
}

TEST(InstanceChannel, TakesThePlaceOfAnInstanceThatIsClosing)
{
    // A bare server stands for the closing instance: it accepts connections but answers none. The
    // newcomer must then listen itself, for which ListenOrSend gives true.
    const QTemporaryDir runtime;
    qputenv("XDG_RUNTIME_DIR", runtime.path().toUtf8());
    auto closing = std::make_unique<QLocalServer>();
    ASSERT_TRUE(closing->listen(SocketFolder() + "/QZV"));
    auto next = std::async(
        std::launch::async, [] { return TInstanceChannel().ListenOrSend(InstanceRequest::Open, {"a.dcm"}); });
    // The newcomer connects twice, and both connections must be accepted before the server goes.
    for (const char* connection : {"is anybody there", "the request"}) {
        EXPECT_TRUE(closing->waitForNewConnection(10000)) << connection;
        closing->nextPendingConnection();
    }
    // Ends the server together with the connections, which belong to it. Only now can the newcomer
    // take its place.
    closing.reset();
    EXPECT_TRUE(next.get());
}

TEST(InstanceChannel, AsksABusyInstanceOnceUntilTheUserGivesUp)
{
    const QTemporaryDir runtime;
    qputenv("XDG_RUNTIME_DIR", runtime.path().toUtf8());
    TInstanceChannel busy;
    ASSERT_TRUE(busy.Listen());
    QStringList received;
    busy.SetReceiver([&](InstanceRequest, const QStringList& values) {
        received << values;
        return true;
    });
    const auto ask = [](const QString& file, const TInstanceChannel::Wait& wait) {
        // Copies the file name and the function, since the references may end before the thread
        // does.
        return std::async(std::launch::async,
            [=] { return TInstanceChannel().ListenOrSend(InstanceRequest::Open, {file}, wait); });
    };
    // Calling get here blocks the main thread on purpose, so the instance can't answer. This
    // sender stops waiting once its bytes are written, and its request must not be carried out
    // later.
    EXPECT_FALSE(ask("taken back.dcm", [](QLocalSocket& socket) { socket.waitForBytesWritten(); }).get());
    auto patient = ask("a.dcm", [](QLocalSocket& socket) { socket.waitForReadyRead(10000); });
    EXPECT_TRUE(WaitFor([&] { return IsReady(patient); }));
    EXPECT_FALSE(patient.get());
    // One entry shows both that the first request was dropped and that the second wasn't sent
    // twice.
    EXPECT_EQ(received, QStringList("a.dcm"));
}

// A scanner's program doesn't wait for the answer of the user, and may tell of more meanwhile.
TEST(InstanceChannel, SendersComeAndGoWhileTheUserIsAsked)
{
    // The receiver is called again while its first call still waits in an event loop of its own.
    // The channel must survive that its connections end and are deleted during that call.
    const QTemporaryDir runtime;
    qputenv("XDG_RUNTIME_DIR", runtime.path().toUtf8());
    TInstanceChannel asking;
    ASSERT_TRUE(asking.Listen());
    const auto send = [](const QString& message) {
        return std::async(std::launch::async,
            [=] { return TInstanceChannel::Send(InstanceRequest::ScannerMessage, {message}); });
    };
    QStringList received;
    // Lives outside the receiver, so the memory stays in use while the channel finishes the first
    // request.
    QByteArrayList others;
    asking.SetReceiver([&](InstanceRequest, const QStringList& values) {
        received << values;
        if (values.first() != "asks")
            return true;
        auto next = send("next");
        QEventLoop question; // as that of a dialog: what has ended meanwhile is deleted
        QTimer user;
        user.callOnTimeout([&] {
            if (!IsReady(next))
                return;
            user.stop();
            // Deferred deletions are carried out in the order they were asked for. Once this
            // object is gone, so are those that were due before it, and the loop may end.
            auto* const last = new QObject;
            QObject::connect(last, &QObject::destroyed, &question, &QEventLoop::quit);
            last->deleteLater();
        });
        user.start(1);
        question.exec();
        // Eight blocks of each size from 0 to 1023 bytes, to hit the sizes of the deleted objects.
        for (int size = 0; size < 8 * 1024; ++size) // others get the memory of what was deleted
            others << QByteArray(size / 8, '\xff');
        // Doesn't block, because the loop ended only after this future was ready.
        return next.get();
    });
    auto first = send("asks");
    EXPECT_TRUE(WaitFor([&] { return received.size() == 2 && IsReady(first); }));
    EXPECT_TRUE(first.get());
    EXPECT_EQ(received, QStringList({"asks", "next"}));
}
