// Threads for calls that may never return: a node that fell silent, a drive that is gone.
#pragma once

#include <QString>

#include <functional>
#include <memory>
#include <stop_token>

// Each call has a thread of its own, so that none waits for another.
class TSourceThreads
{
public:
    TSourceThreads();
    // Asks all calls to stop and gives them half a second. Those that hang are left behind: a call must not
    // refer to anything that it doesn't keep alive itself.
    ~TSourceThreads();
    TSourceThreads(const TSourceThreads&) = delete;
    TSourceThreads& operator=(const TSourceThreads&) = delete;

    // What the call raises goes to the log of the system: the program goes on.
    std::stop_source Start(const QString& name, std::function<void(std::stop_token)> call);

private:
    struct Running;
    std::shared_ptr<Running> m_running;
};
