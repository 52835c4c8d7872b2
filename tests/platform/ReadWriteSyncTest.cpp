/*
 * Checks a lock that counts reads and writes by thread: the holder may nest them in either order,
 * others are kept out until it has ended them all.
 */
#include "platform/ReadWriteSync.h"
#include "platform/Exception.h"

#include <gtest/gtest.h>

#include <future>

namespace {

// The attempt needs a thread of its own, since on the caller's it would count as nesting.
bool InOtherThread(const std::function<bool()>& attempt)
{
    return std::async(std::launch::async, attempt).get();
}

}

TEST(ReadWriteSync, NestsOnOneThreadAndKeepsOthersOut)
{
    TMultiReadExclusiveWriteSync sync;
    sync.BeginRead();
    sync.BeginWrite(); // all reads are its own
    sync.BeginWrite();
    sync.BeginRead();
    sync.EndRead();
    EXPECT_FALSE(InOtherThread([&] { return sync.TryBeginRead(); }));
    EXPECT_FALSE(InOtherThread([&] { return sync.TryBeginWrite(); }));
    sync.EndWrite();
    // Of two nested writes one has ended, so the lock is still closed to others.
    EXPECT_FALSE(InOtherThread([&] { return sync.TryBeginRead(); }));
    sync.EndWrite();
    sync.EndRead();
    EXPECT_TRUE(InOtherThread([&] { return sync.TryBeginWrite(); }));
}

TEST(ReadWriteSync, WritesWhenTheOnlyReadsLeftAreItsOwn)
{
    TMultiReadExclusiveWriteSync sync;
    sync.BeginRead();
    std::promise<void> secondReads;
    std::promise<void> firstLeft;
    // The promises fix the order: both threads read, the first leaves, then the second tries
    // again. Its first attempt fails because of the other's read, the next succeeds although its
    // own is still open.
    auto second = std::async(std::launch::async, [&] {
        sync.BeginRead();
        EXPECT_FALSE(sync.TryBeginWrite());
        secondReads.set_value();
        firstLeft.get_future().wait();
        const bool writes = sync.TryBeginWrite();
        if (writes)
            sync.EndWrite();
        sync.EndRead();
        return writes;
    });
    secondReads.get_future().wait();
    sync.EndRead();
    firstLeft.set_value();
    EXPECT_TRUE(second.get());
}

TEST(ReadWriteSync, EndWithoutBeginRaisesAndLeavesItUsable)
{
    TMultiReadExclusiveWriteSync sync;
    EXPECT_THROW(sync.EndRead(), Exception);
    EXPECT_THROW(sync.EndWrite(), Exception);
    // The failed ends must not have moved a count.
    EXPECT_TRUE(sync.TryBeginWrite());
}
