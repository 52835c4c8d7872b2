#pragma once

#include <QTimer>

#include <atomic>
#include <chrono>
#include <thread>

// Whoever uses Qt's printers or their dialogs holds one meanwhile: Qt asks the print server in the main
// thread, and would wait as long as that hangs.
class TSystemPrinters
{
public:
    // Asks the server first, in another thread, while the user can give up. Raises when it hangs.
    explicit TSystemPrinters(QWidget* parent);

    // Without one pages can go into files only.
    bool HasServer() const { return m_hasServer; }
    // Raises when the server hung meanwhile. The dialogs were closed then, and nothing was printed.
    void RequireAnswers() const;
    // Right after Qt has printed: it doesn't say when the server refuses the pages.
    static void RequireJob();

private:
    using Clock = std::chrono::steady_clock;

    void Watch(const std::stop_token& stop);
    bool IsAnswering(const std::stop_token& stop) const;
    void CutConnections() const;
    void CloseDialogs() const;

    const bool m_hasServer;
    const QByteArray m_server; // path of its socket, or the host
    const int m_port;
    const QWidget* const m_active; // the modal window that was there before
    const clockid_t m_work;        // the clock of what the main thread does
    QTimer m_pulse;
    std::atomic<bool> m_hasPulse = true;
    std::atomic<bool> m_hangs = false;
    std::jthread m_thread;
};
