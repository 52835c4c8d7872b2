/*
 * Checks how TBufferAllocator hands out, takes back and reuses memory for images and bitmaps. A
 * buffer returns to the allocator when its last shared pointer goes; its bytes then move from
 * those in use to those cached, and the same serial number on a later buffer shows that it was
 * reused. The tests also cover the limit of the cache, requests that can't be met, pictures that
 * share a buffer's memory, and use by several threads.
 */
#include "data/buffers/BufferAllocator.h"

#include <QPainter>

#include <gtest/gtest.h>

#include <thread>

TEST(BufferAllocator, ReusesTheSmallestBufferThatFits)
{
    TBufferAllocator allocator;
    auto large = allocator.AllocImgBuffer(115, 100, 2);
    auto fitting = allocator.AllocImgBuffer(108, 100, 2);
    const int largeNumber = large->GetSerialNumber();
    const int fittingNumber = fitting->GetSerialNumber();
    EXPECT_EQ(allocator.GetBytesInUse(), 115 * 200 + 108 * 200);
    large.reset();
    fitting.reset();
    EXPECT_EQ(allocator.GetBytesInUse(), 0);
    EXPECT_EQ(allocator.GetBytesCached(), 115 * 200 + 108 * 200);

    // 20,000 bytes are asked for, and 21,600 and 23,000 are cached. The smaller one goes first; as
    // it is still held, the second request gets the larger.
    const auto first = allocator.AllocImgBuffer(100, 100, 2);
    const auto second = allocator.AllocImgBuffer(100, 100, 2); // exactly 15 % larger
    EXPECT_EQ(first->GetSerialNumber(), fittingNumber);
    EXPECT_EQ(second->GetSerialNumber(), largeNumber);
    EXPECT_EQ(first->GetWidth(), 100);
    // The size is what was asked for, not the 21,600 bytes that the reused buffer has.
    EXPECT_EQ(first->GetMemory().size(), 100u * 100 * 2);

    struct Case
    {
        const char* name;
        int width;
        int bytesPerPixel;
    };
    // The cached buffer has 23,000 bytes. Width 116 needs 23,200; width 99 needs 19,800, and 15 %
    // more is just 22,770; width 200 needs a fitting 20,000, but with one byte a pixel.
    const Case kNotReused[] = {
        {"too small a buffer", 116, 2},
        {"too large a buffer", 99, 2},
        {"other pixels of the same size", 200, 1},
    };
    for (const Case& c : kNotReused) {
        TBufferAllocator other;
        // The buffer is released at the end of this statement and so is cached when the next one
        // asks.
        const int number = other.AllocImgBuffer(115, 100, 2)->GetSerialNumber();
        EXPECT_NE(other.AllocImgBuffer(c.width, 100, c.bytesPerPixel)->GetSerialNumber(), number) << c.name;
    }
}

TEST(BufferAllocator, KeepsBitmapsUntilTheyAreTooMany)
{
    TBufferAllocator allocator;
    const int number = allocator.AllocBitmapBuffer(640, 480)->GetSerialNumber();
    EXPECT_EQ(allocator.AllocBitmapBuffer(640, 480)->GetSerialNumber(), number);
    // Only about 2 % smaller, which would do for an image buffer, but bitmaps are reused at their
    // exact size.
    EXPECT_NE(allocator.AllocBitmapBuffer(640, 470)->GetSerialNumber(), number);
    allocator.AllocImgBuffer(640, 480, 2);

    allocator.AllocBitmapBuffer(3000, 2500); // 30,000,000 bytes, with the others above the limit
    // Passing the limit empties the whole cache, not just enough of it to get below.
    EXPECT_EQ(allocator.GetBytesCached(), 0);
}

TEST(BufferAllocator, GivesTheMemoryOfAClosedStudyBack)
{
    TBufferAllocator allocator;
    std::vector<std::shared_ptr<IImgBuffer>> images;
    // All 20 are held at once, 671,088,640 bytes together, and then released in a row.
    for (int i = 0; i < 20; ++i)
        images.push_back(allocator.AllocImgBuffer(4096, 4096, 2));
    images.clear();
    EXPECT_LE(allocator.GetBytesCached(), TBufferAllocator::kMaxCachedBytes);
}

TEST(BufferAllocator, PaintedPicturesAreSeenInMemoryAndCopiesOutliveTheBuffer)
{
    TBufferAllocator allocator;
    auto buffer = allocator.AllocBitmapBuffer(8, 4);
    buffer->GetImage().fill(Qt::red);
    const QImage copy = buffer->GetImage();
    // A copied QImage shares its data, and painting would normally move the painted image to new
    // memory. Here the blue has to arrive in the buffer while the copy stays red.
    QPainter(&buffer->GetImage()).fillRect(0, 0, 8, 4, Qt::blue);
    EXPECT_EQ(buffer->GetScanLine(3)[0], 255); // blue comes first
    EXPECT_EQ(buffer->GetScanLine(3)[2], 0);

    const QImage last = buffer->GetImage();
    buffer.reset();
    // A request of the same size may get the memory just released; clearing it must not reach the
    // copy.
    std::ranges::fill(allocator.AllocBitmapBuffer(8, 4)->GetMemory(), 0);
    EXPECT_EQ(last.pixelColor(7, 3), QColor(Qt::blue)) << "the next user's picture";
    allocator.ReleaseCachedBuffers();
    EXPECT_EQ(copy.pixelColor(7, 3), QColor(Qt::red));
}

TEST(BufferAllocator, AnswersNullForWhatItCannotAllocate)
{
    TBufferAllocator allocator;
    EXPECT_EQ(allocator.AllocImgBuffer(0, 10, 2), nullptr);
    EXPECT_EQ(allocator.AllocBitmapBuffer(10, -1), nullptr);
    // The product is 1.2e19, more than a signed 64-bit number holds, so an unchecked size would
    // overflow.
    EXPECT_EQ(allocator.AllocImgBuffer(2'000'000'000, 2'000'000'000, 3), nullptr);
    EXPECT_EQ(allocator.GetBytesInUse(), 0);
}

TEST(BufferAllocator, ServesSeveralThreadsAndBuffersMayOutliveIt)
{
    auto allocator = std::make_unique<TBufferAllocator>();
    const auto survivor = allocator->AllocBitmapBuffer(16, 16);
    {
        std::vector<std::jthread> threads;
        for (int thread = 0; thread < 4; ++thread)
            threads.emplace_back([&allocator, thread] {
                // Widths of 100 to 106 lie within the 15 %, so the threads compete for the same
                // cached buffers. If two got one at once, a thread could read the other's number.
                for (int i = 0; i < 500; ++i) {
                    const auto image = allocator->AllocImgBuffer(100 + i % 7, 40, 2);
                    const auto bitmap = allocator->AllocBitmapBuffer(60, 40 + i % 3);
                    image->GetScanLine(39)[0] = static_cast<std::uint8_t>(thread);
                    bitmap->GetScanLine(39)[0] = static_cast<std::uint8_t>(thread);
                    EXPECT_EQ(image->GetScanLine(39)[0], thread);
                    EXPECT_EQ(bitmap->GetScanLine(39)[0], thread);
                    if (i % 50 == 0)
                        allocator->ReleaseCachedBuffers();
                }
            });
    }
    // The threads were joined at the end of the block; what remains is the survivor's 1,024 bytes.
    EXPECT_EQ(allocator->GetBytesInUse(), 16 * 16 * 4);
    allocator.reset();
    // The survivor is written to, and released at the end of the test, after its allocator is
    // gone.
    survivor->GetMemory()[0] = 1;
}
