/*
 * Checks how an image item loads, shares and gives up the pixels of its frames, alone and from
 * several threads. LoadBuffer runs the loader and pins the decoded pixels, AcquireBuffer hands out
 * a shared pointer to them, and AdoptBuffer leaves them to whoever still holds one. GetImageBuffer
 * turns loaded pixels into a display buffer, which then replaces them. Tests set onLoadFrame to
 * fake the outcome of a load, and decodedFrames counts the attempts.
 */
#include "platform/Exception.h"
#include "support/ScopedService.h"
#include "support/TestBuffers.h"
#include "support/TestImageItem.h"

#include <gtest/gtest.h>

#include <latch>

namespace {

using enum TAcquisitionStatus;

// A frame takes 3 * 5 * 2 = 30 bytes; block sizes and indexes in the tests below rely on it.
PixelDescription SmallGrey()
{
    return {.rows = 3,
        .columns = 5,
        .bitsAllocated = 16,
        .bitsStored = 12,
        .highBit = 11,
        .photometricInterpretation = "MONOCHROME2"};
}

class FrameBuffers : public testing::Test
{
protected:
    TestImageItem m_image{SmallGrey(), 3};

private:
    ScopedService<IBufferAllocator> m_allocator{std::make_shared<TestBufferAllocator>()};
};

}

TEST_F(FrameBuffers, PinnedPixelsStayAndAdoptedOnesGoWithTheirLastHolder)
{
    EXPECT_FALSE(m_image.AcquireBuffer(1));
    m_image.LoadBuffer(1);
    EXPECT_EQ(m_image.GetAcquisitionStatus(1), acqLoaded);
    EXPECT_EQ(m_image.GetPixelMemorySize(), 30);

    ConstPixelBlockPtr held = m_image.AcquireBuffer(1);
    ASSERT_TRUE(held);
    // The image lets go of the pixels here, so only held keeps them alive; the next calls find the
    // same block again.
    m_image.AdoptBuffer(1);
    EXPECT_EQ(m_image.AcquireBuffer(1), held);
    m_image.LoadBuffer(1); // taken back, not decoded again
    m_image.AdoptBuffer(1);
    EXPECT_EQ(m_image.decodedFrames, 1);

    // With the last holder gone there is nothing to take back, so the next load has to decode
    // again.
    held.reset();
    EXPECT_FALSE(m_image.AcquireBuffer(1));
    EXPECT_EQ(m_image.GetAcquisitionStatus(1), acqUnloaded);
    m_image.LoadBuffer(1);
    EXPECT_EQ(m_image.decodedFrames, 2);
}

TEST_F(FrameBuffers, DisplayBufferReplacesTheDecodedPixels)
{
    EXPECT_FALSE(m_image.GetImageBuffer(0));
    m_image.LoadBuffer(0);
    const auto display = m_image.GetImageBuffer(0);
    ASSERT_TRUE(display);
    EXPECT_EQ(display->GetWords(2)[4], 0);
    EXPECT_FALSE(m_image.AcquireBuffer(0)) << "one copy of the frame is enough";
    EXPECT_EQ(m_image.GetImageBuffer(0), display);

    // The local display still holds the buffer, yet the image forgets it, unlike pixels given up
    // by AdoptBuffer.
    m_image.ClearBufferIntf(0);
    EXPECT_FALSE(m_image.GetImageBuffer(0));
}

TEST_F(FrameBuffers, FailuresOfTheCodecAreFinalOthersAreTriedAgain)
{
    struct Case
    {
        const char* name;
        std::function<TAcquisitionStatus(int, PixelBlockPtr&)> load;
        TAcquisitionStatus status;
        int decodedFrames; // after two calls
    };
    // A codec failure or a raised Exception is kept, so the second call doesn't reach the loader.
    // Failed access and lack of memory are tried again, and success without pixels is treated like
    // them.
    const Case cases[] = {
        {"unreadable file", [](int, PixelBlockPtr&) { return acqAccessFailure; }, acqAccessFailure, 2},
        {"broken stream", [](int, PixelBlockPtr&) { return acqCodecFailure; }, acqCodecFailure, 1},
        {"no codec", [](int, PixelBlockPtr&) { return acqCodecNotAvailableFailure; },
            acqCodecNotAvailableFailure, 1},
        {"codec raises", [](int, PixelBlockPtr&) -> TAcquisitionStatus { throw Exception("broken"); },
            acqCodecFailure, 1},
        {"short of memory", [](int, PixelBlockPtr&) -> TAcquisitionStatus { throw std::bad_alloc(); },
            acqAccessFailure, 2},
        {"success without pixels", [](int, PixelBlockPtr&) { return acqLoaded; }, acqAccessFailure, 2},
    };
    for (const Case& c : cases) {
        // A fresh image for each case, as a final failure would otherwise block the next one.
        TestImageItem image(SmallGrey());
        image.onLoadFrame = c.load;
        image.LoadBuffer(0);
        image.LoadBuffer(0);
        EXPECT_EQ(image.GetAcquisitionStatus(0), c.status) << c.name;
        EXPECT_EQ(image.decodedFrames, c.decodedFrames) << c.name;
        EXPECT_FALSE(image.AcquireBuffer(0)) << c.name;
    }
}

