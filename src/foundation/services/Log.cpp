/*
 * Looks the log service up anew for each entry, so entries made before it is registered or after
 * it is gone go to qDebug, without their level.
 */
#include "foundation/services/Log.h"

#include "foundation/services/PluginServices.h"

#include <QDebug>

std::shared_ptr<ILogMessage> GetLogMessage()
{
    return RequireService<ILogMessage>("ILogMessage");
}

void LogMessage(const QString& source, const QString& category, const QString& text, LogLevel level)
{
    if (const auto log = FindService<ILogMessage>())
        log->LogMessage(source, category, text, level);
    else
        qDebug().noquote() << category << source << text;
}
