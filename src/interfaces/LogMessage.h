// The program-wide log.
#pragma once

#include "interfaces/RegisteredInterface.h"

#include <functional>

enum class LogLevel : std::uint8_t
{
    Information = 0,
    Warning = 1,
    Error = 2,
    Debug = 3, // kept out of the log
};

class ILogMessage : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{C76C402D-9EAC-407A-B9F2-F21AE4F4A292}";

    // From any thread. The category names the channel of the log window; warnings and errors also reach the
    // channel "Errors and Warnings" and the counters.
    virtual void LogMessage(
        const QString& source, const QString& category, const QString& text, LogLevel level) = 0;

    // The user has switched log files on: he looks for the cause of something. Only then may what concerns
    // patients go into the log.
    virtual bool WritesFiles() const { return false; }

    virtual int GetErrorCount() const = 0;
    virtual int GetWarningCount() const = 0;
    virtual void ResetCounters() = 0;

    // Called in the main thread after warnings and errors.
    virtual void SetOnMessage(std::function<void()> event) = 0;
};
