// The frames of films that are in memory.
#pragma once

#include "interfaces/DataItem.h"

#include <mutex>

// A long film is larger than what one wants to spend on it. Frames that a view shows stay in memory; of all
// others those that were seen last, as many as the budget holds, so that paging back is quick. Any thread.
class TFilmFrames : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{A8E098AB-E526-4C81-9066-94185992FF94}";
    static constexpr std::int64_t kBudget = 256 << 20;

    explicit TFilmFrames(std::int64_t budget = kBudget)
        : m_budget(budget)
    {
    }

    QString GetServiceName() const override { return QStringLiteral("Film Frames"); }

    // Makes room for the pixels of a frame. To be called before they are loaded. The frame stays while the
    // result lives.
    using Hold = std::shared_ptr<const void>;
    Hold HoldFrame(const std::shared_ptr<IImageItem>& film, int frame);
    // Whether a frame fits without others having to go.
    bool HasRoomFor(const IImageItem& film) const;

    // Gives up all frames that nobody holds, when memory is short.
    void ReleaseOthers();

private:
    struct Frame
    {
        std::weak_ptr<IImageItem> film;
        int number;
        std::int64_t size;
        std::weak_ptr<const void> hold;
    };

    std::int64_t TotalSize() const;
    std::vector<Frame> TakeBeyond(std::int64_t budget); // takes out the frames that were seen longest ago
    static void Release(const std::vector<Frame>& frames);

    const std::int64_t m_budget;
    mutable std::mutex m_mutex;
    std::vector<Frame> m_frames; // in the order in which they were last seen
};
