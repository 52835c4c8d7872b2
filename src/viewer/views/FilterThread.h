// Renders large images in the background.
#pragma once

#include "interfaces/ViewItem.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

// One thread of low priority for all viewer windows. It never waits for a view: one that is busy, or whose
// pixels are still being loaded, comes again after the others.
class TFilterThreadV2 : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{5D0C9E52-6E0B-4B1B-8C0B-0E5B7A6D3F11}";

    TFilterThreadV2();
    ~TFilterThreadV2() override { Finalize(); }

    QString GetServiceName() const override { return QStringLiteral("Filter Thread"); }
    void Finalize() override; // ends the thread; what is queued is forgotten

    // Renders the view once, however often it is asked. One that renders while it is painted only gets
    // painted.
    void Enqueue(const std::shared_ptr<IViewItem>& view);
    void Remove(const IViewItem& view);

    // Between these two nothing is rendered, since many views are being rebuilt. They nest.
    void Pause();
    void Resume();

private:
    void Run(const std::stop_token& stop);
    bool Append(const std::shared_ptr<IViewItem>& view);

    std::mutex m_mutex;
    std::condition_variable_any m_wake;
    std::deque<std::shared_ptr<IViewItem>> m_queue;
    int m_pauseCount = 0;
    std::jthread m_thread; // last: starts when all else is there
};
