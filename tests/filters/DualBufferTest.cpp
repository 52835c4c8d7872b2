/*
 * Writes one-pixel pictures into a TDualBuffer and checks which of them readers get to see, with
 * one buffer and with two. Writers and readers are scoped objects: a picture appears only after
 * Publish, and a writer that goes without it drops its work.
 */
#include "filters/framework/DualBuffer.h"

#include "FakeView.h"
#include "platform/Exception.h"

#include <gtest/gtest.h>

#include <future>

namespace {

std::unique_ptr<TDualBuffer> MakeBuffer(bool doubleBuffered)
{
    auto buffer = std::make_unique<TDualBuffer>(bufferkind::Overlay, doubleBuffered, QStringLiteral("test"));
    buffer->SetOnAllocBuffer([](IDualBuffer&) { return std::make_shared<TestBuffer>(1, 1, 1); });
    return buffer;
}

void Write(TDualBuffer& buffer, std::uint8_t value, bool publish = true)
{
    BufferWriter writer(buffer);
    writer.Get().GetMemory()[0] = value;
    if (publish)
        writer.Publish();
}

// The pixel that a new reader sees, -1 when there is no picture.
int Read(TDualBuffer& buffer)
{
    const BufferReader reader(buffer);
    return reader ? reader.Get()->GetMemory()[0] : -1;
}

}

TEST(DualBuffer, ShowsOnlyFinishedPictures)
{
    for (const bool doubleBuffered : {true, false}) {
        const auto buffer = MakeBuffer(doubleBuffered);
        EXPECT_EQ(Read(*buffer), -1);
        Write(*buffer, 1, false);
        EXPECT_EQ(Read(*buffer), -1) << "a dropped write was shown";
        Write(*buffer, 2);
        EXPECT_EQ(Read(*buffer), 2);
        // With two buffers the unfinished picture went into the spare one, and 2 remains. With one
        // it was drawn over 2, so there is nothing left to show.
        Write(*buffer, 3, false);
        EXPECT_EQ(Read(*buffer), doubleBuffered ? 2 : -1) << "a half drawn picture stayed";
    }
}

TEST(DualBuffer, ReadersKeepTheirPictureWhileTheNextIsPublished)
{
    const auto buffer = MakeBuffer(true);
    Write(*buffer, 1);
    {
        // The held picture must survive two publications and an invalidation, so its memory can't
        // be used for new writes meanwhile. Another thread already gets 3.
        const BufferReader reader(*buffer);
        Write(*buffer, 2);
        buffer->Invalidate();
        Write(*buffer, 3);
        EXPECT_EQ(reader.Get()->GetMemory()[0], 1);
        EXPECT_EQ(std::async(std::launch::async, [&] { return Read(*buffer); }).get(), 3);
    }
    EXPECT_EQ(Read(*buffer), 3);
}

TEST(DualBuffer, InvalidatingDropsAlsoWhatIsBeingWritten)
{
    for (const bool doubleBuffered : {true, false}) {
        const auto buffer = MakeBuffer(doubleBuffered);
        Write(*buffer, 1);
        buffer->ResetChangeCount();
        BufferWriter writer(*buffer);
        // Invalidating in the middle of a write makes the later Publish void. It also counts as
        // the one change; the dropped picture adds none.
        buffer->Invalidate();
        writer.Publish();
        EXPECT_FALSE(buffer->HasImage());
        EXPECT_EQ(buffer->ResetChangeCount(), 1);
    }
}

TEST(DualBuffer, RaisesWithoutMemoryAndStaysUsable)
{
    // First there is no allocator, then one that returns null. The last write proves that the
    // failed calls left nothing locked.
    TDualBuffer buffer(bufferkind::Raw, true, QStringLiteral("test"));
    EXPECT_THROW(buffer.AcquireBuffers(), Exception);
    buffer.SetOnAllocBuffer([](IDualBuffer&) { return nullptr; });
    EXPECT_THROW(buffer.AcquireBuffers(), Exception);
    EXPECT_THROW(buffer.EndWrite(), Exception);
    EXPECT_THROW(buffer.EndRead(), Exception);
    buffer.SetOnAllocBuffer([](IDualBuffer&) { return std::make_shared<TestBuffer>(1, 1, 1); });
    Write(buffer, 7);
    EXPECT_EQ(Read(buffer), 7);
}
