#pragma once

#include "platform/Exception.h"

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>

struct _http_s;

// The server is there, or may be, and says nothing. One that refuses raises a plain Exception at once.
class EPrintServerHangs : public Exception
{
public:
    EPrintServerHangs();
};

// A connection to the print server of the operating system. Everything waits for an answer, though never for
// ever: so no work for the main thread. A stop ends the waiting.
class TPrintServerConnection
{
public:
    // Raises when there is no answer.
    explicit TPrintServerConnection(
        const std::stop_token& stop = {}, std::chrono::milliseconds limit = std::chrono::seconds(5));

    // The connection, ready for the next question.
    _http_s* Get();

private:
    void Connect();
    bool IsAnswered();
    void Break();

    const std::stop_token m_stop;
    const std::chrono::milliseconds m_limit;
    int m_isCancelled = 0;
    std::chrono::milliseconds m_waited{};
    std::shared_ptr<_http_s> m_http;
    std::atomic<_http_s*> m_open = nullptr; // the connection that a stop breaks off
    std::optional<std::stop_callback<std::function<void()>>> m_onStop;
};
