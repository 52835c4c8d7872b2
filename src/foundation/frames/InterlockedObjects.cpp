/*
 * Keeps the decoded pixels of each frame and the display buffer made from them, with one mutex for
 * each frame. LoadBuffer decodes and pins the pixels, GetImageBuffer converts them once and then
 * lets go of the pin, and AdoptBuffer lets go without converting. Decoding and conversion run
 * outside the lock, and their results are stored under it. The status joins the two: a final
 * failure in either stops later decoding.
 */
#include "foundation/frames/InterlockedObjects.h"

#include "foundation/frames/RawFetch.h"
#include "foundation/services/Log.h"

namespace {

// An access failure isn't among these, so a frame that failed for want of memory is decoded again
// at the next LoadBuffer.
bool IsFinal(TAcquisitionStatus status)
{
    return status == TAcquisitionStatus::acqCodecFailure
        || status == TAcquisitionStatus::acqCodecNotAvailableFailure;
}

}

// The vector must keep this size: a Frame holds a mutex and can't be moved, and FindFrame reads
// the vector without a lock.
TInterlockedObjects::TInterlockedObjects(int frameCount)
    : m_frames(std::max(frameCount, 0))
{
}

std::int64_t TInterlockedObjects::GetPixelMemorySize() const
{
    std::int64_t size = 0;
    for (int frame = 0; frame < GetFrameCount(); ++frame)
        if (const ConstPixelBlockPtr pixels = AcquireBuffer(frame))
            size += static_cast<std::int64_t>(pixels->Size());
    return size;
}

ConstPixelBlockPtr TInterlockedObjects::AcquireBuffer(int index) const
{
    const Frame* frame = FindFrame(index);
    if (!frame)
        return nullptr;
    const std::lock_guard lock(frame->mutex);
    return frame->Pixels();
}

void TInterlockedObjects::LoadBuffer(int index)
{
    Frame* frame = FindFrame(index);
    if (!frame)
        return;
    {
        const std::lock_guard lock(frame->mutex);
        // Pixels that someone still holds after AdoptBuffer are pinned again here without
        // decoding.
        frame->pinned = frame->Pixels();
        // A second thread doesn't wait for the first: it returns while the pixels may still be
        // missing.
        if (frame->pinned || frame->loading || IsFinal(frame->status))
            return;
        frame->loading = true;
    }

    PixelBlockPtr pixels;
    const TAcquisitionStatus status = LoadFrameGuarded(index, pixels);

    const std::lock_guard lock(frame->mutex);
    // Flag and pixels change under one lock, otherwise another thread could find neither and
    // decode the frame again.
    frame->loading = false;
    frame->status = status;
    if (status == TAcquisitionStatus::acqLoaded)
        frame->pinned = std::move(pixels);
}

void TInterlockedObjects::AdoptBuffer(int index)
{
    Frame* frame = FindFrame(index);
    if (!frame)
        return;
    const std::lock_guard lock(frame->mutex);
    frame->Adopt();
}

std::shared_ptr<IImgBuffer> TInterlockedObjects::GetImageBuffer(int index)
{
    Frame* frame = FindFrame(index);
    if (!frame)
        return nullptr;
    ConstPixelBlockPtr pixels;
    {
        const std::lock_guard lock(frame->mutex);
        if (frame->display)
            return frame->display;
        pixels = frame->Pixels();
    }
    if (!pixels)
        return nullptr;

    // The lock must be free here: the conversion calls SetPixelRange of this item, which takes the
    // same mutex.
    const RawFetchResult made = RawFetchData(*this, index, *pixels);

    const std::lock_guard lock(frame->mutex);
    if (made.unsuitable)
        frame->status =
            TAcquisitionStatus::acqCodecFailure; // else the frame would be asked for again and again
    if (!made.buffer)
        return nullptr;
    // Two threads may have converted at once. The first buffer stays and both get it.
    if (!frame->display)
        frame->display = made.buffer;
    frame->Adopt();
    return frame->display;
}

void TInterlockedObjects::ClearBufferIntf(int index)
{
    Frame* frame = FindFrame(index);
    if (!frame)
        return;
    const std::lock_guard lock(frame->mutex);
    frame->display = nullptr;
}

TAcquisitionStatus TInterlockedObjects::GetAcquisitionStatus(int index) const
{
    const Frame* frame = FindFrame(index);
    if (!frame)
        return TAcquisitionStatus::acqUnloaded;
    const std::lock_guard lock(frame->mutex);
    // The stored status stays loaded when adopted pixels vanish, so it is checked against the
    // pixels.
    if (frame->status == TAcquisitionStatus::acqLoaded && !frame->Pixels())
        return TAcquisitionStatus::acqUnloaded;
    return frame->status;
}

PixelRange TInterlockedObjects::GetPixelRange(int index) const
{
    const Frame* frame = FindFrame(index);
    if (!frame)
        return {};
    const std::lock_guard lock(frame->mutex);
    return frame->range;
}

void TInterlockedObjects::SetPixelRange(int index, PixelRange range)
{
    Frame* frame = FindFrame(index);
    if (!frame)
        return;
    const std::lock_guard lock(frame->mutex);
    frame->range = range;
}

void TInterlockedObjects::Frame::Adopt()
{
    // Without this test a second call would empty the weak pointer and lose pixels that are still
    // held elsewhere. The caller holds the mutex.
    if (pinned)
        managed = std::exchange(pinned, nullptr);
}

const TInterlockedObjects::Frame* TInterlockedObjects::FindFrame(int index) const
{
    return index >= 0 && index < GetFrameCount() ? &m_frames[index] : nullptr;
}

TAcquisitionStatus TInterlockedObjects::LoadFrameGuarded(int index, PixelBlockPtr& pixels)
{
    try {
        const TAcquisitionStatus status = LoadFrame(index, pixels);
        // A loader that reports success without a block counts as an access failure, so it is
        // asked again.
        return pixels || status != TAcquisitionStatus::acqLoaded ? status
                                                                 : TAcquisitionStatus::acqAccessFailure;
    } catch (const std::bad_alloc&) {
        LogError("FrameBuffers", "Not enough memory for the pixels of " + GetFileName());
        return TAcquisitionStatus::acqAccessFailure;
    } catch (const std::exception& error) {
        LogError("FrameBuffers", GetFileName() + ": " + QString::fromUtf8(error.what()));
        return TAcquisitionStatus::acqCodecFailure;
    }
}
