#pragma once

#include "platform/Worker.h"

#include <QDateTime>

// Keeps copies of images from shares and removable media, so that they can be seen when the medium is gone.
// Images of several databases have the same name: a copy lies in a folder that stands for the folder and the
// state of its source. Its time stamp is the day on which it expires.
//
// Routing rules put images there too, as OfflineCache/4/5/I0412345.001. Their time stamp is the day on which
// they came.
class TOfflineCache
{
public:
    // The path of the copy; empty when none was made: not an image of the store, there already, or little
    // space left. Without days it lives as long as the configuration says.
    QString AddFile(const QString& fileName, int days = 0);
    // Adds the file in the background.
    void AddLater(const QString& fileName);

    // The copy of a file as it is now; empty when there is none.
    static QString FindCopy(const QString& fileName);
    // The copies of a file that can't be reached, the newest first.
    static QStringList FindCopiesOfMissing(const QString& fileName);

    // Deletes the copies below a folder that expired a day ago: an open study may still read from younger
    // ones. Those of routing rules expire after so many days.
    static void RemoveExpired(const QString& folder, int days);

    // Ends the background work. Part of shut-down.
    void Stop();

private:
    struct Copy
    {
        QString source;
        QString target;
        QDateTime expires;
    };

    static bool Make(const Copy& copy);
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
