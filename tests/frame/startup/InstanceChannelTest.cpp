#include "frame/startup/InstanceChannel.h"
#include "platform/LocalSockets.h"

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QFile>
#include <QLocalServer>
#include <QLocalSocket>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <future>

TEST(InstanceChannel, OnlyTheFirstListensAndGetsWhatOthersAsk)
{
    const QTemporaryDir runtime;
    qputenv("XDG_RUNTIME_DIR", runtime.path().toUtf8());

    EXPECT_FALSE(TInstanceChannel::Send(InstanceRequest::Open, {"nobody"}));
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
    for (int i = 0; i < 5000; ++i)
        files << QStringLiteral("/a folder/M\u00FCller;%1.dcm").arg(i);
    auto second = std::async(
        std::launch::async, [&] { return !TInstanceChannel().ListenOrSend(InstanceRequest::Open, files); });
    const QDeadlineTimer deadline(10000);
    while (
        second.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready && !deadline.hasExpired())
        QCoreApplication::processEvents();
    EXPECT_TRUE(second.get());
    EXPECT_EQ(received, files);

    auto refused = std::async(
        std::launch::async, [] { return TInstanceChannel::Send(InstanceRequest::Import, {"gone.dcm"}); });
    while (refused.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready)
        QCoreApplication::processEvents();
    EXPECT_FALSE(refused.get()) << "what can't be taken over is no success";
}

TEST(InstanceChannel, TakesThePlaceOfAnInstanceThatIsClosing)
{
    const QTemporaryDir runtime;
    qputenv("XDG_RUNTIME_DIR", runtime.path().toUtf8());
    auto closing = std::make_unique<QLocalServer>();
    ASSERT_TRUE(closing->listen(SocketFolder() + "/QZV"));
    auto next = std::async(
        std::launch::async, [] { return TInstanceChannel().ListenOrSend(InstanceRequest::Open, {"a.dcm"}); });
    for (const char* connection : {"is anybody there", "the request"}) {
        EXPECT_TRUE(closing->waitForNewConnection(10000)) << connection;
        closing->nextPendingConnection();
    }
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
        return std::async(std::launch::async,
            [=] { return TInstanceChannel().ListenOrSend(InstanceRequest::Open, {file}, wait); });
    };
    EXPECT_FALSE(ask("taken back.dcm", [](QLocalSocket& socket) { socket.waitForBytesWritten(); }).get());
    auto patient = ask("a.dcm", [](QLocalSocket& socket) { socket.waitForReadyRead(10000); });
    while (patient.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready)
        QCoreApplication::processEvents();
    EXPECT_FALSE(patient.get());
    EXPECT_EQ(received, QStringList("a.dcm"));
}
