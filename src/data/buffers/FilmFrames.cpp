/*
 * Keeps account of which film frames are in memory and gives up the oldest ones when the budget is
 * exceeded. HoldFrame moves a frame to the end of the list and returns a token; while a copy of it
 * lives, TakeBeyond passes the frame over. Frames are chosen under the mutex but released after
 * it.
 */
#include "data/buffers/FilmFrames.h"

#include "foundation/frames/RawFetch.h"

#include <algorithm>
#include <numeric>

namespace {

// The memory that one frame takes when it is kept for display.
std::int64_t SizeOf(const IImageItem& film)
{
    const PixelDescription& pixels = film.GetPixelDescription();
    // 262,144 pixels count as 1,048,576 bytes in colour and as 524,288 otherwise.
    return pixels.PixelCount() * (GetDisplayFormat(pixels) == DisplayFormat::Colour ? 4 : 2);
}

// Compares two films without keeping one of them alive.
bool IsSame(const std::weak_ptr<IImageItem>& known, const std::shared_ptr<IImageItem>& film)
{
    return !known.owner_before(film) && !film.owner_before(known);
}

}

TFilmFrames::Hold TFilmFrames::HoldFrame(const std::shared_ptr<IImageItem>& film, int frame)
{
    Hold hold;
    std::vector<Frame> released;
    {
        const std::lock_guard lock(m_mutex);
        // Takes out the old entry of this frame, which is added again at the end as the latest,
        // and the entries of films that are gone.
        std::erase_if(m_frames, [&](const Frame& known) {
            const bool isSame = IsSame(known.film, film) && known.number == frame;
            // A token still in use is shared, so the frame stays until its last holder lets go.
            if (isSame)
                hold = known.hold.lock();
            return isSame || known.film.expired();
        });
        if (!hold)
            hold = std::make_shared<char>();
        m_frames.push_back({film, frame, SizeOf(*film), hold});
        // The new frame counts already but can't be taken itself, since the local token is alive.
        released = TakeBeyond(m_budget);
    }
    Release(released);
    return hold;
}

bool TFilmFrames::HasRoomFor(const IImageItem& film) const
{
    const std::lock_guard lock(m_mutex);
    return TotalSize() + SizeOf(film) <= m_budget;
}

void TFilmFrames::ReleaseOthers()
{
    std::vector<Frame> released;
    {
        const std::lock_guard lock(m_mutex);
        released = TakeBeyond(0);
    }
    Release(released);
}

std::int64_t TFilmFrames::TotalSize() const
{
    return std::accumulate(m_frames.begin(), m_frames.end(), std::int64_t{0},
        [](std::int64_t sum, const Frame& frame) { return frame.film.expired() ? sum : sum + frame.size; });
}

std::vector<TFilmFrames::Frame> TFilmFrames::TakeBeyond(std::int64_t budget)
{
    std::vector<Frame> taken;
    std::int64_t size = TotalSize();
    std::erase_if(m_frames, [&](const Frame& frame) {
        // Goes from the oldest to the latest. With a budget of 100 and four free frames of 40, the
        // first two go and 80 remain. Held frames stay even if the total remains above the budget.
        if (size <= budget || !frame.hold.expired())
            return false;
        size -= frame.size;
        taken.push_back(frame);
        return true;
    });
    return taken;
}

// Called without the lock, since a film may go with its last holder here.
void TFilmFrames::Release(const std::vector<Frame>& frames)
{
    for (const Frame& frame : frames)
        if (const auto film = frame.film.lock()) {
            film->AdoptBuffer(frame.number);
            film->ClearBufferIntf(frame.number);
        }
}
