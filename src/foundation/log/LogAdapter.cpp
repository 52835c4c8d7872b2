/*
 * Sorts log messages into channels. Each one, Debug aside, goes to the channel named by its
 * category; warnings and errors go to kErrorChannel as well, raise a counter and have the listener
 * called in the main thread.
 */
#include "foundation/log/LogAdapter.h"

#include "platform/MainThread.h"

TLogAdapter::TLogAdapter()
    : m_channels(std::make_shared<TLogChannels>())
    , m_event(std::make_shared<Event>())
{
}

void TLogAdapter::LogMessage(
    const QString& source, const QString& category, const QString& text, LogLevel level)
{
    if (level == LogLevel::Debug)
        return;
    const LineKind kind = level == LogLevel::Error ? LineKind::Error
        : level == LogLevel::Warning               ? LineKind::Warning
                                                   : LineKind::Plain;
    const QString line = source.trimmed().isEmpty() ? text : source + QStringLiteral(": ") + text;
    m_channels->AddLine(category, line, kind);
    if (level == LogLevel::Information)
        return;

    m_channels->AddLine(kErrorChannel, line, kind);
    ++(level == LogLevel::Error ? m_errors : m_warnings);
    Announce();
}

void TLogAdapter::ResetCounters()
{
    m_errors = 0;
    m_warnings = 0;
}

void TLogAdapter::SetOnMessage(std::function<void()> event)
{
    // The queued call reads the handler in the main thread without a lock, so it must be set there
    // too.
    m_event->handler = std::move(event);
}

// The listener hears of a flood of errors only once.
void TLogAdapter::Announce()
{
    if (m_event->isQueued.exchange(true))
        return;
    RunInMainThread([weak = std::weak_ptr(m_event)] {
        const auto event = weak.lock();
        if (!event)
            return;
        // Cleared before the handler runs, so that a message logged while it works brings another
        // call.
        event->isQueued = false;
        if (event->handler)
            event->handler();
    });
}
