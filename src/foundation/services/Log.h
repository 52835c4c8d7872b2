// Short ways into the log. Without a registered log service the text goes to the debugger output.
#pragma once

#include "interfaces/LogMessage.h"

// The service itself, for its counters and its event. Raises "ILogMessage not registered." without it.
std::shared_ptr<ILogMessage> GetLogMessage();

void LogMessage(const QString& source, const QString& category, const QString& text, LogLevel level);

inline void LogInformation(const QString& source, const QString& text)
{
    LogMessage(source, QStringLiteral("Application"), text, LogLevel::Information);
}

inline void LogWarning(const QString& source, const QString& text)
{
    LogMessage(source, QStringLiteral("Application"), text, LogLevel::Warning);
}

inline void LogError(const QString& source, const QString& text)
{
    LogMessage(source, QStringLiteral("Application"), text, LogLevel::Error);
}
