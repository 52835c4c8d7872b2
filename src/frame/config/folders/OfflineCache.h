#pragma once

#include "platform/Worker.h"

#include <QDateTime>

// Keeps copies of images from shares and removable media, so that they can be seen when the medium is gone.
// The time stamp of a copy is the day on which it expires.
class TOfflineCache
{
public:
    // The path of the copy; empty when none was made: not an image of the store, there already, or little
    // space left. Without days it lives as long as the configuration says.
    QString AddFile(const QString& fileName, int days = 0);
    // The same in the background.
    void AddLater(const QString& fileName);

    static bool IsExpired(const QString& copy);
    // Deletes the copies below a folder that expired a day ago: an open study may still read from younger
    // ones.
    static void RemoveExpired(const QString& folder);

    // Ends the background work. Part of shut-down.
    void Stop();

private:
    struct Copy
    {
        QString source;
        QString target;
        QDateTime expires;
    };

    std::optional<Copy> Plan(const QString& fileName, int days);
    bool HasSpace(const QString& folder);
    void StartTimer();

    std::mutex m_mutex;
    std::chrono::steady_clock::time_point m_spaceChecked;
    bool m_hasSpace = true;
    std::once_flag m_timerStarted;
    TWorker<std::function<void()>> m_worker{QStringLiteral("OfflineCache"),
        [](const std::function<void()>& job, std::stop_token) { job(); }, WorkerPriority::Low};
};

TOfflineCache& GetOfflineCache();
