#include "frame/link/SystemPrinters.h"

#include "foundation/texts/Texts.h"
#include "frame/gui/WindowSize.h"
#include "frame/link/PrintServerConnection.h"
#include "platform/Worker.h"

#include <QApplication>
#include <QDialog>
#include <QDir>
#include <QProgressDialog>

#include <cups/cups.h>

#include <future>
#include <pthread.h>
#include <sys/socket.h>

using namespace std::chrono_literals;

namespace {

// The main thread waits for something when it neither works nor handles events for so long.
constexpr auto kPatience = 200ms;
// A server that answers others may ask the printer itself.
constexpr auto kLongestAnswer = 5s;

// False when there is no server. The user can give up when it takes its time. Raises when it hangs.
bool AskServer(QWidget* parent)
{
    std::promise<bool> promise;
    std::future<bool> answer = promise.get_future();
    const std::jthread question([&promise](const std::stop_token& stop) {
        try {
            const TPrintServerConnection connection(stop);
            promise.set_value(true);
        } catch (const EPrintServerHangs&) {
            promise.set_exception(std::current_exception());
        } catch (const Exception&) {
            promise.set_value(false);
        }
    });
    const auto isThere = [&](std::chrono::milliseconds limit) {
        return answer.wait_for(limit) == std::future_status::ready;
    };
    if (!isThere(100ms)) {
        QProgressDialog waiting(Text(text::AskingPrintServer), Text(text::Cancel), 0, 0, parent);
        waiting.setWindowTitle(Text(text::Print));
        waiting.setWindowModality(Qt::ApplicationModal);
        ResizeToTexts(waiting, {420, 110});
        QTimer watch;
        watch.callOnTimeout([&] {
            if (isThere({}))
                waiting.accept();
        });
        watch.start(50ms);
        if (waiting.exec() != QDialog::Accepted)
            throw EAbort(QStringLiteral("The user didn't wait for the print server."));
    }
    return answer.get();
}

clockid_t ClockOfThisThread()
{
    clockid_t clock{};
    pthread_getcpuclockid(pthread_self(), &clock);
    return clock;
}

std::chrono::nanoseconds Read(clockid_t clock)
{
    timespec time{};
    clock_gettime(clock, &time);
    return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

// Sockets whose connection to the port is still being made: they don't tell their peer, but the system does.
QStringList FindConnecting(int port)
{
    constexpr int kPeer = 2;
    constexpr int kState = 3;
    constexpr int kSocket = 9;
    QStringList found;
    for (const char* list : {"/proc/self/net/tcp", "/proc/self/net/tcp6"}) {
        QFile file(QString::fromLatin1(list));
        file.open(QFile::ReadOnly);
        for (const QByteArray& line : file.readAll().split('\n')) {
            const QStringList fields = QString::fromLatin1(line).simplified().split(u' ');
            if (fields.value(kState) == QLatin1String("02")
                && fields[kPeer].section(u':', 1).toInt(nullptr, 16) == port)
                found << QStringLiteral("socket:[%1]").arg(fields.value(kSocket));
        }
    }
    return found;
}

}

TSystemPrinters::TSystemPrinters(QWidget* parent)
    : m_hasServer(AskServer(parent))
    , m_server(cupsServer())
    , m_port(ippPort())
    , m_active(QApplication::activeModalWidget())
    , m_work(ClockOfThisThread())
{
    m_pulse.callOnTimeout([this] { m_hasPulse = true; });
    m_pulse.start(50ms);
    m_thread = std::jthread([this](const std::stop_token& stop) { Watch(stop); });
}

void TSystemPrinters::RequireAnswers() const
{
    if (m_hangs)
        throw EPrintServerHangs();
}

void TSystemPrinters::RequireJob()
{
    if (cupsLastError() > IPP_STATUS_OK_EVENTS_COMPLETE)
        throw Exception(Text(text::PagesNotPrinted).arg(QString::fromUtf8(cupsLastErrorString())));
}

void TSystemPrinters::Watch(const std::stop_token& stop)
{
    PrepareWorkerThread(QStringLiteral("PrintServer"), WorkerPriority::Normal);
    auto lastSign = Clock::now();
    auto lastWork = Read(m_work);
    for (; !stop.stop_requested(); std::this_thread::sleep_for(20ms)) {
        const auto work = Read(m_work);
        if (m_hasPulse.exchange(false) || work - lastWork > 1ms) {
            lastSign = Clock::now();
            lastWork = work;
            continue;
        }
        const auto waited = Clock::now() - lastSign;
        if (waited < kPatience)
            continue;
        if (!m_hangs && !IsAnswering(stop)) {
            m_hangs = true;
            QMetaObject::invokeMethod(
                &m_pulse, [this] { CloseDialogs(); }, Qt::QueuedConnection);
        }
        if (m_hangs || waited > kLongestAnswer)
            CutConnections();
    }
}

bool TSystemPrinters::IsAnswering(const std::stop_token& stop) const
{
    try {
        const TPrintServerConnection connection(stop, 300ms);
    } catch (const EPrintServerHangs&) {
        return stop.stop_requested();
    } catch (const Exception&) { // it has gone, which the main thread sees as well
    }
    return true;
}

// The main thread goes on without its answer. The library doesn't tell which connections are its own.
void TSystemPrinters::CutConnections() const
{
    const QStringList connecting = FindConnecting(m_port);
    for (const QFileInfo& entry : QDir(QStringLiteral("/proc/self/fd")).entryInfoList(QDir::NoFilter)) {
        http_addr_t peer{};
        socklen_t size = sizeof peer;
        const int socket = entry.fileName().toInt(); // 0 for those that are no numbers
        bool isServer = connecting.contains(QFileInfo(entry.symLinkTarget()).fileName());
        if (getpeername(socket, &peer.addr, &size) == 0)
            isServer = peer.addr.sa_family == AF_LOCAL ? m_server == peer.un.sun_path
                                                       : httpAddrPort(&peer) == m_port;
        if (isServer)
            shutdown(socket, SHUT_RDWR);
    }
}

// The innermost first.
void TSystemPrinters::CloseDialogs() const
{
    QWidget* last = nullptr;
    for (QWidget* modal = QApplication::activeModalWidget(); modal && modal != m_active && modal != last;
         modal = QApplication::activeModalWidget()) {
        last = modal;
        if (auto* dialog = qobject_cast<QDialog*>(modal))
            dialog->reject();
    }
}
