// For windows that wait for the database.
#pragma once

#include "platform/Worker.h"

#include <future>

// A thread for whatever must stay in one, such as a query and its connection.
class TBusyThread
{
public:
    TBusyThread();

    // Returns when the work is done, and passes its exception on. Meanwhile all windows go on painting;
    // clicks and keys wait.
    void Run(std::function<void()> work);
    // The same without other events, for destructors.
    void RunAtEnd(std::function<void()> work);

private:
    using Task = std::shared_ptr<std::packaged_task<void()>>;
    std::future<void> Start(std::function<void()> work);

    TWorker<Task> m_worker;
};
