// Keeps the errors and warnings that are logged while a test runs.
#pragma once

#include "interfaces/LogMessage.h"

#include <mutex>

// Sorts texts by level into two public lists, in the order they arrive, and drops other levels.
class TestLog : public ILogMessage
{
public:
    QStringList errors;
    QStringList warnings;

    QString GetServiceName() const override { return QStringLiteral("Test log"); }
    void LogMessage(const QString&, const QString&, const QString& text, LogLevel level) override
    {
        // Guards the lists against threads that log at once. Tests read them without the lock, so
        // logging should have ended by then.
        const std::lock_guard lock(m_mutex);
        if (level == LogLevel::Error)
            errors << text;
        else if (level == LogLevel::Warning)
            warnings << text;
    }
    int GetErrorCount() const override { return 0; }
    int GetWarningCount() const override { return 0; }
    void ResetCounters() override { }
    void SetOnMessage(std::function<void()>) override { }

private:
    std::mutex m_mutex;
};
