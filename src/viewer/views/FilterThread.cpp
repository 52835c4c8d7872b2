/*
 * One worker takes views from a queue and renders them outside the mutex, so that queueing and
 * removing don't wait for a running render. A view stands in the queue at most once; if it is busy
 * or lacks pixels, it goes to the back again. The mutex guards the queue and the pause count, and
 * a stop request also ends the wait for work.
 */
#include "viewer/views/FilterThread.h"

#include "foundation/services/Log.h"
#include "platform/Worker.h"

using namespace std::chrono_literals;

TFilterThreadV2::TFilterThreadV2()
    : m_thread([this](const std::stop_token& stop) { Run(stop); })
{
}

void TFilterThreadV2::Finalize()
{
    // A render in progress is finished before the join returns. A second call finds nothing to
    // join, so the destructor may follow an explicit Finalize.
    m_thread.request_stop();
    if (m_thread.joinable())
        m_thread.join();
    const std::lock_guard lock(m_mutex);
    m_queue.clear();
}

void TFilterThreadV2::Enqueue(const std::shared_ptr<IViewItem>& view)
{
    if (!view || view->IsDestroying())
        return;
    if (!view->UsesFilterThread()) {
        if (IViewPort* viewPort = view->GetViewPort())
            viewPort->Invalidate();
        return;
    }
    if (Append(view))
        m_wake.notify_one();
}

bool TFilterThreadV2::Append(const std::shared_ptr<IViewItem>& view)
{
    const std::lock_guard lock(m_mutex);
    if (std::ranges::find(m_queue, view) != m_queue.end())
        return false;
    m_queue.push_back(view);
    return true;
}

void TFilterThreadV2::Remove(const IViewItem& view)
{
    const std::lock_guard lock(m_mutex);
    std::erase_if(m_queue, [&](const auto& queued) { return queued.get() == &view; });
}

void TFilterThreadV2::Pause()
{
    const std::lock_guard lock(m_mutex);
    ++m_pauseCount;
}

void TFilterThreadV2::Resume()
{
    {
        const std::lock_guard lock(m_mutex);
        --m_pauseCount;
    }
    m_wake.notify_one();
}

void TFilterThreadV2::Run(const std::stop_token& stop)
{
    PrepareWorkerThread(QStringLiteral("Filter thread"), WorkerPriority::Low);
    while (!stop.stop_requested()) {
        std::shared_ptr<IViewItem> view;
        {
            std::unique_lock lock(m_mutex);
            // False means that a stop was requested while nothing could be rendered.
            if (!m_wake.wait(lock, stop, [this] { return !m_queue.empty() && m_pauseCount <= 0; }))
                return;
            // Taken out before rendering, so that a request made during the render queues the view
            // again and isn't lost.
            view = std::move(m_queue.front());
            m_queue.pop_front();
        }
        try {
            const RenderResult result = view->Render();
            if (result == RenderResult::Busy || result == RenderResult::PixelsMissing) {
                std::this_thread::sleep_for(2ms); // gives way to whoever holds the view or loads its pixels
                if (!view->IsDestroying())
                    Append(view);
            }
        } catch (const std::exception& error) {
            LogError(QStringLiteral("TFilterThreadV2"), QString::fromUtf8(error.what()));
        }
    }
}
