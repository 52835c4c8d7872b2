/*
 * Checks how worker threads hand calls to the main thread, which has to serve them, either from
 * its event loop or by ServeSynchronizedCalls. If it merely waited for the worker, the two would
 * block each other.
 */
#include "platform/MainThread.h"

#include "platform/Exception.h"
#include "support/WaitFor.h"

#include <QCoreApplication>

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

TEST(MainThread, CallsOfOtherThreadsRunInOrderAndGiveTheirErrorsBack)
{
    std::vector<int> order;
    std::atomic<bool> ended = false;
    std::jthread worker([&] {
        EXPECT_FALSE(IsMainThread());
        RunInMainThread([&] { order.push_back(1); });
        Synchronize([&] {
            EXPECT_TRUE(IsMainThread());
            order.push_back(2);
        });
        // Synchronize returns only after its call has run, and the one queued before it has run by
        // then too. So the worker can look at the list here.
        EXPECT_EQ(order.size(), 2u);
        EXPECT_THROW(Synchronize([] { throw EAbort(QStringLiteral("no")); }), EAbort);
        ended = true;
    });
    EXPECT_TRUE(WaitFor([&] { return ended.load(); }));
    EXPECT_EQ(order, std::vector({1, 2}));
}

TEST(MainThread, ServesCallsWhileItWaitsForTheirThread)
{
    std::atomic<int> calls = 0;
    std::atomic<bool> ended = false;
    std::jthread worker([&] {
        for (int i = 0; i < 100; ++i)
            Synchronize([&] { ++calls; });
        ended = true;
    });
    const QDeadlineTimer deadline(30000);
    while (!ended && !deadline.hasExpired())
        ServeSynchronizedCalls();
    EXPECT_EQ(calls, 100);
    QCoreApplication::processEvents(); // what woke the thread finds nothing more to do
    EXPECT_EQ(calls, 100);

    // Workers are waited for in destructors, which no exception may leave.
    RunInMainThread([] { throw EAbort(QStringLiteral("no")); });
    // Queued behind the call that throws, and must run all the same: 100 + 1 = 101.
    RunInMainThread([&] { ++calls; });
    EXPECT_NO_THROW(ServeSynchronizedCalls());
    EXPECT_EQ(calls, 101);
}
