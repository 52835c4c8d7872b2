// The log of the whole program.
#pragma once

#include "foundation/log/LogChannels.h"
#include "interfaces/LogMessage.h"

inline constexpr QLatin1String kErrorChannel("Errors and Warnings");

class TLogAdapter final : public ILogMessage
{
public:
    TLogAdapter();

    QString GetServiceName() const override { return QStringLiteral("Messagelog Service"); }

    void LogMessage(
        const QString& source, const QString& category, const QString& text, LogLevel level) override;
    bool WritesFiles() const override { return m_channels->GetOptions().writeFile; }
    int GetErrorCount() const override { return m_errors; }
    int GetWarningCount() const override { return m_warnings; }
    void ResetCounters() override;
    void SetOnMessage(std::function<void()> event) override;

    // What the log window shows.
    const std::shared_ptr<TLogChannels>& Channels() const { return m_channels; }

private:
    // Lives in the main thread; calls that are still on their way there keep no hold on it.
    struct Event
    {
        std::function<void()> handler;
        std::atomic<bool> isQueued = false;
    };

    void Announce();

    std::shared_ptr<TLogChannels> m_channels;
    std::shared_ptr<Event> m_event;
    std::atomic<int> m_errors = 0;
    std::atomic<int> m_warnings = 0;
};
