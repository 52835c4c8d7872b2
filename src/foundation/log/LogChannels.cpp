/*
 * Keeps the channels of a log in the order of their creation and finds them by exact name. One
 * mutex guards the list, the options and the line limit, while each TObservedItem locks its own
 * lines, so a slow file write in one channel doesn't hold up the others. Channels are handed out
 * as shared pointers and used after the lock is released. m_revision tells a polling window that
 * something has changed.
 */
#include "foundation/log/LogChannels.h"

#include <algorithm>

namespace {

QString AsFileName(QString name)
{
    for (const QChar forbidden : QStringLiteral("\"*/:<>?\\|"))
        name.replace(forbidden, u'_');
    return name;
}

template <class Channels> auto FindChannel(Channels& channels, const QString& name)
{
    return std::ranges::find_if(channels, [&](const auto& channel) { return channel->Name() == name; });
}

}

TLogChannels::TLogChannels(const QString& prefix)
    : m_prefix(prefix)
{
}

void TLogChannels::AddLine(const QString& channel, const QString& text, LineKind kind)
{
    GetOrAdd(channel)->AddText(text, kind, GetOptions());
    ++m_revision;
}

std::shared_ptr<TObservedItem> TLogChannels::GetOrAdd(const QString& channel)
{
    // One thread can't lock m_mutex twice, so the search is made here and not by calling Find.
    const std::lock_guard lock(m_mutex);
    if (const auto found = FindChannel(m_channels, channel); found != m_channels.end())
        return *found;
    m_channels.push_back(std::make_shared<TObservedItem>(channel, AsFileName(m_prefix + channel)));
    // Until SetMaxLines is called the limit is 0, and Grow, which takes the larger value, leaves
    // the channel's own capacity.
    m_channels.back()->Grow(m_maxLines);
    ++m_revision;
    return m_channels.back();
}

std::shared_ptr<TObservedItem> TLogChannels::Find(const QString& channel) const
{
    const std::lock_guard lock(m_mutex);
    const auto found = FindChannel(m_channels, channel);
    return found == m_channels.end() ? nullptr : *found;
}

QStringList TLogChannels::Names() const
{
    const std::lock_guard lock(m_mutex);
    QStringList names;
    for (const auto& channel : m_channels)
        names << channel->Name();
    return names;
}

void TLogChannels::Clear(const QString& channel)
{
    if (const auto found = Find(channel))
        found->Clear();
    ++m_revision;
}

void TLogChannels::ClearAll()
{
    for (const QString& name : Names())
        Clear(name);
}

LogOptions TLogChannels::GetOptions() const
{
    const std::lock_guard lock(m_mutex);
    return m_options;
}

void TLogChannels::SetOptions(const LogOptions& options)
{
    const std::lock_guard lock(m_mutex);
    m_options = options;
}

void TLogChannels::SetMaxLines(int count)
{
    const std::lock_guard lock(m_mutex);
    // Brought into the range before the cast, so a negative count becomes 100 and not a huge
    // unsigned number.
    m_maxLines = static_cast<std::size_t>(std::clamp(count, 100, 100'000));
    for (const auto& channel : m_channels)
        channel->Grow(m_maxLines);
}
