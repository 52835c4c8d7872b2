// The channels of one log, by their names. A window shows them; any thread may fill them.
#pragma once

#include "foundation/log/ObservedItem.h"

#include <QStringList>

#include <atomic>
#include <memory>

class TLogChannels
{
public:
    // The prefix begins the names of the channels' files.
    explicit TLogChannels(const QString& prefix = {});

    // Makes the channel when its name is new.
    void AddLine(const QString& channel, const QString& text, LineKind kind = LineKind::Plain);
    std::shared_ptr<TObservedItem> GetOrAdd(const QString& channel);

    std::shared_ptr<TObservedItem> Find(const QString& channel) const;
    QStringList Names() const; // the oldest first
    void Clear(const QString& channel);
    void ClearAll();

    LogOptions GetOptions() const;
    void SetOptions(const LogOptions& options);
    // How many lines every channel keeps, from 100 to 100,000. It is never fewer than before.
    void SetMaxLines(int count);

    // Another number after each change.
    std::uint64_t Revision() const { return m_revision; }

private:
    mutable std::mutex m_mutex;
    std::vector<std::shared_ptr<TObservedItem>> m_channels;
    const QString m_prefix;
    LogOptions m_options;
    std::size_t m_maxLines = 0;
    std::atomic<std::uint64_t> m_revision = 0;
};