TEST_F(FrameBuffers, FrameThatIsShorterThanDescribedIsNoPicture)
{
    m_image.onLoadFrame = [](int, PixelBlockPtr& pixels) {
        // Two bytes less than the 30 needed: the loader reports success, and the frame still ends
        // as a codec failure.
        pixels = std::make_shared<TPixelBlock>(28);
        return acqLoaded;
    };
    m_image.LoadBuffer(0);
    EXPECT_FALSE(m_image.GetImageBuffer(0));
    EXPECT_EQ(m_image.GetAcquisitionStatus(0), acqCodecFailure);
}

TEST_F(FrameBuffers, FramesOutsideTheRangeHaveNothing)
{
    for (const int frame : {-1, 3}) {
        m_image.LoadBuffer(frame);
        m_image.AdoptBuffer(frame);
        m_image.ClearBufferIntf(frame);
        EXPECT_FALSE(m_image.AcquireBuffer(frame));
        EXPECT_FALSE(m_image.GetImageBuffer(frame));
        EXPECT_EQ(m_image.GetAcquisitionStatus(frame), acqUnloaded);
    }
    EXPECT_EQ(m_image.decodedFrames, 0);
}

TEST_F(FrameBuffers, OneOfManyThreadsDecodesAndTheOthersDontWait)
{
    std::latch decoding(1);
    std::latch othersReturned(1);
    m_image.onLoadFrame = [&](int, PixelBlockPtr& pixels) {
        // The latch starts at 1, so a second decoding would count it below zero, which std::latch
        // doesn't allow.
        decoding.count_down();
        othersReturned.wait();
        pixels = std::make_shared<TPixelBlock>(30);
        return acqLoaded;
    };
    std::jthread first([&] { m_image.LoadBuffer(0); });
    decoding.wait();
    // The first thread is still inside the loader. If this call waited for it, othersReturned
    // would never be counted down and the test would hang.
    m_image.LoadBuffer(0);
    // EXPECT and not ASSERT: returning before count_down would leave the first thread waiting
    // while its destructor joins it.
    EXPECT_FALSE(m_image.AcquireBuffer(0));
    othersReturned.count_down();
    first.join();
    EXPECT_TRUE(m_image.AcquireBuffer(0));
    EXPECT_EQ(m_image.decodedFrames, 1);
}

// Meant for the sanitizers: every buffer seen is whole, and none is freed while it is held.
TEST_F(FrameBuffers, ThreadsShareAndGiveUpFrames)
{
    m_image.onLoadFrame = [](int frame, PixelBlockPtr& pixels) {
        pixels = std::make_shared<TPixelBlock>(30);
        std::ranges::fill(pixels->Words(), frame + 7);
        return acqLoaded;
    };
    const auto work = [&](int start) {
        for (int i = start; i < start + 3000; ++i) {
            const int frame = i % 3;
            m_image.LoadBuffer(frame);
            const auto pixels = m_image.AcquireBuffer(frame);
            // Another thread may have given up the frame since LoadBuffer, so null is fine. Word
            // 14 is the last pixel, 2 * 5 + 4.
            ASSERT_TRUE(!pixels || pixels->Words()[14] == frame + 7);
            const auto display = m_image.GetImageBuffer(frame);
            ASSERT_TRUE(!display || display->GetWords(2)[4] == frame + 7);
            m_image.AdoptBuffer(frame);
            // 5 and 3 have no common factor, so the clearing reaches all three frames in turn.
            if (i % 5 == 0)
                m_image.ClearBufferIntf(frame);
            m_image.GetAcquisitionStatus(frame);
        }
    };
    // Leaving the scope joins the threads, before the fixture destroys the image they use.
    std::vector<std::jthread> threads;
    for (int start = 0; start < 3; ++start)
        threads.emplace_back(work, start);
}
