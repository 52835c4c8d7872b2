#include "frame/link/PrintServerConnection.h"

#include "foundation/texts/Texts.h"
#include "frame/FrameTexts.h"

#include <cups/cups.h>

#include <sys/socket.h>

#include <future>
#include <thread>

using namespace std::chrono_literals;

namespace {

constexpr std::chrono::milliseconds kConnectLimit = 3s;
constexpr std::chrono::milliseconds kStep = 100ms; // short, so that a stop ends the waiting

// Without this answer the library would ask for a password on the terminal, where nobody answers.
const char* RefusePassword(const char*, http_t*, const char*, const char*, void*)
{
    return nullptr;
}

using Addresses = std::shared_ptr<http_addrlist_t>;

// A name server that is silent holds whoever asks it for long, and nothing ends that: this thread is left
// behind.
Addresses FindServer(const std::stop_token& stop, std::chrono::milliseconds limit)
{
    std::packaged_task<Addresses()> search(
        [name = std::string(cupsServer()), port = std::to_string(ippPort())] {
            return Addresses(httpAddrGetList(name.c_str(), AF_UNSPEC, port.c_str()), httpAddrFreeList);
        });
    std::future<Addresses> found = search.get_future();
    std::thread(std::move(search)).detach();
    for (auto waited = 0ms; waited < limit && !stop.stop_requested(); waited += kStep)
        if (found.wait_for(kStep) == std::future_status::ready)
            return found.get();
    throw EPrintServerHangs();
}

}

EPrintServerHangs::EPrintServerHangs()
    : Exception(Text(text::PrintServerHangs))
{
}

TPrintServerConnection::TPrintServerConnection(const std::stop_token& stop, std::chrono::milliseconds limit)
    : m_stop(stop)
    , m_limit(limit)
    , m_onStop(std::in_place, stop, [this] { Break(); })
{
    cupsSetPasswordCB2(RefusePassword, nullptr);
    Connect();
    if (!IsAnswered())
        throw EPrintServerHangs();
}

void TPrintServerConnection::Connect()
{
    const auto limit = std::min(m_limit, kConnectLimit);
    const Addresses addresses = FindServer(m_stop, limit);
    const auto start = std::chrono::steady_clock::now();
    if (addresses)
        m_http.reset(httpConnect2(cupsServer(), ippPort(), addresses.get(), AF_UNSPEC, cupsEncryption(), 1,
                         int(limit.count()), &m_isCancelled),
            httpClose);
    if (!m_http) {
        if (std::chrono::steady_clock::now() - start >= limit)
            throw EPrintServerHangs();
        throw Exception(Text(text::NoPrintServer));
    }
    m_open = m_http.get();
    const auto goOn = [](http_t*, void* connection) {
        auto* self = static_cast<TPrintServerConnection*>(connection);
        self->m_waited += kStep;
        return int(!self->m_stop.stop_requested() && self->m_waited < self->m_limit);
    };
    httpSetTimeout(m_http.get(), std::chrono::duration<double>(kStep).count(), goOn, this);
}

http_t* TPrintServerConnection::Get()
{
    m_waited = {};
    return m_http.get();
}

// That a server takes the connection says little: one that hangs does so, too, and the library would then ask
// it again and again.
bool TPrintServerConnection::IsAnswered()
{
    httpOptions(m_http.get(), "/");
    for (auto waited = 0ms; waited < m_limit && !m_stop.stop_requested(); waited += kStep)
        if (httpWait(m_http.get(), int(kStep.count()))) {
            while (httpUpdate(m_http.get()) == HTTP_STATUS_CONTINUE) { }
            httpFlush(m_http.get());
            return !m_stop.stop_requested();
        }
    return false;
}

// The library does some of its waiting in steps of a second, and looks at the first mark between them. Where
// it waits for the server without end, the closed socket wakes it.
void TPrintServerConnection::Break()
{
    std::atomic_ref(m_isCancelled).store(1);
    if (http_t* http = m_open)
        shutdown(httpGetFd(http), SHUT_RDWR);
}
